/*
 * Checks when a run without a user stops waiting for background work and turns to the model. Real
 * monitors feed a real inbox, and `longWaitMs` is cut to 10 so that a long wait passes at once.
 */
import { afterEach, expect, test } from 'vitest';
import {
  DEFAULT_IDLE_MS,
  MAX_SILENCE_MS,
  MonitorRegistry,
} from '../../shell/background/monitorRegistry.ts';
import { followBackgroundWork } from './backgroundWork.ts';
import { Inbox } from './inbox.ts';
import { NewsDelivery } from './newsDelivery.ts';

const monitors = new MonitorRegistry();
// The registry is shared, so a monitor left over would count as pending work in the next test.
afterEach(() => monitors.reset());

function watch(monitorId: string, idleTimeoutMs = DEFAULT_IDLE_MS): void {
  const abortController = new AbortController();
  monitors.register({
    monitorId,
    description: monitorId,
    maxEvents: 9,
    idleTimeoutMs,
    abortController,
  });
}

function createRun() {
  const inbox = new Inbox();
  const config = {
    getMonitorRegistry: () => monitors,
    getBackgroundShellRegistry: () => undefined,
    getBackgroundTaskRegistry: () => undefined,
  };
  followBackgroundWork(config, inbox);
  // Waiting for news must not need the client.
  const getClient = () => expect.fail('Nobody is asked.');
  const news = new NewsDelivery({
    config: config as never,
    inbox,
    audience: 'none',
    getClient,
    longWaitMs: 10,
  });
  return { inbox, news };
}

test('a run that only waits for a silent monitor asks the model about it, once', async () => {
  watch('log');
  // Has a timeout other than the default, and the entry expected below is about `log`.
  watch('chosen', 60_000);
  const { news } = createRun();
  const entries = await news.waitForOwed(AbortSignal.timeout(5_000));
  expect(entries).toEqual([expect.objectContaining({ kind: 'monitor' })]);
  expect(entries[0]?.modelText).toMatch(/ from log, /);
  expect(monitors.get('log')?.idleTimeoutMs).toBe(MAX_SILENCE_MS);
  expect(await news.waitForOwed(AbortSignal.timeout(1_000))).toEqual([]);
});

test('other work that goes on is worth the wait', async () => {
  watch('log');
  const { inbox, news } = createRun();
  // Stays pending and delivers nothing, so the wait ends by the timeout signal, with an empty
  // list.
  inbox.addSource({ kind: 'agent', take: () => undefined, hasPending: () => true });
  expect(await news.waitForOwed(AbortSignal.timeout(1_000))).toEqual([]);
  expect(monitors.get('log')?.idleTimeoutMs).toBe(DEFAULT_IDLE_MS);
});
