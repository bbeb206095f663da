import { SessionNotFoundError } from '../../errors/serveErrors.ts';
import type { AgentRequestOptions } from '../../process/agentChild.ts';
import {
  askAgent,
  type BridgeState,
  type CallerSession,
  type ClientContext,
  requireSession,
} from '../bridgeState.ts';
import type { SessionEntry } from './sessionEntries.ts';

/** The session with an agent that can still do something for it. */
export function requireAnsweringSession(
  state: BridgeState,
  sessionId: string,
  context?: ClientContext,
): CallerSession {
  const caller = requireSession(state, sessionId, context);
  if (caller.entry.channel.isDying) throw new SessionNotFoundError(sessionId);
  return caller;
}

/** Only looks: a client that asks again and again keeps no agent alive by it. */
export function askSession<Answer = object>(
  state: BridgeState,
  { sessionId, channel }: SessionEntry,
  method: string,
  params: object = {},
  options: AgentRequestOptions = {},
): Promise<Answer> {
  const timeoutMs = state.limits.sessionControlTimeoutMs;
  return askAgent(state, channel, method, { ...params, sessionId }, { timeoutMs, ...options });
}

/** Until it ends, the session is at work. */
export async function runSessionOperation<Result>(
  entry: SessionEntry,
  run: () => Promise<Result>,
): Promise<Result> {
  entry.operationsInFlight++;
  try {
    return await run();
  } finally {
    entry.operationsInFlight--;
  }
}
