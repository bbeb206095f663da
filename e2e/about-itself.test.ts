import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  readdirSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { startTarn } from '@tarn-code/testkit/terminal/startTarn';
import type { TerminalDriver } from '@tarn-code/testkit/terminal/terminalDriver';
import { afterEach, expect, test } from 'vitest';
import { runTarn } from './support/runTarn.ts';
import { home, letKeyboardRest, server, useModelAndHome } from './support/scenario.ts';
import { StreamDriver } from './support/streamDriver.ts';

let terminal: TerminalDriver | undefined;

useModelAndHome();

afterEach(async () => {
  await terminal?.close();
  terminal = undefined;
});

const run = (prompt: string, env: Record<string, string> = {}, ...options: string[]) =>
  runTarn(['-p', prompt, ...options], { home, env: { ...server.env, ...env } });

async function open(env: Record<string, string> = {}): Promise<TerminalDriver> {
  terminal = startTarn([], { home, env: { ...server.env, ...env }, rows: 40 });
  return terminal;
}

test('the size of the context is the same wherever it is asked for', async () => {
  home.write('big.txt', 'twelve signs\n'.repeat(4_600));
  const read = { name: 'read_file', arguments: { file_path: 'big.txt' } };
  server.addSteps({ toolCalls: [read] }, { text: 'Read.' }, { text: 'Again.' });
  const sessionId = '3f0d4f4e-6f0a-4a3f-9f57-0c1f6f0e7a11';
  await run('read it', {}, '--session-id', sessionId);

  const shown = await run('/context detail', {}, '--resume', sessionId);
  expect(shown).toMatchObject({ code: 0, stderr: '' });
  const used = Number(/: ([\d,]+) of /.exec(shown.stdout)?.[1]?.replaceAll(',', ''));
  expect(shown.stdout).toMatch(/\nTools\n +\w+ +\d+ tokens/);
  const program = new StreamDriver(home, ['--resume', sessionId], server.env);
  await program.ask('initialize');
  const { payload, error } = await program.ask('get_context_usage', { show_details: true });
  expect(error).toBe(undefined);
  expect(payload).toMatchObject({
    used_tokens: used,
    tools: expect.arrayContaining([{ name: 'read_file', tokens: expect.any(Number) }]),
  });

  program.prompt('/doctor memory 1');
  const { result: memory } = await program.result();
  expect(memory).toMatch(/Oversized results .*: 1\n/);
  expect(memory).toContain('/compress can reclaim space');

  program.prompt('go on');
  await program.result();
  await program.close();
  const sent = server.requests.at(-1)!.bodyText.length / 4;
  expect(Math.abs(sent - used) / used).toBeLessThan(0.15);
});

test('a summary keeps what it was told to, on the screen and without one', async () => {
  home.write('big.txt', 'twelve signs\n'.repeat(1_000));
  const read = { name: 'read_file', arguments: { file_path: 'big.txt' } };
  const summary = '<state_snapshot>\n<user_goal>All blue.</user_goal>\n</state_snapshot>';
  server.addSteps({ toolCalls: [read] }, { text: 'Read.' }, { text: summary });
  const sessionId = '3f0d4f4e-6f0a-4a3f-9f57-0c1f6f0e7a13';
  await run('read it', {}, '--session-id', sessionId);
  const done = await run('/compress keep the colours', {}, '--resume', sessionId);
  expect(done).toMatchObject({ code: 0, stdout: expect.stringContaining('history compressed') });
  expect(server.requests.at(-1)!.bodyText).toContain('keep the colours');

  server.addSteps({ toolCalls: [read] }, { text: 'Again.' }, { text: summary }, { text: 'Yes.' });
  terminal = startTarn(['--resume', sessionId], { home, env: server.env, rows: 40 });
  await terminal.waitForText('Type a prompt');
  await terminal.type('once more\n');
  await terminal.waitForText('Again.');
  await terminal.type('/compress\n');
  await terminal.waitForText(/compress\s+◆ Chat history compressed/);
  await terminal.type('still blue?\n');
  await terminal.waitForText('Yes.');
  expect(server.requests.at(-1)!.bodyText).toContain('All blue.');
});

