/*
 * Sends notifications through a real bus and checks that a useful answer comes through, while a
 * refusal or a rejection ends in an empty result.
 */
import { expect, test } from 'vitest';
import { Config } from '../config/config.ts';
import type { HookExecutionResponse } from './hookTypes.ts';
import { MessageBus } from './messageBus.ts';
import { fireNotificationHook } from './notificationHook.ts';

test.each<[string, () => Promise<HookExecutionResponse>, object]>([
  [
    'an answer',
    async () => ({
      type: 'hook-execution-response',
      success: true,
      output: { terminalSequence: '\x07', hookSpecificOutput: { additionalContext: 'more' } },
    }),
    { terminalSequence: '\x07', additionalContext: 'more' },
  ],
  ['no success', async () => ({ type: 'hook-execution-response', success: false }), {}],
  ['a failure', () => Promise.reject(new Error('broken')), {}],
])('%s of the hooks never disturbs who tells the user something', async (_, answer, result) => {
  const config = new Config();
  const bus = new MessageBus(config);
  // No hook system has been put in place yet, so the result is empty in each case.
  expect(await fireNotificationHook(bus, 'Done', 'idle')).toEqual({});
  Object.assign(config, { hookSystem: { answerRequest: answer } });
  expect(await fireNotificationHook(bus, 'Done', 'idle')).toEqual(result);
});
