/*
 * Starts the program in the ways it is met outside its workspace: packed and installed in a
 * temporary folder, through `npm start` from another folder, and from a copy that loses its `dist`
 * folder during a session. The first test gets by with `--version` and `--help`; the other two
 * queue answers at the model server, which is called `model` here.
 */
import { execFile, execFileSync } from 'node:child_process';
import {
  cpSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { projectFolder, tarnProgram } from '@tarn-code/testkit/projectFolder';
import { startTerminal } from '@tarn-code/testkit/terminal/terminalDriver';
import { expect, test } from 'vitest';
import { installPackedProgram } from './support/packedProgram.ts';
import { endAfterTest, home, server as model, useModelAndHome } from './support/scenario.ts';
import { call, DONE } from './support/steps.ts';

useModelAndHome({ signedIn: true, git: false });

test('the packed program needs nothing from this workspace', () => {
  const folder = mkdtempSync(join(tmpdir(), 'tarn-package-'));
  endAfterTest(() => rmSync(folder, { recursive: true, force: true }));
  const tarn = installPackedProgram(folder);

  // The path is relative, so the tests have to be started in the root of the workspace.
  const { version } = JSON.parse(readFileSync('packages/cli/package.json', 'utf8'));
  const run = (option: string) => execFileSync(tarn, [option], { cwd: folder, encoding: 'utf8' });
  expect(run('--version')).toBe(`${version}\n`);
  const help = run('--help');
  expect(help).toContain('--version');

  // Every start keeps the compiled program for the next, which must survive a damaged disk.
  const kept = join(
    folder,
    'installed',
    'node_modules',
    '@tarn-code',
    'tarn-code',
    'dist',
    'compiled',
  );
  const files = () => readdirSync(kept).map(name => join(kept, name));
  expect(files()).not.toEqual([]);
  for (const file of files()) {
    const content = readFileSync(file);
    // Zeroes the second quarter of the file, as bytes 1000 to 1999 of 4000. The length stays, so
    // it can't give the damage away.
    writeFileSync(file, content.fill(0, content.length / 4, content.length / 2));
  }
  expect(run('--help')).toBe(help);
  // The right help text alone doesn't show a repair. A run of 4096 zero bytes would reveal a
  // damaged file that was left in place.
  expect(files().some(file => readFileSync(file).includes(Buffer.alloc(4096)))).toBe(false);

  // Nor may each start leave another piece where that fails.
  const names = files();
  // A folder in place of each file lets neither reading nor replacing succeed. The program must
  // start all the same and add no new names.
  for (const file of names) {
    rmSync(file);
    mkdirSync(file);
  }
  expect(run('--help')).toBe(help);
  expect(files()).toEqual(names);
});

test('npm start works in the folder of its caller, and npm leaves no traces there', async () => {
  model.addSteps(call('run_shell_command', { command: 'pwd; env' }), DONE);
  const npmArguments = ['--prefix', projectFolder, 'start', '--silent', '--', '--yolo', '-p', 'hi'];
  // `WITHOUT_NPM` is declared further down, which works because the test runs after the module has
  // loaded.
  const { stdout } = await promisify(execFile)('npm', npmArguments, {
    cwd: home.project,
    env: { ...home.env, PATH: WITHOUT_NPM },
    shell: process.platform === 'win32',
  });
  expect(stdout).toBe('Done.\n');
  // The second request carries what `pwd; env` printed, so it shows the folder and the environment
  // that a command gets.
  const output = model.requests[1]?.lastMessage ?? '';
  expect(output).toContain(home.project);
  // That one is for the npm that a command may start.
  expect(output).not.toMatch(/^npm_(?!config_update_notifier=false$)|node_modules/m);
});

/** These tests themselves run below npm. */
const WITHOUT_NPM = (process.env['PATH'] ?? '')
  .split(delimiter)
  .filter(folder => !folder.includes('node_modules'))
  .join(delimiter);

test('a session whose program was updated meanwhile asks for a restart', async () => {
  model.addSteps(DONE);
  const program = join(home.home, 'installed');
  // The session runs from a copy, because taking `dist` away from the built program would hit
  // other tests as well.
  cpSync(dirname(tarnProgram), program, { recursive: true });
  const terminal = startTerminal(process.execPath, [join(program, 'index.js')], {
    cwd: home.project,
    env: home.env,
  });
  endAfterTest(terminal.close);
  await terminal.waitForText('Type a prompt');
  // From here on, modules that weren't loaded yet can't be found. The user must read that a
  // restart is needed, and not the `ENOENT` behind it.
  renameSync(join(program, 'dist'), join(program, 'replaced'));
  await terminal.type('hello\n');
  await terminal.waitForText('needs to be restarted');
  expect(terminal.screen().lines.join('\n')).not.toContain('ENOENT');
});
