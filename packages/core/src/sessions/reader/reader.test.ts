/*
 * Writes transcripts into a temporary directory with a TestTranscript and reads them back through
 * the transcriptReader of a real SessionService, so that index, page selection, cursors and
 * restoring are tested together on files. The hooks give each test its own home, store and
 * transcript, which the helpers below take from shared variables. Most tests build turns, write
 * them, and then compare what comes back with transcript.records, where the index of a record is
 * also its position in the conversation. Several change, cut or delete the file between two reads
 * to see which reads still hold.
 */
import { appendFileSync, mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SessionService } from '../store/sessionService.ts';
import { TestTranscript } from '../testTranscripts.ts';
import type { PageOptions, TranscriptPage } from './sessionTranscriptReader.ts';
import { getCursorHmacKey, SessionTranscriptCursorCodec } from './transcriptCursor.ts';

let home: string;
let store: SessionService;
let transcript: TestTranscript;

// The service and the transcript get the same project path, so that the store finds what the
// transcript writes. TARN_HOME and the runtime base directory both point into the new directory,
// which keeps the files of one test from the next.
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'reader-'));
  vi.stubEnv('TARN_HOME', home);
  store = new SessionService(join(home, 'project'), { runtimeBaseDir: home });
  transcript = new TestTranscript(join(home, 'project'));
});

afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

/**
 * Looks up store and transcript when it is called, not when it is defined, and so works with those
 * of the running test.
 */
const readPage = (options?: PageOptions) =>
  store.transcriptReader.readPage(transcript.sessionId, options);

/**
 * Follows nextCursorState from page to page until a page has none. Later requests carry just the
 * cursor and the sizes: the direction is not repeated, so it has to come out of the cursor. onPage
 * runs between two pages, before the next one is read, which lets a test change the file in the
 * middle of paging.
 */
async function readAll(options: PageOptions, onPage?: () => void): Promise<TranscriptPage[]> {
  const pages = [await readPage(options)];
  for (let state = pages[0]?.nextCursorState; state; state = pages.at(-1)?.nextCursorState) {
    onPage?.();
    const cursor = await store.transcriptReader.encodeCursor(state);
    const { limit, maxBytes } = options;
    pages.push(await readPage({ cursor, ...(limit && { limit }), ...(maxBytes && { maxBytes }) }));
  }
  return pages;
}

const getIds = (pages: readonly TranscriptPage[]) =>
  pages.flatMap(page => page.records.map(({ uuid }) => uuid));

test.each([
  { limit: 1 },
  { limit: 4 },
  { limit: 7 },
  { limit: 500 },
  { maxBytes: 1 },
  { maxBytes: 2000 },
])('pages of %j hold everything once, and no result without its call', async size => {
  // The turns have 0, 3, 6, 9 or 12 tool calls, so that some fit on a page of 4 or 7 records and
  // others are longer than it. In UTF-8 the ä takes two bytes and the emoji four, more than their
  // length in JavaScript, so offsets counted in characters would miss the records.
  for (let turn = 0; turn < 12; turn++) {
    transcript.say({ text: `ä😀 ${turn}` });
    for (let call = 0; call < (turn % 5) * 3; call++) transcript.useTool(`${turn}-${call}`);
    transcript.answer({ text: 'x'.repeat(turn * 50) });
  }
  const path = transcript.write(store);
  // Taken before the first append, because append adds its turn to transcript.records as well.
  const expected = transcript.records.map(({ uuid }) => uuid);
  // Appends no more than the last 200 characters of the text, wherever in a line they begin. What
  // is added after the first page must not show up in any later one.
  const append = () => appendFileSync(path, transcript.turn('later', 'on').toText().slice(-200));
  const forward = await readAll(size, append);
  expect(getIds(forward)).toEqual(expected);

  // Drops the turns that append added and writes the file anew, so that the backward run starts
  // from the same records as the forward one.
  transcript.records.length = expected.length;
  writeFileSync(path, transcript.toText());
  const backward = await readAll({ ...size, direction: 'backward' }, append);
  // Backward paging gives the latest page first, but the records within a page stay in reading
  // order. Turning the list of pages round is therefore enough.
  expect(getIds(backward.reverse())).toEqual(expected);
  // With a limit of 1, findCut looks at no position beyond the result that follows a call, so the
  // next page has to begin with that result. The tiny sizes are checked for completeness alone.
  const isTiny = size.limit === 1 || size.maxBytes === 1;
  const starts = [...forward, ...backward].map(page => page.records[0]?.type);
  if (!isTiny) expect(starts).not.toContain('tool_result');
});

test('a page around a record begins where its turn begins, if that is near', async () => {
  transcript
    .turn('one', 'ONE')
    .say({ text: 'two' })
    .useTool('a')
    .useTool('b')
    .answer({ text: 'TWO' });
  transcript.write(store);
  const { records } = transcript;
  let page: TranscriptPage = await readPage();
  expect(page.hasMore).toBe(false);
  // Record 6 is the result of the second tool, and its turn begins at 2. A limit of 5 lets the
  // search go back to 6 - 5 = 1, so it reaches the prompt. A limit of 3 stops it at 3, still
  // inside the turn, and the page begins at the record itself.
  page = await readPage({ atRecordId: records[6]!.uuid, limit: 5 });
  expect(page.startPosition).toBe(2);
  expect(getIds([page])).toEqual(records.slice(2).map(({ uuid }) => uuid));
  page = await readPage({ atRecordId: records[6]!.uuid, limit: 3 });
  expect(page.startPosition).toBe(6);
  page = await readPage({ beforeRecordId: records[2]!.uuid });
  expect(getIds([page])).toEqual(records.slice(0, 2).map(({ uuid }) => uuid));
  await expect(readPage({ atRecordId: 'x' })).rejects.toThrow('no record x');
  await expect(readPage({ limit: 501 })).rejects.toThrow('from 1 to 500');
});

