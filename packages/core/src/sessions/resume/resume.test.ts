/*
 * Feeds transcript records in order to the two accumulators used on resuming, one for the history
 * and one for token counts, and compares what finish returns. A compression record matters to
 * both: it replaces the history gathered so far, and its new count takes the place of the earlier
 * one.
 */
import { expect, test } from 'vitest';
import { type ResumedRecord, SessionApiHistoryAccumulator } from './apiHistory.ts';
import { ResumeTokenCountsAccumulator } from './tokenCounts.ts';

/**
 * Further members are spread last, so a caller can add a subtype or usage, or even replace the
 * message.
 */
const say = (role: 'user' | 'model', text: string, more: ResumedRecord = {}): ResumedRecord => ({
  type: role === 'user' ? 'user' : 'assistant',
  message: { role, parts: [{ text }] },
  ...more,
});

test('the history begins at the last summary and joins what was typed meanwhile', () => {
  const accumulator = new SessionApiHistoryAccumulator();
  const records = [
    say('user', 'old'),
    {
      type: 'system',
      subtype: 'chat_compression',
      systemPayload: { compressedHistory: [{ role: 'user', parts: [{ text: 'summary' }] }] },
    },
    say('user', 'voice', { subtype: 'realtime_message' }),
    { type: 'system', subtype: 'ui_telemetry' },
    say('model', 'answer'),
    say('user', 'result'),
    say('user', 'by the way', { subtype: 'mid_turn_user_message' }),
  ];
  for (const record of records) accumulator.add(record);
  const history = accumulator.finish();
  // The summary displaces 'old', while the voice message and the telemetry record add nothing. 'by
  // the way' joins the entry before it because that one has the user role too; after a model entry
  // it would stand alone.
  expect(history.map(({ parts }) => parts?.map(part => part.text))).toEqual([
    ['summary'],
    ['answer'],
    ['result', 'by the way'],
  ]);
  // Entry 2 was built from record 5. Changing its text must leave the record as it was, which
  // holds because add copies each part.
  history[2]!.parts![0]!.text = 'changed';
  expect(records[5]?.message?.parts?.[0]?.text).toBe('result');
});

// In the second row, 5 is what a total of 15 leaves beside a prompt of 10, and the later answer
// with a prompt count of 0 does not displace it.
test.each<[string, ResumedRecord[], object | undefined]>([
  ['nothing recorded', [say('user', 'a')], undefined],
  [
    'the last answer counts',
    [
      say('model', 'a', { usageMetadata: { promptTokenCount: 1, totalTokenCount: 2 } }),
      say('model', 'b', { usageMetadata: { promptTokenCount: 10, totalTokenCount: 15 } }),
      say('model', 'c', { usageMetadata: { promptTokenCount: 0 } }),
    ],
    { promptTokenCount: 10, outputTokenCount: 5, isEstimated: false },
  ],
  [
    'a summary is an estimate unless it says otherwise',
    [
      say('model', 'a', { usageMetadata: { promptTokenCount: 10 } }),
      {
        type: 'system',
        subtype: 'chat_compression',
        systemPayload: { info: { newTokenCount: 4 } },
      },
    ],
    { promptTokenCount: 4, outputTokenCount: 0, isEstimated: true },
  ],
])('size of the conversation: %s', (_name, records, expected) => {
  const accumulator = new ResumeTokenCountsAccumulator();
  for (const record of records) accumulator.add(record);
  expect(accumulator.finish()).toEqual(expected);
});
