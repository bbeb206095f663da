/*
 * Runs the chat recorder against real files in a temporary folder: the tests record through its
 * public methods, then read the transcript back, raw or through the session store. Tests that need
 * a writer lease start with `open`; the failure tests do without one and replace or delete what
 * lies on the disk beneath the recorder. Much is checked by the parent links, by which a record
 * names the one it follows and a rewind leaves a branch behind. Writing is queued, so a test
 * awaits `flush` or `close`, or a method that does so itself, before it looks at the file.
 */
import { appendFileSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  SessionTranscriptChangedError,
  SessionWriterUnavailableError,
} from '../lock/writerErrors.ts';
import type { ChatRecord } from '../records/chatRecord.ts';
import { SessionService } from '../store/sessionService.ts';
import { readSessionTitleInfoFromFileSync } from '../store/titleTail.ts';
import { ChatRecordingService, type RecorderOptions } from './chatRecordingService.ts';

const SESSION_ID = '3f2b8c1e-9d4a-4b6f-8e21-5a7c9d0b1e23';

let folder: string;
let store: SessionService;
let path: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarn-recorder-'));
  store = new SessionService(folder, { runtimeBaseDir: folder });
  path = store.getSessionTranscriptPath(SESSION_ID);
});

afterEach(() => rmSync(folder, { recursive: true }));

/**
 * One object serves all tests, because its getters read `folder`, `store` and `path` only when
 * they are called, after `beforeEach` has set them.
 */
const session = {
  getSessionId: () => SESSION_ID,
  getProjectRoot: () => folder,
  getCliVersion: () => '',
  getTranscriptPath: () => path,
  getResumedSessionData: () => undefined,
  getSessionService: () => store,
};

/** As the program does it: under the lease, behind what is there. */
async function open(options: RecorderOptions = {}): Promise<ChatRecordingService> {
  const recorder = new ChatRecordingService(session, options);
  // The lease comes before the load: a record that another writer added in between would be
  // missing from the restored head.
  const lease = await store.acquireSessionWriterLease(SESSION_ID);
  const data = await store.loadSession(SESSION_ID);
  recorder.activate(lease, data, readSessionTitleInfoFromFileSync(path));
  return recorder;
}

/**
 * Gives the whole file in file order, with abandoned branches and repeated metadata, which
 * `loadSession` need not show. The last line ends in a newline too, and without `trimEnd` the
 * empty rest would fail to parse.
 */
const readRecords = (): ChatRecord[] =>
  readFileSync(path, 'utf8')
    .trimEnd()
    .split('\n')
    .map(line => JSON.parse(line));

/**
 * Names a record by the text of its first part, or else by its subtype, so a rewind mark shows up
 * as 'slash_command'. A record with neither drops out.
 */
const getTexts = (records: readonly ChatRecord[]) =>
  records.flatMap(record => record.message?.parts?.[0]?.text ?? record.subtype ?? []);

test('records follow one another in the order of the calls, across sessions', async () => {
  const first = await open();
  const parts = [{ text: 'one' }];
  first.recordUserMessage(parts);
  // The history that the parts belong to goes on to change.
  parts[0]!.text = 'changed';
  first.recordAssistantTurn({ model: 'm', message: [{ text: 'two' }] });
  await first.recordGoalState('goal-record', { snapshot: { activity: 'working' } });
  await first.close();
  expect(first.state).toBe('closed');

  const second = await open();
  // Of the three records only the prompt opens a turn, and nothing came before it.
  expect(second.getTurnParentUuids()).toEqual([null]);
  second.recordUserMessage('three');
  await second.close();

  const records = readRecords();
  expect(getTexts(records)).toEqual(['one', 'two', 'goal_state', 'three']);
  // The uuids shifted by one: null, then the first three. So 'three' from the second session hangs
  // on the goal record that ended the first.
  expect(records.map(it => it.parentUuid)).toEqual(
    [null, ...records.map(it => it.uuid)].slice(0, 4),
  );
  // The goal was recorded as 'working' but is stored as 'idle', under the id that the caller
  // chose.
  expect(records[2]).toMatchObject({
    uuid: 'goal-record',
    provenance: 'goal_control',
    version: 'unknown',
    systemPayload: { snapshot: { activity: 'idle' } },
  });
});

