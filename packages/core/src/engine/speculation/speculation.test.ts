/*
 * Exercises the overlay on real files in a temporary folder, made and removed around each test,
 * along with the verdicts on tool calls and the takeover of work into a conversation. The
 * overlay's tests write into the copy, call applyToReal and then look at what lies on the real
 * disk. The takeover gets a hand-made state and a client that has nothing but addHistory, so no
 * model runs.
 */
import {
  chmodSync,
  existsSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { ApprovalMode } from '../../config/approvalMode.ts';
import type { Content } from '../content/contentTypes.ts';
import { acceptSpeculation, ensureToolResultPairing } from './acceptSpeculation.ts';
import { OverlayFileSystem } from './overlayFileSystem.ts';
import { evaluateToolCall } from './speculationVerdict.ts';

let folder: string;
let overlay: OverlayFileSystem;
const at = (name: string) => join(folder, name);

beforeEach(() => {
  // The overlay reports resolved paths. Where the system's temporary folder is itself a link, they
  // would not equal those from `at`.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'tarn-ahead-')));
  overlay = new OverlayFileSystem(at('overlays'));
});

afterEach(async () => {
  // Also takes back the exit handler that the constructor registered, and copes with a folder that
  // a test has deleted already.
  await overlay.cleanup();
  rmSync(folder, { recursive: true });
});

/**
 * 103 characters, so the reason must be cut: "rm " and 47 of the x's make the 50 that are
 * expected. The table reads it while the module loads, so it has to stand before it.
 */
const LONG = `rm ${'x'.repeat(100)}`;

// The columns are tool, arguments, approval mode, action and reason. The overlay is still empty
// here, which is why a plain `ls` passes.
test.each([
  ['read_file', {}, 'default', 'allow', undefined],
  ['edit', {}, 'auto-edit', 'redirect', 'write_tool:edit'],
  ['write_file', {}, 'yolo', 'redirect', 'write_tool:write_file'],
  ['edit', {}, 'default', 'boundary', 'write_tool_no_auto:edit'],
  ['edit', {}, 'plan', 'boundary', 'write_tool_no_auto:edit'],
  ['run_shell_command', { command: 'ls' }, 'default', 'allow', undefined],
  ['run_shell_command', { command: 'ls', is_background: true }, 'yolo', 'boundary', 'shell:ls'],
  ['run_shell_command', { command: 'tail -f a &' }, 'yolo', 'boundary', 'shell:tail -f a &'],
  ['run_shell_command', { command: LONG }, 'yolo', 'boundary', `shell:${LONG.slice(0, 50)}`],
  ['run_shell_command', {}, 'yolo', 'boundary', 'shell:empty'],
  ['web_fetch', {}, 'yolo', 'boundary', 'denied_tool:web_fetch'],
  ['mcp__a__b', {}, 'yolo', 'boundary', 'unknown_tool:mcp__a__b'],
] as const)('%s %j in %s: %s', async (name, args, mode: ApprovalMode, action, reason) => {
  const verdict = await evaluateToolCall(name, args, overlay, mode, folder);
  expect(verdict).toEqual({ action, ...(reason && { reason }) });
});

test('what would see the old files stops the work', async () => {
  await overlay.writeTextFile({ path: at('src/a.txt'), content: 'new' });
  const judge = async (name: string, args: object) =>
    (await evaluateToolCall(name, { ...args }, overlay, 'yolo', folder)).action;
  // The same call passed in the table above. It runs in the folder that holds src/a.txt, whose new
  // text is only in the overlay.
  expect(await judge('run_shell_command', { command: 'ls' })).toBe('boundary');
  expect(await judge('grep_search', { pattern: 'x' })).toBe('boundary');
  expect(await judge('glob', { pattern: '*', path: 'src' })).toBe('boundary');
  // No changed file lies under docs, so a search there can't miss one.
  expect(await judge('glob', { pattern: '*', path: 'docs' })).toBe('allow');
  // Reading a single file goes through the overlay, which leads to the copy.
  expect(await judge('read_file', { file_path: 'src/a.txt' })).toBe('allow');
});

test('files keep their form, and all of them are written or none', async () => {
  // A byte order mark and a CRLF line end, both of which have to survive a write of plain 'two\n'.
  writeFileSync(at('run.sh'), '\ufeffone\r\n');
  chmodSync(at('run.sh'), 0o750);
  const { _meta } = await overlay.readTextFile({ path: at('run.sh') });
  // The _meta from the read carries the form of the file back into the write.
  await overlay.writeTextFile({ path: at('run.sh'), content: 'two\n', ...(_meta && { _meta }) });
  await overlay.writeTextFile({ path: at('new/b.txt'), content: 'b' });
  expect(statSync(overlay.folder).mode & 0o777).toBe(0o700);
  expect((await overlay.readTextFile({ path: at('new/b.txt') })).content).toBe('b');

  writeFileSync(at('run.sh'), 'mine');
  await expect(overlay.applyToReal()).rejects.toThrow('has changed');
  // Every file is compared before the first is written, so the conflict in run.sh keeps even the
  // folder of b.txt from being made.
  expect(() => statSync(at('new'))).toThrow('ENOENT');
  // The comparison is by content, not by time, so putting the old bytes back ends the conflict.
  writeFileSync(at('run.sh'), '\ufeffone\r\n');
  expect(await overlay.applyToReal()).toEqual([at('run.sh'), at('new/b.txt')]);
  expect(readFileSync(at('run.sh'), 'utf8')).toBe('\ufefftwo\r\n');
  expect(statSync(at('run.sh')).mode & 0o777).toBe(0o750);
});

test('only a regular file with one name has a copy, as long as there is room', async () => {
  const hasRoom = (name: string, bytes = 1) => overlay.hasRoomFor(at(name), bytes);
  writeFileSync(at('a.txt'), 'a');
  writeFileSync(at('large.txt'), Buffer.alloc(9 * MEGABYTE));
  writeFileSync(at('shared.txt'), 'a');
  // A second name raises the link count of shared.txt to 2.
  linkSync(at('shared.txt'), at('other-name.txt'));
  expect(await hasRoom('a.txt')).toBe(true);
  expect(await hasRoom('new/b.txt', 11 * MEGABYTE)).toBe(false);
  // The file is not copied yet, so its size on disk counts: 9 + 2 = 11 MB, over the limit of 10.
  expect(await hasRoom('large.txt', 2 * MEGABYTE)).toBe(false);
  expect(await hasRoom('shared.txt')).toBe(false);
  expect(await hasRoom('.')).toBe(false);
  // From here on the copy takes up 9 MB of the room, so 2 MB more for the tiny a.txt are too many.
  await overlay.writeTextFile({ path: at('large.txt'), content: 'x'.repeat(9 * MEGABYTE) });
  expect(await hasRoom('a.txt', 2 * MEGABYTE)).toBe(false);
});

/**
 * May stand below its uses, because the test bodies run after the module has loaded.
 */
const MEGABYTE = 1024 * 1024;

test('work is not taken over where its place, or its text, is another one by now', async () => {
  mkdirSync(at('outside'));
  await overlay.writeTextFile({ path: at('src/a.txt'), content: 'new' });
  // src did not exist at the write. Now src/a.txt resolves to outside/a.txt, which is no longer
  // the recorded path.
  symlinkSync(at('outside'), at('src'));
  await expect(overlay.applyToReal()).rejects.toThrow('has changed');
  expect(readdirSync(at('outside'))).toEqual([]);
  rmSync(at('src'));
  // With the copy gone, the file would look unchanged and be left out silently if the overlay did
  // not remember that it was written.
  rmSync(overlay.folder, { recursive: true });
  await expect(overlay.applyToReal()).rejects.toThrow('has been deleted');
  expect(existsSync(at('src'))).toBe(false);
});

const entry = (role: Content['role'], ...parts: NonNullable<Content['parts']>): Content => ({
  role,
  parts,
});
const prompt = entry('user', { text: 'do it' });
const call = { functionCall: { id: '1', name: 'edit', args: {} } };

test('a conversation that can not take the work leaves the files as they were', async () => {
  writeFileSync(at('a.txt'), 'old');
  await overlay.writeTextFile({ path: at('a.txt'), content: 'new' });
  await overlay.writeTextFile({ path: at('new/folder/b.txt'), content: 'new' });
  // Applied in this order, b.txt records `new` as its highest missing folder and c.txt records
  // none. Undone in reverse, c.txt goes first, so `new` is empty when its turn comes.
  await overlay.writeTextFile({ path: at('new/c.txt'), content: 'new' });
  const state = { startTime: Date.now(), messages: [prompt], overlayFs: overlay };
  const client = {
    addHistory: () => {
      throw new Error('No room.');
    },
  };
  const speculation = { ...state, status: 'finished' as const };
  await expect(acceptSpeculation(speculation, client)).rejects.toThrow('No room.');
  expect(readFileSync(at('a.txt'), 'utf8')).toBe('old');
  expect(existsSync(at('new'))).toBe(false);
  // The overlay's folder is gone after a failed takeover too.
  expect(() => statSync(overlay.folder)).toThrow('ENOENT');
  expect(speculation.status).toBe('finished');
});

test('results that the model has not read stay for the next request', async () => {
  const answer = { functionResponse: { id: '1', name: 'edit', response: { output: 'Done.' } } };
  const messages = [prompt, entry('model', call), entry('user', answer)];
  const added: Content[] = [];
  const client = { addHistory: (content: Content) => void added.push(content) };
  // A start in the future would make the saved time negative; 0 is expected instead.
  const state = { startTime: Date.now() + 1000, messages, status: 'stopped' as const };
  const accepted = await acceptSpeculation(state, client);
  // The entry with the result is held back from the history, but is still among the messages that
  // are returned.
  expect(added).toEqual(messages.slice(0, 2));
  expect(accepted).toMatchObject({ messages, filesApplied: [], timeSavedMs: 0 });
});

test('no call is taken over without its answer', () => {
  const said = { text: 'I will.' };
  expect(ensureToolResultPairing([])).toEqual([]);
  // An entry that held nothing but the unanswered call goes as a whole; one with text, as in the
  // next case, keeps the text.
  expect(ensureToolResultPairing([prompt, entry('model', call)])).toEqual([prompt]);
  expect(ensureToolResultPairing([prompt, entry('model', said, call)])).toEqual([
    prompt,
    entry('model', said),
  ]);
  // Here the conversation went on after the call, so the call stays and an answer with its id is
  // put in between, as the third entry.
  const [, , answer] = ensureToolResultPairing([
    prompt,
    entry('model', call),
    entry('model', said),
  ]);
  expect(answer?.parts?.[0]?.functionResponse?.id).toBe('1');
});
