/*
 * Checks the two ways in which executeInvocation stops waiting for a tool that does not end by
 * itself: the grace time after an abort, and the time limit. Both use real timers of a few
 * milliseconds.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { TestTool, type TestToolBehaviour } from '../../tools/base/testTools.ts';
import { executeInvocation } from './toolExecution.ts';

const build = (run: TestToolBehaviour['run']) => new TestTool('look', { run }).build({});

test('a tool that ignores its abort is given up, and what it says later is lost', async () => {
  const abort = new AbortController();
  const output = vi.fn();
  const run: TestToolBehaviour['run'] = async (_args, _signal, update) => {
    update?.('early');
    await sleep(60);
    update?.('late');
    throw new Error('late');
  };
  // The abort follows at once, so the run is given up after about 20 ms, while the tool would
  // speak again only at 60.
  const execution = executeInvocation(build(run), abort.signal, output, { graceMs: 20 });
  abort.abort();
  expect(await execution).toEqual({ status: 'interrupted' });
  // Waits until about 80 ms, past the late update and the late error, so a leak of either would
  // show.
  await sleep(60);
  expect(output.mock.calls).toEqual([['early']]);
});

test('a tool that takes too long is told to stop', async () => {
  let wasAborted = false;
  const run: TestToolBehaviour['run'] = async (_args, signal) => {
    signal.addEventListener('abort', () => {
      wasAborted = true;
    });
    // Far longer than the limit of 30 ms, and without a reference, so the leftover timer does not
    // keep the process alive.
    return sleep(1_000, 'done', { ref: false });
  };
  const { signal } = new AbortController();
  const limits = { graceMs: 20, timeoutMs: 30 };
  const execution = await executeInvocation(build(run), signal, undefined, limits);
  expect(execution).toMatchObject({
    status: 'timed_out',
    result: { error: { type: 'execution_timeout' } },
  });
  expect(wasAborted).toBe(true);
});
