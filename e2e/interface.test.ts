/*
 * Checks how the interface treats the terminal it runs in: what it leaves behind on an exit, a
 * signal or a crash, how it redraws when text or size changes, and which questions and notices
 * come before the first prompt. A test sets the shared terminal, through start or by itself where
 * the prompt is not the first thing to appear, and the last one set is closed afterwards. The
 * screen, the report of the exit, the server's requests and the files of the home serve as
 * evidence.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { getColorCode } from '@tarn-code/cli/ui/markdown/colorCarry';
import { TarnLight } from '@tarn-code/cli/ui/themes/builtin/lightThemes';
import { tarnProgram } from '@tarn-code/testkit/projectFolder';
import { startTarn } from '@tarn-code/testkit/terminal/startTarn';
import {
  type ExitReport,
  startTerminal,
  type TerminalDriver,
  type TerminalOptions,
} from '@tarn-code/testkit/terminal/terminalDriver';
import { afterEach, expect, test, vi } from 'vitest';
import { buildScript } from './support/runScript.ts';
import { forgetTrust, home, letKeyboardRest, server, useModelAndHome } from './support/scenario.ts';
import { readTranscript } from './support/transcripts.ts';

/**
 * A test that starts a second program replaces the first, which must have exited or been closed by
 * then.
 */
let terminal: TerminalDriver;

useModelAndHome();

afterEach(async () => {
  await terminal.close();
});

const PROMPT = 'Type a prompt';

/**
 * The given size and environment come last and replace the defaults. Not for tests where a
 * question or a dialog stands before the prompt, as it waits for the prompt.
 */
async function start(options: string[] = [], size: TerminalOptions = {}): Promise<void> {
  terminal = startTarn(options, { home, env: server.env, columns: 100, rows: 30, ...size });
  await terminal.waitForText(PROMPT);
}

/** With all that has left the screen at its top. */
const getText = () => {
  const { scrollback, lines } = terminal.screen();
  // Without the empty rows at the bottom, so that a pattern can demand that something is the last
  // text of all.
  return [...scrollback, ...lines].join('\n').trimEnd();
};

/** Nothing is left of the interface but the way back to the session. */
function expectCleanEnd({ modesLeft, childrenLeft }: ExitReport): string {
  expect(modesLeft).toEqual([]);
  expect(childrenLeft).toEqual([]);
  // The $ stands for the end of the whole text here, so anything printed after the command makes
  // this fail. Without a match the id is empty and the next check fails.
  const command = / --resume (\S+)$/.exec(getText())?.[1] ?? '';
  expect(command).toMatch(/^[\da-f-]{36}$/);
  expect(getText()).not.toContain(PROMPT);
  // The id of the session, for a test that resumes it.
  return command;
}

test('the terminal comes back as it was, with the way back to the session', async () => {
  const touch = { name: 'run_shell_command', arguments: { command: 'touch made' } };
  server.addSteps({ text: 'The answer is 42.' }, { toolCalls: [touch] });
  await start();
  // A typed command runs in a terminal of its own.
  await terminal.type('!tty\n');
  // The name of the device shows that the command got a terminal. It differs between macOS and
  // Linux.
  await terminal.waitForText(process.platform === 'darwin' ? '/dev/ttys' : '/dev/pts/');
  // The command must have ended, or the next prompt would be typed into a running one.
  await terminal.waitUntil(({ lines }) => !lines.some(line => line.includes('Working')));
  await terminal.type('what is it?\n');
  await terminal.waitForText('The answer is 42.');
  await terminal.type('make it\n');
  await terminal.waitForText('No, and say');
  await letKeyboardRest();
  terminal.press('escape');
  await terminal.waitForText('refused: Bash touch made');
  await terminal.type('/quit\n');
  const ended = await terminal.exit();
  expect(ended.code).toBe(0);
  const sessionId = expectCleanEnd(ended);

  // From another folder, with the way back to its own.
  const options = { home, env: server.env, cwd: home.home, columns: 100, rows: 30 };
  // Started in the home folder, while the session belongs to the project. Enter accepts the offer
  // that follows.
  terminal = startTarn(['--resume', sessionId], options);
  await terminal.waitForText('This session belongs to another folder');
  await letKeyboardRest();
  terminal.press('enter');
  await terminal.waitForText('The answer is 42.');
  expect(getText()).toContain('> what is it?');
  // A call that was refused leaves nothing to be tried again.
  await terminal.waitForText('refused: Bash touch made');
  // A hint to retry could come a moment after the conversation, so its absence is checked a little
  // later.
  await wait(300);
  expect(getText()).not.toMatch(/retry|stopped/);
});

