/*
 * Runs the session store against real files in a temporary home and checks how sessions are
 * deleted, archived, brought back, maintained and forked. The setup gives every test a new home,
 * project path and store, and the teardown deletes that home, so no files pass from one test to
 * the next. A test usually builds a transcript in memory, writes it through the store's paths,
 * puts sidecars and backups beside it and then calls the service. Results are checked twice where
 * it matters: in what the service reports and in what lies on the disk.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { loadUsageHistoryWithLive } from '../../telemetry/usage/usageHistory.ts';
import { noteAddedBackups } from '../fileHistory/addedBackups.ts';
import { getBackupFolder } from '../fileHistory/backups.ts';
import { deserializeSnapshots } from '../fileHistory/snapshots.ts';
import { SessionTranscriptChangedError } from '../lock/writerErrors.ts';
import { SessionOrganizationService } from '../store/sessionOrganization.ts';
import {
  type ArchiveState,
  getAgentFolder,
  getSidecarPath,
  SIDECAR_KINDS,
} from '../store/sessionPaths.ts';
import { SessionService } from '../store/sessionService.ts';
import { TestTranscript } from '../testTranscripts.ts';
import { validatedBackupPath } from './backupPaths.ts';
import {
  assertMaintainableSessionUnchanged,
  getMaintainableSessionLocation,
  resolveMaintainableSessionSnapshot,
} from './maintenanceSnapshot.ts';
import {
  cleanupRemovedSessionFiles,
  cleanupRemovedSessionStateForLifecycle,
  confirmSessionTranscriptDeletionForLifecycle,
  getSessionTranscriptParentIdentityForLifecycle,
  SessionTranscriptDurabilityError,
} from './sessionRemoval.ts';

let home: string;
let project: string;
let store: SessionService;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'lifecycle-'));
  // Helpers such as getBackupFolder are given no store, so the environment names the same
  // temporary home that the store gets as its runtime folder.
  vi.stubEnv('TARN_HOME', home);
  project = join(home, 'project');
  store = new SessionService(project, { runtimeBaseDir: home });
});

afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

/**
 * Every call makes a session with an id of its own. Nothing is on the disk until write is called,
 * so an unwritten one serves as a session that can't be found.
 */
const create = (cwd = project) => new TestTranscript(cwd).turn('a', 'b');

const sidecar = (kind: (typeof SIDECAR_KINDS)[number], id: string, state?: ArchiveState) =>
  getSidecarPath(store.storage, kind, id, state);

/**
 * The transcript has to be written first, since the sidecars are written without making their
 * folder. Each sidecar holds the name of its kind, and the backup folder gets one file.
 */
function writeSidecars(sessionId: string): void {
  for (const kind of SIDECAR_KINDS) writeFileSync(sidecar(kind, sessionId), kind);
  mkdirSync(getBackupFolder(sessionId), { recursive: true });
  writeFileSync(join(getBackupFolder(sessionId), 'x@v1'), 'x');
}

/**
 * Gives bare file names from all levels below the project's folder. A file that moves between the
 * active and the archived place keeps its name, so tests that care about the place check the path
 * as well.
 */
const listFiles = () =>
  readdirSync(store.storage.getProjectDir(), { recursive: true, withFileTypes: true })
    .filter(entry => entry.isFile())
    .map(entry => entry.name);

test('a deleted session leaves nothing but its statistics', async () => {
  const event = { 'event.name': 'tarn-code.api_response', model: 'm', input_token_count: 5 };
  const transcript = create().note('ui_telemetry', { uiEvent: event });
  const { sessionId } = transcript;
  transcript.write(store);
  writeSidecars(sessionId);
  const agents = getAgentFolder(store.storage, sessionId);
  mkdirSync(agents, { recursive: true });
  writeFileSync(join(agents, 'agent-a.jsonl'), '');
  const organization = new SessionOrganizationService(store.storage);
  await organization.updateSessionOrganization(sessionId, { isPinned: true });
  // Taken before the removal, to be compared as a whole afterwards: the 5 input tokens must still
  // be counted when the transcript is gone.
  const before = await loadUsageHistoryWithLive();
  expect(before).toMatchObject([{ sessionId, models: { m: { inputTokens: 5 } } }]);

  const open = create();
  open.write(store);
  // The lease makes this session one that is being written, so its removal has to be refused while
  // the others in the same call go on.
  const lease = await store.acquireSessionWriterLease(open.sessionId);
  const missing = create().sessionId;
  // The first id is given twice but may be reported as removed just once, and its second mention
  // must not count as not found.
  const result = await store.removeSessions([sessionId, open.sessionId, sessionId, missing]);
  expect(result).toMatchObject({
    removed: [sessionId],
    notFound: [missing],
    errors: [{ sessionId: open.sessionId, error: { errorKind: 'session_writer_conflict' } }],
  });
  // The refused removal must not have harmed the writer: its lease still takes a line before it is
  // released.
  await lease.appendJsonLine({ still: 'mine' });
  await lease.release();

  expect(listFiles().toSorted()).toEqual(
    [`${open.sessionId}.jsonl`, 'session-organization.json'].toSorted(),
  );
  expect(existsSync(getBackupFolder(sessionId))).toBe(false);
  expect((await organization.readSnapshot()).sessions.size).toBe(0);
  expect(await loadUsageHistoryWithLive()).toEqual(before);
  // With the lease released, the same session can be removed, so it was the lease that stood in
  // the way.
  expect(await store.removeSession(open.sessionId)).toBe(true);
});

