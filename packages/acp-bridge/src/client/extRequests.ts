/*
 * Answers the requests that an agent sends to have a service of the daemon do something.
 * BridgeClient goes through both tables when it creates its handlers, and takes in a row only if
 * its service is there at that time. Rows about a session get the entry of a session that the
 * agent owns; workspace rows get just the state and the params.
 */
import { normalizeExternalToolGuardResult } from '@tarn-code/core/permissions/toolGuardReasons';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type { BridgeState } from '../bridge/bridgeState.ts';
import { AcpRequestError } from '../errors/acpRequestError.ts';
import { SERVE_CONTROL_EXT_METHODS } from '../protocol/extMethods.ts';
import type { AgentRequestRow } from './agentRequests.ts';
import type { AgentServices } from './agentServices.ts';
import { deliverToChannel } from './channelDelivery.ts';
import { invalidParams } from './requestRefusals.ts';

/**
 * The two left out don't fit a row of this kind: `live` is a group of handlers and not one
 * function, and `clientMcpMessage` is answered without a session entry.
 */
type ServiceName = Exclude<keyof AgentServices, 'live' | 'clientMcpMessage'>;

/** A row that is there only together with its service. */
function withService<Name extends ServiceName>(
  name: Name,
  answer: (
    service: NonNullable<AgentServices[Name]>,
    ...rest: Parameters<AgentRequestRow['answer']> extends [BridgeState, ...infer Rest]
      ? Rest
      : never
  ) => unknown,
): AgentRequestRow {
  const find = ({ options }: BridgeState): AgentServices[Name] => options.services?.[name];
  return {
    isOffered: state => find(state) !== undefined,
    answer(state, ...rest) {
      // Looked up again for each request, because the handler stays registered once it was
      // offered. A service that has gone since then fails the request.
      const service = find(state);
      if (!service) throw new Error(`The service ${name} is gone.`);
      return answer(service, ...rest);
    },
  };
}

/** What an agent can have done that only the daemon can do. */
export const EXT_REQUESTS: Readonly<Record<string, AgentRequestRow>> = {
  // Whatever fails here means no, as the agent reads it.
  [SERVE_CONTROL_EXT_METHODS.externalToolGuard]: withService(
    'toolGuard',
    async (guard, { workspaceCwd }, params, signal) => {
      const [callId, toolName] = ['callId', 'toolName'].map(name => readText(params, name));
      const args = readMember(params, 'args');
      // Refuses empty texts as well as missing ones, before the guard is asked.
      if (!callId || !toolName || !isRecord(args)) throw invalidParams('Invalid guarded call.');
      const promptId = readText(params, 'promptId');
      const workingDirectory = readText(params, 'workingDirectory');
      // The guard gets two folders: `effectiveCwd` comes from the session entry,
      // `workingDirectory` is what the agent says. They may differ, so neither can stand in for
      // the other.
      const decision = await guard({
        callId,
        toolName,
        args,
        signal,
        effectiveCwd: workspaceCwd,
        ...(promptId !== undefined && { promptId }),
        ...(workingDirectory !== undefined && { workingDirectory }),
      });
      // The guard's answer is of unknown type, so it is normalized before the agent reads it.
      return normalizeExternalToolGuardResult(decision);
    },
  ),

  [SERVE_CONTROL_EXT_METHODS.channelDelivery]: withService('channelDelivery', deliverToChannel),

  [SERVE_CONTROL_EXT_METHODS.scheduledTaskCreate]: withService(
    'createScheduledTask',
    async (create, { sessionId }, params) => {
      try {
        // The await is needed: without it a rejection would leave the function without passing the
        // catch below.
        return await create(sessionId, withoutCaller(params));
      } catch (error) {
        // Other errors go on unchanged; only the recognized kind is rewritten.
        if (!isExistingSessionScheduledTaskCreateErrorShape(error)) throw error;
        const { code: errorKind, status, message: hint } = error;
        // The kind and status travel in the data, so the agent can tell cases apart without
        // parsing the message. An error with code 'name_taken' and status 409 arrives as errorKind
        // 'name_taken', status 409, with its message as the hint.
        throw new AcpRequestError(-32603, hint, { errorKind, status, hint });
      }
    },
  ),
};

/** Not about a session: the tools of a server are found before there is one. */
export const WORKSPACE_REQUESTS: Readonly<Record<string, WorkspaceRequestRow>> = {
  [SERVE_CONTROL_EXT_METHODS.clientMcpMessage]: {
    isOffered: ({ options }) => options.services?.clientMcpMessage !== undefined,
    async answer({ options }, params) {
      // The session id is optional and passed on only if named; the server is required.
      const [server, sessionId] = ['server', 'sessionId'].map(name => readText(params, name));
      if (!server) throw invalidParams('`server` is required');
      const payload = await options.services?.clientMcpMessage?.({
        server,
        payload: readMember(params, 'payload'),
        ...(sessionId !== undefined && { sessionId }),
      });
      return { payload };
    },
  },
};

/**
 * Unlike a row about a session, this one must say when it is offered, and its answer gets neither
 * an entry nor a signal.
 */
export interface WorkspaceRequestRow {
  isOffered: (state: BridgeState) => boolean;
  answer: (state: BridgeState, params: unknown) => unknown;
}

/** That the user can act on, such as a name that is taken. */
export function isExistingSessionScheduledTaskCreateErrorShape(
  error: unknown,
): error is Error & { status: number; code: string } {
  // Goes by the name and the members, not by a class. The status has to be a finite number and the
  // code not empty, as both are passed on to the agent.
  return (
    error instanceof Error &&
    error.name === 'ExistingSessionScheduledTaskCreateError' &&
    Number.isFinite(readMember(error, 'status')) &&
    Boolean(readText(error, 'code'))
  );
}

/**
 * The service gets the caller's id as its own argument, taken from the session entry, so the copy
 * in the params is removed. Params that are no record pass unchanged.
 */
function withoutCaller(params: unknown): unknown {
  if (!isRecord(params)) return params;
  const { callerSessionId: _caller, ...request } = params;
  return request;
}
