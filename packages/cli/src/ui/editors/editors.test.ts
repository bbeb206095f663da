/*
 * Checks how an editor is chosen, started and waited for, and what becomes of the draft and the
 * terminal when it fails. Fake programs on a replaced PATH stand in for real editors, so the
 * results don't depend on what the machine has installed.
 */
import { existsSync, readdirSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { toStartable } from '@tarn-code/core/ide/externalEditors';
import {
  createFakePrograms,
  type FakePrograms,
} from '@tarn-code/testkit/programs/createFakePrograms';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { buildEditorCommand, getEditorCommand, runEditor } from './editorLaunch.ts';
import { readPreferredEditor } from './preferredEditor.ts';
import { editText } from './useLaunchEditor.ts';

let programs: FakePrograms;
beforeEach(() => {
  programs = createFakePrograms();
  // `findExecutable` and the started processes should see the fake programs only.
  vi.stubEnv('PATH', programs.path);
  // The shell that runs the tests may have its own values here, which would change the expected
  // commands.
  vi.stubEnv('VISUAL', '');
  vi.stubEnv('EDITOR', '');
  vi.stubEnv('SANDBOX', '');
});
afterEach(() => {
  vi.unstubAllEnvs();
  programs.remove();
});

// `VISUAL` wins over `EDITOR`, and macOS heeds neither. "ed -x" is no program by that name, so it
// is split into the program "ed" and the option "-x", with the file last.
test.each([
  ['linux', { EDITOR: 'nano' }, { command: 'nano', args: ['f'] }],
  ['linux', { EDITOR: 'nano', VISUAL: 'ed -x' }, { command: 'ed', args: ['-x', 'f'] }],
  ['linux', {}, { command: 'vi', args: ['f'] }],
  ['darwin', { EDITOR: 'nano' }, { command: 'open', args: ['-W', '-n', '-t', 'f'] }],
  ['win32', {}, { command: 'notepad', args: ['f'] }],
] as const)('on %s with %j', (platform, env, command) => {
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value);
  expect(buildEditorCommand('f', undefined, platform)).toMatchObject(command);
});

test('a preferred editor waits until the file is closed', () => {
  // No such program has been added, so the preferred editor is refused and no other takes its
  // place.
  expect(() => getEditorCommand('windsurf')).toThrow(
    'No available editor found for windsurf. Please install a supported editor or set a different preferredEditor in settings.',
  );
  programs.add('code');
  expect(buildEditorCommand('f', 'vscode')).toMatchObject({ args: ['f', '--wait'] });
});

test('on Windows a path stays one word for the shell', () => {
  // Unquoted, the `&` would end the command for the shell and start another one.
  const editor = { command: 'code.cmd', args: ['a&calc.md'], needsShell: true };
  expect(toStartable(editor)).toEqual({ command: '"code.cmd" "a&calc.md"', args: [] });
});

test('the draft comes back edited, and nothing of it stays on the disk', async () => {
  // Compared before and after, since other folders with this prefix may already be there.
  const folders = () => readdirSync(tmpdir()).filter(name => name.startsWith('tarn-prompt-'));
  const before = folders();
  let used = '';
  const edited = await editText('draft', async file => {
    used = file;
    // The mask leaves only the permission bits: read and write for the owner, nothing for others.
    expect(statSync(file).mode & 0o777).toBe(0o600);
    // Line ends become `\n`, and the last one is dropped because "draft" had none.
    writeFileSync(file, 'draft\r\nand more\r\n');
  });
  expect(edited).toBe('draft\nand more');
  expect(existsSync(used)).toBe(false);
  // A launch that fails must pass its error on and still remove its folder, which the last
  // comparison shows.
  await expect(editText('x', () => Promise.reject(new Error('no')))).rejects.toThrow('no');
  expect(folders()).toEqual(before);
});

test('the terminal is taken back whatever the editor does', () => {
  const terminal = { leave: vi.fn(), enter: vi.fn() };
  programs.add('broken', { exitCode: 1 });
  const run = (command: string) => runEditor({ command, args: ['f'], needsShell: false }, terminal);
  // This program starts and ends with 1, while the next one cannot start at all. Both ways throw,
  // and both must reach `enter`.
  expect(() => run('broken')).toThrow('Editor exited with status 1');
  expect(() => run('missing-editor')).toThrow('ENOENT');
  expect(terminal.leave).toHaveBeenCalledTimes(2);
  expect(terminal.enter).toHaveBeenCalledTimes(2);
});

test('an editor that needs windows is no choice in a container', () => {
  expect(readPreferredEditor('vscode')).toBe('vscode');
  expect(readPreferredEditor('word')).toBeUndefined();
  // The same value is accepted above and refused from here on, while a terminal editor stays
  // allowed.
  vi.stubEnv('SANDBOX', 'docker');
  expect(readPreferredEditor('vscode')).toBeUndefined();
  expect(readPreferredEditor('vim')).toBe('vim');
});
