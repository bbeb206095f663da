import { AgentEventEmitter } from '@tarn-code/core/agents/runtime/agentEvents';
import { followMessages } from '@tarn-code/core/agents/runtime/agentMessages';
import { getOpenAgents } from '@tarn-code/core/agents/runtime/openAgents';
import { Config } from '@tarn-code/core/config/config';
import { expect, test } from 'vitest';
import { AgentQueueStore } from './agentQueueStore.ts';

test('an agent reads what hooks add to the words of the user, who sees his own words', async () => {
  const config = new Config({ targetDir: '/' });
  const output = { hookSpecificOutput: { additionalContext: 'Ticket 7' } };
  Object.assign(config, {
    hasHooksForEvent: () => true,
    getMessageBus: () => ({ request: async () => ({ output }) }),
  });
  const heard: string[] = [];
  // push gives the new length, so this returns true, as for a message that was accepted.
  const say = (text: string) => heard.push(text) > 0;
  const emitter = new AgentEventEmitter();
  const agent = { getStatus: () => 'idle', core: { eventEmitter: emitter } };
  getOpenAgents(config).add({ agentId: 'ann', name: 'ann', agent, say } as never);
  const errors: string[] = [];
  await new AgentQueueStore(config, text => errors.push(text)).enqueueMessage('ann', 'Fix it');
  expect(errors).toEqual([]);
  // The s flag lets the dot cross line breaks, whatever wraps the hook's words.
  expect(heard).toEqual([expect.stringMatching(/^Fix it\n\n.*Ticket 7/s)]);

  const shown: string[] = [];
  // Must listen before the emit below, or `shown` would stay empty.
  followMessages(emitter, ({ content }) => shown.push(content));
  // Two messages in one event: the addition has to go from each, not just from the end.
  const text = [...heard, ...heard].join('\n\n');
  emitter.emit('external_message', { subagentId: 'ann', timestamp: 0, kind: 'message', text });
  expect(shown).toEqual(['Fix it\n\nFix it']);
});