test('commands alone leave no session, but are kept when a conversation follows', async () => {
  const first = await open();
  first.recordSlashCommand({ phase: 'result', rawCommand: '/help' });
  await first.close();
  // With no head yet, the command was only held in memory, and closing does not write it.
  expect((await store.listSessions()).items).toEqual([]);

  const second = await open();
  for (const rawCommand of ['/about', '/help']) {
    second.recordSlashCommand({ phase: 'result', rawCommand });
  }
  // The first real record brings the held commands out before it: '/about' gets no parent, '/help'
  // follows it, and the prompt is given '/help' as its parent.
  second.recordUserMessage('one');
  await second.close();
  const data = await store.loadSession(SESSION_ID);
  expect(getTexts(data?.conversation.messages ?? [])).toEqual([
    'slash_command',
    'slash_command',
    'one',
  ]);
});

test('after a failed write nothing more is written, and everybody learns why', async () => {
  const onWriteFailure = vi.fn(() => Promise.reject(new Error('ignored')));
  const options = { onWriteFailure, writerLeaseRequired: false };
  const recorder = new ChatRecordingService(session, options);
  recorder.recordUserMessage('A');
  await recorder.flush();
  const saved = readRecords();
  // The next write now fails with ENOENT. What was saved has been read before, as it goes too.
  rmSync(join(folder, 'projects'), { recursive: true });
  recorder.recordUserMessage('B');
  recorder.recordUserMessage('C');
  const failure = await recorder.flush().catch(error => error);
  expect(failure).toMatchObject({ code: 'ENOENT' });
  // Two prompts were lost, but the listener is told once, and its own rejection does not surface.
  expect(onWriteFailure.mock.calls).toEqual([[{ sessionId: SESSION_ID, error: failure }]]);

  // Each kind of caller learns it differently: a strict record rejects with the very same error, a
  // title answers false, and a new turn is refused with the error as its cause.
  await expect(recorder.recordGoalState('x', { snapshot: {} })).rejects.toBe(failure);
  expect(await recorder.persistCustomTitle('Title')).toBe(false);
  await expect(recorder.assertCanStartTurn()).rejects.toMatchObject({
    constructor: SessionWriterUnavailableError,
    cause: failure,
  });
  expect(saved).toHaveLength(1);
});

test('what a full disk has kept out is written before the next turn', async () => {
  const onWriteFailure = vi.fn();
  const onSavedAgain = vi.fn();
  const options = { onWriteFailure, onSavedAgain, writerLeaseRequired: false };
  const recorder = new ChatRecordingService(session, options);
  recorder.recordUserMessage('A');
  await recorder.flush();
  const transcript = session.getTranscriptPath();
  const away = `${transcript}.away`;
  renameSync(transcript, away);
  // A directory in the place of the file makes appending fail with EISDIR, while the real
  // transcript stays intact beside it.
  mkdirSync(transcript);
  recorder.recordUserMessage('B');
  await expect(recorder.flush()).rejects.toThrow('EISDIR');
  recorder.recordUserMessage('C');
  // Whoever was told false must not find the title saved later, so no 'custom_title' appears in
  // the final list.
  expect(await recorder.persistCustomTitle('Title')).toBe(false);
  // This already tries to save the rest, and fails because the directory is still there. The
  // listener is not told of that second failure.
  await expect(recorder.assertCanStartTurn()).rejects.toThrow(SessionWriterUnavailableError);
  expect(onSavedAgain).not.toHaveBeenCalled();

  rmSync(transcript, { recursive: true });
  renameSync(away, transcript);
  // Goes back to 'A', the last record on the disk, and appends 'B' and 'C' once more with new
  // parents.
  await recorder.assertCanStartTurn();
  expect(onWriteFailure).toHaveBeenCalledOnce();
  expect(onSavedAgain).toHaveBeenCalledOnce();
  recorder.recordUserMessage('D');
  await recorder.flush();
  const records = readRecords();
  expect(getTexts(records)).toEqual(['A', 'B', 'C', 'D']);
  expect(records.map(it => it.parentUuid)).toEqual([
    null,
    ...records.slice(0, -1).map(it => it.uuid),
  ]);
  // Here every record is a prompt, so the parents of the turns are those of the records.
  expect(recorder.getTurnParentUuids()).toEqual(records.map(it => it.parentUuid));
});