test('a writer that takes the session back keeps what is left', async () => {
  const { sessionId } = create();
  // This writes a different session, which makes the chats folder exist. The session under test
  // has sidecars but no transcript, as after a removal that was cut short.
  create().write(store);
  writeSidecars(sessionId);
  let steps = 0;
  // Passes on the first call and throws on the second, as if another writer had taken the session
  // between two steps.
  const assertCleanupOwned = () => {
    if (++steps > 1) throw new Error('lost');
  };
  expect(() => cleanupRemovedSessionFiles(store, sessionId, { assertCleanupOwned })).toThrow(
    'lost',
  );
  // The check comes before each further deletion, so losing ownership at the second step costs the
  // first kind of sidecar and leaves the other two.
  expect(SIDECAR_KINDS.map(kind => existsSync(sidecar(kind, sessionId)))).toEqual([
    false,
    true,
    true,
  ]);
  // Without an ownership check the cleanup runs to its end and takes what the interrupted one has
  // left.
  await cleanupRemovedSessionStateForLifecycle(store, sessionId);
  expect(existsSync(sidecar('pr', sessionId))).toBe(false);

  const parent = await getSessionTranscriptParentIdentityForLifecycle(store, 'active');
  await confirmSessionTranscriptDeletionForLifecycle(store, 'active', parent);
  // The old folder is renamed rather than deleted, so it keeps its inode and the new folder at the
  // same path is bound to have another. A check by path alone would not notice the exchange.
  renameSync(store.getChatsDir(), `${store.getChatsDir()}-old`);
  mkdirSync(store.getChatsDir());
  await expect(
    confirmSessionTranscriptDeletionForLifecycle(store, 'active', parent),
  ).rejects.toThrow(SessionTranscriptDurabilityError);
});

test('a session is archived and comes back with all its files and a name of its own', async () => {
  const transcript = create().note('custom_title', { customTitle: 'Alpha' });
  const { sessionId } = transcript;
  transcript.write(store);
  writeSidecars(sessionId);
  expect(await store.archiveSessions([sessionId, 'x'])).toMatchObject({
    archived: [sessionId],
    notFound: ['x'],
  });
  expect((await store.archiveSessions([sessionId])).alreadyArchived).toEqual([sessionId]);
  // The folder of the active sessions has to be empty, so the sidecars must have left it together
  // with the transcript.
  expect(readdirSync(store.getChatsDir())).toEqual([]);
  // Three messages are the prompt, the answer and the title record.
  expect((await store.loadArchivedSession(sessionId))?.conversation.messages).toHaveLength(3);
  await expect(store.loadArchivedSession(sessionId, { maxBytes: 9 })).rejects.toThrow('too large');

  // While the session is archived, another one takes its title in lower case. Titles are compared
  // without regard to case, so the session comes back as Alpha(1).
  create().note('custom_title', { customTitle: 'alpha' }).write(store);
  expect((await store.unarchiveSessions([sessionId])).unarchived).toEqual([sessionId]);
  expect(SIDECAR_KINDS.every(kind => existsSync(sidecar(kind, sessionId)))).toBe(true);
  expect(await store.getSessionListItem(sessionId)).toMatchObject({ customTitle: 'Alpha(1)' });
});

