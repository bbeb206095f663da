/*
 * Wraps handlers for one session into Express routes. Each route finds the runtime that owns the
 * session, runs the check of its guard, calls the handler and sends the result as JSON. Whatever
 * is thrown on the way goes to one place, where a missing session may get a more exact reason
 * before the error reply is sent. The three guards differ only in their check, which runs before
 * the handler.
 */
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
import { requireRunningRuntime } from '../workspaces/workspaceResolvers.ts';
import type { WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';
import { findSessionOwner, requireSessionRuntime } from './sessionOwner.ts';
import { storedSessions } from './storedSessions.ts';
import { assertNotSuperseded, worktreeOwnership } from './worktreeOwnership.ts';

export interface SessionCall {
  request: Request;
  response: Response;
  runtime: WorkspaceRuntime;
  sessionId: string;
  params: Readonly<Record<string, string>>;
  body: ParsedBody;
  /** Who asks, for the bridge. */
  context: VoterContext;
  /** Called after each `await`: throws when the workspace was restarted or removed meanwhile. */
  assertOpen: () => void;
}

export type SessionHandler = (call: SessionCall) => unknown;

/** Each makes a route of a handler for one session; what the handler returns is sent as JSON. */
export interface SessionGuards {
  /** For looking only. */
  withOwnerReadSession: (route: string, handle: SessionHandler) => RequestHandler;
  /**
   * For changes: the workspace's registry entry, if it has one, must also pass
   * requireRunningRuntime.
   */
  withOwnerMutableSession: (route: string, handle: SessionHandler) => RequestHandler;
  /** Acts with all of the user's rights: for operators, in trusted workspaces. */
  withRestrictedMutableSession: (route: string, handle: SessionHandler) => RequestHandler;
}

export function createSessionGuards(daemon: ServeDaemon, operators: OperatorRules): SessionGuards {
  const { registry, log } = daemon;
  const guard =
    (check: (request: Request, runtime: WorkspaceRuntime) => void) =>
    (route: string, handle: SessionHandler): RequestHandler =>
    async (request, response) => {
      const params = readParams(request);
      // Read outside the try because the error reply needs it, too.
      const sessionId = params['id'] ?? '';
      try {
        const runtime = await requireSessionRuntime(registry, sessionId);
        check(request, runtime);
        const { assertOpen } = runtime.generationGuard;
        // Finding the owner was an await, so the workspace may have changed since. Handlers have
        // to repeat this after their own awaits.
        assertOpen();
        const result = await handle({
          request,
          response,
          runtime,
          sessionId,
          params,
          body: safeBody(request),
          // Read by those who need it: a bad body is told before a bad name.
          get context() {
            // Runs anew at each access. A handler that destructures context in its parameters
            // triggers it before its own first line.
            return readCaller(request);
          },
          assertOpen,
        });
        // A handler may answer by itself, for example with a stream; then nothing more is sent.
        // One that returns nothing gets an empty object as its reply.
        if (!response.headersSent && !response.writableEnded) response.json(result ?? {});
      } catch (caught) {
        const error = await explainMissingSession(daemon, sessionId, caught);
        sendBridgeError(response, error, { route, sessionId }, log);
      }
    };
  const requireServing = (_request: Request, { workspaceId }: WorkspaceRuntime) => {
    const entry = registry.getManagedEntryByWorkspaceId(workspaceId);
    // A workspace without a managed entry passes.
    if (entry) requireRunningRuntime(entry);
  };
  return {
    withOwnerReadSession: guard(() => {}),
    withOwnerMutableSession: guard(requireServing),
    withRestrictedMutableSession: guard((request, runtime) => {
      // The order decides which error the caller sees: the state of the workspace comes first,
      // then its trust, then the caller's authority.
      requireServing(request, runtime);
      if (!runtime.trusted) throw new UntrustedWorkspaceError(runtime.workspaceCwd);
      if (!requestHasOperatorAuthority(request, operators)) throw new OperatorRequiredError();
    }),
  };
}

/** It may be gone because its task was begun anew, or is about to be. */
async function explainMissingSession(
  daemon: ServeDaemon,
  sessionId: string,
  error: unknown,
): Promise<unknown> {
  // Other errors go through unchanged.
  if (!(error instanceof SessionNotFoundError)) return error;
  try {
    // These checks report by throwing, and the catch below returns what they throw in place of the
    // original error. If both pass, or no owner is found for the second, the original stands.
    worktreeOwnership(daemon).assertNotResetting(sessionId);
    const runtime = await findSessionOwner(daemon.registry, sessionId);
    const isLive = (id: string) => runtime?.bridge.hasSession(id) ?? false;
    if (runtime) await assertNotSuperseded(storedSessions(runtime), sessionId, isLive);
    return error;
  } catch (reason) {
    return reason;
  }
}

export function readCaller(request: Request): VoterContext {
  return {
    clientId: parseClientIdHeader(request),
    fromLoopback: isTrustedLoopbackCaller(request),
  };
}
