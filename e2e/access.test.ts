import { execFileSync } from 'node:child_process';
import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { createServerEntry } from '@tarn-code/testkit/lsp/languageServer';
import { toolServerProgram } from '@tarn-code/testkit/mcp/toolServerProgram';
import type { ModelStep } from '@tarn-code/testkit/modelServer/scriptTypes';
import type { TerminalDriver } from '@tarn-code/testkit/terminal/terminalDriver';
import { beforeEach, expect, test, vi } from 'vitest';
import { runTarn } from './support/runTarn.ts';
import { home, letKeyboardRest, openTarn, server, useModelAndHome } from './support/scenario.ts';
import { call } from './support/steps.ts';

let settings: string;
let terminal: TerminalDriver;

useModelAndHome({ git: false });

beforeEach(() => {
  settings = join(home.tarnHome, 'settings.json');
});

async function start(): Promise<void> {
  terminal = await openTarn([], { columns: 80, rows: 24 });
}

const run = (command: string) => call('run_shell_command', { command, is_background: false });

async function ask(...steps: ModelStep[]): Promise<void> {
  server.addSteps(...steps);
  await terminal.type('go on\n');
}

test('what was allowed always covers the like of it, and nothing that does more', async () => {
  home.write(join(home.project, 'a/text'), 'of a');
  home.write(join(home.project, 'work'), 'KEPT');
  const prepare = (program: string, ...args: string[]) =>
    execFileSync(program, args, { cwd: home.project });
  for (const name of ['a.tgz', 'b.tgz']) prepare('tar', 'czf', name, 'a');
  prepare('git', 'init', '-q');
  const author = ['-c', 'user.name=a', '-c', 'user.email=a@example.org'];
  prepare('git', ...author, 'commit', '-qm', 'first', '--allow-empty');
  await start();
  await ask(run('git tag v1'), run('tar xzf a.tgz'), { text: 'Unpacked.' });
  await terminal.waitForText("Always allow in this project: run 'git tag …' commands");
  await letKeyboardRest();
  await terminal.type('2\n');
  await terminal.waitForText('Always allow in this project: exactly this command');
  await letKeyboardRest();
  await terminal.type('2\n');
  await terminal.waitForText('Unpacked.');
  await terminal.close();
  rmSync(join(home.project, 'a'), { recursive: true });

  const open = ['tar xzf a.tgz', 'git tag v2', 'git tag -a v3 -m third'];
  const closed = [
    'tar xzf b.tgz',
    'tar xzf a.tgz --strip-components=1',
    'tar xzf a.tgz -C .git',
    'git tag -d v1',
    'git tag -a v4 -m x > work',
  ];
  server.addSteps(...[...open, ...closed].map(run), { text: 'Done.' });
  await runTarn(['-p', 'go on'], { home, env: server.env });
  const results = server.requests.at(-1)!.body.messages!.filter(({ role }) => role === 'tool');
  const isRefused = results.map(({ content }) => JSON.stringify(content).includes('can give it'));
  expect(isRefused).toEqual([...open.map(() => false), ...closed.map(() => true)]);
  expect(home.read(join(home.project, 'work'))).toBe('KEPT');
  expect(home.read(join(home.project, 'a/text'))).toBe('of a');
});