test('an archive move that can not be finished changes nothing, and a cut one is finished', async () => {
  const transcript = create();
  const { sessionId } = transcript;
  transcript.write(store);
  writeSidecars(sessionId);
  // One destination in the archive is already taken by a foreign file, which makes the move fail
  // for this sidecar.
  const taken = sidecar('promptLedger', sessionId, 'archived');
  mkdirSync(dirname(taken), { recursive: true });
  writeFileSync(taken, 'other');
  // Listed with the obstacle in place, so an equal list afterwards also shows that the foreign
  // file was not removed. The names don't tell where a file lies, hence the check of the active
  // paths below.
  const before = listFiles();
  const { errors } = await store.archiveSessions([sessionId]);
  expect(errors).toMatchObject([
    { error: { message: 'Archive sidecar conflict: destination already exists' } },
  ]);
  expect(listFiles()).toEqual(before);
  expect(SIDECAR_KINDS.every(kind => existsSync(sidecar(kind, sessionId)))).toBe(true);

  rmSync(taken);
  // Imitates a process that ended in the middle of a move: one sidecar is in the archive while the
  // transcript is still active. Unarchiving reports the session as already active, yet brings the
  // sidecar back.
  renameSync(sidecar('worktree', sessionId), sidecar('worktree', sessionId, 'archived'));
  expect((await store.unarchiveSessions([sessionId])).alreadyActive).toEqual([sessionId]);
  expect(existsSync(sidecar('worktree', sessionId))).toBe(true);
});

// The second column is either a key of the texts made in the test or the content itself. The third
// says whether the conflict may be settled without losing a conversation.
test.each([
  ['empty', '', true],
  ['damaged', 'x'.repeat(9000), true],
  ['the beginning of the other', 'beginning', true],
  ['another conversation', 'other', false],
])('of two transcripts, one of which is %s', async (_name, archived, isSettled) => {
  const transcript = create();
  const { sessionId } = transcript;
  const path = transcript.write(store, 'archived');
  // The beginning is rendered before the transcript gets its second turn further down, so it
  // really is a prefix of the active copy. The other text has the same session id but different
  // turns.
  const texts: Record<string, string> = {
    beginning: transcript.toText(),
    other: new TestTranscript(project, sessionId).turn('c', 'd').toText(),
  };
  writeFileSync(path, texts[archived] ?? archived);
  transcript.turn('more', 'still more').write(store);
  // Without the option, two transcripts of one session are an error, even where one of them is
  // worthless.
  expect((await store.archiveSessions([sessionId])).errors).toHaveLength(1);
  const result = await store.archiveSessions([sessionId], { resolveConflicts: true });
  expect(result.resolvedConflicts).toEqual(isSettled ? [sessionId] : []);
  expect(await store.getSessionLocation(sessionId)).toBe(isSettled ? 'archived' : 'conflict');
  if (!isSettled) return;
  // Four messages are both turns, so the longer active copy has won over what lay in the archive.
  expect((await store.loadArchivedSession(sessionId))?.conversation.messages).toHaveLength(4);
  // Two files are left although the session now has a single place, so settling does not simply
  // end with one file.
  expect(listFiles()).toHaveLength(2);
});

test('only the files that were looked at are maintained', async () => {
  const transcript = create();
  const { sessionId } = transcript;
  const path = transcript.write(store);
  const snapshot = await resolveMaintainableSessionSnapshot(store, sessionId);
  assertMaintainableSessionUnchanged(store, sessionId, snapshot);
  // The same session id, but from another folder and in the archive. The snapshot no longer holds,
  // and the project that the session belongs to can't be told.
  const archivedPath = new TestTranscript('/elsewhere', sessionId)
    .turn('c', 'd')
    .write(store, 'archived');
  const assertUnchanged = () => assertMaintainableSessionUnchanged(store, sessionId, snapshot);
  expect(assertUnchanged).toThrow(SessionTranscriptChangedError);
  await expect(getMaintainableSessionLocation(store, sessionId)).rejects.toMatchObject({
    reason: 'ambiguous_project',
  });
  // Now the transcript from elsewhere is the one left. It belongs to another project, so this
  // store sees no session at all.
  rmSync(path);
  expect(await getMaintainableSessionLocation(store, sessionId)).toBeUndefined();
  // An empty file at the old path counts as an active session again, but it is not the file that
  // the snapshot was taken of, so the old snapshot still fails.
  writeFileSync(path, '');
  rmSync(archivedPath);
  expect(await getMaintainableSessionLocation(store, sessionId)).toBe('active');
  expect(assertUnchanged).toThrow(SessionTranscriptChangedError);
  rmSync(path);
  mkdirSync(path);
  await expect(getMaintainableSessionLocation(store, sessionId)).rejects.toMatchObject({
    reason: 'non_regular',
  });
});

