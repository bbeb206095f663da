/*
 * Drives the coalescer with fake timers, so that minutes of waiting pass at once. Each receipt is
 * noted as sender, reason and number of further ids, and then the sending fails, which shows that
 * a failure disturbs neither later receipts nor the caller.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { DROP_REPORT_WINDOW_MS, DropReceiptCoalescer } from './dropReceipts.ts';
import { buildUserFrame } from './peerFrames.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function create() {
  const sent: Array<[string | undefined, string, number]> = [];
  const receipts = new DropReceiptCoalescer(({ target, reason, droppedMsgIds }) => {
    expect(target.message.content).toBe('');
    sent.push([target.from, reason, droppedMsgIds.length]);
    throw new Error('nobody is there');
  });
  const note = (from?: string) =>
    receipts.note(buildUserFrame({ content: 'x', from }), { selfSent: false }, 'rate-limited');
  return { sent, receipts, note };
}

test('the first drop is answered at once, and a minute of further ones in one receipt', async () => {
  const { sent, note } = create();
  // The first drop is answered at once. Of the other 99, one becomes the target of the second
  // receipt, and 32 of the remaining 98 fit into its list of ids.
  for (let n = 0; n < 100; n++) note('/a');
  // Without a sender there is nobody to answer.
  note();
  await vi.advanceTimersByTimeAsync(0);
  expect(sent).toEqual([['/a', 'rate-limited', 0]]);
  await vi.advanceTimersByTimeAsync(DROP_REPORT_WINDOW_MS);
  expect(sent.slice(1)).toEqual([['/a', 'rate-limited', 32]]);
});

test('many senders get no more than twenty receipts a minute, and forgotten ones none later', async () => {
  const { sent, receipts, note } = create();
  for (let n = 0; n < 1_000; n++) note(`/${n}`);
  await vi.advanceTimersByTimeAsync(DROP_REPORT_WINDOW_MS - 1);
  expect(sent).toHaveLength(20);
  await vi.advanceTimersByTimeAsync(3 * DROP_REPORT_WINDOW_MS);
  // Four windows have begun by now, with twenty receipts each at most.
  expect(sent.length).toBeLessThanOrEqual(80);
  await vi.advanceTimersByTimeAsync(20 * DROP_REPORT_WINDOW_MS);
  const count = sent.length;
  expect(count).toBeLessThanOrEqual(220);
  // Whatever was still waiting has been given up because of its age, so no timer is set again.
  expect(vi.getTimerCount()).toBe(0);
  note('/0');
  note('/0');
  await receipts.flush();
  receipts.dispose();
  // After the disposal nothing is accepted, so this sender is missing below.
  note('/new');
  expect(sent.slice(count)).toEqual([
    ['/0', 'rate-limited', 0],
    ['/0', 'rate-limited', 0],
  ]);
});
