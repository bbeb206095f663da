/*
 * Feeds hand-made events to a TurnFollower and checks what each returns and what the follower
 * holds afterwards. The made-up calls differ only in their id, by which a result finds its open
 * call.
 */
import { expect, test } from 'vitest';
import type { CompletedToolCall } from '../scheduler/toolCallRecords.ts';
import type { ConversationEvent } from './conversation.ts';
import { TurnFollower } from './turnFollower.ts';

const request = (callId: string) => ({
  callId,
  name: 'ls',
  args: {},
  isClientInitiated: false,
  prompt_id: 'p',
});
const ask = (callId: string): ConversationEvent => ({ type: 'tool_call', value: request(callId) });
const finish = (callId: string): CompletedToolCall => ({
  status: 'success',
  request: request(callId),
  response: {
    callId,
    responseParts: [],
    resultDisplay: '',
    error: undefined,
    errorType: undefined,
  },
  durationMs: 1,
});
const say = (value: string): ConversationEvent => ({ type: 'content', value });

/**
 * Changes keep the order of the events, so the index of a change is that of its event.
 */
function follow(...events: ConversationEvent[]) {
  const turn = new TurnFollower();
  return { turn, changes: events.map(event => turn.take(event)) };
}

test('each result comes once, and what was said beside calls is no answer', () => {
  const [one, two] = [finish('1'), finish('2')];
  const { turn, changes } = follow(
    { type: 'request' },
    say('I look.'),
    ask('1'),
    ask('2'),
    { type: 'turn_end', reason: 'tool_calls' },
    { type: 'calls_changed', calls: [one, { status: 'validating', request: request('2') }] },
    { type: 'calls_finished', calls: [one, two] },
  );
  // Call 1 leaves the open calls with calls_changed, so its repetition in calls_finished yields
  // nothing. Call 2 is still validating at first and counts only once it is completed.
  expect(changes.map(({ results }) => results)).toEqual([[], [], [], [], [], [one], [two]]);
  expect(turn).toMatchObject({ text: 'I look.', answer: '', answerCount: 1, openCalls: [] });
  // A new request clears the text and the mark that turn_end left for 'tool_calls'.
  turn.take({ type: 'request' });
  turn.take(say('Done.'));
  expect(turn.answer).toBe('Done.');
});

test('an answer that begins anew says what does not count any more', () => {
  const { turn, changes } = follow(
    { type: 'request' },
    say('Half'),
    { type: 'retry', isContinuation: true },
    say(' of it'),
    { type: 'retry', isContinuation: false },
    say('Whole'),
  );
  // A continuation keeps the text, so 'Half' and ' of it' are dropped together by the second
  // retry.
  expect(changes.flatMap(({ dropped }) => dropped ?? [])).toEqual([
    { text: 'Half of it', calls: [] },
  ]);
  expect(turn.answer).toBe('Whole');
});