test.each(['SIGTERM', 'SIGHUP'] as const)('%s leaves the terminal as it was', async signal => {
  // A pipe that nobody reads must not keep the terminal either.
  const pipe = `${home.project}/side`;
  const { execFileSync } = await import('node:child_process');
  // Opening a named pipe for writing can block until somebody reads from it, and nobody does here.
  // The exit must not wait for that.
  execFileSync('mkfifo', [pipe]);
  server.addSteps({ text: 'Here.' });
  await start(['--side-output', pipe]);
  await terminal.type('hello\n');
  await terminal.waitForText('Here.');
  terminal.kill(signal);
  // A signal ends with the same way back to the session as /quit does.
  expectCleanEnd(await terminal.exit());
});

test('an interface that can not be drawn gives the terminal back and says why', async () => {
  const program = buildScript('e2e/support/failingScreen.tsx');
  terminal = startTerminal(process.execPath, [program], {
    env: { ...home.env, NODE_ENV: 'production' },
  });
  await terminal.waitForText('ready');
  // The program is on the screen by now. The failure comes with this key, so there are modes of
  // the terminal to be undone.
  terminal.press('x');
  expect(await terminal.exit()).toMatchObject({ code: 1, modesLeft: [] });
  expect(getText()).toMatch(/^Rendering error.*: Nothing can be drawn\.$/m);
});

test('an exception that nobody caught gives the terminal back before it is reported', async () => {
  const accident = `${home.home}/accident.mjs`;
  // Throws from a signal handler, and so outside of anything the interface could catch while it
  // draws or handles keys.
  home.write(accident, "process.on('SIGUSR2', () => { throw new Error('lost'); });");
  // NODE_OPTIONS makes Node load the module before the program itself, so the handler is there
  // when the signal comes.
  const env = { ...server.env, NODE_OPTIONS: `--import=${accident}`, TARN_CODE_NO_RELAUNCH: '1' };
  await start([], { env });
  terminal.kill('SIGUSR2');
  expect(await terminal.exit()).toMatchObject({ code: 1, modesLeft: [] });
  // The report is still readable after the exit, so it was written once the terminal had been
  // given back.
  expect(getText()).toMatch(/Fatal: uncaught exception.*\nError: lost/);
  expect(getText()).not.toContain(PROMPT);
});

test('a prompt that was never answered is sent again with one key after a resume', async () => {
  // Chosen here, so that the transcript can be found while the session is still running.
  const sessionId = randomUUID();
  server.addSteps({ text: 'Never.', hold: 'silence' }, { text: 'Late, but here.' });
  await start(['--session-id', sessionId]);
  await terminal.type('are you there?\n');
  // Both have to be done before the process is killed: the prompt is in the transcript, and the
  // request is on its way. SIGKILL leaves no chance to save anything.
  await terminal.waitUntil(() => readTranscript(sessionId).includes('are you there?'));
  await server.waitForRequest(1);
  // Power goes, and comes back.
  terminal.kill('SIGKILL');
  await terminal.close();

  await start(['--resume', sessionId]);
  await terminal.waitForText('Press Ctrl+Y to retry');
  expect(getText()).toContain('> are you there?');
  terminal.press('ctrl+y');
  await terminal.waitForText('Late, but here.');
  expect(server.requests.at(-1)?.lastMessage).toContain('are you there?');
  // Two pieces, so the prompt is on the terminal once, though it was sent twice.
  expect(getText().split('> are you there?')).toHaveLength(2);
  // The same for the transcript: a retry records no second prompt of the user.
  expect(readTranscript(sessionId).split('"real_user"')).toHaveLength(2);
});

