import type { VoterContext } from '@tarn-code/acp-bridge/bridge/clients';
import { SessionNotFoundError } from '@tarn-code/acp-bridge/errors/serveErrors';
import type { Request, RequestHandler, Response } from 'express';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import {
  isTrustedLoopbackCaller,
  OperatorRequiredError,
  type OperatorRules,
  requestHasOperatorAuthority,
} from '../gates/mutationGate.ts';
import { sendBridgeError } from '../http/bridgeErrorReply.ts';
import { type ParsedBody, parseClientIdHeader, safeBody } from '../http/requestParsing.ts';
import { readParams } from '../routes/onWorkspace.ts';
import { UntrustedWorkspaceError } from '../workspaces/untrustedWorkspace.ts';
import { requireRuntime } from '../workspaces/workspaceResolvers.ts';
import type { WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';

export interface SessionCall {
  request: Request;
  response: Response;
  runtime: WorkspaceRuntime;
  sessionId: string;
  params: Readonly<Record<string, string>>;
  body: ParsedBody;
  /** Who asks, for the bridge. */
  context: VoterContext;
  assertOpen: () => void;
}

export type SessionHandler = (call: SessionCall) => unknown;

/** Each makes a route of a handler for one session; what the handler returns is sent as JSON. */
export interface SessionGuards {
  /** For looking only. */
  withOwnerSession: (route: string, handle: SessionHandler) => RequestHandler;
  withOwnerMutableSession: (route: string, handle: SessionHandler) => RequestHandler;
  /** Acts with all of the user's rights: for operators, in trusted workspaces. */
  withRestrictedMutableSession: (route: string, handle: SessionHandler) => RequestHandler;
}

export function createSessionGuards(
  { registry, log }: ServeDaemon,
  operators: OperatorRules,
): SessionGuards {
  const guard =
    (check: (request: Request, runtime: WorkspaceRuntime) => void) =>
    (route: string, handle: SessionHandler): RequestHandler =>
    async (request, response) => {
      const params = readParams(request);
      const sessionId = params['id'] ?? '';
      try {
        const runtime = registry.resolveLiveSessionOwner(sessionId);
        if (!runtime) throw new SessionNotFoundError(sessionId);
        check(request, runtime);
        const result = await handle({
          request,
          response,
          runtime,
          sessionId,
          params,
          body: safeBody(request),
          context: {
            clientId: parseClientIdHeader(request),
            fromLoopback: isTrustedLoopbackCaller(request),
          },
          assertOpen: runtime.generationGuard.assertOpen,
        });
        if (!response.headersSent && !response.writableEnded) response.json(result ?? {});
      } catch (error) {
        sendBridgeError(response, error, { route, sessionId }, log);
      }
    };
  const requireServing = (_request: Request, { workspaceId }: WorkspaceRuntime) => {
    const entry = registry.getManagedEntryByWorkspaceId(workspaceId);
    if (entry) requireRuntime(entry);
  };
  return {
    withOwnerSession: guard(() => {}),
    withOwnerMutableSession: guard(requireServing),
    withRestrictedMutableSession: guard((request, runtime) => {
      requireServing(request, runtime);
      if (!runtime.trusted) throw new UntrustedWorkspaceError(runtime.workspaceCwd);
      if (!requestHasOperatorAuthority(request, operators)) throw new OperatorRequiredError();
    }),
  };
}
