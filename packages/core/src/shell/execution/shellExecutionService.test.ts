/*
 * Runs real commands through `ShellExecutionService`, most of them twice: in a terminal and in a
 * plain child process, which have to give the same results. `start` hands back a command that is
 * still running, with the list its events are collected in, and `run` waits for the result as
 * well. The commands work in one temporary folder, and after each test whatever still runs is
 * killed, so that no test leaves processes to the next.
 */
import { mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from 'vitest';
import { hideBegunKeys, rememberUsedKeys } from '../../secrets/usedKeys.ts';
import { BACKGROUND_REASON } from './abortReason.ts';
import type { ShellExecutionRequest, ShellOutputEvent } from './executionTypes.ts';
import { isGroupAlive } from './runningProcesses.ts';
import { ShellExecutionService } from './shellExecutionService.ts';

let directory: string;

beforeAll(() => {
  // `pwd` is compared with this path. Where the temporary folder lies behind a link, the
  // unresolved path could differ from what the shell prints.
  directory = realpathSync(mkdtempSync(join(tmpdir(), 'shell-')));
});
afterEach(() => ShellExecutionService.cleanup());
afterAll(() => rmSync(directory, { recursive: true, force: true }));

async function start(command: string, request: Partial<ShellExecutionRequest> = {}) {
  const events: ShellOutputEvent[] = [];
  const abort = new AbortController();
  const handle = await ShellExecutionService.execute({
    command,
    directory,
    // These are defaults: `request` is spread last and wins.
    onOutput: event => events.push(event),
    signal: abort.signal,
    mayUseTerminal: false,
    ...request,
  });
  return { handle, events, abort };
}

describe.each([
  ['terminal', true],
  ['child process', false],
])('%s', (_name, mayUseTerminal) => {
  const run = async (command: string, request: Partial<ShellExecutionRequest> = {}) => {
    const started = await start(command, { mayUseTerminal, ...request });
    return { ...started, result: await started.handle.result };
  };

  test('gives output, exit code and environment', async () => {
    const session = { id: 'one', projectDir: '/store/one' };
    const command = 'echo "$TARN_CODE_SESSION_ID $TARN_CODE_PROJECT_DIR $GIT_PAGER"; pwd; exit 3';
    const { result } = await run(command, { session });
    expect(result).toMatchObject({
      output: `one /store/one cat\n${directory}`,
      exitCode: 3,
      aborted: false,
      executionMethod: mayUseTerminal ? 'pty' : 'child_process',
    });
    expect(result.signal).toBeUndefined();
  });

  test.runIf(process.platform === 'linux')('is the first to end without memory', async () => {
    const { result } = await run('sleep 0.2; cat /proc/self/oom_score_adj');
    // `cat` inherits the score of its shell. Linux prefers to kill processes with a higher one
    // when memory runs out.
    expect(Number(result.output)).toBeGreaterThanOrEqual(500);
  });

  test('puts characters and colours together that arrive in pieces', async () => {
    // The pauses cut the four bytes of the emoji in two, and the colour sequence `\033[31m` after
    // its `3`. Decoding each piece by itself would spoil both.
    const { result, events } = await run(
      String.raw`printf '\360\237'; sleep 0.2; printf '\230\200 \033[3'; sleep 0.2; printf '1mred\033[0m\n'`,
    );
    expect(result.output).toBe('😀 red');
    expect(events.at(-1)).toMatchObject({ type: 'data', chunk: '😀 red', totalLines: 1 });
  });

  test('keeps tabs, so that what was read is found again in the file', async () => {
    const { result } = await run(String.raw`printf '\033[32mall:\033[m\n\tmake x\ty\n'`);
    // The colours go and both tabs stay. The newline at the very end is not part of the output.
    expect(result.output).toBe('all:\n\tmake x\ty');
  });

  test('finds the character set also when plain English comes first', async () => {
    const text = '我们是中国人，大家好。今天上午在北京举行了新闻发布会，介绍了有关情况。';
    // `start` is the same in many character sets, so the first piece decides nothing. A choice
    // made on it would garble the second.
    const { result } = await run(
      // The same in GBK.
      String.raw`echo start; sleep 0.2; printf '\316\322\303\307\312\307\326\320\271\372\310\313\243\254\264\363\274\322\272\303\241\243\275\361\314\354\311\317\316\347\324\332\261\261\276\251\276\331\320\320\301\313\320\302\316\305\267\242\262\274\273\341\243\254\275\351\311\334\301\313\323\320\271\330\307\351\277\366\241\243'`,
    );
    expect(result.output).toBe(`start\n${text}`);
  });

  // Each case changes how the key looks in the output. `\033[` takes the first `f` of the key as
  // the end of its sequence. The next two go up one line and four columns to the right, where `#`
  // replaces the fifth character: `f1f2#3f4…`. The byte-order mark makes the rest look like
  // UTF-16.
  test.each([
    ['an unfinished sequence', String.raw`printf '\033['; echo KEY`],
    ['a letter written over', String.raw`echo KEY; printf '\033[1A\033[4C#\n'`],
    // `ps` cuts its lines so.
    [
      'a letter written over in the beginning of it',
      String.raw`echo KE; printf '\033[1A\033[4C#\n'`,
    ],
    ['a byte-order mark', String.raw`printf '\377\376'; echo KEY`],
  ])('no key gets past those who look for it by %s', async (_sign, command) => {
    const key = 'f1f2f3f4f5f6f7f8f9f0';
    rememberUsedKeys(key);
    // `KEY` has to be replaced first. Otherwise its `KE` would become the shortened key with a `Y`
    // behind it.
    const { result } = await run(command.replace('KEY', key).replace('KE', key.slice(0, -2)));
    const text = hideBegunKeys(result.output);
    // Read as UTF-16, two characters of the key become one strange character. Encoding the text
    // again brings them back, so both forms are searched.
    expect(`${text} ${Buffer.from(text, 'utf16le')}`).not.toContain('f4f5');
  });

  test('says once that output is binary and shows none of it', async () => {
    const { events } = await run(String.raw`printf 'a\0b'; sleep 0.2; printf 'more'`);
    // The list is compared as a whole, so a single `data` event would fail the test. The bytes are
    // a running total: 3 for `a\0b`, then 4 more for `more`.
    expect(events).toEqual([
      { type: 'binary_detected' },
      { type: 'binary_progress', bytesReceived: 3 },
      { type: 'binary_progress', bytesReceived: 7 },
    ]);
  });

  test('keeps the beginning of long output and says what is missing', async () => {
    const settings = { maxBufferedOutputBytes: 1024 * 1024 };
    const { result } = await run('seq 1 400000', { settings });
    expect(result.output).toMatch(/^1\n2\n3\n/);
    // `seq` prints about 2.7 million bytes, and a terminal adds a carriage return to each of the
    // 400,000 lines. So the total may begin with 2 or 3.
    expect(result.output).toMatch(/maximum captured size of 1\.0 MB; .* of [23]\.\d MB/);
    expect(result.output.length).toBeLessThan(1.1 * 1024 * 1024);
  });

  test('keeps every line when there are more than the screen can scroll', async () => {
    const { result } = await run('seq 1 6000');
    expect(result.output.split('\n')).toHaveLength(6000);
  });

  test('ends a command with everything it started, listening or not', async () => {
    // The inner shell ignores `SIGTERM`, so its group disappears only if something stronger
    // follows.
    const command = `sh -c 'trap "" TERM; echo up; while :; do sleep 0.1; done' & sleep 60`;
    const { handle, abort, events } = await start(command, { mayUseTerminal });
    // Once `up` has been printed the trap is set. An earlier abort could end the inner shell
    // before that.
    await vi.waitFor(() => expect(events.length).toBeGreaterThan(0));
    abort.abort();
    // 15 is `SIGTERM`, which ended the outer shell.
    expect(await handle.result).toMatchObject({ aborted: true, signal: 15 });
    await vi.waitFor(() => expect(isGroupAlive(handle.pid ?? 0)).toBe(false), 5_000);
  });

  // Other systems have no such program.
  test.runIf(process.platform === 'linux').each(['setsid', 'setsid --fork'])(
    'ends also what has left its group: %s',
    async leave => {
      // `setsid` gives the inner shell a session and group of its own, so the number it prints is
      // also its group's. The `:` at the end keeps that shell from being replaced by `sleep`. With
      // `--fork` `setsid` returns at once and `wait` has nothing to wait for, so the last `sleep`
      // keeps the command running.
      const command = `${leave} sh -c 'echo "[$$]"; sleep 300; :' & wait; sleep 300`;
      const { handle, abort, events } = await start(command, { mayUseTerminal });
      const findPid = () => Number(/\[(\d+)\]/.exec(JSON.stringify(events))?.[1] ?? 0);
      await vi.waitFor(() => expect(findPid()).toBeGreaterThan(0));
      expect(isGroupAlive(findPid())).toBe(true);
      abort.abort();
      await handle.result;
      await vi.waitFor(() => expect(isGroupAlive(findPid())).toBe(false), 5_000);
    },
  );

  test('what a command leaves running ends with this process', async () => {
    // All three streams are redirected, so the `sleep` left behind doesn't hold the command's
    // output open and the result can come.
    const command = `nohup sleep 60 > /dev/null 2>&1 < /dev/null & sleep 0.1`;
    const { handle } = await start(command, { mayUseTerminal });
    await handle.result;
    // The shell is gone, but its group lives on in the `sleep`, under the same number.
    expect(isGroupAlive(handle.pid ?? 0)).toBe(true);
    ShellExecutionService.cleanup();
    await vi.waitFor(() => expect(isGroupAlive(handle.pid ?? 0)).toBe(false), 5_000);
  });

  test('lets a command go on in the background without losing a line', async () => {
    const command = 'for i in 1 2 3 4 5 6; do echo "line $i"; sleep 0.1; done; exit 4';
    const { handle, abort, events } = await start(command, { mayUseTerminal });
    await vi.waitFor(() => expect(JSON.stringify(events)).toContain('line 3'));
    // With this reason the abort ends nothing: the result comes at once and the command runs on.
    abort.abort(BACKGROUND_REASON);
    const result = await handle.result;
    expect(result).toMatchObject({ isPromoted: true, aborted: true });
    const shown = events.length;
    // The one who takes over may come late.
    await delay(150);
    // What was shown before and what the listener gets must fit together without a gap or a
    // repeated line, including what was printed during the delay.
    let text = result.output;
    const exit = await new Promise(resolve => {
      handle.listenAfterPromotion({
        onOutput: more => {
          text += more;
        },
        onExit: resolve,
      });
    });
    expect(text).toBe('line 1\nline 2\nline 3\nline 4\nline 5\nline 6\n');
    expect(exit).toEqual({ exitCode: 4 });
    // After the promotion `onOutput` gets nothing more. The output belongs to the new listener.
    expect(events).toHaveLength(shown);
  });

  test('reports a folder that is not there', async () => {
    const { result, handle } = await run('ls', { directory: join(directory, 'none') });
    expect(result.error?.message).toContain('does not exist');
    // The folder is checked before anything is started, so there is no process to name.
    expect(handle.pid).toBeUndefined();
  });
});

test('without a terminal nobody can be asked, and left-over programs hold up nothing', async () => {
  const startedAt = Date.now();
  // `read` finds no input and fails at once. The `sleep` in the background keeps the output open
  // for 30 seconds, which the result must not wait for.
  const { handle } = await start('sleep 30 & read answer || echo "no answer"; echo late >&2');
  expect((await handle.result).output).toBe('no answer\nlate');
  expect(Date.now() - startedAt).toBeLessThan(5_000);
  // A negative number addresses the whole group and so reaches the `sleep` that is left.
  process.kill(-(handle.pid ?? 0), 'SIGKILL');
});

test('in a terminal the user types, scrolls and resizes', async () => {
  const command = 'seq 1 100; read answer; echo "got $answer"; tput cols; read answer; stty size';
  const { handle, events } = await start(command, {
    mayUseTerminal: true,
    settings: { terminalHeight: 10, terminalWidth: 40 },
  });
  const { pid = 0 } = handle;
  const view = () => {
    const last = events.at(-1);
    return last?.type === 'data' ? String(last.chunk) : '';
  };
  await vi.waitFor(() => expect(view()).toMatch(/\n100$/));
  expect(ShellExecutionService.isPtyActive(pid)).toBe(true);
  ShellExecutionService.scrollPty(pid, -500);
  // Only 100 lines were printed, so scrolling up by 500 stops at the top: ten rows, from 1 to 10.
  await vi.waitFor(() => expect(view()).toMatch(/^1\n.*\n10$/s));
  ShellExecutionService.writeToPty(pid, 'yes\r');
  // The view still stands at the top, so each try scrolls down again before it looks for the
  // answer. The 40 is the width from the settings.
  await vi.waitFor(() => {
    ShellExecutionService.scrollPty(pid, 500);
    expect(view()).toContain('got yes\n40');
  });
  ShellExecutionService.resizePty(pid, 50, 12);
  ShellExecutionService.writeToPty(pid, '\r');
  // `stty size` names the rows first, so 50 columns and 12 rows give `12 50`.
  expect((await handle.result).output).toMatch(/12 50$/);
  expect(ShellExecutionService.isPtyActive(pid)).toBe(false);
  // Resizing a terminal that is gone must do nothing, not throw.
  ShellExecutionService.resizePty(pid, 60, 12);
});