test('a rewind that a full disk refuses has not taken place', async () => {
  const recorder = new ChatRecordingService(session, { writerLeaseRequired: false });
  for (const text of ['A', 'B', 'C']) recorder.recordUserMessage(text);
  await recorder.flush();
  const transcript = session.getTranscriptPath();
  const away = `${transcript}.away`;
  renameSync(transcript, away);
  mkdirSync(transcript);
  // The old records are on the disk already. What fails is the mark of the rewind, after the head
  // has moved to 'A', so the head and all three turns have to be put back.
  await expect(recorder.rewindToTurn(1)).rejects.toThrow('EISDIR');
  rmSync(transcript, { recursive: true });
  renameSync(away, transcript);
  await recorder.assertCanStartTurn();
  recorder.recordUserMessage('D');
  // The mark is not made up for later, since its caller was told of the failure. 'D' therefore
  // follows 'C'.
  expect(getTexts(await recorder.readActiveTranscriptChain())).toEqual(['A', 'B', 'C', 'D']);
  expect(recorder.getTurnParentUuids()).toHaveLength(4);
});

test('a transcript that somebody else has changed is left alone', async () => {
  const recorder = await open();
  recorder.recordUserMessage('A');
  await recorder.flush();
  await expect(
    recorder.runWithWriteBarrier(async () => {
      throw new Error('an ordinary failure');
    }),
  ).rejects.toThrow('an ordinary failure');
  // An error thrown by the operation itself says nothing against the file, so the recorder goes
  // on.
  await recorder.assertCanStartTurn();

  appendFileSync(path, '{}\n');
  const before = readFileSync(path, 'utf8');
  recorder.recordUserMessage('B');
  await expect(recorder.assertCanStartTurn()).rejects.toThrow(SessionTranscriptChangedError);
  expect(recorder.state).toBe('integrity_failed');
  // 'B' was accepted by the call but never reaches the file, which keeps the foreign line as its
  // end.
  expect(readFileSync(path, 'utf8')).toBe(before);
  await expect(recorder.close({ handoff: true })).rejects.toThrow(SessionTranscriptChangedError);
});

test('what is said while the conversation is rewound comes behind its new end', async () => {
  const recorder = await open();
  for (const prompt of ['one', 'two', 'three']) recorder.recordUserMessage(prompt);
  const rewound = recorder.rewindToTurn(1);
  // Not awaited on purpose: `rewindToTurn` sets up its fence before it first waits, so this prompt
  // and the answer are held until the mark is written.
  recorder.recordUserMessage('held');
  recorder.recordAssistantTurn({ model: 'm', message: [{ text: 'answer' }] });
  await rewound;
  recorder.recordUserMessage('more');
  expect(getTexts(await recorder.readActiveTranscriptChain())).toEqual([
    'one',
    'slash_command',
    'held',
    'answer',
    'more',
  ]);

  // The held prompt has its turn where it was really written.
  await recorder.rewindToTurn(1);
  // Turn 1 is now 'held', which began behind the first mark. The second mark therefore follows the
  // first directly.
  expect(getTexts(await recorder.readActiveTranscriptChain())).toEqual([
    'one',
    'slash_command',
    'slash_command',
  ]);
  recorder.recordUserMessage('last');
  expect(getTexts(await recorder.readActiveTranscriptChain())).toEqual([
    'one',
    'slash_command',
    'slash_command',
    'last',
  ]);
  await recorder.close();
});

