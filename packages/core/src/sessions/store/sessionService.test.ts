/*
 * Runs SessionService against real files in a temporary home. TestTranscript builds the records
 * and its write puts them in the store's active folder, or in the archived one when told so; the
 * service is then asked what it finds there. Home, project path and store are made anew for each
 * test, so the sessions of one do not reach another. The last test needs no store and checks the
 * text helpers of the search directly.
 */
import { mkdtempSync, rmSync, symlinkSync, truncateSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SessionWriterConflictError } from '../lock/writerErrors.ts';
import { TestTranscript } from '../testTranscripts.ts';
import { buildSearchSnippet, indexOfCaseInsensitive } from './contentSearch.ts';
import { getSessionFilePath } from './sessionPaths.ts';
import { SessionService } from './sessionService.ts';

let home: string;
let project: string;
let store: SessionService;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'store-'));
  vi.stubEnv('TARN_HOME', home);
  project = join(home, 'project');
  store = new SessionService(project, { runtimeBaseDir: home });
});

afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

const create = (cwd = project) => new TestTranscript(cwd);

test('all pages together give each session once, the newest first', async () => {
  const ids: string[] = [];
  for (let n = 0; n < 9; n++) {
    const path = create().turn(`prompt ${n}`, 'answer').write(store);
    // Three of them share a moment, and one page.
    const time = 1000 + Math.min(n, 6);
    // The file's time decides the order: n = 0 to 5 get 1000 to 1005, while 6, 7 and 8 all get
    // 1006. Without this the order would depend on how fast the files were written.
    utimesSync(path, time, time);
    ids.push(path);
  }
  // Three things that must not become items: a session of another folder, an empty transcript and
  // a link to itself that cannot be opened. The page lengths below add up to nine and leave no
  // place for them.
  create('/elsewhere').turn('x', 'y').write(store);
  writeFileSync(getSessionFilePath(store.storage, create().sessionId), '');
  const loop = getSessionFilePath(store.storage, create().sessionId);
  symlinkSync(loop, loop);

  const pages: string[][] = [];
  let cursor: number | undefined;
  do {
    const page = await store.listSessions({ size: 2, ...(cursor !== undefined && { cursor }) });
    pages.push(page.items.map(({ prompt }) => prompt));
    expect(page.hasMore).toBe(page.nextCursor !== undefined);
    cursor = page.nextCursor;
  } while (cursor !== undefined);
  // With size 2 the first page still holds 3, since sessions of the same time are not split
  // between pages. After prompts 6, 7 and 8 come 5 and 4, 3 and 2, 1 and 0: 3 + 2 + 2 + 2 = 9.
  expect(pages.map(page => page.length)).toEqual([3, 2, 2, 2]);
  expect(pages[0]?.toSorted()).toEqual(['prompt 6', 'prompt 7', 'prompt 8']);
  expect(pages.flat().slice(3)).toEqual([5, 4, 3, 2, 1, 0].map(n => `prompt ${n}`));
});

const goal = (objective: string | null) => ({
  v: 2,
  snapshot: { v: 2, goal: objective && { objective } },
});