test('a fork has the artifacts of its session, as far as it reaches', async () => {
  const source = new TestTranscript(project).turn('one', 'ONE');
  const sessionId = source.sessionId;
  // The uuid of the answer ONE, the end of the first turn and the point up to which the early fork
  // reaches.
  const atRecordId = source.records.at(-1)!.uuid;
  const artifact = (name: string) => ({
    id: name,
    kind: 'file',
    storage: 'workspace',
    workspacePath: name,
    retention: 'pinned',
  });
  const create = (name: string) => ({
    v: 1,
    sessionId,
    sequence: 1,
    recordedAt: '2026-01-01T00:00:00.000Z',
    changes: [{ action: 'created', artifactId: name, artifact: artifact(name) }],
  });
  // They stand beside the conversation, which goes on from the record before them.
  source.note('session_artifact_event', create('a.txt'));
  // The first artifact record is taken out while the second turn is added, and then put back at
  // index 2. The prompt of the second turn gets ONE as its parent, so the conversation runs past
  // the artifact record instead of through it.
  const aside = source.records.pop()!;
  source.turn('two', 'TWO').note('session_artifact_event', create('b.txt'));
  source.records[2]!.parentUuid = atRecordId;
  source.records.splice(2, 0, aside);
  source.write(store);
  expect((await store.readArtifactSnapshot(sessionId)).snapshot?.artifacts).toHaveLength(2);

  // The record of a.txt stands behind ONE in the file and is not part of the chain, yet it belongs
  // to this fork. That of b.txt comes after the second turn and does not. The pinned artifact
  // arrives as restorable.
  const early = await store.forkSession(sessionId, { atRecordId });
  expect((await store.readArtifactSnapshot(early.sessionId)).snapshot).toMatchObject({
    sessionId: early.sessionId,
    artifacts: [{ workspacePath: 'a.txt', retention: 'restorable' }],
  });
  const whole = await store.forkSession(sessionId);
  expect((await store.readArtifactSnapshot(whole.sessionId)).snapshot?.artifacts).toHaveLength(2);
  // No gaps means that every parent link still leads to a record after the copying.
  expect((await store.loadSession(whole.sessionId))?.historyGaps).toEqual([]);
});

// Each row adds an ending behind a complete first turn and names what the fork keeps of it. A
// stopped turn is kept as a whole, whereas a failed or unfinished one is dropped together with its
// prompt.
test.each<[what: string, end: (source: TestTranscript) => void, kept: string[]]>([
  [
    'a command that the user ran',
    it => it.add('user', { subtype: 'notification', message: toMessage('I ran ls') }),
    ['I ran ls'],
  ],
  [
    'a turn that the user has stopped',
    it =>
      it
        .say({ text: 'two' })
        .answer({ functionCall: { id: '1', name: 'x', args: {} } })
        .note('turn_result', { promptId: 'p', state: 'cancelled', endedAt: 1 })
        .add('tool_result', { message: toMessage('stopped') }),
    ['two', 'call', 'turn_result', 'stopped'],
  ],
  [
    'a turn that has failed',
    it =>
      it.say({ text: 'two' }).note('turn_result', { promptId: 'p', state: 'error', endedAt: 1 }),
    [],
  ],
  ['a turn that goes on', it => it.say({ text: 'two' }).useTool('1'), []],
])('a fork after %s', async (_, end, kept) => {
  const source = new TestTranscript(project).turn('one', 'ONE');
  end(source);
  source.write(store);
  const fork = await store.forkSession(source.sessionId);
  const messages = (await store.loadSession(fork.sessionId))?.conversation.messages ?? [];
  // Brings a message down to one word: call for a function call, otherwise its text, or its
  // subtype if it has no text, as with turn_result.
  const texts = messages.map(({ message, subtype }) => {
    const [part] = message?.parts ?? [];
    return part?.functionCall ? 'call' : (part?.text ?? subtype);
  });
  // From its title record on, the fork has records of its own, so the comparison ends there.
  expect(texts.slice(0, texts.indexOf('custom_title'))).toEqual(['one', 'ONE', ...kept]);
});

