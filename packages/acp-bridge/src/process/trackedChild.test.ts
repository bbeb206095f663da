/*
 * Tracks real processes, started in groups of their own, and watches how they end: when asked,
 * when forced, when they never started, and when they leave others behind. Most tests go through
 * `start`, which returns only once the program has spoken, so that a signal can't arrive before
 * its handler is set. The last test joins real processes with an invented table, as only the table
 * can claim that they belong to the child.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { isRunning } from '@tarn-code/testkit/conditions/isRunning';
import { expect, onTestFinished, test, vi } from 'vitest';
import { type ProcessTable, parseProcessTable } from './processTable.ts';
import { TrackedChild, type TrackedChildOptions } from './trackedChild.ts';

/** The program says when it is ready. */
async function start(program: string, options: Partial<TrackedChildOptions> = {}) {
  const child = startAlone(process.execPath, '-e', `${program}; console.log('ready')`);
  const onRelease = vi.fn();
  const tracked = new TrackedChild(child, { ownsProcessTree: true, onRelease, ...options });
  await once(child.stdout!, 'data');
  return { child, tracked, onRelease };
}

function startAlone(program: string, ...args: string[]): ChildProcess {
  // `detached` makes each process the leader of its own group, so its number is also that of its
  // group. Standard output is piped because `start` waits for the first words on it.
  const child = spawn(program, args, { detached: true, stdio: ['ignore', 'pipe', 'inherit'] });
  // Runs after a failed test too, so that no endless program is left.
  onTestFinished(() => void child.kill('SIGKILL'));
  return child;
}

/**
 * The timer keeps the program alive until a signal ends it.
 */
const STAYS = 'setInterval(() => {}, 1000)';

test.each([true, false])('a child that ends well is no failure (tree: %s)', async isTree => {
  const program = `process.on('SIGTERM', () => process.exit(0)); ${STAYS}`;
  const { tracked, onRelease } = await start(program, { ownsProcessTree: isTree });
  const termination = tracked.terminate();
  // A second request joins the first one and gets the very same promise.
  expect(tracked.terminate()).toBe(termination);
  await termination;
  expect(await tracked.exited).toEqual({ exitCode: 0, signalCode: null });
  await vi.waitFor(() => expect(onRelease).toHaveBeenCalledOnce());
});

test.each([
  ['dies of the signal', STAYS, 'code=none, signal=SIGTERM'],
  ['ignores it', `process.on('SIGTERM', () => {}); ${STAYS}`, 'code=none, signal=SIGKILL'],
])('a child that %s has not ended well', async (_name, program, message) => {
  // The short grace matters to the program that ignores SIGTERM: it ends only by SIGKILL, which
  // the expected message shows.
  const { tracked } = await start(program, { termGraceMs: 100 });
  await expect(tracked.terminate()).rejects.toThrow(
    `exited uncleanly during shutdown (${message})`,
  );
});

test('a child that could not be started is gone at once', async () => {
  const onRelease = vi.fn();
  // Nothing is at this path, so Node reports an `error` and no exit. `start` would wait in vain
  // for its output.
  const child = startAlone('/gone');
  const tracked = new TrackedChild(child, { ownsProcessTree: true, onRelease });
  expect(await tracked.exited).toBeUndefined();
  await tracked.terminate();
  expect(onRelease).toHaveBeenCalledOnce();
});

// Only there the system tells when a process was started.
test.runIf(process.platform === 'linux')(
  'what a child has left ends, but no stranger who has got the number of its group',
  async () => {
    const { child, tracked, onRelease } = await start(STAYS, { leftoverGraceMs: 0 });
    const helper = startAlone('sleep', '60');
    const stranger = startAlone('sleep', '60');
    // Both are in truth children of this test. Any real start is within Infinity, so the helper's
    // group is still confirmed later; the stranger really started after 1, so its group looks like
    // a number given away anew.
    tracked.readTable(createTable(child.pid!, [helper.pid!, Infinity], [stranger.pid!, 1]));
    child.kill('SIGKILL');
    await vi.waitFor(() => expect(onRelease).toHaveBeenCalledOnce(), 5_000);
    expect(isRunning(helper.pid!)).toBe(false);
    expect(isRunning(stranger.pid!)).toBe(true);
  },
);

/** The child and what it is said to have started, each with the time of its start. */
function createTable(root: number, ...started: Array<[number, number]>): ProcessTable {
  const lines = started.map(([pid]) => `${pid} ${root} ${pid} S`);
  const { rowsByPid, childrenByParent } = parseProcessTable(
    [`${root} 1 ${root} S`, ...lines].join('\n'),
  );
  // The parser reads no start times, so they are added here. The child isn't in this map and gets
  // 0.
  const starts = new Map(started);
  return {
    childrenByParent,
    rowsByPid: new Map(
      Array.from(rowsByPid, ([pid, row]) => [pid, { ...row, startedAt: starts.get(pid) ?? 0 }]),
    ),
  };
}
