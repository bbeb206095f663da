/*
 * Checks which incoming messages reach the desk, which wait and which are dropped. A helper builds
 * the intake on a real state file with a fake desk that only collects requests, so a request stays
 * open until the test settles it. The first test fills the list of open messages and watches group
 * messages wait for room, the second sends messages that must not be handed over.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { parseChannelConfig } from '@tarn-code/channel-base/config/channelConfig';
import { expect, onTestFinished, test } from 'vitest';
import { messageKey, SkivState } from './channelCursor.ts';
import type { SkivImMessage, SkivImSource } from './client/imEvents.ts';
import { ImIntake } from './imIntake.ts';
import type { SkivRequest } from './requests.ts';

/**
 * `pendingCount` messages are put into the state before the intake is built, as if an earlier
 * service had left them.
 */
function openIntake(pendingCount = 0) {
  const folder = mkdtempSync(join(tmpdir(), 'intake-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const state = new SkivState(join(folder, 'cursor.json'), () => {});
  for (let id = 0; id < pendingCount; id++) {
    state.cursor.pendingMessages.push({
      source: { kind: 'at' },
      message: makeMessage(`old-${id}`),
    });
  }
  const handed: SkivRequest[] = [];
  // Holds the times to which the intake asked the history to go back. No history is read here.
  const pulledBack: number[] = [];
  const life = new AbortController();
  const groups = { '*': { requireMention: false } };
  const intake = new ImIntake({
    desk: {
      name: 'work',
      handOver: request => void handed.push(request),
      announcePairing() {},
      isAllowed: () => true,
      log() {},
    },
    config: parseChannelConfig('work', { type: 'skiv', groupPolicy: 'open', groups }, folder),
    state,
    routing: { isOwnMessage: async ({ senderId }) => senderId === 'me', noteMessage() {} },
    documents: { take() {} },
    history: { pullBack: (_kind, time) => void pulledBack.push(time) },
    isKnownGroup: () => true,
    signal: life.signal,
  });
  // Hands over the seeded messages at once, and sets the start time from which the age of later
  // ones is reckoned.
  intake.begin(Date.now());
  const receive = (kind: 'direct' | 'group-all', message: SkivImMessage) =>
    intake.receive({ kind } satisfies SkivImSource, message);
  // Empties the list, so each call gives only what was handed over since the last one.
  const takeHanded = () => handed.splice(0).map(({ envelope }) => envelope.messageId);
  return { state, intake, handed, pulledBack, life, receive, takeHanded };
}

/**
 * `more` is spread last and wins over the defaults. Without an `eventTime` a message doesn't count
 * as stale.
 */
function makeMessage(messageId: string, more: Partial<SkivImMessage> = {}): SkivImMessage {
  return {
    type: 'user_im_message_receive_at',
    ...{ eventId: messageId, messageId, conversationId: 'c', content: 'Hi' },
    ...{ senderId: 'ann', senderName: 'Ann', ...more },
  };
}

test('a group waits while too much is open, and who calls the agent does not', async () => {
  // 500 open messages fill the list, so the next group message finds no room.
  const { state, handed, life, receive, takeHanded } = openIntake(500);
  // Fetched before `takeHanded` empties the list, as its `settle` is needed later to make room.
  const oldest = handed[0];
  expect(takeHanded()).toHaveLength(500);
  await receive('direct', makeMessage('direct'));
  expect(takeHanded()).toEqual(['direct']);
  const first = receive('group-all', makeMessage('first'));
  // Lets all pending promise steps run, so that the empty result shows a waiting message and not
  // one that hasn't got that far.
  await new Promise(setImmediate);
  expect(takeHanded()).toEqual([]);
  oldest?.settle();
  await first;
  expect(takeHanded()).toEqual(['first']);

  // The next service begins with it.
  const last = receive('group-all', makeMessage('last'));
  // 'first' has taken the free place, so 'last' has to wait again.
  await new Promise(setImmediate);
  life.abort();
  // The abort ends the wait without room. The message is still stored, beyond the limit, but no
  // longer handed over.
  await last;
  expect(takeHanded()).toEqual([]);
  expect(state.cursor.pendingMessages.at(-1)?.message.messageId).toBe('last');
});

test('what was handled, said by the agent or written long ago is not handed over', async () => {
  const { state, pulledBack, receive, takeHanded } = openIntake();
  const now = Date.now();
  await receive('direct', makeMessage('own', { senderId: 'me' }));
  const known = makeMessage('known');
  state.markHandled(messageKey(known));
  await receive('direct', known);
  await receive('group-all', makeMessage('picture', { content: ' ' }));
  // An hour lies before the ten minutes allowed ahead of the channel's first start, so it is
  // skipped without pulling the history back.
  await receive('direct', makeMessage('old', { eventTime: now - 3_600_000 }));
  // Two minutes is over the limit of one minute for stale messages, but within those ten: it is
  // left to the history, which is pulled back to its time.
  await receive('direct', makeMessage('late', { eventTime: now - 120_000 }));
  expect([takeHanded(), pulledBack]).toEqual([[], [now - 120_000]]);
  await receive('direct', makeMessage('new', { eventTime: now - 1_000 }));
  // The first one is not settled and thus still open, which is enough for the second to be dropped
  // by its key.
  await receive('direct', makeMessage('new', { eventTime: now - 1_000 }));
  expect(takeHanded()).toEqual(['new']);
});