test('a long answer keeps what was on the terminal before, and the cost of a line', async () => {
  const lines = Array.from({ length: 2000 }, (_, index) => `Line ${index} of the answer.\n\n`);
  const toPieces = (texts: readonly string[]) => texts.map(text => ({ text }));
  server.addSteps({
    pieces: [...toPieces(lines.slice(0, 400)), { hold: 'rest' }, ...toPieces(lines.slice(400))],
  });
  // The shell prints a line and is then replaced by the program: "$0" is Node and "$1" the script.
  // The line stands for what was on the terminal before.
  terminal = startTerminal(
    'sh',
    ['-c', 'echo before; exec "$0" "$1"', process.execPath, tarnProgram],
    { cwd: home.project, env: { ...home.env, ...server.env }, rows: 24 },
  );
  await terminal.waitForText(PROMPT);
  await terminal.type('tell me\n');
  await terminal.waitForText('Line 399 ');
  const early = terminal.output().length;
  server.release('rest');
  await terminal.waitForText('Line 1999 ');

  const output = terminal.output();
  // This sequence clears the scrollback, and with it what was there before the program.
  expect(output.includes('\x1b[3J')).toBe(false);
  // Four times as many lines have followed.
  expect(output.length).toBeLessThan(early * 6);
  expect(terminal.screen().scrollback[0]).toBe('before');
  const shown = [...getText().matchAll(/Line (\d+) of the answer/g)].map(([, at]) => Number(at));
  // Each line from 0 to 1999 is there once and in order, in the scrollback and on the screen
  // together.
  expect(shown).toEqual(lines.map((_, index) => index));
});

test('a terminal that changes its size, also while text comes, keeps one prompt and what was said', async () => {
  // 200 words at 15 ms each take about three seconds, long enough to change the size several times
  // on the way.
  const pieces = Array.from({ length: 200 }, (_, index) => [
    { text: `word${index} ` },
    { waitMs: 15 },
  ]);
  server.addSteps({ pieces: pieces.flat() }, { text: 'Second.' });
  await start([], { columns: 120 });
  await terminal.type('go\n');
  // Each size is set when its word has appeared, which ties the changes to places in the answer
  // and not to a clock.
  for (const [columns, word] of [
    [40, 'word10 '],
    [120, 'word60 '],
    [60, 'word90 '],
    [120, 'word199'],
  ] as const) {
    await terminal.waitForText(word);
    terminal.resize(columns, 30);
  }
  await terminal.waitUntil(({ lines }) => !lines.join('\n').includes('esc to cancel'));
  await terminal.type('again\n');
  await terminal.waitForText('Second.');
  await terminal.waitUntil(({ lines }) => !lines.join('\n').includes('esc to cancel'));
  // The last redraw may still be under way, so the checks are repeated until they hold.
  await vi.waitFor(() => {
    expectOnePrompt();
    // One piece means that the phrase occurs nowhere, not even in the scrollback, where an old
    // frame could have been left.
    expect(getText().split('esc to cancel')).toHaveLength(1);
  });

  // The conversation stays, too, and there are no copies of it.
  terminal.resize(100, 30);
  // The full stop ends the number, so that a cut "item 5" is not taken for an item.
  const names = Array.from({ length: 60 }, (_, index) => `item ${index}.`);
  server.addSteps({ text: names.map(name => `- ${name}\n`).join('') });
  await terminal.type('list them\n');
  await terminal.waitForText('item 59.');
  // Narrower, so that lines could wrap, then much lower, so that the list no longer fits, and back
  // to the first size.
  for (const [columns, rows] of [
    [60, 30],
    [100, 12],
    [100, 30],
  ] as const) {
    terminal.resize(columns, rows);
    // The interface waits until nobody drags the edge of the window any more.
    await wait(600);
  }
  await vi.waitFor(() => {
    expectOnePrompt();
    const shown = getText().match(/item \d+\./g) ?? [];
    expect([...new Set(shown)]).toEqual(names);
    // Some repeated lines in the scrollback are allowed, but fewer than 30 for 60 items. A full
    // second copy would fail.
    expect(shown.length).toBeLessThan(names.length + 30);
  });
});

