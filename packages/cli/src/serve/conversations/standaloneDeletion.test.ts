/*
 * Lays conversations on the disk, together with the journal records of deletions that were cut
 * off, has them settled, and looks at what is left. Each test starts from the `conversations` and
 * `warnings` that `beforeEach` builds anew, and the helpers read both when they are called. A test
 * first makes a conversation, then writes its records, then moves or removes the folder, and only
 * then settles. A line in `warnings` stands for a deletion that could not be settled. The last
 * test leaves deletions aside and checks what guards the root folder.
 */
import { randomUUID } from 'node:crypto';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { TestTranscript } from '@tarn-code/core/sessions/testTranscripts';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { beforeEach, expect, test } from 'vitest';
import { ArchiveCoordinator } from '../sessions/archiveCoordinator.ts';
import { storedSessions } from '../sessions/storedSessions.ts';
import type { WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';
import { ConversationFolders } from './conversationFolders.ts';
import type { Conversations } from './conversationRuntime.ts';
import { ConversationWorkspace } from './conversationWorkspace.ts';
import { type DeletionPhase, StandaloneDeletionJournal } from './deletionJournal.ts';
import { createRecord, StandaloneDeletions } from './standaloneDeletion.ts';

useTestHome();

let conversations: Conversations;
let warnings: string[];

beforeEach(async () => {
  warnings = [];
  const journal = new StandaloneDeletionJournal(Storage.getGlobalTarnDir());
  await journal.ensureJournalDirectory();
  const workspace = await ConversationWorkspace.open(Storage.getConversationRoot());
  // Only a few members of a runtime are given, hence the cast. No session counts as live until a
  // test replaces `hasSession`.
  const runtime = {
    workspaceCwd: workspace.root.canonicalRoot,
    sessionRuntimeBaseDir: Storage.getGlobalTarnDir(),
    bridge: { hasSession: () => false, markSessionCatalogChanged() {} },
  } as unknown as WorkspaceRuntime;
  const ownership = { isLost: false, release: async () => {} };
  const folders = new ConversationFolders(workspace);
  conversations = { runtime, workspace, journal, folders, ownership };
});

/** A conversation with one file, as it lies on the disk. */
async function makeConversation({ hasTranscript = true, parentId = '' } = {}) {
  const { workspace, runtime } = conversations;
  const { identity } = await workspace.prepareStandaloneDirectory(randomUUID());
  const { storageSessionId: id, canonicalPath: folder } = identity;
  writeFileSync(join(folder, 'file'), 'x');
  const transcript = new TestTranscript(folder, id);
  // `findDescendants` and `isOrphan` follow a parent id only where `isConversation` says no, so a
  // started session needs another source type than a conversation.
  transcript.note('session_source', { sourceType: parentId ? 'sub_session' : 'standalone' });
  if (parentId) transcript.note('parent_session', { parentSessionId: parentId });
  transcript.turn('Hi', 'Hello');
  // The transcript decides which way a deletion is settled: with it the folder comes back, without
  // it the folder goes.
  if (hasTranscript) transcript.write(storedSessions(runtime));
  const note = async (...phases: DeletionPhase[]) => {
    for (const phase of phases) {
      const write = phase === 'prepared' ? 'writePrepared' : 'writeStaged';
      await conversations.journal[write](createRecord(id, phase, identity), workspace.root);
    }
  };
  return { id, folder, identity, note };
}

/**
 * A new instance knows nothing of earlier failures, like a daemon that has just started. Warnings
 * and errors end up in the same list.
 */
const createDeletions = () => {
  const warn = (line: string) => void warnings.push(line);
  const log = { debug() {}, info() {}, warn, error: warn };
  return new StandaloneDeletions(new ArchiveCoordinator(), log);
};
const settle = () => createDeletions().reconcilePendingDeletions(conversations);
const listRecords = () => readdirSync(join(Storage.getConversationsDir(), 'deletions'));

// The columns are the records written, where the folder lies, whether the transcript is there, and
// whether all must be whole at the end. In the second row the folder is already staged with only
// `prepared` on record, because `deletePrepared` moves the folder before it writes the second
// record.
test.each<[string, DeletionPhase[], 'normal' | 'staged' | 'gone', boolean, boolean]>([
  ['before the folder was touched', ['prepared'], 'normal', true, true],
  ['while the folder was set aside', ['prepared'], 'staged', true, true],
  ['before the transcript was deleted', ['prepared', 'staged'], 'staged', true, true],
  ['before the folder was deleted', ['prepared', 'staged'], 'staged', false, false],
  ['before the journal was cleared', ['prepared'], 'gone', false, false],
])('a deletion that was cut off %s', async (_name, phases, place, hasTranscript, isWhole) => {
  const { id, folder, identity, note } = await makeConversation({ hasTranscript });
  await note(...phases);
  if (place === 'staged') await conversations.workspace.stageStandaloneDirectory(id, identity);
  if (place === 'gone') rmSync(folder, { recursive: true });
  await settle();
  expect(warnings).toEqual([]);
  expect(existsSync(join(folder, 'file'))).toBe(isWhole);
  // Counting the entries of the root also finds a folder left there under another name: one entry
  // if the conversation came back, none if it went.
  expect(readdirSync(Storage.getConversationRoot())).toHaveLength(isWhole ? 1 : 0);
  expect(listRecords()).toEqual([]);
});

test('sessions that a conversation has started go with it, also after a power cut', async () => {
  const parent = await makeConversation();
  const child = await makeConversation({ parentId: parent.id });
  const grandchild = await makeConversation({ parentId: child.id });
  const others = await makeConversation();
  const { bridge } = conversations.runtime;
  // No client is connected, so the prompt alone has to make the session busy.
  const atWork = { clientCount: 0, hasActivePrompt: true };
  // `Object.assign` changes the bridge itself, so replacing `live.hasSession` further down also
  // reaches the code under test.
  const live = Object.assign(bridge, {
    hasSession: (id: string) => id === grandchild.id,
    getSessionSummary: () => atWork,
    getPendingPrompts: () => [],
  });
  const remove = () => createDeletions().deleteMany(conversations, [parent.id]);
  // Only the grandchild works, yet nothing is deleted: all descendants are closed before the first
  // record is written. The failure comes back in `errors` and does not reject the call.
  expect((await remove()).errors).toMatchObject([{ code: 'session_busy' }]);
  live.hasSession = () => false;

  // Cut off when only the first transcript was gone.
  await grandchild.note('prepared');
  await child.note('prepared');
  await storedSessions(conversations.runtime).removeSession(parent.id);
  await settle();
  // The order of settling does not matter. From the grandchild, `isOrphan` either finds the child
  // gone already or walks on to the missing parent.
  expect([child, grandchild, others].map(({ folder }) => existsSync(folder))).toEqual([
    false,
    false,
    true,
  ]);
  expect(await remove()).toMatchObject({ notFound: [parent.id] });
});

test('deletions that nobody can settle keep no other one from being settled', async () => {
  // As many as `MAX_SETTLED`, so they can fill a whole round. In an order by name, a leading 0
  // puts them before ids that start with 1 to f.
  const damaged = Array.from({ length: 32 }, () => randomUUID().replace(/^./, '0'));
  for (const id of damaged) {
    const path = join(Storage.getConversationsDir(), 'deletions', `${id}.prepared.json`);
    writeFileSync(path, 'damaged', { mode: 0o600 });
  }
  const { id, folder, identity, note } = await makeConversation({ hasTranscript: false });
  await note('prepared', 'staged');
  await conversations.workspace.stageStandaloneDirectory(id, identity);
  const deletions = createDeletions();
  // Both rounds need the same instance, since it remembers what is stuck. The second one asks the
  // journal for 32 + 32 ids and passes over those that failed.
  for (let round = 0; round < 2; round++) await deletions.reconcilePendingDeletions(conversations);
  expect(existsSync(folder)).toBe(false);
  expect(listRecords()).toHaveLength(32);
  // One warning for each damaged record, as a stuck one is not tried again.
  expect(warnings).toHaveLength(32);
});

test('what has come to the place of a folder is never deleted', async () => {
  const { id, folder, identity, note } = await makeConversation({ hasTranscript: false });
  await note('prepared', 'staged');
  // The old folder is moved and not removed, so its inode stays in use and the new folder cannot
  // be given the same one.
  renameSync(folder, `${folder}-old`);
  mkdirSync(folder, { mode: 0o700 });
  writeFileSync(join(folder, 'precious'), 'x');
  await settle();
  expect(warnings).toHaveLength(1);
  expect(existsSync(join(folder, 'precious'))).toBe(true);
  const inspected = await conversations.workspace.inspectStandaloneDirectory(id, identity);
  expect(inspected.status).toBe('compromised');

  const target = join(Storage.getConversationRoot(), 'target');
  renameSync(folder, target);
  symlinkSync(target, folder);
  // No identity is passed here, so the link itself has to be the reason for the refusal, although
  // it leads to a real folder.
  expect((await conversations.workspace.inspectStandaloneDirectory(id)).status).toBe('compromised');
});

test('nobody else may enter the folder of all conversations, and it stays the same one', async () => {
  const { workspace } = conversations;
  const root = Storage.getConversationRoot();
  // A random id has no folder, so what is thrown can only concern the root.
  const inspect = () => workspace.inspectStandaloneDirectory(randomUUID());
  chmodSync(root, 0o750);
  await expect(inspect()).rejects.toMatchObject({ scope: 'root', reason: 'wrong_mode' });
  renameSync(root, `${root}-old`);
  // The new root has the right mode, which leaves its identity as the only difference.
  mkdirSync(root, { mode: 0o700 });
  await expect(inspect()).rejects.toMatchObject({ scope: 'root', reason: 'identity_changed' });
});
