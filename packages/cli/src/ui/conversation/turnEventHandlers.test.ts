/*
 * Plays lists of engine events into `handleTurnEvent` and compares what reaches the history and
 * what stays pending on the screen. History, screen, countdown and follower are the real ones, and
 * just the config is a stub. Each event passes the follower first, because the handler needs to
 * know whether it drops the answer so far. Text waits on the screen until something commits it, so
 * most lists close with a `turn_end`.
 */
import type { CompressedNotice, TurnEvent } from '@tarn-code/core/engine/client/turnEvents';
import { TurnFollower } from '@tarn-code/core/engine/conversation/turnFollower';
import { expect, test } from 'vitest';
import { HistoryStore } from '../history/historyStore.ts';
import { findSafeSplit } from '../markdown/sourceBlocks.ts';
import { RetryCountdown } from './retryCountdown.ts';
import { handleTurnEvent, type TurnContext } from './turnEventHandlers.ts';
import { TurnScreen } from './turnScreen.ts';

/**
 * Stopping the countdown after the last event keeps a timer from outliving the test. The returned
 * `state` is read after that, so it shows what is still pending.
 */
function play(events: TurnEvent[], type: TurnContext['type'] = 'prompt') {
  const history = new HistoryStore();
  const screen = new TurnScreen({ addItem: history.addItem, findSafeSplit });
  const config = {
    getModel: () => 'm',
    getAuthType: () => undefined,
    getHookSystem: () => undefined,
    hasHooksForEvent: () => false,
  };
  const retry = new RetryCountdown(items => screen.showRetry(items));
  const turn: TurnContext = {
    config,
    screen,
    retry,
    type,
    promptTime: 0,
    isCancelled: false,
  };
  const follower = new TurnFollower();
  for (const event of events) handleTurnEvent(event, turn, follower.take(event));
  retry.stop();
  // Ids and timestamps differ from run to run; without them the tests can compare whole items with
  // `toEqual`.
  const items = history.items.get().map(({ id: _, timestamp: __, ...item }) => item);
  return { items, state: screen.state.get(), turn };
}

const END: TurnEvent = { type: 'turn_end', reason: 'answered' };

test.each<[CompressedNotice, string]>([
  [
    { originalTokenCount: 120000, originalTokenCountIsEstimated: true, newTokenCount: 30000 },
    'approached the input token limit for m. A compressed context will be sent for future messages (compressed from: ~120000 to 30000 tokens).',
  ],
  [
    { triggerReason: 'payload_overflow', warning: 'Careful.' },
    'exceeded the endpoint request-body limit for m. A compressed context will be sent for future messages (compressed from: unknown to unknown tokens).\n⚠️ Careful.',
  ],
])('a compression is told: %o', (value, text) => {
  // No `turn_end` is needed, since the notice goes straight to the history. Missing counts read
  // "unknown", and an estimated one gets a "~".
  const { items } = play([{ type: 'compressed', value }]);
  expect(items).toEqual([{ type: 'info', text: `IMPORTANT: This conversation ${text}` }]);
});

test('an answer without its end is marked as such', () => {
  const { items } = play([
    { type: 'content', value: 'One, ' },
    { ...END, isCut: true },
  ]);
  // The warning comes second because the end of the turn commits the pending text before it looks
  // at `isCut`.
  expect(items).toMatchObject([
    { text: 'One,' },
    { type: 'warning', text: expect.stringContaining('not complete') },
  ]);
});

test('thoughts come before the text they led to, and pieces of them belong together', () => {
  const thought = (subject: string, description: string): TurnEvent => {
    return { type: 'thought', value: { subject, description } };
  };
  const { items } = play([
    thought('Plan', 'First '),
    thought('', 'this.'),
    { type: 'content', value: 'Hello' },
    { type: 'content', value: ' there.' },
    END,
  ]);
  expect(items).toEqual([
    { type: 'vururi_thought', subject: 'Plan', text: 'First this.' },
    { type: 'vururi', text: 'Hello there.' },
  ]);
});

test('an answer that begins anew replaces what was not final', () => {
  const { items } = play([
    { type: 'content', value: 'Half an' },
    { type: 'retry', isContinuation: false },
    { type: 'content', value: 'Whole.' },
    END,
  ]);
  expect(items).toEqual([{ type: 'vururi', text: 'Whole.' }]);
});

test.each([
  ['prompt', 'Press Ctrl+Y to retry'],
  ['goal', undefined],
] as const)('the failure of a %s offers what can be done', (type, hint) => {
  const error: TurnEvent = { type: 'error', value: { error: { message: 'Broken.' } } };
  const { state } = play([error, { type: 'turn_end', reason: 'error' }], type);
  expect(state.canRetry).toBe(type === 'prompt');
  // The error stays pending instead of going to the history: a `turn_end` with the reason `error`
  // leaves the retry display alone.
  expect(state.pendingItems).toEqual([
    { type: 'error', text: '[API Error: Broken.]', ...(hint && { hint }) },
  ]);
});
