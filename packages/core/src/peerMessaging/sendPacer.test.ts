/*
 * Exercises the sending budget that is kept for each inbox, and the receipts that tell the model
 * what became of its messages. The pacer takes the time as an argument, so its tests pass plain
 * numbers, while the receipt test needs fake timers because lines come out with a delay. Targets
 * and sent messages live in module state that outlasts a test, so the tests use separate paths.
 */
import { expect, test, vi } from 'vitest';
import { createReceiptReader } from './incomingReceipts.ts';
import { buildDeliveryStatusFrame, type DeliveryStatus } from './peerFrames.ts';
import { pacedTargetFor, refundSendPacerMessage, spendSendToken } from './sendPacer.ts';
import { rememberSentPeerMessage, settleSentPeerMessage } from './sentMessages.ts';

/**
 * Makes each default text a new one; otherwise the second message would count as repeated.
 */
let count = 0;
const spend = (path: string, now: number, text = `text ${count++}`, sessionId = 'one') =>
  spendSendToken(path, sessionId, { messageId: `id of ${text}`, text }, now);

test('a sender keeps to what an inbox accepts, and says how long to wait', () => {
  for (let n = 0; n < 5; n++) expect(spend('/a', 0).kind).toBe('go');
  // Five messages have emptied the bucket, and one second has not refilled a whole token. The rest
  // of the wait is rounded up to full seconds.
  expect(spend('/a', 1_000)).toEqual({ kind: 'wait', seconds: 4 });
  expect(spend('/a', 5_000, 'again').kind).toBe('go');
  // Repetition is checked before tokens, so the refilled bucket doesn't help.
  expect(spend('/a', 20_000, 'again')).toEqual({ kind: 'repeated' });
  // Other case and a trailing space must still find the record.
  refundSendPacerMessage('/a', 'ID of again ');
  expect(spend('/a', 20_000, 'again').kind).toBe('go');
  expect(spend('/b', 0).kind).toBe('go');
});

test('tokens that come back lead to no endless attempt, and to none for a new owner', () => {
  let sent = 0;
  // Each refund gives back token and text, so just the burst count can end this loop before 100.
  while (sent < 100 && spend('/c', 0, 'same').kind === 'go') {
    sent++;
    refundSendPacerMessage('/c', 'id of same');
  }
  expect(sent).toBe(20);
  const target = pacedTargetFor('/c', 'two', 0);
  expect(target).toMatchObject({ generation: 1, tokens: 5 });
});

test('the model hears once of each message that was not read, and of no other', () => {
  vi.useFakeTimers();
  const told: string[] = [];
  const receipts = createReceiptReader(line => told.push(line));
  const say = (origMsgId: string, status: DeliveryStatus, more = {}) =>
    receipts.take(buildDeliveryStatusFrame({ origMsgId, status, ...more }));
  for (const id of ['a', 'b', 'c', 'd']) {
    rememberSentPeerMessage(id, { address: 'web', ipcPath: '/w' });
  }
  say('A', 'delivered');
  // Counts as two messages, b and c; the stranger was never remembered.
  say('b', 'dropped', { dropReason: 'rate-limited', droppedMsgIds: ['c', 'stranger'] });
  say('b', 'delivered');
  say('stranger', 'denied');
  say('d', 'held');
  vi.advanceTimersByTime(1_000);
  say('d', 'delivered');
  say('a', 'expired');
  vi.advanceTimersByTime(1_000);
  vi.useRealTimers();
  expect(told).toEqual([
    'Your messages to other sessions: the one to "web" was dropped and not read, because you sent faster than that session accepts (2 messages).',
    'Your messages to other sessions: the one to "web" was accepted by its user; the one to "web" was never read: its time was over, or the session has ended.',
  ]);
  // Its state is "expired" by now, and no status may follow that.
  expect(settleSentPeerMessage('a', 'delivered')).toBeUndefined();
});