test('a fork is a session of its own', async () => {
  const source = new TestTranscript(project);
  const id = source.sessionId;
  const backup = { backupFileName: 'x@v1', version: 1, backupTime: '2026-01-01T00:00:00.000Z' };
  // The entry y names a path outside the backup folder. The fork is expected to end up with the
  // files of x and z alone.
  const snapshot = {
    promptId: `${id}########1`,
    timestamp: '2026-01-01T00:00:00.000Z',
    trackedFileBackups: { x: backup, y: { ...backup, backupFileName: '../../y' } },
  };
  // Arguments in the chain are read when their call is reached, so at(-1) is the answer ONE, and
  // index 1 is the title record. The function call at the end has no result, which leaves the last
  // turn unfinished.
  source
    .note('session_source', { sourceType: 'standalone' })
    .note('custom_title', { customTitle: 'Alpha' })
    .note('file_history_snapshot', { snapshots: [snapshot] })
    .turn('one', 'ONE')
    .note('branch_checkpoint', {
      v: 1,
      startExclusiveRecordUuid: source.records[1]?.uuid,
      assistantRecordUuid: source.records.at(-1)?.uuid,
    })
    .note('goal_state', { v: 2, snapshot: { v: 2, goal: { objective: 'win' } } })
    .turn('two', 'TWO')
    .note('ui_telemetry', { uiEvent: { 'event.name': 'x', prompt_id: `${id}########2` } })
    .say({ text: 'unfinished' })
    .answer({ functionCall: { id: '1', name: 'x', args: {} } });
  source.write(store);
  writeSidecars(id);
  // A killed process has noted another file beside its transcript.
  writeFileSync(join(getBackupFolder(id), 'z@v1'), 'z');
  // Has the same prompt id as the snapshot in the transcript, so z has to be joined to that
  // snapshot when the session is forked.
  const [late] = deserializeSnapshots([
    { ...snapshot, trackedFileBackups: { z: { ...backup, backupFileName: 'z@v1' } } },
  ]);
  if (late) noteAddedBackups(id, late);

  const fork = await store.forkSession(id);
  expect(fork.title).toBe('Alpha(1)');
  // The source goes before the fork is read, so everything checked from here on must stand without
  // the files of the source.
  expect(await store.removeSession(id)).toBe(true);
  expect(await store.getSessionListItem(fork.sessionId)).toMatchObject({
    customTitle: 'Alpha(1)',
    sourceType: 'branch',
    sourceId: id,
    parentSessionId: id,
  });
  const data = await store.loadSession(fork.sessionId);
  const messages = data?.conversation.messages ?? [];
  // The source's own title and source records at the beginning are left out, as is the unfinished
  // turn. The fork's versions of them stand at the end.
  expect(messages.map(it => it.subtype ?? it.message?.parts?.[0]?.text)).toEqual([
    'file_history_snapshot',
    'one',
    'ONE',
    'branch_checkpoint',
    'two',
    'TWO',
    'ui_telemetry',
    'custom_title',
    'session_source',
    'parent_session',
    'goal_state',
  ]);
  expect(messages.at(-1)?.systemPayload).toMatchObject({ snapshot: { goal: null } });
  // Copied records keep their uuid, so the reference to the original message carries the same uuid
  // as the copy.
  expect(messages[1]?.forkedFrom).toEqual({ sessionId: id, messageUuid: messages[1]?.uuid });
  // The checkpoint began after the source's title record, which is not copied, so its start
  // becomes null.
  expect(messages[3]?.systemPayload).toMatchObject({ startExclusiveRecordUuid: null });
  expect(data?.fileHistorySnapshots).toMatchObject([{ promptId: `${fork.sessionId}########1` }]);
  expect(readFileSync(fork.filePath, 'utf8')).toContain(`"${fork.sessionId}########2"`);
  expect(data?.fileHistorySnapshots?.[0]?.trackedFileBackups.get('z')).toMatchObject({
    version: 1,
  });
  expect(readdirSync(getBackupFolder(fork.sessionId))).toEqual(['x@v1', 'z@v1']);

  const answer = messages[2]?.uuid ?? '';
  // A fork of a fork, asked to take a title that is in use, gets another number behind the whole
  // title.
  const early = await store.forkSession(fork.sessionId, { name: 'Alpha(1)', atRecordId: answer });
  expect(early.title).toBe('Alpha(1)(1)');
  expect(readFileSync(early.filePath, 'utf8')).not.toContain('two');
  const prompt = messages[1]?.uuid ?? '';
  // A user's prompt is in the middle of a turn, and a fork can't be cut there.
  await expect(store.forkSession(fork.sessionId, { atRecordId: prompt })).rejects.toThrow('end');
  await expect(
    store.forkSession(fork.sessionId, { newSessionId: early.sessionId }),
  ).rejects.toThrow('already');
});

// The rule is stricter than staying inside the folder: a/b would stay inside but is refused as
// well.
test.each(['', '..', 'a/b', '/a'])('a backup can not be named %j', name => {
  expect(() => validatedBackupPath('/folder', name)).toThrow();
});

function toMessage(text: string) {
  return { role: 'user' as const, parts: [{ text }] };
}
