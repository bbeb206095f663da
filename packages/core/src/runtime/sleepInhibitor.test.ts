/*
 * Runs the inhibitor against fake programs that record how they were called, so that the
 * arguments, process ids and signals of its helpers can be checked. Each test starts with fresh
 * fakes and an empty log array. The recorded calls are split into probes, which ask for `--help`,
 * and the helpers that do the work. Starts and exits arrive later than the call that causes them,
 * so tests that depend on them poll with `until`.
 */
import {
  createFakePrograms,
  type FakePrograms,
} from '@tarn-code/testkit/programs/createFakePrograms';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { DebugLogger } from '../log/debugLogger.ts';
import { SleepInhibitor } from './sleepInhibitor.ts';

let programs: FakePrograms;
let logged: string[];
let logger: DebugLogger;

beforeEach(() => {
  programs = createFakePrograms();
  logged = [];
  // All four levels write to one array, so a count of its lines also shows that nothing else was
  // logged.
  const log = (...values: unknown[]) => void logged.push(values.join(' '));
  logger = { isEnabled: () => true, debug: log, info: log, warn: log, error: log };
});

afterEach(() => programs.remove());

const probes = () => programs.calls().filter(call => call.arguments[0] === '--help');
const helpers = () => programs.calls().filter(call => call.arguments[0] !== '--help');
const until = (condition: () => boolean) => vi.waitFor(() => expect(condition()).toBe(true), 5_000);
const makeInhibitor = (env = {}) =>
  new SleepInhibitor({ platform: 'linux', env: { PATH: programs.path, ...env }, logger });

test('one helper runs from the first hold to the last, and comes back when it was killed', async () => {
  programs.add('systemd-inhibit', { delayMs: 60_000, help: '  --no-ask-password  Do not ask' });
  const inhibitor = makeInhibitor();
  const first = inhibitor.acquire('first\n\x1b[31mreason');
  // This hold comes while the probe is still running, so it starts nothing itself, and the helper
  // carries the reason of the first hold.
  const second = inhibitor.acquire();
  await until(() => helpers().length === 1);
  expect(helpers()[0]?.arguments.slice(0, 4)).toEqual([
    '--no-ask-password',
    '--what=sleep',
    '--who=Tarn Code',
    '--why=first reason',
  ]);

  first.release();
  // If the repeated release counted, the holds would drop from two to none and the helper would be
  // stopped.
  first.release();
  process.kill(helpers()[0]!.pid, 'SIGKILL');
  // The inhibitor forgets its child only on the exit event. A hold taken earlier would find the
  // old child and start no new one.
  await until(() => logged.some(line => line.includes('exited while active')));
  const third = inhibitor.acquire();
  await until(() => helpers().length === 2);

  second.release();
  expect(helpers()[1]?.signal).toBeUndefined();
  third.release();
  await until(() => helpers()[1]?.signal === 'SIGTERM');
  // The answer of the probe is remembered, so the second helper starts without another one.
  expect(probes()).toHaveLength(1);
  expect(logged).toHaveLength(1);
});

test('an older program is not given the option it does not know', async () => {
  programs.add('systemd-inhibit', { delayMs: 60_000, help: '--what' });
  const hold = makeInhibitor().acquire();
  await until(() => helpers().length === 1);
  expect(helpers()[0]?.arguments[0]).toBe('--what=sleep');
  hold.release();
  await until(() => helpers()[0]?.signal === 'SIGTERM');
});

test('a start that failed is tried again only by the next piece of work', async () => {
  const inhibitor = new SleepInhibitor({ platform: 'darwin', env: { PATH: '/missing' }, logger });
  const first = inhibitor.acquire();
  await until(() => logged.length === 1);
  const second = inhibitor.acquire();
  first.release();
  second.release();
  // The count went back to zero, so this hold does try again. It is released before the error
  // event arrives, and that failure is not logged because the child is already forgotten. The
  // second line comes from the hold below.
  inhibitor.acquire().release();
  expect(logged[0]).toMatch(/^Failed to start sleep inhibitor: .*ENOENT/);
  inhibitor.acquire();
  await until(() => logged.length === 2);
});

test('nothing is started over SSH without a display, or on a phone', () => {
  // Both refusals are logged within `acquire`, before any process is started, so the test need not
  // wait.
  makeInhibitor({ SSH_TTY: '/dev/pts/0' }).acquire().release();
  new SleepInhibitor({ platform: 'android', logger }).acquire().release();
  expect(logged).toHaveLength(2);
  expect(makeInhibitor({ SSH_TTY: '/dev/pts/0', DISPLAY: ':1' }).getCommand('x')).toBeDefined();
});
