/*
 * Runs a built script in separate processes and checks its logs, its clean-up on signals and
 * errors, its piped output and the helper that keeps the machine awake. The run function gives the
 * child together with said, which polls until a line has been printed, so a test sends a signal or
 * input only once the script has reached a known point. Ends are compared as pairs of exit code
 * and signal, one of which is null. The temporary folder and the fake programs are shared by the
 * tests and removed at the end.
 */
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, readlinkSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import {
  createFakePrograms,
  type FakePrograms,
} from '@tarn-code/testkit/programs/createFakePrograms';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { allowedNow } from './support/busyMachine.ts';
import { buildScript } from './support/runScript.ts';

let script: string;
let folder: string;
let programs: FakePrograms;
const started: ChildProcessWithoutNullStreams[] = [];

beforeAll(async () => {
  script = buildScript('e2e/support/groundProcess.ts');
  folder = mkdtempSync(join(tmpdir(), 'tarn-ground-'));
  programs = createFakePrograms();
});

afterAll(() => {
  for (const child of started) child.kill('SIGKILL');
  rmSync(folder, { recursive: true });
  programs.remove();
});

function run(...args: string[]) {
  // The given env replaces the inherited one, so the script looks programs up on the fake PATH
  // alone. Node itself is started by its full path and needs no lookup.
  const child = spawn(process.execPath, [script, ...args], {
    env: { PATH: programs.path, HOME: folder, TARN_HOME: join(folder, 'home') },
  });
  started.push(child);
  let output = '';
  child.stdout.on('data', chunk => {
    output += chunk;
  });
  return {
    child,
    // A function, because output is reassigned with each chunk and a plain property would stay at
    // the empty string.
    output: () => output,
    said: (line: string) => vi.waitFor(() => expect(output.split('\n')).toContain(line)),
    ended: once(child, 'close') as Promise<[number | null, NodeJS.Signals | null]>,
  };
}

test('two sessions log side by side while a third process reads the latest log', async () => {
  const debug = join(folder, 'home', 'debug');
  const latest = () => readlinkSync(join(debug, 'latest'));
  // The pattern demands the line break, so a last line that is still being written is left out and
  // not taken for a wrong number.
  const numbers = (path: string) =>
    [...readFileSync(path, 'utf8').matchAll(/^.+Z \[INFO\] \[GROUND\] line (\d+)\n/gm)].map(match =>
      Number(match[1]),
    );
  const inOrder = (count: number) => [...Array(count).keys()];

  // The second session starts only after the link points to the first, which makes the later move
  // of the link to two.log visible.
  const one = run('log', 'one', '10000');
  await one.said('half');
  await vi.waitFor(() => expect(latest()).toBe('one.log'));
  const two = run('log', 'two', '10000');
  await two.said('half');
  await vi.waitFor(() => expect(latest()).toBe('two.log'));

  let isWriting = true;
  // The flag is cleared in finally, so the reading loop also stops when one of the ends rejects.
  const ended = Promise.all([one.ended, two.ended]).finally(() => {
    isWriting = false;
  });
  one.child.stdin.write('go on');
  two.child.stdin.write('go on');
  while (isWriting) {
    const seen = numbers(join(debug, 'latest'));
    // Three lines seen must be 0, 1, 2: a gap, a repeat or a swapped line fails at once.
    expect(seen).toEqual(inOrder(seen.length));
    // Gives the event loop a turn. Without it the close events would not be handled and isWriting
    // would stay true.
    await new Promise(setImmediate);
  }
  expect(await ended).toEqual([
    [0, null],
    [0, null],
  ]);
  for (const session of ['one', 'two']) {
    const path = join(debug, `${session}.log`);
    expect(numbers(path)).toEqual(inOrder(10_000));
    // Ten thousand lines that end in a line break split into 10,001 pieces, the last one empty, so
    // no foreign line can hide in the log.
    expect(readFileSync(path, 'utf8').split('\n')).toHaveLength(10_001);
  }
  expect(latest()).toBe('two.log');
});

test('a signal cleans up, newest first, and is what the parent sees', async () => {
  const { child, said, ended, output } = run('two-routines');
  await said('ready');
  child.kill('SIGTERM');
  // The null code tells that the process died of the signal itself and did not exit with a number
  // such as 143.
  expect(await ended).toEqual([null, 'SIGTERM']);
  expect(output()).toBe('ready\nnewer\nolder\n');
});

test('a second signal does not wait for a routine that hangs', async () => {
  const { child, said, ended, output } = run('hanging-routine');
  await said('ready');
  child.kill('SIGINT');
  await said('hanging');
  // The clock starts once the routine is known to hang, so only the reaction to the second signal
  // is measured.
  const askedAgainAt = Date.now();
  child.kill('SIGINT');
  expect(await ended).toEqual([null, 'SIGINT']);
  expect(Date.now() - askedAgainAt).toBeLessThan(allowedNow(4_000));
  expect(output()).toBe('ready\nhanging\nterminal restored\n');
});

test('a front end may keep a signal for itself', async () => {
  const { child, said, ended } = run('own-handler');
  await said('ready');
  child.kill('SIGINT');
  await said('asked about SIGINT');
  child.kill('SIGTERM');
  expect(await ended).toEqual([null, 'SIGTERM']);
});

test('an unforeseen error still removes locks and ends with status 1', async () => {
  const { ended, output } = run('throw');
  expect(await ended).toEqual([1, null]);
  expect(output()).toBe('lock removed\n');
});

test('output that waits in a pipe is not cut off by the exit', async () => {
  // A shell sets up the pipe, so that the script writes to wc and not to this test. All 1,048,576
  // bytes must be counted.
  const child = spawn('/bin/sh', ['-c', `"${process.execPath}" "${script}" megabyte | wc -c`]);
  expect((await text(child.stdout)).trim()).toBe(String(2 ** 20));
});

test('one helper keeps the machine awake until the last hold, and not beyond the process', async () => {
  for (const name of ['systemd-inhibit', 'caffeinate']) {
    programs.add(name, { delayMs: 60_000, help: '--no-ask-password' });
  }
  // Calls that only ask for help are left out, so the index counts the helpers that were really
  // started.
  const helpers = () => programs.calls().filter(call => call.arguments[0] !== '--help');
  const helperIs = (index: number, state: object) =>
    vi.waitFor(() => expect(helpers()[index]).toMatchObject(state));

  const released = run('stay-awake');
  await helperIs(0, { startedAt: expect.any(Number) });
  released.child.stdin.write('x');
  await released.said('1 left');
  expect(helpers()[0]?.signal).toBeUndefined();
  released.child.stdin.write('x');
  await helperIs(0, { signal: 'SIGTERM' });
  expect(helpers()).toHaveLength(1);

  const killed = run('stay-awake');
  // The calls of the first run stay in the list, which puts the helper of the second run at index
  // 1.
  await helperIs(1, { startedAt: expect.any(Number) });
  killed.child.kill('SIGTERM');
  expect(await killed.ended).toEqual([null, 'SIGTERM']);
  await helperIs(1, { signal: 'SIGTERM' });
});