test('usage belongs to the days of the user, also when the clocks change', async () => {
  const clock = join(home.home, 'clock.mjs');
  home.write(
    clock,
    `const RealDate = Date;
    const shift = RealDate.parse(process.env.TEST_NOW) - RealDate.now();
    globalThis.Date = class Date extends RealDate {
      constructor(...given) {
        super(...(given.length > 0 ? given : [RealDate.now() + shift]));
      }
      static now() {
        return RealDate.now() + shift;
      }
    };`,
  );
  // The night to 2026-10-25 has an hour more.
  const at = (now: string) => ({
    TZ: 'Europe/Berlin',
    TEST_NOW: now,
    NODE_OPTIONS: `--import file://${clock}`,
  });
  server.addSteps({ text: 'One.', times: 'always' });
  for (const [index, now] of ['23T22:30', '24T22:15', '25T23:15'].entries()) {
    const sessionId = `3f0d4f4e-6f0a-4a3f-9f57-0c1f6f0e7a2${index}`;
    await run('hello', at(`2026-10-${now}:00Z`), '--session-id', sessionId);
  }
  const file = `${home.tarnHome}/usage/tokens-2026-10.jsonl`;
  home.write(file, `{"damaged\n${home.read(file)}{"half`);
  const now = at('2026-10-26T10:00:00Z');
  const month = await run('/stats month 2026-10', now);
  const [, total = ''] = /Total: ([\d,]+) tokens\nRequests: 3\n/.exec(month.stdout) ?? [];

  const screen = await open(now);
  await screen.waitForText('Type a prompt');
  await screen.type('/stats\n');
  await screen.waitForText(`Tokens: ${total}`);
  await screen.waitForText('Days in a row: 3, longest: 3');
  screen.press('right');
  await screen.waitForText(/2026-10-26 .*\s+│\s+2026-10-25 .*\s+│\s+2026-10-24 /);
});

test('a healthy installation passes, and a broken one says what to do', async () => {
  const healthy = await run('/doctor');
  expect(healthy).toMatchObject({ code: 0, stderr: '' });
  expect(healthy.stdout).toMatch(/-- \d+ passed, 0 warnings, 0 failures\n$/);
  expect(server.requests).toEqual([]);

  home.write(`${home.tarnHome}/settings.json`, {
    mcpServers: { broken: { command: join(home.project, 'missing') } },
  });
  const tools = join(home.home, 'bin');
  home.write(join(tools, 'x'), '');
  symlinkSync(process.execPath, join(tools, 'node'));
  const broken = await run('/doctor', { PATH: tools });
  expect(broken.code).toBe(1);
  expect(broken.stderr).toMatch(/MCP servers\n ✗ broken: .+\n {5}-> Run \/mcp/);
  expect(broken.stderr).toMatch(/ ⚠ Git: not available\n {5}-> Git features will be limited\./);
  expect(broken.stderr).toContain('2 warnings, 1 failures');
});

test('a name from a project neither reaches the terminal as it is nor passes for a check', async () => {
  const name = '\x1b[2Jevil\n ✓ all: fine';
  home.write('.mcp.json', { mcpServers: { [name]: { command: 'x' } } });
  const { stdout, stderr } = await run('/doctor');
  expect(stdout).toContain('evil\\n ✓ all: fine: waits for your approval');
  expect(stdout + stderr).not.toContain('\x1b');
});

test('a snapshot of the heap is written for its user alone', async () => {
  const { code, stdout } = await run('/doctor snapshot');
  expect(code).toBe(0);
  const [, path = ''] = / (\/\S+\.heapsnapshot)\n/.exec(stdout) ?? [];
  expect(statSync(path).mode & 0o777).toBe(0o600);
  expect(statSync(path).size).toBeGreaterThan(1_000_000);
});

