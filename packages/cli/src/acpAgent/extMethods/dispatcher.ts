import { RequestError } from '@agentclientprotocol/sdk';
import {
  isSessionScopedExtMethod,
  SERVE_CONTROL_EXT_METHODS,
} from '@tarn-code/acp-bridge/protocol/extMethods';
import { sessionIdContext } from '@tarn-code/core/runtime/asyncContexts';
import { isValidSessionId, normalizeSessionIdForLookup } from '@tarn-code/core/sessions/sessionId';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readText } from '@tarn-code/core/utils/json/members';
import { invalidParams, toRequestError } from '../requestErrors.ts';
import { closeSession } from '../sessionRemoval.ts';
import type { TarnAgent } from '../tarnAgent.ts';
import { persistArtifacts } from './persistArtifacts.ts';

export type ExtParams = Readonly<Record<string, unknown>>;
export type ExtHandler = (agent: TarnAgent, params: ExtParams) => Promise<object>;

const HANDLERS: Readonly<Record<string, ExtHandler>> = {
  [SERVE_CONTROL_EXT_METHODS.sessionArtifactsPersist]: persistArtifacts,
  [SERVE_CONTROL_EXT_METHODS.sessionClose]: closeSession,
};

/** The only entrance for methods that the protocol itself does not know. */
export async function callExtMethod(
  agent: TarnAgent,
  method: string,
  given: unknown,
): Promise<object> {
  const handler = Object.hasOwn(HANDLERS, method) ? HANDLERS[method] : undefined;
  if (!handler) throw RequestError.methodNotFound(method);
  const params = readParams(given);
  if (
    method === SERVE_CONTROL_EXT_METHODS.sessionBackgroundNotification &&
    !agent.parent.isTrusted
  ) {
    throw invalidParams('Background notifications require a trusted private ACP parent');
  }
  const call = () =>
    handler(agent, params).catch(error => {
      throw toRequestError(error);
    });
  if (!isSessionScopedExtMethod(method)) return call();
  const sessionId = readText(params, 'sessionId') ?? '';
  const session = agent.sessions.get(sessionId);
  if (session) return session.run(call);
  // It becomes the name of files that are read, renamed and deleted.
  if (!isValidSessionId(sessionId))
    throw invalidParams('`sessionId` has to be the id of a session.');
  return sessionIdContext.run(sessionId, call);
}

function readParams(given: unknown): ExtParams {
  const params = isRecord(given) ? given : {};
  const sessionId = readText(params, 'sessionId');
  return sessionId === undefined
    ? params
    : { ...params, sessionId: normalizeSessionIdForLookup(sessionId) };
}
