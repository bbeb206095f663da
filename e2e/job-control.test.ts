/** What a shell, a window and other programs do to a program that has their terminal. */
import { existsSync } from 'node:fs';
import { constants } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { WITH_WAITING_PARENT } from '@tarn-code/testkit/homes/createTestHome';
import { tarnProgram } from '@tarn-code/testkit/projectFolder';
import { startTarn } from '@tarn-code/testkit/terminal/startTarn';
import { startTerminal, type TerminalDriver } from '@tarn-code/testkit/terminal/terminalDriver';
import { describe, expect, test } from 'vitest';
import { allowedNow } from './support/busyMachine.ts';
import {
  endAfterTest,
  forgetTrust,
  home,
  letKeyboardRest,
  openTarn,
  server,
  useModelAndHome,
} from './support/scenario.ts';
import { call, DONE } from './support/steps.ts';

// The home and the scripted model are registered here at the top level, ahead of the suites,
// because the helpers below read `home.env` and `server.env` as soon as a test runs.
useModelAndHome();

/** The program and the one that waits for it. */
const findBoth = (terminal: TerminalDriver) =>
  terminal.childProcesses().filter(({ command }) => command.includes(tarnProgram));

describe('in a shell', () => {
  // Bash stands between the terminal and the program, so a stop brings back a shell prompt and
  // "fg" can continue the job. `env` is spread last and therefore wins over the defaults.
  // `programArguments` goes into the command line without quotes, so '-i go' becomes two words.
  const startInShell = async (programArguments = '', env = {}) => {
    // Without a startup file nothing replaces the PS1 given here, and the wait for 'shell>' below
    // depends on that text.
    const terminal = startTerminal('bash', ['--norc', '-i'], {
      cwd: home.project,
      columns: 100,
      env: { ...home.env, ...server.env, ...WITH_WAITING_PARENT, PS1: 'shell> ', ...env },
    });
    endAfterTest(terminal.close);
    await terminal.waitForText('shell>');
    await terminal.type(`'${process.execPath}' '${tarnProgram}' ${programArguments}\n`);
    return terminal;
  };

  test('a second Return behind "fg" approves nothing', async () => {
    server.addSteps(call('run_shell_command', { command: 'touch made' }), DONE);
    const terminal = await startInShell('-i go');
    await terminal.waitForText('1. Yes');
    await letKeyboardRest();
    terminal.press('ctrl+z');
    await terminal.waitForText('Stopped');
    // The first line break runs "fg". The second is already on its way while the program takes the
    // terminal back, and it must not count as an answer to the question that is still open.
    await terminal.type('fg\n\n');
    // Splitting at a text that occurs once gives two parts, so a length of 2 means that the
    // question stands on the screen exactly once.
    await terminal.waitUntil(({ lines }) => lines.join('\n').split('1. Yes').length === 2);
    await letKeyboardRest();
    expect(existsSync(join(home.project, 'made'))).toBe(false);
    // A deliberate key still works. This shows that the question was kept open and not dropped
    // when the program came back.
    terminal.write('1');
    await terminal.waitForText('Done.');
  });

  test('after a stop by force it has its keys again', async () => {
    const terminal = await startInShell();
    await terminal.waitForText('Type a prompt');
    // SIGSTOP cannot be caught, so neither process gets a chance to put the terminal's modes back
    // before it stands still. Both are stopped, or the shell would not see the job as stopped.
    for (const { pid } of findBoth(terminal)) process.kill(pid, 'SIGSTOP');
    await terminal.waitForText('Stopped');
    // The old screen is cleared first. Otherwise the next wait could be met by the prompt text
    // drawn before the stop.
    await terminal.type('clear; fg\n');
    await terminal.waitForText('Type a prompt');
    await terminal.type('moss');
    await terminal.waitForText(/^> moss/m);
    // The hint of an empty prompt comes back only when Ctrl+C has arrived as a key and removed
    // "moss".
    terminal.press('ctrl+c');
    await terminal.waitForText('Type a prompt');
  });

  test('an editor that was suspended is not suspended once more at its end', async () => {
    // The signal to process 0 goes to the whole process group of the script, so the program that
    // opened the editor stops along with it. After "fg" the script reads one line and writes it to
    // the file it was given, and that line becomes the new prompt.
    home.write(
      join(home.home, 'editor'),
      'kill -TSTP 0\necho back\nread answer\necho "$answer" > "$1"\n',
    );
    const terminal = await startInShell('', { EDITOR: `sh ${join(home.home, 'editor')}` });
    await terminal.waitForText('Type a prompt');
    await terminal.type('draft');
    terminal.press('ctrl+x');
    await terminal.waitForText('Stopped');
    await terminal.type('clear; fg\n');
    await terminal.waitForText('back');
    await terminal.type('moss\n');
    await terminal.waitForText(/^> moss/m);
    await letKeyboardRest();
    // If the program stopped again when the editor ended, the shell would receive these keys and
    // the prompt would stay at "moss".
    await terminal.type(' and fern');
    await terminal.waitForText('> moss and fern');
  });
});

