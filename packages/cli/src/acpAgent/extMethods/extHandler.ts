import type { Session } from '../session/acpSession.ts';
import type { TarnAgent } from '../tarnAgent.ts';

export type ExtParams = Readonly<Record<string, unknown>>;

/** Answers one method. Session ids among the parameters have their stored form. */
export type ExtHandler = (agent: TarnAgent, params: ExtParams) => Promise<object>;
export type ExtHandlers = Readonly<Record<string, ExtHandler>>;

/** For a method about a session that has to be live. */
export function ofSession(
  run: (session: Session, params: ExtParams, agent: TarnAgent) => Promise<object>,
): ExtHandler {
  return async (agent, params) => run(agent.getSession(String(params['sessionId'])), params, agent);
}
