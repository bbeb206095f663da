import { execFileSync } from 'node:child_process';
import { chmodSync } from 'node:fs';
import { join } from 'node:path';
import { createTestHome, type TestHome } from '@tarn-code/testkit/homes/createTestHome';
import { projectFolder } from '@tarn-code/testkit/projectFolder';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { detectTerminal, getVSCodeStyleConfigDir } from './hostEditor.ts';
import { addNewlineBindings, createBinding } from './keyBindings.ts';
import { configureEditor } from './terminalSetup.ts';

let home: TestHome;
beforeEach(() => {
  home = createTestHome({ git: false });
});
afterEach(() => {
  vi.unstubAllEnvs();
  home.remove();
});

test.each([
  [{ CURSOR_TRACE_ID: 'x', TERM_PROGRAM: 'vscode' }, 'cursor'],
  [{ VSCODE_GIT_ASKPASS_MAIN: '/opt/Windsurf/askpass' }, 'windsurf'],
  [{ TERM_PRODUCT: 'TRAE' }, 'trae'],
  [{ VSCODE_GIT_IPC_HANDLE: 'x' }, 'vscode'],
])('%o', async (env, editor) => expect(await detectTerminal(env)).toBe(editor));

test('an editor without variables is found among the programs above', async () => {
  const script = `${home.home}/code`;
  const probe = `${home.home}/probe.ts`;
  const module = new URL('./hostEditor.ts', import.meta.url).pathname;
  home.write(
    probe,
    `import { detectTerminal } from '${module}';\nconsole.log(await detectTerminal({}));\n`,
  );
  // The line behind it keeps the shell from making place for the program.
  home.write(script, '#!/bin/sh\n"$@"\nexit 0\n');
  chmodSync(script, 0o755);
  const runner = join(projectFolder, 'scripts', 'runTs.mjs');
  const output = execFileSync(script, [process.execPath, runner, probe], {
    encoding: 'utf8',
    env: home.env,
    cwd: projectFolder,
  });
  expect(output.trim()).toBe('vscode');
});

test('each system has its own place for the key bindings', () => {
  const place = (platform: NodeJS.Platform, env = {}) =>
    getVSCodeStyleConfigDir('Trae', { platform, env, home: '/h' });
  expect(place('darwin')).toBe('/h/Library/Application Support/Trae/User');
  expect(place('linux')).toBe('/h/.config/Trae/User');
  expect(place('win32')).toBeUndefined();
});

const other = { key: 'Shift+Enter', command: 'other', when: 'terminalFocus && x' };
test.each([
  ['', ['shift+enter', 'ctrl+enter'], []],
  ['[\n  { "key": "a" },\n]', ['a', 'shift+enter', 'ctrl+enter'], []],
  [JSON.stringify([other]), ['Shift+Enter', 'ctrl+enter'], ['shift+enter']],
  [
    JSON.stringify([{ ...other, when: '!terminalFocus' }, createBinding('ctrl+enter')]),
    ['Shift+Enter', 'ctrl+enter', 'shift+enter'],
    [],
  ],
  // Only takes what the editor does by default away.
  [
    JSON.stringify([{ key: 'shift+enter', command: '-other' }]),
    ['shift+enter', 'shift+enter', 'ctrl+enter'],
    [],
  ],
])('bindings join %s', (text, keys, takenKeys) => {
  const change = addNewlineBindings(text);
  const bindings: Array<{ key: string }> = JSON.parse(change!.text.replace(/,(\s*\])/, '$1'));
  expect(bindings.map(({ key }) => key)).toEqual(keys);
  expect(change?.takenKeys).toEqual(takenKeys);
});

test('what is no list stays as it is, and so does a folder of another machine', async () => {
  vi.stubEnv('HOME', home.home);
  expect(await configureEditor('vscode')).toMatchObject({
    success: false,
    message: expect.stringContaining('"shift+enter"'),
  });
  const file = `${home.home}/.config/Code/User/keybindings.json`;
  home.write(file, '{"a": 1');
  expect(await configureEditor('vscode')).toMatchObject({ success: false });
  expect(home.read(file)).toBe('{"a": 1');
});