test.each([
  [
    'the first prompt that shows something',
    (it: TestTranscript) =>
      it
        .add('user', { subtype: 'notification', message: { role: 'user', parts: [{ text: 'n' }] } })
        .add('user', {
          message: { role: 'user', parts: [{ text: 'x' }] },
          systemPayload: { displayText: '' },
        })
        .say({ text: '  fix\n the  \u001b[31mbug ' }),
    { prompt: 'fix the bug' },
  ],
  [
    'a title, and who made it',
    (it: TestTranscript) =>
      it
        .note('session_source', { sourceType: 'side_task', sourceId: '7' })
        .note('parent_session', { parentSessionId: 'p' })
        .note('custom_title', { customTitle: 'Alpha', titleSource: 'manual' })
        .note('goal_state', goal('not shown')),
    { customTitle: 'Alpha', titleSource: 'manual', sourceId: '7', parentSessionId: 'p' },
  ],
  [
    'its goal',
    (it: TestTranscript) => it.note('goal_state', goal('win')),
    { goalObjective: 'win' },
  ],
  [
    'a goal that is over',
    (it: TestTranscript) => it.note('goal_state', goal('win')).note('goal_state', goal(null)),
    { goalObjective: 'win' },
  ],
  [
    'a goal that is out of the first records',
    (it: TestTranscript) => {
      for (let n = 0; n < 60; n++) it.note('ui_telemetry', {});
      return it.note('goal_state', goal('win'));
    },
    { goalObjective: 'win' },
  ],
  [
    'a goal that was ended behind long first records',
    (it: TestTranscript) =>
      it
        .note('goal_state', goal('win'))
        .note('at_command', { message: 'x'.repeat(2 ** 21) })
        .note('goal_state', goal(null)),
    { goalObjective: 'win' },
  ],
  [
    'the first prompt behind long answers',
    (it: TestTranscript) =>
      it.answer({ text: 'x' }).useTool('1', 'x'.repeat(90_000)).turn('a', 'b'),
    { prompt: 'a' },
  ],
])('a session is labelled with %s', async (_name, fill, expected) => {
  const transcript = fill(create());
  transcript.write(store);
  const item = await store.getSessionListItem(transcript.sessionId);
  // An undefined item spreads to nothing, so a session that is not found fails here on its missing
  // sessionId.
  expect({ goalObjective: undefined, ...item }).toMatchObject({
    sessionId: transcript.sessionId,
    isArchived: false,
    ...expected,
  });
});

test('a session is found where it is', async () => {
  const transcript = create().turn('a', 'b');
  const { sessionId } = transcript;
  expect(await store.getSessionLocation(sessionId)).toBeUndefined();
  transcript.write(store, 'archived');
  expect(await store.getSessionLocation(sessionId)).toBe('archived');
  expect(await store.sessionExists(sessionId)).toBe(false);
  // The same id now lies in both folders. getSessionLocation reports that as a conflict, while the
  // lookup by id rejects instead of choosing one.
  const activePath = transcript.write(store);
  expect(await store.getSessionLocation(sessionId)).toBe('conflict');
  await expect(store.findSessionIdIgnoringCase(sessionId)).rejects.toMatchObject({
    candidateSessionId: sessionId,
  });
  // Emptied, the active file no longer counts as a session though it still exists, so the archived
  // one is found again.
  truncateSync(activePath);
  expect(await store.getSessionLocation(sessionId)).toBe('archived');
  expect(await store.getSessionLocation('../../x')).toBeUndefined();
  expect(await store.getSessionInfoCounts()).toEqual({
    active: 0,
    archived: 1,
    total: 1,
    truncated: true,
  });
});

test('a torn first line does not hide the session behind it', async () => {
  const transcript = create().turn('a', 'b');
  const { sessionId } = transcript;
  const path = transcript.write(store);
  // The first line breaks off inside a key and cannot be parsed, so the head must come from a
  // record after it. Renaming depends on that too, as it looks for the head before it writes.
  writeFileSync(path, `{"uuid":"x","sessio\n${transcript.toText()}`);
  expect(await store.getSessionLocation(sessionId)).toBe('active');
  expect(await store.sessionExists(sessionId)).toBe(true);
  expect(await store.renameSession(sessionId, 'Found', 'manual')).toBe(true);
});

test('an id is found whatever the case of its letters', async () => {
  const transcript = create().turn('a', 'b');
  const { sessionId } = transcript;
  const upperId = sessionId.toUpperCase();
  const path = transcript.write(store);
  expect(await store.findSessionIdIgnoringCase(upperId)).toBe(sessionId);
  // Now two transcripts have ids that differ in case alone. Even the exactly written id is refused
  // then, and no candidate is named.
  new TestTranscript(project, upperId).turn('c', 'd').write(store);
  await expect(store.findSessionIdIgnoringCase(sessionId)).rejects.toMatchObject({
    reason: 'case_conflict',
    candidateSessionId: undefined,
  });
  rmSync(getSessionFilePath(store.storage, upperId));
  // One file name still matches, but nothing in the file tells whose session it is. The lookup
  // rejects, because undefined would say that there is no such session.
  writeFileSync(path, 'damaged');
  await expect(store.findSessionIdIgnoringCase(upperId)).rejects.toMatchObject({
    reason: 'unreadable_transcript',
  });
});

