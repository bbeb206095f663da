/*
 * Watches the store of one agent and lets judgeAgentQueue decide on each new state: keep the
 * queue, deliver it as one message, or else drop it.
 */
import { useEffect, useRef, useSyncExternalStore } from 'react';
import { judgeAgentQueue, useAgentQueues } from '../../prompt/agentQueues.ts';

/** Hands an agent its waiting prompts as soon as it is idle. Draws nothing. */
export function AgentQueueFlusher({ agentId }: { agentId: string }): null {
  const { getAgent, enqueueMessage } = useAgentQueues();
  const agent = getAgent(agentId);
  const state = useSyncExternalStore(agent.subscribe, agent.get);
  const delivered = useRef<readonly string[]>(undefined);
  useEffect(() => {
    // The queue is noted as delivered and emptied before it is sent, because set() brings a new
    // state and with it another run of this effect, which must not send the same prompts twice.
    const verdict = judgeAgentQueue(state, delivered.current);
    if (verdict === 'keep') return;
    const { queue } = state;
    if (verdict === 'deliver') delivered.current = queue;
    agent.set({ ...agent.get(), queue: [] });
    if (verdict === 'deliver') void enqueueMessage(agentId, queue.join('\n'));
  }, [agent, agentId, enqueueMessage, state]);
  return null;
}
