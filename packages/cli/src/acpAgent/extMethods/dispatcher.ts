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
import type { TarnAgent } from '../tarnAgent.ts';
import type { ExtParams } from './extHandler.ts';

/** The only entrance for methods that the protocol itself does not know. */
export async function callExtMethod(
  agent: TarnAgent,
  method: string,
  given: unknown,
  request: AbortSignal,
): Promise<object> {
  // An editor may never call one.
  const { EXT_HANDLERS, PARENT_ONLY_METHODS } = await import('./handlers.ts');
  const handler = Object.hasOwn(EXT_HANDLERS, method) ? EXT_HANDLERS[method] : undefined;
  if (!handler) throw RequestError.methodNotFound(method);
  const params = readParams(given);
  if (PARENT_ONLY_METHODS.has(method) && !agent.parent.isTrusted) {
    throw invalidParams(
      method === SERVE_CONTROL_EXT_METHODS.sessionBackgroundNotification
        ? 'Background notifications require a trusted private ACP parent'
        : `${method} requires a trusted private ACP parent`,
    );
  }
  const signal = AbortSignal.any([agent.signal, request]);
  const call = () =>
    handler(agent, params, signal).catch(error => {
      throw toRequestError(error);
    });
  if (!isSessionScopedExtMethod(method)) return call();
  const sessionId = readText(params, 'sessionId') ?? '';
  const session = agent.sessions.get(sessionId);
  if (session) {
    const result = await session.run(call);
    // It may have begun or ended something.
    if (CONTROL_METHODS.has(method)) session.noteActivity();
    return result;
  }
  // It becomes the name of files that are read, renamed and deleted.
  if (!isValidSessionId(sessionId))
    throw invalidParams('`sessionId` has to be the id of a session.');
  return sessionIdContext.run(sessionId, call);
}

const CONTROL_METHODS: ReadonlySet<string> = new Set(Object.values(SERVE_CONTROL_EXT_METHODS));

function readParams(given: unknown): ExtParams {
  const params = isRecord(given) ? given : {};
  const sessionId = readText(params, 'sessionId');
  return sessionId === undefined
    ? params
    : { ...params, sessionId: normalizeSessionIdForLookup(sessionId) };
}