test('a session of a worktree belongs to the project, however that is reached', async () => {
  symlinkSync(project, join(home, 'link'));
  create(join(project, '.tarn', 'worktrees', 'w', 'src'))
    .turn('in a worktree', '')
    .write(store);
  create(join(home, 'link')).turn('by a link', '').write(store);
  create('/.tarn/worktrees/w').turn('of nobody', '').write(store);
  const { items } = await store.listSessions();
  expect(items.map(({ prompt }) => prompt).toSorted()).toEqual(['by a link', 'in a worktree']);
});

test('renaming keeps the conversation whole, and never disturbs a running session', async () => {
  const transcript = create().turn('a', 'b');
  const { sessionId } = transcript;
  const path = transcript.write(store);
  expect(await store.renameSession(sessionId, 'Bug ä', 'manual')).toBe(true);
  const messages = (await store.loadSession(sessionId))?.conversation.messages;
  // The title is a record of its own whose parent is the last record before it, so loading gives
  // the two messages and then the title. With a wrong parent the chain would lose the
  // conversation.
  expect(messages?.map(({ subtype }) => subtype)).toEqual([undefined, undefined, 'custom_title']);
  expect(await store.findSessionsByTitle(' BUG Ä')).toMatchObject([{ filePath: path }]);
  expect(await store.findSessionsByTitle('ug')).toHaveLength(1);

  const lease = await store.acquireSessionWriterLease(sessionId);
  await expect(store.renameSession(sessionId, 'x', 'manual')).rejects.toThrow(
    SessionWriterConflictError,
  );
  await lease.appendJsonLine({ still: 'mine' });
  await lease.release();
  // No transcript was written for this id. The head is looked for before a lease is taken, so the
  // answer is false and not an error.
  expect(await store.renameSession(create().sessionId, 'x', 'manual')).toBe(false);
});

test('the search sees what a reader sees', async () => {
  const transcript = create()
    .say({ text: 'Where is the\n  ΟΔΟΣ?' })
    .useTool('1', 'secret')
    .answer({ text: 'hidden', thought: true }, { text: 'over there' });
  transcript.write(store);
  const find = async (query: string) =>
    (await store.searchSessionContent(query)).map(({ snippet }) => snippet);
  // The line break and its spaces count as one space, and case is ignored in Greek too, where
  // capital sigma has another small form at the end of a word.
  expect(await find('the οδος')).toEqual(['Where is the ΟΔΟΣ?']);
  expect(await find('over  there')).toEqual(['over there']);
  for (const query of ['secret', 'hidden', 'read_file', ' ']) expect(await find(query)).toEqual([]);
});

test('places in a text are those of the text as it is written', () => {
  // Lowercasing makes two code units of each İ, so x stands at 4 in the lowered text but at 2 in
  // the written one. In the next line the emoji takes units 0 and 1 and the space unit 2, hence 3.
  expect(indexOfCaseInsensitive('İİx', 'x')).toBe(2);
  expect(indexOfCaseInsensitive('😀 Aß', 'aß')).toBe(3);
  const text = `${'😀'.repeat(80)}match${'😀'.repeat(80)}`;
  const snippet = buildSearchSnippet(` ${text}`, 'match', 161);
  // encodeURIComponent throws on half of a surrogate pair, so this fails when the snippet is cut
  // through an emoji.
  expect(() => encodeURIComponent(snippet)).not.toThrow();
  expect(snippet).toMatch(/^\.\.\.😀.*match.*😀\.\.\.$/u);
});