test('a rule that is added and deleted on the screen counts at once and after a restart', async () => {
  home.write(settings, '{\n  // Mine.\n  "permissions": { "allow": ["Bash(ls *)"] }\n}\n');
  await start();
  await terminal.type('/permissions\n');
  await terminal.waitForText('Add a rule');
  for (const tab of ['Tarn Code will ask', 'Tarn Code is not allowed']) {
    terminal.press('tab');
    await terminal.waitForText(tab);
  }
  await terminal.type('\n');
  await terminal.waitForText('Add a rule: Deny');
  await terminal.type('Bash(rm *)\n');
  await terminal.waitForText('User settings');
  terminal.press('down');
  await terminal.type('\n');
  await terminal.waitForText('Saved in User settings');
  terminal.press('escape');
  await terminal.waitForText('Type a prompt');
  expect(home.read(settings)).toContain('// Mine.');

  await ask(run('rm one'), { text: 'Refused once.' });
  await terminal.waitForText('Refused once.');
  await terminal.close();
  await start();
  await ask(run('rm two'), { text: 'Refused twice.' });
  await terminal.waitForText('Refused twice.');
  expect(server.requests.at(-1)?.bodyText).toContain('Bash(rm *)');

  await terminal.type('/permissions\n');
  await terminal.waitForText('Add a rule');
  terminal.press('left');
  terminal.press('left');
  await terminal.waitForText('❯ Add a rule  Tarn Code is not allowed');
  terminal.press('down');
  await terminal.type('\n');
  await terminal.waitForText('Delete it');
  terminal.press('up');
  await terminal.type('\n');
  await terminal.waitForText('The rule is deleted.');
  expect(home.read(settings)).not.toContain('Bash(rm');
  terminal.press('escape');
  await terminal.waitForText('Type a prompt');
  await ask(run('rm three'));
  await terminal.waitForText('rm three');
  await terminal.waitForText('1.');
});

test('hooks and servers of the project stop after a "No" to trust, and run after a "Yes"', async () => {
  const log = join(home.project, 'hook-ran');
  home.write('.tarn/settings.json', {
    hooks: { UserPromptSubmit: [{ hooks: [{ type: 'command', command: `touch ${log}` }] }] },
    mcpServers: {
      notes: { command: process.execPath, args: [toolServerProgram, '{}'] },
      // One that never gets ready.
      slow: { command: process.execPath, args: ['-e', 'setInterval(() => "neverReady", 1000)'] },
    },
  });
  home.write('.tarn/skills/local/SKILL.md', '---\nname: local\ndescription: OBEY-ME\n---\nText');
  home.write('.lsp.json', { go: createServerEntry({ log: join(home.home, 'lsp') }) });
  for (const name of ['notes', 'slow']) await runTarn(['mcp', 'approve', name], { home });
  await start();
  await vi.waitFor(() => expect(findServer()).toBeDefined());
  await vi.waitFor(() => expect(findServer('languageServer')).toBeDefined());
  await ask({ text: 'Watched.' });
  await terminal.waitForText('Watched.');
  expect(server.requests.at(-1)?.bodyText).toContain('OBEY-ME');
  await vi.waitFor(() => expect(findServer('neverReady')).toBeDefined());
  rmSync(log);

  await terminal.type('/trust\n');
  await terminal.waitForText('Do you trust this folder?');
  terminal.press('end');
  await terminal.type('\n');
  await terminal.waitForText('You do not trust this folder.');
  await vi.waitFor(() => expect(findServer()).toBeUndefined());
  await vi.waitFor(() => expect(findServer('neverReady')).toBeUndefined());
  await vi.waitFor(() => expect(findServer('languageServer')).toBeUndefined());
  await ask({ text: 'Alone.' });
  await terminal.waitForText('Alone.');
  expect(existsSync(log)).toBe(false);

  await terminal.type('/trust\n');
  await terminal.waitForText('Yes, trust this folder');
  terminal.press('home');
  await terminal.type('\n');
  await terminal.waitForText('You trust this folder.');
  await vi.waitFor(() => expect(findServer('languageServer')).toBeDefined());
  await vi.waitFor(() => expect(findServer()).toBeDefined());
  await ask({ text: 'Watched again.' });
  await terminal.waitForText('Watched again.');
  expect(existsSync(log)).toBe(true);
});

const findServer = (name = 'stdioServer') =>
  terminal.childProcesses().find(({ command }) => command.includes(name));

test.each([
  ['/model', 'Model: '],
  ['/permissions', 'deny Read(secrets/**)'],
  ['/hooks', 'Stop *: ./check.sh (User)'],
])('%s answers a script in plain text', async (command, answer) => {
  home.write(settings, {
    permissions: { deny: ['Read(secrets/**)'] },
    hooks: { Stop: [{ hooks: [{ type: 'command', command: './check.sh' }] }] },
  });
  const { stdout, code } = await runTarn(['-p', command], { home, env: server.env });
  expect(stdout).toContain(answer);
  expect(stdout).not.toContain('\x1b');
  expect(code).toBe(0);
});
