export type AgentStatus =
  'initializing' | 'running' | 'idle' | 'completed' | 'failed' | 'cancelled';

/** Nothing follows: it takes no more messages. */
export function isTerminal(status: AgentStatus): boolean {
  return status === 'completed' || status === 'failed' || status === 'cancelled';
}

/** It does nothing at the moment, and perhaps never will again. */
export function isSettled(status: AgentStatus): boolean {
  return status === 'idle' || isTerminal(status);
}
