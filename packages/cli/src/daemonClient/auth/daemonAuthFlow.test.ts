import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createTestClient, refusal } from '../testFetch.ts';
import { DaemonAuthFlow, type DeviceFlowWaitOptions, pollUntilTerminal } from './daemonAuthFlow.ts';
import type { DeviceFlowStart } from './deviceFlowRoutes.ts';

beforeEach(() => void vi.useFakeTimers({ now: 1_000_000 }));
afterEach(() => void vi.useRealTimers());

const START = { deviceFlowId: 'f', providerId: 'p', status: 'pending' };
const state = (fields: object = {}) => ({ ...START, createdAt: 0, ...fields });

/** Gives at which times the daemon was asked, and how the wait has ended. */
async function poll(
  answers: (object | Response)[],
  start: Partial<DeviceFlowStart> = {},
  options: DeviceFlowWaitOptions = {},
) {
  const times: number[] = [];
  const { client } = createTestClient(() => {
    times.push(Date.now() - 1_000_000);
    return answers.length > 1 ? (answers.shift() ?? {}) : (answers[0] ?? {});
  });
  const ended = pollUntilTerminal(client, { ...START, ...start }, undefined, options).catch(
    error => error,
  );
  await vi.runAllTimersAsync();
  return { times, end: await ended };
}

test.each<[string, object, DeviceFlowWaitOptions, object, number[]]>([
  ['5 s without a wish', {}, {}, {}, [0, 5_000, 10_000]],
  ['never more than once a second', { intervalMs: 300 }, {}, {}, [0, 1_000, 2_000]],
  [
    'as the daemon says meanwhile',
    {},
    { pollOverrideMs: 2_000 },
    { intervalMs: 7_000 },
    [0, 7_000, 14_000],
  ],
])('asks every so often: %s', async (_name, start, options, fields, expected) => {
  const pending = state(fields);
  const { times, end } = await poll(
    [pending, pending, state({ status: 'authorized' })],
    start,
    options,
  );
  expect(times).toEqual(expected);
  expect(end).toMatchObject({ status: 'authorized' });
});

test('ends in time, and with what the daemon no longer knows', async () => {
  expect((await poll([state()], {}, { timeoutMs: 0 })).times).toEqual([0]);
  expect((await poll([state()], { expiresAt: 0 })).times).toEqual([0]);
  expect((await poll([refusal(404, 'device_flow_not_found')])).end).toMatchObject({
    status: 'error',
    errorKind: 'not_found_or_evicted',
  });
  expect((await poll([refusal(500, 'x')])).end).toMatchObject({ status: 500 });
  const signal = AbortSignal.abort();
  expect(await poll([state()], {}, { signal })).toMatchObject({
    times: [],
    end: { name: 'AbortError' },
  });
});

test('a sign-in without an end is waited for', async () => {
  let reads = 0;
  const { client, sent } = createTestClient(({ line }) => {
    if (line.startsWith('POST')) return { ...START, expiresAt: 0, userCode: 'AB-12' };
    return state({ status: ++reads < 4 ? 'pending' : 'authorized' });
  });
  const flow = await new DaemonAuthFlow(client).start({ providerId: 'p', clientId: 'me' });
  expect(flow.userCode).toBe('AB-12');
  const completion = flow.awaitCompletion();
  await vi.runAllTimersAsync();
  expect(await completion).toMatchObject({ status: 'authorized' });
  expect(sent).toHaveLength(5);
});
