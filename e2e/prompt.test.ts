/*
 * Drives the program end to end in a terminal: keys and pastes go in, the screen is watched for
 * text, and what counts in the end is mostly the last message of a request that reached a scripted
 * model server. Answers are queued with server.addSteps before the key that sends a prompt,
 * because the reply is taken from that queue. Terminals from start, and those a test pushes
 * itself, sit in one shared list that is emptied and closed after each test. Waiting for text
 * between keys keeps the steps in order, as the program draws in its own time.
 */
import { mkdirSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { startTarn } from '@tarn-code/testkit/terminal/startTarn';
import type { TerminalDriver } from '@tarn-code/testkit/terminal/terminalDriver';
import { afterEach, expect, test } from 'vitest';
import { takeWindow } from './support/lastingPrograms.ts';
import { runTarn } from './support/runTarn.ts';
import { home, makeFakePrograms, server, useModelAndHome } from './support/scenario.ts';
import { DONE } from './support/steps.ts';

const terminals: TerminalDriver[] = [];

useModelAndHome();

afterEach(async () => {
  // splice(0) empties the list while handing over its terminals, so the next test starts with none
  // and no terminal is closed twice.
  await Promise.all(terminals.splice(0).map(terminal => terminal.close()));
});

async function start(columns = 100): Promise<TerminalDriver> {
  const terminal = startTarn(['--approval-mode', 'yolo'], {
    home,
    columns,
    rows: 40,
    env: server.env,
  });
  terminals.push(terminal);
  await terminal.waitForText('Type a');
  return terminal;
}

/** What a request says last. */
async function waitForRequest(count: number): Promise<string> {
  return (await server.waitForRequest(count)).lastMessage;
}

test('in a large repository a file is found while its name is typed', async () => {
  for (let folder = 0; folder < 1_000; folder++) {
    // Folder 41 becomes packages/part1/folder41, so 40 packages hold 25 folders each, with 100
    // files apiece: 100,000 paths. None of them contains a "u", unlike src/utils.ts, which is
    // searched for below.
    const target = path.join(home.project, `packages/part${folder % 40}/folder${folder}`);
    mkdirSync(target, { recursive: true });
    for (let file = 0; file < 100; file++) writeFileSync(path.join(target, `file${file}.ts`), '');
  }
  home.write('src/utils.ts', 'export const ANSWER = 42;');
  home.git('add', '.');
  const terminal = await start();
  /** Presses the keys one after the other and gives the longest time until one could be seen. */
  const typeSlowly = async (text: string, before = '') => {
    let longest = 0;
    for (let length = 1; length <= text.length; length++) {
      const startedAt = performance.now();
      terminal.press(text[length - 1]!);
      await terminal.waitForText(before + text.slice(0, length));
      longest = Math.max(longest, performance.now() - startedAt);
    }
    return longest;
  };
  // So slow is the machine itself at the moment.
  const usual = await typeSlowly('explain');
  await terminal.type(' @');
  await terminal.waitForText('packages/');
  const delays = { letter: 0, row: 0 };
  let typed = '@';
  for (const key of 'uti') {
    const startedAt = performance.now();
    delays.letter = Math.max(delays.letter, await typeSlowly(key, typed));
    typed += key;
    await terminal.waitForText('❯ src/utils.ts');
    delays.row = Math.max(delays.row, performance.now() - startedAt);
  }
  // A frame takes up to 33 ms; the rest is for a machine that does other things too.
  expect(delays.letter).toBeLessThan(250 + 5 * usual);
  // With a usual 20 ms, a letter may take 350 ms and its row 1,200 ms.
  expect(delays.row).toBeLessThan(1_000 + 10 * usual);
  server.addSteps(DONE);
  terminal.press('tab');
  await terminal.waitForText('@src/utils');
  terminal.press('enter');
  expect(await waitForRequest(1)).toContain('ANSWER = 42');
});

test('what lies outside, is hidden or was replaced is not sent', async () => {
  home.write('../outside.txt', 'SECRET');
  home.write('hidden.key', 'SECRET');
  home.write('.tarnignore', '*.key');
  home.write('notes.txt', 'harmless');
  symlinkSync(path.join(home.project, '../outside.txt'), path.join(home.project, 'link.txt'));
  const terminal = await start();
  await terminal.type('see @notes');
  await terminal.waitForText('❯ notes.txt');
  terminal.press('tab');
  await terminal.waitForText('@notes.txt');
  // Renaming moves the link itself, not its target: a mention picked while notes.txt was harmless
  // now leads outside the project. The link is made anew next, since the rename took it away.
  renameSync(path.join(home.project, 'link.txt'), path.join(home.project, 'notes.txt'));
  symlinkSync(path.join(home.project, '../outside.txt'), path.join(home.project, 'link.txt'));
  server.addSteps(DONE);
  terminal.paste('@../outside.txt @link.txt @hidden.key');
  terminal.press('enter');
  const request = await waitForRequest(1);
  expect(request).not.toContain('SECRET');
  // One error for each mention: the replaced notes.txt, the path outside, the link and the ignored
  // key file.
  expect(request.match(/Error reading/g)).toHaveLength(4);
});

test('a long paste is one placeholder on the screen and whole in the request', async () => {
  const lines = Array.from({ length: 200 }, (_, row) => `@@ -${row},3 +${row},4 @@ line ${row}`);
  const terminal = await takeWindow('--approval-mode', 'yolo');
  terminal.paste(lines.join('\n'));
  await terminal.waitForText('[Pasted text #1, 200 lines]');
  server.addSteps(DONE);
  terminal.press('enter');
  const request = await waitForRequest(1);
  // Cuts off what precedes the paste; the exact comparison then allows nothing after it and no
  // line changed.
  expect(request.slice(request.indexOf('@@'))).toBe(lines.join('\n'));
});

test('Up brings a prompt back with its pictures, and goes on to older ones', async () => {
  const terminal = await start();
  home.write('dot.png', 'no picture');
  server.addSteps({ text: 'One.' }, { text: 'Two.' }, { text: 'Three.' });
  await terminal.type('older\n');
  await terminal.waitForText('One.');
  terminal.paste(path.join(home.project, 'dot.png'));
  // Anchored to the start of a line, the pattern fits the picture in the draft but not the sent
  // prompt, which shows as "> [dot.png]".
  await terminal.waitForText(/^\[dot\.png]/m);
  await terminal.type('\r');
  await terminal.waitForText('Two.');
  await terminal.waitForText('> [dot.png]');

  terminal.press('up');
  await terminal.waitForText(/^\[dot\.png]/m);
  // The first one marks the picture, as in any draft.
  terminal.press('up');
  terminal.press('up');
  await terminal.waitForText(/^\* older/m);
  terminal.press('down');
  await terminal.waitForText(/^\[dot\.png]/m);
  await terminal.type('again\r');
  await terminal.waitForText('Three.');
  expect(await waitForRequest(3)).toMatch(/clipboard-\S+\.png\s+again/);
});

test.each([20, 40, 80])(
  'Chinese text with emoji is edited by words in %i columns',
  async columns => {
    const terminal = await start(columns);
    terminal.paste('我们喜欢编程 😀 和音乐\n第二行有👨‍👩‍👧家人\n最后一行 end');
    await terminal.waitForText('end');
    terminal.press('ctrl+w');
    terminal.press('up');
    terminal.press('ctrl+e');
    terminal.press('alt+b');
    // Alt+b went back over 家人, so this deletes 有 together with the family emoji, several code
    // points that must go as one.
    terminal.press('ctrl+w');
    await terminal.type('X');
    terminal.press('up');
    // In 20 columns the first line, 22 cells wide, takes more than one row, yet this must reach
    // the start of the whole line for the Y to land behind 我们.
    terminal.press('ctrl+a');
    terminal.press('alt+f');
    await terminal.type('Y');
    await terminal.waitForText('我们Y');
    server.addSteps(DONE);
    terminal.press('enter');
    const request = await waitForRequest(1);
    expect(request.split('</system-reminder>\n').at(-1)).toBe(
      '我们Y喜欢编程 😀 和音乐\n第二行X家人\n最后一行 ',
    );
  },
);

test('the model knows a command of the user, and Ctrl+C ends one with its children', async () => {
  const terminal = await takeWindow('--approval-mode', 'yolo');
  // The output "ok" does not occur in the typed command, so seeing it proves that the command ran.
  await terminal.type('!printf o; printf k\n');
  await terminal.waitForText(/^ {2}ok$/m);
  await terminal.waitUntil(({ lines }) => !lines.some(line => line.includes('Working')));
  await terminal.type('!sleep 100\n');
  // Real child processes are checked, not the screen: Ctrl+C pressed before sleep exists would
  // prove nothing about ending it.
  await terminal.waitUntil(() =>
    terminal.childProcesses().some(it => it.command.includes('sleep')),
  );
  terminal.press('ctrl+c');
  await terminal.waitUntil(
    () => !terminal.childProcesses().some(it => it.command.includes('sleep')),
  );
  // Its terminal takes keys a moment longer.
  await terminal.waitUntil(({ lines }) => !lines.some(line => line.includes('Working')));
  server.addSteps(DONE);
  await terminal.type('what was it?\n');
  expect(await waitForRequest(1)).toMatch(
    /printf o; printf k[\s\S]*ok[\s\S]*context, not a request/,
  );
});

test('a prompt joins the running turn, one sent with Ctrl+Q opens the next', async () => {
  const terminal = await takeWindow('--approval-mode', 'yolo');
  // Keeps the tool call, and with it the turn, running until the test creates the file "both", so
  // both prompts arrive in the middle of a turn.
  const command = 'until [ -e both ]; do sleep 0.1; done';
  const call = { name: 'run_shell_command', arguments: { command } };
  server.addSteps({ toolCalls: [call] }, DONE, DONE);
  await terminal.type('go\n');
  await waitForRequest(1);
  await terminal.type('second');
  terminal.press('ctrl+q');
  await terminal.type('first\n');
  await terminal.waitForText('Waiting.');
  home.write('both', '');
  // "first" was typed later, yet goes out with the result of the tool call; "second" waits for the
  // third request.
  const next = await waitForRequest(2);
  expect(next).toContain('first');
  expect(next).not.toContain('second');
  expect(await waitForRequest(3)).toContain('second');
});

test('a draft survives the end of the program, and Up finds what other sessions asked', async () => {
  const first = await start();
  server.addSteps(DONE);
  await first.type('an earlier question\n');
  await first.waitForText('Done.');
  await first.type('half a thought');
  await first.waitForText('half a thought');
  first.kill('SIGTERM');
  await first.exit();

  const second = startTarn([], { home, env: server.env });
  terminals.push(second);
  await second.waitForText('half a thought');
  second.press('ctrl+u');
  await second.waitForText('Type a prompt');
  // The earlier prompts are read behind the first frame, and until then the key does nothing.
  const retry = setInterval(() => second.press('up'), 200);
  // Stops the presses whether the text appears or the wait fails; otherwise the timer would
  // outlive the test.
  await second.waitForText('an earlier question').finally(() => clearInterval(retry));
});

test('the draft goes to the editor of the user and back', async () => {
  const programs = makeFakePrograms();
  programs.add('my-editor', { writesFile: 'written with care\n', delayMs: 200 });
  const env = { ...server.env, PATH: programs.path, EDITOR: 'my-editor' };
  const terminal = startTarn([], { home, env });
  terminals.push(terminal);
  await terminal.waitForText('Type a prompt');
  await terminal.type('draft');
  await terminal.waitForText('draft');
  terminal.press('ctrl+x');
  // The fake editor writes its own text to the file, so seeing it here means that the file was
  // read back into the draft.
  await terminal.waitForText('written with care');
  server.addSteps(DONE);
  terminal.press('enter');
  expect(await waitForRequest(1)).toContain('written with care');
});

test('a run without a screen sends what is mentioned too', async () => {
  home.write('README.md', 'Read me carefully.');
  server.addSteps(DONE);
  const run = await runTarn(['-p', 'sum up @README.md'], { home, env: server.env });
  expect(run).toMatchObject({ code: 0, stdout: expect.stringContaining('Done.') });
  expect(await waitForRequest(1)).toMatch(/sum up @README\.md[\s\S]*Read me carefully\./);
});
