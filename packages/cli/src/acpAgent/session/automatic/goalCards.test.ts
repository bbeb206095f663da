/*
 * Gives describeLostGoal small hand-made transcripts and compares the card that comes back, or its
 * absence once the goal has ended.
 */
import type { ChatRecord } from '@tarn-code/core/sessions/records/chatRecord';
import { expect, test } from 'vitest';
import { describeLostGoal } from './goalCards.ts';

const card = (kind: string, fields: object = {}): ChatRecord => ({
  uuid: kind,
  parentUuid: null,
  sessionId: 's',
  timestamp: '',
  cwd: '',
  version: '',
  type: 'system',
  subtype: 'slash_command',
  systemPayload: {
    phase: 'result',
    outputHistoryItems: [{ type: 'goal_status', kind, condition: 'A wall', ...fields }],
  },
});

// In the second case the count is the text '2', and the card is expected to fall back to 0.
test.each([
  [
    'the first card of its run says when it was set',
    [card('set', { setAt: 5 }), card('checking'), card('checking', { iterations: 2 })],
    { kind: 'cleared', condition: 'A wall', iterations: 2, setAt: 5 },
  ],
  [
    'another goal says nothing about it',
    [card('set', { setAt: 5, condition: 'A tower' }), card('checking', { iterations: '2' })],
    { kind: 'cleared', condition: 'A wall', iterations: 0 },
  ],
  ['it had ended', [card('set', { setAt: 5 }), card('achieved')], undefined],
])('of a goal that is lost, %s', (_case, records, expected) => {
  // The wording of the reason is left out of the comparison, but it must not be empty. Without a
  // card lastReason is undefined, and so is the value compared.
  const { lastReason, ...shown } = describeLostGoal(records) ?? {};
  expect(lastReason && shown).toEqual(expected);
});