/**
 * Looks at the visible rows alone. The input has a rule above and one below, so two rules belong
 * to one prompt.
 */
function expectOnePrompt(): void {
  const { lines } = terminal.screen();
  expect(lines.filter(line => line.includes(PROMPT))).toHaveLength(1);
  expect(lines.filter(line => line.startsWith('───'))).toHaveLength(2);
}

/** A hook of the project tells whose variables it has got. */
function writeHook(): void {
  // Its variables count before those of the user, which are known when the question is asked.
  home.write(join(home.home, '.env'), "OWNER=the user's");
  home.write('.env', "OWNER=the project's");
  // The shell puts in the value when the hook runs, so the file tells which variables were in
  // force then.
  const command = 'echo $OWNER > hook.txt';
  const hooks = { SessionStart: [{ hooks: [{ type: 'command', command }] }] };
  home.write('.tarn/settings.json', { hooks });
}

/**
 * Undefined means that the hook has not run. An empty text would mean that it ran without the
 * variable.
 */
const readHook = () =>
  existsSync(join(home.project, 'hook.txt')) ? home.read('hook.txt').trim() : undefined;

test('the hook of a project runs once the user trusts it, with the variables of the project', async () => {
  // Takes back the trust that the other tests rely on, so that the question is asked.
  forgetTrust();
  writeHook();
  server.addSteps({ text: 'First.' });
  terminal = startTarn([], { home, env: server.env, columns: 100, rows: 30 });
  await terminal.waitForText('❯ 1. Yes, trust this folder');
  // While the question is open, nothing of the project may run.
  expect(readHook()).toBeUndefined();
  await answerTrustQuestion('enter');
  await terminal.waitForText(PROMPT);
  // The first request waits for the hooks of the start.
  await terminal.type('hello\n');
  await terminal.waitForText('First.');
  expect(readHook()).toBe("the project's");
});

test('"n" and Enter trust no folder', async () => {
  forgetTrust();
  writeHook();
  terminal = startTarn([], { home, env: server.env, columns: 100, rows: 30 });
  await terminal.waitForText('❯ 1. Yes, trust this folder');
  await letKeyboardRest();
  terminal.press('n');
  terminal.press('enter');
  await terminal.waitForText(PROMPT);
  // The refusal is kept in the file as well, not just an approval.
  expect(home.read(join(home.tarnHome, 'trusted-folders.json'))).toContain('DO_NOT_TRUST');
  expect(readHook()).toBeUndefined();
});

/** It takes keys once the keyboard has rested. */
async function answerTrustQuestion(key: string): Promise<void> {
  // Asks the visible rows, as the question may remain in the output after it has been answered.
  const isOpen = () => terminal.screen().lines.some(line => line.includes('Do you trust'));
  await terminal.waitForText('Do you trust');
  // Presses until the question is gone, since a key that came too early has no effect. Enter takes
  // the first choice, which is the approval.
  while (isOpen()) {
    terminal.press(key);
    // Each key that comes too early makes it wait anew.
    await new Promise(resolve => setTimeout(resolve, 500));
  }
}

