import { createFakeAgent } from '@tarn-code/testkit/acp/fakeAcpAgent';
import { expect, test } from 'vitest';
import { openTestBridge, testPrompt } from '../testBridge.ts';

const limits = {
  initTimeoutMs: 700,
  sessionRestoreTimeoutMs: 700,
  newSessionSettlementGraceMs: 100,
  restoreSettlementGraceMs: 100,
};
const quarantined = { status: 503, code: 'channel_quarantined', retryAfterSeconds: 5 };

test('a session that comes too late costs its caller the time, and the others nothing', async () => {
  const { bridge, open, count, lines } = openTestBridge(
    createFakeAgent({ newSession: { afterMs: 2_000, only: 2 } }),
    limits,
  );
  const first = await open();
  await expect(open()).rejects.toMatchObject({ status: 504 });
  await expect.poll(() => lines.join()).toContain('refusing fresh sessions');
  await expect(open()).rejects.toMatchObject(quarantined);
  expect(await bridge.sendPrompt(first, testPrompt)).toMatchObject({ stopReason: 'end_turn' });
  // The late session is closed, and then there is room again.
  await expect.poll(() => count('tarn/control/session/close'), { timeout: 5_000 }).toBe(1);
  await expect.poll(() => open().then(() => 'opened', String), { timeout: 5_000 }).toBe('opened');
  expect(bridge.sessionCount).toBe(2);
});

test('an agent that had nothing else to do is ended with the session that did not come', async () => {
  const { bridge, open } = openTestBridge(createFakeAgent({ newSession: 'never' }), limits);
  await expect(open()).rejects.toMatchObject({ status: 504 });
  expect(bridge.agentPid).toBeUndefined();
});

test('a stored session that comes too late is closed before it can be wanted again', async () => {
  const { bridge, open, count } = openTestBridge(
    createFakeAgent({ loadSession: { afterMs: 2_000, only: 1 } }),
    limits,
  );
  await open();
  const load = () => bridge.restoreSession('load', { sessionId: 'stored' });
  await expect(load()).rejects.toMatchObject({ status: 504, code: 'restore_timeout' });
  await expect(load()).rejects.toMatchObject({
    status: 409,
    fields: { reason: 'awaiting_abandoned_cleanup' },
  });
  await expect.poll(() => open().then(String, ({ code }) => code)).toBe('channel_quarantined');
  await expect.poll(() => count('tarn/control/session/close'), { timeout: 5_000 }).toBe(1);
  await expect
    .poll(() => load().then(({ attached }) => attached, String), { timeout: 5_000 })
    .toBe(false);
  const { liveJournal } = await load();
  expect(JSON.stringify(liveJournal)).toContain('load 2');
  expect(JSON.stringify(liveJournal)).not.toContain('load 1');
});