test('the browser gets a report with the title and without secrets', async () => {
  const opened = join(home.project, 'opened');
  const browser = join(home.project, 'fake-browser');
  home.write(
    browser,
    `#!/bin/sh\nprintf '%s' "$1" > '${opened}.part'\nmv '${opened}.part' '${opened}'\n`,
  );
  chmodSync(browser, 0o755);
  const title = `can't "save" & quit`;
  const proxy = 'http://user:p4ss@127.0.0.1:9';
  const { code, stdout } = await run(`/bug ${title}`, {
    BROWSER: browser,
    DISPLAY: ':1',
    CI: '',
    HTTPS_PROXY: proxy,
    HTTP_PROXY: proxy,
  });
  expect(code).toBe(0);
  await expect.poll(() => existsSync(opened)).toBe(true);
  const address = home.read(opened);
  expect(new URL(address).searchParams.get('title')).toBe(title);
  expect(address + stdout).not.toContain('p4ss');
  expect(address + stdout).not.toContain(server.env.OPENAI_API_KEY);
  home.write(`${home.tarnHome}/settings.json`, { proxy });
  expect((await run('/config proxy')).stdout).not.toContain('p4ss');
});

test('the next start goes on from a summary, and asks once', async () => {
  server.addSteps(
    {
      when: { lastMessage: 'project summary in Markdown' },
      text: '# Project Summary\nIt is all blue.',
    },
    { text: 'One.' },
    { text: 'I know.' },
  );
  let screen = await open();
  await screen.waitForText('Type a prompt');
  await screen.type('hello\n');
  await screen.waitForText('One.');
  await screen.type('/summary\n');
  await screen.waitForText('PROJECT_SUMMARY.md');
  await screen.close();

  screen = await open();
  await screen.waitForText('Welcome back!');
  await letKeyboardRest();
  screen.press('enter');
  await screen.waitForText('Go on with the work');
  screen.press('enter');
  await screen.waitForText('I know.');
  expect(server.requests.at(-1)!.bodyText).toContain('It is all blue.');
  await screen.close();

  const file = '.tarn/PROJECT_SUMMARY.md';
  home.write(file, home.read(file).replace('blue', 'green'));
  screen = await open();
  await screen.waitForText('Welcome back!');
  await letKeyboardRest();
  await screen.type('/docs');
  await screen.waitForText('> /docs');
  expect(screen.screen().lines.join('\n')).not.toContain('Welcome back!');
  // An unsent prompt would come back with the next start.
  screen.press('enter');
  await screen.waitForText('to view the documentation');
  await screen.waitForText('Type a prompt');
  await screen.close();

  screen = await open();
  await screen.waitForText('Type a prompt');
  await wait(1_000);
  expect(screen.screen().lines.join('\n')).not.toContain('Welcome back!');
});

test('a summary never takes the place of what somebody has written', async () => {
  server.addSteps({ text: 'One.' }, { text: 'Summary.', times: 'always' });
  const sessionId = '3f0d4f4e-6f0a-4a3f-9f57-0c1f6f0e7a12';
  await run('hello', {}, '--session-id', sessionId);
  home.write('NOTES.md', 'mine');
  home.write(`${home.home}/rc`, 'secret');
  home.write('.tarn/x', '');
  symlinkSync(`${home.home}/rc`, join(home.project, '.tarn', 'PROJECT_SUMMARY.md'));
  expect(await run('/summary NOTES.md', {}, '--resume', sessionId)).toMatchObject({
    code: 1,
    stderr: expect.stringContaining('not a generated summary'),
  });
  const program = new StreamDriver(home, ['--resume', sessionId], server.env);
  const ask = (prompt: string) => {
    program.prompt(prompt);
    return program.result();
  };
  const refused = (reason: string) => ({
    is_error: true,
    error: { message: expect.stringContaining(reason) },
  });
  expect(await ask('/summary')).toMatchObject(refused('is a link'));
  expect(home.read('NOTES.md') + home.read(`${home.home}/rc`)).toBe('minesecret');
  expect(server.requests).toHaveLength(1);
  expect(await ask('/summary docs/state.md')).toMatchObject({ is_error: false });
  expect(await ask('/summary docs/state.md')).toMatchObject({ is_error: false });
  expect(home.read('docs/state.md')).toMatch(/^Summary\.\n<!-- tarn summary \S+ -->\n$/);
  rmSync(join(home.project, '.tarn', 'PROJECT_SUMMARY.md'));
  home.write('.tarn/PROJECT_SUMMARY.md', 'Written by hand.\n');
  for (const _time of [1, 2]) expect(await ask('/summary')).toMatchObject({ is_error: false });
  expect(home.read('.tarn/PROJECT_SUMMARY.md')).toMatch(
    /^Summary\.\n<!-- tarn summary \S+ -->\n\nWritten by hand\.\n$/,
  );
  // Writing into a pipe would wait for ever.
  rmSync(join(home.project, '.tarn', 'PROJECT_SUMMARY.md'));
  execFileSync('mkfifo', [join(home.project, '.tarn', 'PROJECT_SUMMARY.md')]);
  expect(await ask('/summary')).toMatchObject(refused('not a generated summary'));
  await program.close();
});

