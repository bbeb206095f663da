import {
  chmodSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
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
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'tarn-ahead-')));
  overlay = new OverlayFileSystem(at('overlays'));
});

afterEach(async () => {
  await overlay.cleanup();
  rmSync(folder, { recursive: true });
});

const LONG = `rm ${'x'.repeat(100)}`;

test.each([
  ['read_file', {}, 'default', 'allow', undefined],
  ['edit', {}, 'auto-edit', 'redirect', 'write_tool:edit'],
  ['write_file', {}, 'yolo', 'redirect', 'write_tool:write_file'],
  ['edit', {}, 'default', 'boundary', 'write_tool_no_auto:edit'],
  ['edit', {}, 'plan', 'boundary', 'write_tool_no_auto:edit'],
  ['run_shell_command', { command: 'ls' }, 'default', 'allow', undefined],
  ['run_shell_command', { command: 'ls', is_background: true }, 'yolo', 'boundary', 'shell:ls'],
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
  expect(await judge('run_shell_command', { command: 'ls' })).toBe('boundary');
  expect(await judge('grep_search', { pattern: 'x' })).toBe('boundary');
  expect(await judge('glob', { pattern: '*', path: 'src' })).toBe('boundary');
  expect(await judge('glob', { pattern: '*', path: 'docs' })).toBe('allow');
  expect(await judge('read_file', { file_path: 'src/a.txt' })).toBe('allow');
});

test('files keep their form, and all of them are written or none', async () => {
  writeFileSync(at('run.sh'), '\ufeffone\r\n');
  chmodSync(at('run.sh'), 0o750);
  const { _meta } = await overlay.readTextFile({ path: at('run.sh') });
  await overlay.writeTextFile({ path: at('run.sh'), content: 'two\n', ...(_meta && { _meta }) });
  await overlay.writeTextFile({ path: at('new/b.txt'), content: 'b' });
  expect(statSync(overlay.folder).mode & 0o777).toBe(0o700);
  expect((await overlay.readTextFile({ path: at('new/b.txt') })).content).toBe('b');

  writeFileSync(at('run.sh'), 'mine');
  await expect(overlay.applyToReal()).rejects.toThrow('has changed');
  expect(() => statSync(at('new'))).toThrow('ENOENT');
  writeFileSync(at('run.sh'), '\ufeffone\r\n');
  expect(await overlay.applyToReal()).toEqual([at('run.sh'), at('new/b.txt')]);
  expect(readFileSync(at('run.sh'), 'utf8')).toBe('\ufefftwo\r\n');
  expect(statSync(at('run.sh')).mode & 0o777).toBe(0o750);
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
  await overlay.writeTextFile({ path: at('b.txt'), content: 'new' });
  const state = { startTime: Date.now(), messages: [prompt], overlayFs: overlay };
  const client = {
    addHistory: () => {
      throw new Error('No room.');
    },
  };
  const speculation = { ...state, status: 'finished' as const };
  await expect(acceptSpeculation(speculation, client)).rejects.toThrow('No room.');
  expect(readFileSync(at('a.txt'), 'utf8')).toBe('old');
  expect(() => statSync(at('b.txt'))).toThrow('ENOENT');
  expect(() => statSync(overlay.folder)).toThrow('ENOENT');
  expect(speculation.status).toBe('finished');
});

test('no call is taken over without its answer', () => {
  const said = { text: 'I will.' };
  expect(ensureToolResultPairing([])).toEqual([]);
  expect(ensureToolResultPairing([prompt, entry('model', call)])).toEqual([prompt]);
  expect(ensureToolResultPairing([prompt, entry('model', said, call)])).toEqual([
    prompt,
    entry('model', said),
  ]);
  const [, , answer] = ensureToolResultPairing([
    prompt,
    entry('model', call),
    entry('model', said),
  ]);
  expect(answer?.parts?.[0]?.functionResponse?.id).toBe('1');
});
