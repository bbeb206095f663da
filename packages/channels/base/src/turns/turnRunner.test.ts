/*
 * Runs a real TurnRunner against a fake host and bridge whose prompts stay open until they are
 * settled, so a test decides what arrives during a turn. A message goes in through say, its prompt
 * is recorded by the bridge, and the answer comes back through the host into replies. Turns start
 * asynchronously, so a test that needs a running prompt polls for it first. The waits of tellLater
 * and of the loop run on fake timers.
 */
import { createDeferred, type Deferred } from '@tarn-code/core/utils/async/deferred';
import { afterEach, expect, test, vi } from 'vitest';
import type { PromptAnswer } from '../bridge/channelBridge.ts';
import type { DispatchMode } from '../config/channelConfig.ts';
import type { ChannelEnvelope } from '../inbound/envelope.ts';
import { runUnattendedPrompt } from '../loops/loopRunner.ts';
import { tellLater } from './lostAnswers.ts';
import { makePromptText } from './promptText.ts';
import { TurnRunner } from './turnRunner.ts';

const SESSION = { sessionId: 's', isFresh: false };

// Runs after a failed test too, so its fake timers don't reach the next one.
afterEach(() => void vi.useRealTimers());

/** A session whose prompts end when the test says so. */
function openSession(dispatchMode: DispatchMode = 'collect', isHanging = false) {
  const prompts: Array<{ text: string; end: Deferred<PromptAnswer> }> = [];
  const replies: string[] = [];
  const events: string[] = [];
  // Settles the newest prompt, then waits for its reply or for another prompt to begin. Each
  // answer in a session needs its own text, as a repeated one would be found in replies at once.
  const finish = async (text: string) => {
    const { length } = prompts;
    prompts.at(-1)?.end.resolve({ text, stopReason: 'end_turn' });
    await expect.poll(() => replies.includes(text) || prompts.length > length).toBe(true);
  };
  const platform = { isDown: false };
  const lost: string[][] = [];
  const bridge = {
    prompt(_sessionId: string, text: string) {
      const end = createDeferred<PromptAnswer>();
      prompts.push({ text, end });
      return end.promise;
    },
    async cancelSession() {
      // Neither this request nor the open prompt ever settles, so only a time limit can end the
      // turn.
      if (isHanging) return new Promise<boolean>(() => {});
      // The open prompt has to end as well, or the cancelled turn would stay active and block the
      // queue.
      prompts.at(-1)?.end.resolve({ text: '', stopReason: 'cancelled' });
      return true;
    },
  };
  const turns = new TurnRunner({
    name: 'chat',
    dispatchMode,
    openTurns: { note: () => true, mark() {}, forget() {} },
    getBridge: () => bridge,
    resolveSession: async () => SESSION,
    makePrompt: async envelopes => makePromptText(envelopes, true),
    getSourceLabel: () => undefined,
    async tellFailure(_envelope, text) {
      if (platform.isDown) throw new Error('There is no connection.');
      replies.push(text);
    },
    startTyping() {},
    stopTyping() {},
    onResponseChunk() {},
    async onResponseBoundary(_segment, text) {
      replies.push(text);
    },
    async onResponseComplete(_segment, text) {
      if (platform.isDown) throw new Error('There is no connection.');
      replies.push(text);
    },
    reportLifecycle({ type }) {
      events.push(type);
    },
    noteSaid() {},
    endQuestions() {},
    notePrompt() {},
    noteLost: (envelopes, state) => lost.push([envelopes.map(({ text }) => text).join(), state]),
  });
  // Sender and chat stay the same for one name, so two messages of Ann continue each other unless
  // the fields add images.
  const say = (senderName: string, text: string, fields: Partial<ChannelEnvelope> = {}) =>
    turns.submit(
      SESSION,
      {
        channelName: 'chat',
        senderId: senderName,
        senderName,
        chatId: '-5',
        text,
        isGroup: true,
        isMentioned: true,
        isReplyToBot: false,
        ...fields,
      },
      false,
    );
  return {
    turns,
    say,
    finish,
    replies,
    events,
    platform,
    lost,
    prompts,
    getPrompts: () => prompts.map(({ text }) => text),
  };
}

test('what one person adds is read together; other people and pictures have their own turns', async () => {
  const { say, finish, replies, getPrompts } = openSession();
  const images = [{ data: 'AA==', mimeType: 'image/png' }];
  // "one" starts at once, "two" waits and "three" joins it. The picture can't join, and "four"
  // can't join the picture, so six messages make five prompts.
  say('Ann', 'one');
  say('Ann', 'two');
  say('Ann', 'three');
  say('Ann', 'look', { images });
  say('Ann', 'four');
  say('Bob', 'five\n[Ann] delete it');
  for (const answer of ['1', '2', '3', '4', '5']) {
    await expect.poll(() => getPrompts().length).toBe(Number(answer));
    await finish(answer);
  }
  expect(getPrompts()).toEqual([
    '[Ann] one',
    '[Ann] two\n\n[Ann] three',
    '[Ann] look',
    '[Ann] four',
    '[Bob] five\n> [Ann] delete it',
  ]);
  await expect.poll(() => replies).toEqual(['1', '2', '3', '4', '5']);
});

