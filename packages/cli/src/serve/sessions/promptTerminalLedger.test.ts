/*
 * Tests the ledger that notes for a prompt when it went in flight and how it ended, so that
 * prompts cut off by a crash can be told later. The sink writes to real files in a temporary
 * folder, and the readers are then tried on what it left. Tables check how an ending becomes a
 * record and how strictly a stored value is read back.
 */
import { appendFileSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import {
  coercePromptLedgerRecord,
  createPromptLedgerSink,
  danglingInFlightPromptIds,
  promptLedgerTerminalRecord,
  readPromptLedgerRecords,
  readTranscriptTailUuid,
} from './promptTerminalLedger.ts';

let folder: string;
let ledger: string;
let transcript: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'ledger-'));
  // The folder `side` isn't made here, so the sink has to create it before its first record.
  ledger = join(folder, 'side', 's1.jsonl');
  transcript = join(folder, 's1.transcript');
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * Both paths ignore the session they are asked for, so whatever a test notes lands in the same
 * ledger.
 */
const createSink = (lines: string[] = []) =>
  createPromptLedgerSink(
    { getPromptLedgerPath: () => ledger, getSessionTranscriptPath: () => transcript },
    line => lines.push(line),
  );

test('after a crash in the middle of a record, the prompts that were cut off are known', () => {
  writeFileSync(transcript, '{"uuid":"r1"}\n{"uuid":"r2"}\n');
  const sink = createSink();
  for (const promptId of ['p1', 'p2']) sink.noteInFlight('s1', promptId);
  sink.noteTerminal('s1', prompt('p1'), { kind: 'complete', result: { stopReason: 'end_turn' } });
  // Half a record without a line break, as a crash would leave it. The record of `p3` that follows
  // must not be glued to it and lost.
  appendFileSync(ledger, '{"v":1,"promptId":"torn');
  sink.noteInFlight('s1', 'p3');

  const records = readPromptLedgerRecords(ledger);
  expect(records).toMatchObject([
    { promptId: 'p1', state: 'in_flight', tailUuid: 'r2' },
    { promptId: 'p2' },
    { promptId: 'p1', terminal: 'completed', stopReason: 'end_turn' },
    { promptId: 'p3' },
  ]);
  // `p1` has a terminal record after its first one, while `p2` and `p3` have only gone in flight.
  expect(danglingInFlightPromptIds(records)).toEqual(['p2', 'p3']);
  const recalled = sink.recallEnded('s1').map(({ promptId, outcome }) => [promptId, outcome]);
  expect(recalled).toEqual([
    ['p1', 'completed'],
    ['p2', 'interrupted'],
    ['p3', 'interrupted'],
  ]);
  // Recalling has also settled the two interrupted prompts in the file, so a fresh reading finds
  // none dangling.
  expect(danglingInFlightPromptIds(readPromptLedgerRecords(ledger))).toEqual([]);
  // A window that begins within a line leaves that line out.
  const last = readFileSync(ledger, 'utf8').trimEnd().split('\n').at(-1) ?? '';
  // The 5 beyond the length of the last line reach into the end of the line before it. That one is
  // cut, so only `p3` is read.
  expect(readPromptLedgerRecords(ledger, last.length + 5)).toMatchObject([{ promptId: 'p3' }]);
});

// A cancelled answer and a withdrawal end alike, and the record of the former keeps no
// `stopReason`. A failure keeps its code but not its message.
test.each([
  [
    'a cancelled answer',
    { kind: 'complete', result: { stopReason: 'cancelled' } },
    'cancelled',
    {},
  ],
  ['an answer without a reason', { kind: 'complete', result: {} }, 'completed', {}],
  ['a withdrawal', { kind: 'cancelled' }, 'cancelled', {}],
  [
    'a failure',
    { kind: 'error', error: { code: 'channel_closed', message: 'gone' } },
    'error',
    { code: 'channel_closed' },
  ],
] as const)('%s', (_case, terminal, outcome, more) => {
  const record = promptLedgerTerminalRecord(prompt('p'), terminal);
  expect(record).toEqual({
    v: 1,
    promptId: 'p',
    terminal: outcome,
    ...more,
    at: expect.any(Number),
  });
});

// A wrong version, id, outcome or time makes the whole record unreadable. Optional fields are
// treated more mildly: a code that is no text, an unknown key or an empty `tailUuid` is just left
// out. A record in flight also loses its `terminal`.
test.each([
  [{ v: 2, promptId: 'p', terminal: 'completed', at: 1 }, undefined],
  [{ v: 1, promptId: 4, terminal: 'completed', at: 1 }, undefined],
  [{ v: 1, promptId: 'p', terminal: 'done', at: 1 }, undefined],
  [{ v: 1, promptId: 'p', terminal: 'error', at: null }, undefined],
  [
    { v: 1, promptId: 'p', terminal: 'error', code: 7, more: 1, at: 1 },
    { v: 1, promptId: 'p', terminal: 'error', at: 1 },
  ],
  [
    { v: 1, promptId: 'p', state: 'in_flight', tailUuid: '', terminal: 'error', at: 1 },
    { v: 1, promptId: 'p', state: 'in_flight', at: 1 },
  ],
])('%j is read as %j', (value, record) => {
  expect(coercePromptLedgerRecord(value)).toEqual(record);
});

test('a disk that refuses costs a line in the log, no prompt', () => {
  // A file in the place of the folder makes the append fail, which must end in one line of the log
  // and not in a throw.
  writeFileSync(join(folder, 'side'), 'a file where the folder should be');
  const lines: string[] = [];
  createSink(lines).noteInFlight('s1', 'p1');
  expect(lines).toEqual([expect.stringContaining('append failed for session=s1 promptId=p1')]);
  // No transcript was written in this test, and a missing one gives undefined.
  expect(readTranscriptTailUuid(transcript)).toBeUndefined();
});

function prompt(promptId: string) {
  return {
    promptId,
    text: '',
    queuedAt: 0,
    state: 'running' as const,
    abortController: new AbortController(),
    removed: false,
    terminalPublished: false,
  };
}