test('the answer counts in a home that can not be written, and there is no question about the home', async () => {
  forgetTrust();
  // A link into nothing: also the superuser can't write there.
  const env = { ...server.env, TARN_HOME: join(home.home, 'link') };
  // The folder that the link points into does not exist, so nothing can be created through it.
  symlinkSync(join(home.home, 'gone', 'tarn'), env.TARN_HOME);
  terminal = startTarn([], { home, env, columns: 100, rows: 30 });
  await answerTrustQuestion('enter');
  await terminal.waitForText('counts for this session only');
  await terminal.close();

  // An answer would count for every project below.
  const atHome = { ...home, project: home.home };
  terminal = startTarn([], { home: atHome, env: server.env, columns: 100, rows: 30 });
  await terminal.waitForText(PROMPT);
});

test('the trust question fits a light terminal, and what is typed meanwhile does not answer it', async () => {
  forgetTrust();
  writeHook();
  server.addSteps({ text: 'First.' });
  // The white background is what the terminal reports, and the colour of the question must follow
  // from it.
  const traits = { columns: 100, rows: 30, terminal: { background: '#ffffff' } } as const;
  terminal = startTarn([], { home, env: server.env, ...traits });
  // Typed in two parts around the question. Both must end up in the prompt as "hello", and the
  // line break must send it rather than confirm the first choice.
  await terminal.type('hel');
  await terminal.waitForText('❯ 1. Yes, trust this folder');
  await terminal.type('lo\n');
  expect(terminal.output().toString()).toContain(getColorCode(TarnLight.colors.AccentYellow));
  // Leaves the question without trust. The prompt that was typed goes out all the same.
  terminal.press('escape');
  await terminal.waitForText('First.');
  expect(server.requests.at(-1)?.lastMessage).toContain('hello');
  // The user has not said yes.
  expect(readHook()).toBeUndefined();
});

test('a theme that does not exist is named, and the colours fit the terminal', async () => {
  // No theme has this name, so a notice names it and the choice falls back to what suits the
  // background.
  home.write('.tarn/settings.json', { ui: { theme: 'tarn dark' } });
  await start([], { terminal: { background: '#ffffff' } });
  await terminal.waitForText('There is no theme "tarn dark".');
  expect(terminal.output().toString()).toContain(getColorCode(TarnLight.colors.AccentPurple));
});

test('the prompt takes text while the provider is silent', async () => {
  server.addSteps({ text: 'Never.', hold: 'silence' });
  // The prompt on the command line starts a turn at once, and its answer is held for good.
  await start(['-i', 'begin']);
  await terminal.waitForText('esc to cancel');
  // Without a line break, so the text stays in the input and is not sent.
  await terminal.type('more');
  await terminal.waitForText('> more');
  terminal.press('escape');
  await terminal.waitUntil(({ lines }) => !lines.join('\n').includes('esc to cancel'));
});

test('without a model the prompt is kept, and the user learns what is missing', async () => {
  // The environment of the server is left out, so the program finds no model to talk to.
  terminal = startTarn([], { home, columns: 100, rows: 30 });
  await terminal.waitForText('Connect a Model');
  terminal.press('escape');
  await terminal.waitForText(PROMPT);
  await terminal.type('hello\n');
  await terminal.waitForText('Connect a Model');
  terminal.press('escape');
  // The prompt was sent and could not be answered. After the dialog it is back in the input, not
  // lost.
  await terminal.waitForText('> hello');

  // Names the variable that holds the key. The settings below give that variable its value.
  const entry = { id: 'm', baseUrl: server.baseUrl, envKey: 'KM' };
  const settings = { modelProviders: { openai: [entry] }, env: { KM: 'test-key' } };
  home.write(`${home.tarnHome}/settings.json`, settings);
  server.addSteps({ text: 'The answer is 42.' });
  // The file is noticed a moment later. Until then the key opens the dialog again.
  while (!getText().includes('The answer is 42.')) {
    if (getText().includes('Connect a Model')) terminal.press('escape');
    else await terminal.type('\n');
    await wait(300);
  }
  // The first press asks whether to leave, and the second one does it.
  for (const _ of ['ask', 'leave']) terminal.press('ctrl+c');
  expect(await terminal.exit()).toMatchObject({ code: 0, modesLeft: [] });
});