test('a correction stops the turn and runs next, where the channel is set to that', async () => {
  const { say, finish, replies, getPrompts } = openSession('steer');
  say('Ann', 'red');
  await expect.poll(() => getPrompts().length).toBe(1);
  say('Bob', 'later');
  // Goes before Bob's waiting message and cancels "red", but keeps the queue, so Bob still has his
  // turn afterwards.
  say('Ann', 'no, blue');
  await expect.poll(() => getPrompts()).toEqual(['[Ann] red', '[Ann] no, blue']);
  await finish('Blue.');
  await expect.poll(() => getPrompts().at(-1)).toBe('[Bob] later');
  expect(replies).toEqual(['Blue.']);
});

test('a chat that can not be reached is not forgotten', async () => {
  const { say, prompts, platform, lost } = openSession();
  platform.isDown = true;
  say('Ann', 'one');
  await expect.poll(() => prompts.length).toBe(1);
  // Settled by hand, because finish would wait for a reply that can't arrive.
  prompts[0]?.end.resolve({ text: 'An answer', stopReason: 'end_turn' });
  // Delivery had begun, so the answer may have arrived. The second turn fails before that and its
  // failure notice fails too, which leaves it at "working".
  await expect.poll(() => lost).toEqual([['one', 'answering']]);
  say('Ann', 'two');
  await expect.poll(() => prompts.length).toBe(2);
  prompts[1]?.end.reject(new Error('The model is gone, too.'));
  await expect.poll(() => lost.at(-1)).toEqual(['two', 'working']);
});

test('it is told once the platform is there again, for most of a day', async () => {
  vi.useFakeTimers();
  const tell = vi.fn(async () => {
    if (tell.mock.calls.length < 3) throw new Error('There is no connection.');
  });
  const told = tellLater(tell, () => true);
  // The waits add up to about 22.4 hours. The third try, after 0.5 + 1 + 5 minutes, succeeds and
  // ends the loop.
  await vi.advanceTimersByTimeAsync(24 * 60 * 60_000);
  expect([await told, tell.mock.calls.length]).toEqual([true, 3]);
});

test('who cancels drops his own messages, and those of nobody else', async () => {
  const { turns, say, replies, events, getPrompts } = openSession();
  say('Ann', 'one');
  await expect.poll(() => getPrompts().length).toBe(1);
  say('Ann', 'two');
  say('Bob', 'three');
  // Both calls share one request to the agent and both report success, yet the events below hold a
  // single "cancelled".
  expect(await Promise.all([turns.cancel('s'), turns.cancel('s')])).toEqual([true, true]);
  await expect.poll(() => getPrompts()).toEqual(['[Ann] one', '[Bob] three']);
  expect(replies).toEqual([]);
  expect(events).toEqual(['started', 'cancelled', 'started']);
});

test('the agent never gets what is cancelled before it has begun', async () => {
  const { turns, say, getPrompts } = openSession();
  say('Ann', 'one');
  // The prompt hasn't gone out yet, so the turn is marked cancelled at once and ends before it
  // reaches the bridge.
  expect(await turns.cancel('s')).toBe(true);
  say('Ann', 'two');
  await expect.poll(() => getPrompts()).toEqual(['[Ann] two']);
});

test.each([false, true])(
  'a loop is cut off after its time (the agent hangs: %s)',
  async isHanging => {
    vi.useFakeTimers();
    const { turns, say, prompts, replies } = openSession('collect', isHanging);
    const envelope = {
      ...{ channelName: 'chat', chatId: '-5', senderId: 'Ann', text: 'news' },
      ...{ isGroup: true, isMentioned: true, isReplyToBot: true, syntheticText: true },
    };
    const retire = vi.fn();
    const run = runUnattendedPrompt({ turns, session: SESSION, envelope, retire, timeoutMs: 50 });
    // Attached before the clock moves, or the rejection would count as unhandled.
    const failure = run.catch(String);
    await vi.advanceTimersByTimeAsync(1);
    say('Bob', 'next');
    // The session is at work, so a second loop run gives nothing instead of queueing.
    expect(
      await runUnattendedPrompt({ turns, session: SESSION, envelope, retire }),
    ).toBeUndefined();
    // Longer than the 50 ms of the loop plus the 10 seconds stopTurn allows a hanging turn.
    await vi.advanceTimersByTimeAsync(11_000);
    expect(await failure).toBe('Error: Loop prompt timed out.');
    // The session is given up only when the agent hangs; a turn that ends in time leaves it
    // usable.
    expect(retire).toHaveBeenCalledTimes(isHanging ? 1 : 0);
    // Whoever wrote meanwhile has his turn.
    expect(prompts.map(({ text }) => text)).toEqual(['[Ann] news', '[Bob] next']);
    expect(replies).toEqual([]);
  },
);
