/*
 * Tests the scheduler against a real store in a temporary folder, with a clock that the tests move
 * by hand. The loops have a cron that fires each minute, so `passMinute` makes an enabled one due,
 * runs a tick and waits for its end. The outcome is then read from the store.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ChannelLoopScheduler, type LoopOutcome } from './channelLoopScheduler.ts';
import { ChannelLoopStore } from './channelLoopStore.ts';

let folder: string;
let store: ChannelLoopStore;
let now: Date;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'loops-'));
  store = new ChannelLoopStore(join(folder, 'loops.json'));
  now = new Date();
});
afterEach(() => rmSync(folder, { recursive: true }));

const add = (recurring: boolean) =>
  store.create({
    channelName: 'c',
    target: { channelName: 'c', senderId: '1', chatId: '1' },
    cwd: '/',
    cron: '* * * * *',
    prompt: 'Tell the news',
    recurring,
    createdBy: '1',
  });

const schedule = (runLoop: () => Promise<LoopOutcome>) =>
  new ChannelLoopScheduler({ store, runners: new Map([['c', { runLoop }]]), now: () => now });

/** A minute later, when all that was begun has ended. */
async function passMinute(scheduler: ChannelLoopScheduler): Promise<void> {
  now = new Date(now.getTime() + 60_000);
  await scheduler.runTick();
  await vi.waitFor(() => {
    if (store.list().some(({ runningSince }) => runningSince)) throw new Error('One still runs.');
  });
  // A loop leaves the scheduler's set of running ones just after its last save. One more turn of
  // the event loop lets that happen, or the next tick could pass the loop over.
  await new Promise(setImmediate);
}

test('what was running when the service was killed is not run a second time', async () => {
  const runningSince = now.toISOString();
  const daily = await add(true);
  const once = await add(false);
  await store.update(daily.id, { runningSince });
  await store.update(once.id, { runningSince });
  const runLoop = vi.fn(async (): Promise<LoopOutcome> => ({ kind: 'done', text: 'No news.' }));
  const scheduler = schedule(runLoop);
  // `start` ticks once itself. The recurring loop isn't due in that tick, because its last firing
  // was set to `runningSince`, which is the present time of the test's clock.
  await scheduler.start();
  scheduler.stop();
  expect(runLoop).not.toHaveBeenCalled();
  expect(store.list()).toMatchObject([
    { enabled: true, lastFiredAt: runningSince, lastStatus: 'error' },
    { enabled: false, lastStatus: 'error' },
  ]);
  await passMinute(scheduler);
  // The one call belongs to the recurring loop; the other was switched off at the start.
  expect(runLoop).toHaveBeenCalledTimes(1);
});

test('a loop that fails five times in a row is switched off; a busy chat is no failure', async () => {
  const { id } = await add(true);
  const outcomes: Array<LoopOutcome | Error> = [
    new Error('1'),
    { kind: 'busy' },
    ...['2', '3', '4'].map(text => new Error(text)),
  ];
  const scheduler = schedule(async () => {
    const outcome = outcomes.shift() ?? new Error('Still broken');
    if (outcome instanceof Error) throw outcome;
    return outcome;
  });
  for (let minute = 0; minute < 5; minute++) await passMinute(scheduler);
  // Five minutes have brought four errors and one busy chat. The busy one neither raised the count
  // nor set it back to 0.
  expect(store.find(id)).toMatchObject({ enabled: true, consecutiveFailures: 4, lastError: '4' });
  await passMinute(scheduler);
  // The list of outcomes is used up, so this is the fifth error. `runCount` is 5 after six ticks,
  // as the busy one isn't counted.
  expect(store.find(id)).toMatchObject({ enabled: false, runCount: 5, lastError: 'Still broken' });
});