test('who ends a session while it is rewound loses nothing of it', async () => {
  const recorder = await open();
  for (const prompt of ['one', 'two']) recorder.recordUserMessage(prompt);
  const rewound = recorder.forgetLastTurns(1);
  recorder.recordUserMessage('held');
  // Must wait for the rewind, or the queue would close while 'held' still sits behind the fence.
  await recorder.close();
  await rewound;
  const data = await store.loadSession(SESSION_ID);
  expect(getTexts(data?.conversation.messages ?? [])).toEqual(['one', 'slash_command', 'held']);
});

test('title and source stay at the end of a file that grows', async () => {
  const titles: string[] = [];
  const recorder = await open({ proposeTitle: async ({ lastPrompt }) => `About ${lastPrompt}` });
  recorder.setTitleRecordedCallback(title => titles.push(title));
  expect(await recorder.recordSessionSource('side_task', '7')).toBe(true);
  expect(await recorder.recordSessionSource('side_task', '8')).toBe(false);
  recorder.recordUserMessage('a', undefined, { displayText: 'fish' });
  recorder.recordAssistantTurn({ model: 'm', message: [{ text: 'b' }] });
  // The second answer starts the search for a title, which nobody awaits; hence the polling below.
  recorder.recordAssistantTurn({ model: 'm', message: [{ text: 'x'.repeat(70_000) }] });
  await expect.poll(() => titles).toEqual(['About fish']);
  recorder.recordUserMessage('y'.repeat(200_000));
  recorder.recordUserMessage('z');
  await recorder.close();
  // `finalize` was not called: title and source have to be repeated while the file grows, or
  // 200,000 characters would lie behind them.
  expect(readSessionTitleInfoFromFileSync(path)).toEqual({ title: 'About fish', source: 'auto' });
  expect(readFileSync(path, 'utf8').slice(-10_000)).toContain('"sourceType":"side_task"');

  // Only looked at, a session stays as it is.
  const size = readFileSync(path).length;
  const reader = await open();
  expect(reader.getCustomTitle()).toBe('About fish');
  reader.finalize();
  await reader.close();
  expect(readFileSync(path)).toHaveLength(size);

  const writer = await open();
  writer.recordUserMessage('more');
  writer.finalize();
  await writer.close();
  const records = readRecords();
  const [prompt, ...repeated] = records.slice(-3);
  expect(prompt?.message?.parts).toEqual([{ text: 'more' }]);
  expect(repeated.map(it => it.subtype)).toEqual(['session_source', 'custom_title']);
  // Both repeats name the prompt, not each other, so they stand beside the conversation and do not
  // become its head.
  expect(repeated.map(it => it.parentUuid)).toEqual([prompt?.uuid, prompt?.uuid]);
  const data = await store.loadSession(SESSION_ID);
  expect(getTexts(data?.conversation.messages ?? [])).toContain('a');
});

test('the backups of files that are changed together are one record, before what follows', async () => {
  const recorder = await open();
  const backUp = (file: string) => {
    const backup = { backupFileName: `${file}@v1`, version: 1, backupTime: new Date() };
    recorder.recordFileHistorySnapshot({
      promptId: 'p',
      timestamp: new Date(),
      trackedFileBackups: new Map([[file, backup]]),
      isAddition: true,
    });
  };
  recorder.recordUserMessage('change them');
  for (const file of ['a', 'b']) backUp(file);
  recorder.recordUserMessage('go on');
  // Waits for more files of the same change until `close` writes it.
  backUp('c');
  await recorder.close();

  const records = readRecords();
  expect(getTexts(records)).toEqual([
    'change them',
    'file_history_snapshot',
    'go on',
    'file_history_snapshot',
  ]);
  expect(records.map(it => it.parentUuid)).toEqual(
    [null, ...records.map(it => it.uuid)].slice(0, 4),
  );
  // Two records with the same prompt id come back as one snapshot, the later adding 'c' to 'a' and
  // 'b'.
  const snapshots = (await store.loadSession(SESSION_ID))?.fileHistorySnapshots;
  expect([...(snapshots?.[0]?.trackedFileBackups.keys() ?? [])]).toEqual(['a', 'b', 'c']);
});
