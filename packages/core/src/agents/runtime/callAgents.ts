/** For front ends that show inside of a tool call what the agent of that call does. */
import { keepForWindow } from '../../config/sessionState.ts';
import type { AgentEventEmitter } from './agentEvents.ts';

export interface CallAgent {
  toolCallId: string;
  agentType: string;
  emitter: AgentEventEmitter;
  /** Ends the agent. */
  signal: AbortSignal;
}

type Follower = (agent: CallAgent) => void;

const getFollowers = keepForWindow(() => new Set<Follower>());

/** Told of each agent before it begins to work. Gives a function that ends it. */
export function followCallAgents(config: object, follower: Follower): () => void {
  const followers = getFollowers(config);
  followers.add(follower);
  return () => void followers.delete(follower);
}

export function announceCallAgent(config: object, agent: CallAgent): void {
  for (const follower of getFollowers(config)) follower(agent);
}
