/*
 * Runs PeerMessaging against a real gate, admission and drop coalescer, with the conversation
 * replaced by callbacks. create() wires these together and takes a fixed number of messages that
 * count as queued. listen() plays the sender on a socket in the test home and notes each receipt
 * as status and message id, so the tests can check what a sender is told.
 */
import { createServer } from 'node:net';
import { join } from 'node:path';
import { DropReceiptCoalescer } from '@tarn-code/core/peerMessaging/dropReceipts';
import { InboundGate } from '@tarn-code/core/peerMessaging/inboundGate';
import { PeerAdmission } from '@tarn-code/core/peerMessaging/peerAdmission';
import { buildUserFrame } from '@tarn-code/core/peerMessaging/peerFrames';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test, vi } from 'vitest';
import { PeerMessaging, type QueuedPeerMessage } from './peerMessaging.ts';

const files = useTestHome();

function create(queued = 0) {
  const log: string[] = [];
  const gate = new InboundGate({
    admission: new PeerAdmission(),
    getPolicy: () => ({}),
    getSessionId: () => 'mine',
    // messaging is declared further down. The arrow reads it only when the gate delivers, which
    // must not happen before the constructor below has run.
    deliver: (frame, origin) => messaging.deliver(frame, origin),
    report: async () => {},
    reportDropped: () => {},
    onDropped: () => {},
  });
  const messaging: PeerMessaging = new PeerMessaging({
    gate,
    dropReceipts: new DropReceiptCoalescer(() => {}),
    getSessionId: () => 'mine',
    getQueuedPeerCount: () => queued,
    withdrawAddress: async () => void log.push('withdrawn'),
  });
  return { messaging, log };
}

/** A sender that takes receipts. */
async function listen() {
  const receipts: string[] = [];
  const path = join(files.home, 'sender.sock');
  const server = createServer(socket => {
    socket.setEncoding('utf8').on('data', (text: string) => {
      // The frame is taken from the second line of what arrives; the first line is skipped.
      const [, frame = '{}'] = text.split('\n');
      const { status, origMsgId } = JSON.parse(frame);
      receipts.push(`${status} ${origMsgId}`);
    });
  });
  await new Promise<void>(resolve => server.listen(path, resolve));
  return { path, receipts, close: () => server.close() };
}

const peer = { selfSent: false };

test('what came before the conversation was ready goes in first, with the word of nobody who lost it', () => {
  const { messaging } = create();
  const taken: QueuedPeerMessage[] = [];
  const controller = { id: 'gone', label: 'ci' };
  messaging.deliver(buildUserFrame({ content: 'a' }), { ...peer, controller });
  messaging.deliver(buildUserFrame({ content: 'b' }), { selfSent: true });
  let room = 1;
  // With room at 1, a is taken and b is refused, so b stays buffered. push returns the new length,
  // which makes the comparison true for whatever was taken.
  messaging.attach(message => room-- > 0 && taken.push(message) > 0);
  expect(() => messaging.deliver(buildUserFrame({ content: 'c' }), peer)).toThrow(
    'backlog is full',
  );
  room = 5;
  // Delivering d flushes b first, which keeps the order. d goes straight in with its controller,
  // while a had waited in the buffer and was checked against the registry, which doesn't list
  // gone.
  messaging.deliver(buildUserFrame({ content: 'd' }), { ...peer, controller });
  expect(taken.map(({ displayText }) => displayText)).toEqual([
    'Message from another session (unknown session): a',
    'Message from a process this session started (own process): b',
    'Message from a trusted controller (ci): d',
  ]);
});

test('at the end the senders of what nobody has read are told, once', async () => {
  const sender = await listen();
  // Nothing is buffered and two count as queued, so the last two of a, b and c are unread.
  const { messaging, log } = create(2);
  messaging.attach(() => true);
  const frames = ['a', 'b', 'c'].map(content => ({
    ...buildUserFrame({ content, from: sender.path, replyToken: 'x' }),
    msgId: content,
  }));
  for (const frame of frames) messaging.deliver(frame, peer);
  // Both calls share one shutdown; a second run would repeat the receipts and the withdrawal.
  await Promise.all([messaging.close(), messaging.close()]);
  // The receipts are sent in parallel, so their order is not fixed.
  expect(sender.receipts.sort()).toEqual(['expired b', 'expired c']);
  expect(log).toEqual(['withdrawn']);
  sender.close();
});

test('a queued message for another session is left out, and its sender told', async () => {
  const sender = await listen();
  const { messaging } = create();
  const message = { msgId: 'a', admissionKey: 'k', from: sender.path, replyToken: 'x' };
  expect(messaging.drainQueuedFrame(message)).toBe(true);
  expect(messaging.drainQueuedFrame({ ...message, toSessionId: 'mine' })).toBe(true);
  expect(messaging.drainQueuedFrame({ ...message, toSessionId: 'other' })).toBe(false);
  // drainQueuedFrame doesn't wait for the receipt it sends, so the test has to.
  await vi.waitFor(() => expect(sender.receipts).toEqual(['misaddressed a']));
  sender.close();
});

test('the first listener also hears of earlier drops', () => {
  const { messaging } = create();
  // These are 29 notices with nobody listening. The first 20 are kept and replayed to the first
  // listener, and nothing is left for the second.
  for (let count = 1; count < 30; count++) messaging.emitDropped({ count });
  const first = vi.fn();
  const second = vi.fn();
  messaging.onDropped(first);
  messaging.onDropped(second);
  expect([first.mock.calls.length, second.mock.calls.length]).toEqual([20, 0]);
});
