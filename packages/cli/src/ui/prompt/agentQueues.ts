/** Prompts that were typed for an agent of its own tab while it was busy. */
import { createContext, useContext } from 'react';
import type { StateStore } from '../../utils/stateStore.ts';

export type AgentStatus =
  'running' | 'initializing' | 'idle' | 'completed' | 'failed' | 'cancelled';

export interface AgentQueueState {
  /** Nothing while the agent is unknown. */
  status: AgentStatus | undefined;
  streamingState: 'idle' | 'responding';
  /** The prompts that wait for it. */
  queue: readonly string[];
}

/** Keeps the queues of all agents. */
export interface AgentQueues {
  /** The same store for the same agent. */
  getAgent: (agentId: string) => StateStore<AgentQueueState>;
  enqueueMessage: (agentId: string, text: string) => Promise<void>;
}

export const AgentQueuesContext = createContext<AgentQueues | undefined>(undefined);

export function useAgentQueues(): AgentQueues {
  const queues = useContext(AgentQueuesContext);
  if (!queues) throw new Error('There are no agents with prompts of their own here.');
  return queues;
}

/** What to do with a queue now. `delivered` is the one that was handed over last. */
export function judgeAgentQueue(
  { status, streamingState, queue }: AgentQueueState,
  delivered: readonly string[] | undefined,
): 'keep' | 'drop' | 'deliver' {
  if (queue.length === 0 || status === undefined) return 'keep';
  if (status === 'completed' || status === 'cancelled' || status === 'failed') return 'drop';
  return streamingState === 'idle' && queue !== delivered ? 'deliver' : 'keep';
}