// Elsewhere the system doesn't tell of processes.
describe.runIf(process.platform === 'linux')('a terminal that', () => {
  test('takes no output does not keep the program that waits for a lost one', async () => {
    // The text is 15 characters repeated 20,000 times, so 300,000 characters wait to be written to
    // a terminal that takes none.
    server.addSteps({ text: 'A long answer. '.repeat(20_000) });
    const terminal = await openTarn([], { env: WITH_WAITING_PARENT });
    terminal.stall();
    await terminal.type('go\n');
    // The model must have answered before the kill, so that output is really stuck at that moment.
    await server.waitUntil(() => server.requests[0]?.answeredAt !== undefined);
    await letKeyboardRest();
    process.kill(findBoth(terminal).at(-1)?.pid ?? 0, 'SIGKILL');
    // 137 is 128 + 9, the way a shell reports a death by SIGKILL. The waiting process has to end
    // with it although the terminal still takes nothing.
    expect(await terminal.exit()).toMatchObject({ code: 137 });
  });

  test('stands still says yes to nothing that it has not shown', async () => {
    const file = join(home.project, 'unseen');
    server.addSteps(call('run_shell_command', { command: `touch ${file}` }), DONE);
    const terminal = await openTarn();
    await terminal.type('go');
    // The terminal stalls before Enter sends the prompt, so the question about the command can
    // come up inside the program but not on the screen.
    terminal.stall();
    terminal.press('enter');
    await server.waitUntil(() => server.requests[0]?.answeredAt !== undefined);
    // Each of these keys would normally answer a question. The pause before each one keeps them
    // from being taken for a single burst of typing.
    for (const key of ['enter', 'enter', '1']) {
      await letKeyboardRest();
      terminal.press(key);
    }
    await letKeyboardRest();
    expect(existsSync(file)).toBe(false);
  });

  test('stands still from the start gains no trust for a folder', async () => {
    forgetTrust();
    const terminal = startTarn([], { home, env: server.env });
    endAfterTest(terminal.close);
    // Stalled directly after the start, the terminal has no time to show the question about trust.
    terminal.stall();
    // Four presses, 450 ms apart, cover about the first two seconds, so at least one can come
    // after the question is up inside the program.
    for (let press = 0; press < 4; press++) {
      await wait(450);
      terminal.press('enter');
    }
    await letKeyboardRest();
    expect(existsSync(join(home.tarnHome, 'trusted-folders.json'))).toBe(false);
  });

  test.each([
    ['SIGABRT', 'first'],
    ['SIGQUIT', 'first'],
    ['SIGABRT', 'second'],
    ['SIGXCPU', 'second'],
    ['SIGKILL', 'second'],
    ['SIGABRT', 'only'],
    ['SIGALRM', 'only'],
  ] as const)('is as it was when %s has ended the %s process', async (signal, which) => {
    // With 'only' there is no waiting parent, and the signal hits the program itself. With 'first'
    // it hits the parent, which is the process of the terminal, and with 'second' the last child
    // found.
    const terminal = await openTarn([], which === 'only' ? {} : { env: WITH_WAITING_PARENT });
    const child = which === 'second' ? findBoth(terminal).at(-1) : undefined;
    process.kill(child?.pid ?? terminal.pid, signal);
    const number = constants.signals[signal];
    // With a waiting parent the end is a code of 128 plus the signal's number, so SIGKILL (9)
    // gives 137 and SIGABRT (6) gives 134. Alone, the program must be seen to die by the signal
    // itself.
    const end = which === 'only' ? { signal: number } : { code: 128 + number };
    expect(await terminal.exit()).toMatchObject({ ...end, modesLeft: [], childrenLeft: [] });
  });

  test('is free soon after "/quit", also with a tool server that ignores its end', async () => {
    // The trap is set before the file "begun" appears, so once the file is there the server surely
    // ignores SIGTERM. The endless loop keeps it from ending by itself.
    const command = 'trap "" TERM; touch begun; while :; do sleep 1; done';
    const mcpServers = { deaf: { command: 'sh', args: ['-c', command] } };
    home.write(join(home.tarnHome, 'settings.json'), { mcpServers });
    const terminal = await openTarn();
    await expect.poll(() => existsSync(join(home.project, 'begun'))).toBe(true);
    await terminal.type('/quit');
    await letKeyboardRest();
    // The limit is worked out before the clock starts, so that this costs none of the measured
    // time.
    const limit = allowedNow(1_500);
    const start = Date.now();
    terminal.press('enter');
    // The report waits half a second for processes that are left.
    expect(await terminal.exit()).toMatchObject({ code: 0, modesLeft: [], childrenLeft: [] });
    // The half second of the report is taken off first: an end seen after 1,700 ms counts as
    // 1,200.
    expect(Date.now() - start - 500).toBeLessThan(limit);
  });

  test('is closed leads to an orderly end', async () => {
    // Signal 1 is SIGHUP, which a program gets when its terminal goes away. The waiting parent
    // must end by it, with no child left behind.
    const terminal = await openTarn([], { env: WITH_WAITING_PARENT });
    terminal.hangUp();
    // Not by a crash, which the system would report.
    expect(await terminal.exit()).toMatchObject({ signal: 1, childrenLeft: [] });
  });
});