test('a file that is not the one that was read is refused', async () => {
  const path = transcript.turn('a', 'b').turn('c', 'd').write(store);
  const { nextCursorState } = await readPage({ limit: 2 });
  const cursor = await store.transcriptReader.encodeCursor(nextCursorState!);
  // Changes the last character whatever it was: an A becomes a B, anything else an A.
  const changed = cursor.replace(/.$/, last => (last === 'A' ? 'B' : 'A'));
  await expect(readPage({ cursor: changed })).rejects.toThrow('not valid');
  // The same state, encoded with another key than the store uses, is refused like a changed
  // cursor.
  const foreign = new SessionTranscriptCursorCodec(Buffer.alloc(32)).encode(nextCursorState!);
  await expect(readPage({ cursor: foreign })).rejects.toThrow('not valid');
  truncateSync(path, 100);
  await expect(readPage({ cursor })).rejects.toThrow('no longer');
  // Once the file is gone, the error depends on the request: a cursor names a version that
  // existed, while a read without one finds no transcript at all.
  rmSync(path);
  await expect(readPage({ cursor })).rejects.toThrow('no longer');
  await expect(readPage()).rejects.toThrow('There is no transcript');
  await expect(store.transcriptReader.readPage('../x')).rejects.toThrow('There is no transcript');
});

test('a damaged key is replaced', async () => {
  const path = join(home, 'transcript-cursor.key');
  const storage = { getProjectDir: () => home };
  writeFileSync(path, 'short');
  const key = await getCursorHmacKey(storage);
  expect(key).toHaveLength(32);
  // toBe compares references, so the second call must return the very same buffer and not just
  // equal bytes.
  expect(await getCursorHmacKey(storage)).toBe(key);
}, 5000);

test('the turn index names what each turn was about', async () => {
  transcript
    .turn('fix\nit', 'done')
    .add('user', { subtype: 'cron', message: { role: 'user', parts: [{ text: 'internal' }] } })
    .add('user', { subtype: 'notification', message: { role: 'user', parts: [{ text: 'n' }] } })
    .say({ inlineData: { mimeType: 'image/png', data: '' } })
    .write(store);
  const { sessionId } = transcript;
  const { turns, total, snapshot } = await store.transcriptReader.readTurnIndex(sessionId);
  // The line break in the first prompt becomes a space. The scheduled turn has no displayText, so
  // its fixed label appears instead of the internal text, and the image without text is called
  // Prompt. The notification at position 3 opens no turn and is left out.
  expect(turns.map(({ label, position }) => [label, position])).toEqual([
    ['fix it', 0],
    ['Scheduled prompt', 2],
    ['Prompt', 4],
  ]);
  expect(total).toBe(3);
  // The snapshot of the first call keeps the later turn out: from the third turn on there is still
  // just the one at position 4.
  transcript.turn('more', '').write(store);
  const rest = await store.transcriptReader.readTurnIndex(sessionId, { snapshot, start: 2 });
  expect(rest.turns).toMatchObject([{ kind: 'prompt', position: 4 }]);
});

test('a restored session knows what it was, and shows as much as was asked for', async () => {
  const forkedFrom = { sessionId: 's', messageUuid: 'm' };
  transcript
    .add('user', { forkedFrom, message: { role: 'user', parts: [{ text: 'inherited' }] } })
    .add('assistant', { forkedFrom, message: { role: 'model', parts: [{ text: 'too' }] } })
    .note('custom_title', { customTitle: 'T', titleSource: 'auto' })
    .note('goal_state', { v: 2, cause: 'clear', snapshot: { v: 2, goal: null, activity: 'idle' } })
    .turn('own', 'answer')
    .write(store);
  const read = (replay: { kind: 'none' | 'all' } | { kind: 'recent'; limit: number }) =>
    store.readLiveRestoreProjection(transcript.sessionId, {
      replay: { ...replay, hideInheritedHistory: true },
    });
  // The inherited pair is hidden from the replay but not from the history. What remains to show is
  // the two notes at positions 0 and 1 and the own turn at 2 and 3, so a limit of 2 ends at
  // position 2 with more before it, and the goal state comes from the part not shown.
  const projection = await read({ kind: 'recent', limit: 2 });
  expect(projection).toMatchObject({
    restoreState: { customTitle: 'T', lastCompletedUuid: transcript.records.at(-1)?.uuid },
    turnState: { initialTurn: 2 },
    replay: { hasMore: true, nextPosition: 2, goalState: { v: 2 } },
  });
  expect(projection?.history).toHaveLength(4);
  expect(projection?.replay?.records).toHaveLength(2);
  expect((await read({ kind: 'all' }))?.replay?.records).toHaveLength(4);
  expect(await read({ kind: 'none' })).not.toHaveProperty('replay');
  rmSync(store.getSessionTranscriptPath(transcript.sessionId));
  expect(await read({ kind: 'none' })).toBeUndefined();
});
