import type { Session } from '../session/acpSession.ts';
import type { TarnAgent } from '../tarnAgent.ts';

export type ExtParams = Readonly<Record<string, unknown>>;

/**
 * Answers one method. Session ids among the parameters have their stored form. The signal is aborted when
 * the client takes the request back, and when the agent ends.
 */
export type ExtHandler = (
  agent: TarnAgent,
  params: ExtParams,
  signal: AbortSignal,
) => Promise<object>;
export type ExtHandlers = Readonly<Record<string, ExtHandler>>;

/** For a method about a session that has to be live. */
export function ofSession(
  run: (
    session: Session,
    params: ExtParams,
    agent: TarnAgent,
    signal: AbortSignal,
  ) => Promise<object>,
): ExtHandler {
  return async (agent, params, signal) =>
    run(agent.getSession(String(params['sessionId'])), params, agent, signal);
}
