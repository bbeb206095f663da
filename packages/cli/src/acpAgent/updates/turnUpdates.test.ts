import type { TurnEvent } from '@tarn-code/core/engine/client/turnEvents';
import type { SessionUpdate } from '@tarn-code/core/sessions/updates/sessionUpdate';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { expect, test } from 'vitest';
import type { CallApprovals } from '../permissions/callApprovals.ts';
import { TurnUpdates } from './turnUpdates.ts';

const wait = (delayMs: number): TurnEvent => ({
  type: 'retry',
  isContinuation: true,
  retryInfo: { message: 'Slow down.', attempt: 2, maxRetries: 6, delayMs, skipDelay: () => {} },
});

test.each<[string, TurnEvent, string[]]>([
  ['a long wait', wait(60_000), ['Slow down. Trying again in 60s (2/6).']],
  ['no short one', wait(1_000), []],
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
    sendUpdate: async (update: SessionUpdate) => void updates.push(update),
  };
  const approvals = { take: () => {} } as unknown as CallApprovals;
  const turn = new TurnUpdates(context, approvals, new AbortController().signal);
  turn.listener(event, {
    id: '1',
    request: { parts: [], signal: AbortSignal.abort() },
    sentParts: [],
  });
  expect(updates.map(update => readText(readMember(update, 'content'), 'text'))).toEqual(expected);
});