test('a video reaches a model that can see it', async () => {
  const video = Buffer.from([0, 0, 0, 24, 102, 116, 121, 112, 0, 255, 254, 0, 1, 2, 3]);
  writeFileSync(join(home.project, 'clip.3gp'), video);
  expect(await run('/learn clip.3gp')).toMatchObject({
    code: 1,
    stderr: 'test-model takes no videos.\n',
  });
  const generationConfig = { modalities: { video: true } };
  home.write(`${home.tarnHome}/settings.json`, { model: { generationConfig } });
  server.addSteps({ text: 'Seen.' });
  expect(await run('/learn clip.3gp the end')).toMatchObject({ code: 0, stdout: 'Seen.\n' });
  expect(server.requests).toHaveLength(1);
  const sent = server.requests[0]!.bodyText;
  expect(sent).toContain(`data:video/3gpp;base64,${video.toString('base64')}`);
  expect(sent).toContain('Concentrate on this: the end');
});

test('below an editor the keys for new lines are added once, beside the old ones', async () => {
  const folder = `${home.home}/.config/Code/User`;
  const own = '// mine\n[\n  { "key": "ctrl+k", "command": "x" } // stays\n]\n';
  home.write(`${folder}/keybindings.json`, own);
  terminal = startTarn([], {
    home,
    env: { ...server.env, TERM_PROGRAM: 'vscode' },
    terminal: { keyboardProtocol: false },
  });
  await terminal.waitForText('Type a prompt');
  await terminal.type('/terminal-setup\n');
  await terminal.waitForText('were added');
  const text = home.read(`${folder}/keybindings.json`);
  expect(text.startsWith('// mine\n[\n')).toBe(true);
  expect(text).toContain('{ "key": "ctrl+k", "command": "x" }, // stays\n');
  expect(text.match(/sendSequence/g)).toHaveLength(2);
  const backup = readdirSync(folder).find(name => name.includes('.backup.'));
  expect(home.read(`${folder}/${backup}`)).toBe(own);
  await terminal.type('/terminal-setup\n');
  await terminal.waitForText('there already');
  expect(home.read(`${folder}/keybindings.json`)).toBe(text);
});

test('results fit into a small German terminal', async () => {
  server.addSteps({ text: 'Eins.' });
  terminal = startTarn([], { home, env: { ...server.env, TARN_CODE_LANG: 'de' } });
  await terminal.waitForText('Eingabe schreiben');
  await terminal.type('hallo\n');
  await terminal.waitForText('Eins.');
  for (const [command, text] of [
    ['/context', 'Reserve zum Komprimieren'],
    ['/doctor', 'bestanden'],
    ['/stats session', 'Tokens nach Modell'],
    ['/tools', 'TodoWrite'],
    ['/about paths', 'des Administrators'],
  ] as const) {
    await terminal.type(`${command}\n`);
    await terminal.waitForText(text);
  }
  await terminal.type('/stats\n');
  await terminal.waitForText('Tage in Folge');
  terminal.press('right');
  await terminal.waitForText('Tokens pro Tag');
  terminal.press('escape');
  await terminal.waitForText('Eingabe schreiben');
});
