/*
 * Checks what the user reads when the engine waits, changes the model or compresses the
 * conversation. Each case feeds one event to the listener of a fresh `TurnUpdates`, whose context
 * collects the updates in an array, and then compares their texts with the expected ones.
 */
import type { TurnEvent } from '@tarn-code/core/engine/client/turnEvents';
import type { SessionUpdate } from '@tarn-code/core/sessions/updates/sessionUpdate';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { expect, test } from 'vitest';
import type { CallApprovals } from '../permissions/callApprovals.ts';
import { TurnUpdates } from './turnUpdates.ts';

/**
 * The delay of 60,000 ms has to read as 60 seconds in the text.
 */
const WAIT: TurnEvent = {
  type: 'retry',
  isContinuation: true,
  retryInfo: {
    message: 'Slow down.',
    attempt: 2,
    maxRetries: 6,
    delayMs: 60_000,
    skipDelay: () => {},
  },
};

test.each<[string, TurnEvent, string[]]>([
  ['a wait', WAIT, ['Slow down. Retrying in 60 seconds… (attempt 2/6)']],
  [
    'another model',
    { type: 'model_fallback', fromModel: 'big', toModel: 'small' },
    ['big does not answer. small takes over.'],
  ],
  [
    'a summary in place of the conversation',
    { type: 'compressed', value: { originalTokenCount: 900, newTokenCount: 80, warning: 'Hm.' } },
    [expect.stringMatching(/^IMPORTANT: .* limit for big\. .* 900 to 80 tokens\)\.\n⚠️ Hm\.$/)],
  ],
])('the user of an editor hears of %s', (_case, event, expected) => {
  const updates: SessionUpdate[] = [];
  const context = {
    sessionId: 's',
    config: { getToolRegistry: () => undefined, getModel: () => 'big' },
    // The listener returns nothing to wait for, so an update must be in the array by the time it
    // returns.
    sendUpdate: async (update: SessionUpdate) => void updates.push(update),
  };
  const approvals = { take: () => {} } as unknown as CallApprovals;
  const turn = new TurnUpdates(context, approvals, new AbortController().signal);
  turn.listener(event, {
    id: '1',
    request: { parts: [], signal: AbortSignal.abort() },
    sentParts: [],
  });
  // Trimming takes off the blank line that `sendThought` puts after a wait or a change of model.
  const texts = updates.map(update => readText(readMember(update, 'content'), 'text')?.trim());
  expect(texts).toEqual(expected);
});
