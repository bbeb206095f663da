import { ServeError, SessionNotFoundError } from '@tarn-code/acp-bridge/errors/serveErrors';
import type { NextFunction, Request, RequestHandler, Response } from 'express';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { sendBridgeError } from '../../http/bridgeErrorReply.ts';
import { parseClientIdHeader } from '../../http/requestParsing.ts';
import { requireSessionRuntime } from '../../sessions/sessionOwner.ts';
import { parseVirtualSubagentSessionId } from '../../sessions/subagents/virtualSessionIds.ts';
import { virtualSubagentSessions } from '../../sessions/subagents/virtualSubagentSessions.ts';
import type { VirtualSubagentTarget } from '../../sessions/subagents/virtualSubagentTarget.ts';
import type { WorkspaceRuntime } from '../../workspaces/workspaceRuntime.ts';
import { onSession } from './onSession.ts';
import { readSubscription, writeEvents } from './sessionEvents.ts';

interface VirtualCall {
  request: Request;
  response: Response;
  sessionId: string;
  runtime: WorkspaceRuntime;
}

/** Subagents can be watched like sessions. All that would steer them finds no session of their id. */
export function registerSubagentSessions(routes: ServeRoutes): void {
  const { app, daemon } = routes;
  const { registry, log } = daemon;

  onSession(routes).read('/subagents/:toolCallId', async ({ runtime, sessionId, params }) => {
    const { toolCallId = '' } = params;
    const found = await virtualSubagentSessions(runtime).resolve(sessionId, toolCallId);
    if (found) return found;
    throw new SubagentNotFoundError(sessionId, toolCallId);
  });

  const answer =
    (route: string, handle: (call: VirtualCall) => unknown): RequestHandler =>
    async (request, response, next: NextFunction) => {
      const sessionId = String(request.params['id']);
      const virtual = parseVirtualSubagentSessionId(sessionId);
      if (!virtual) return next();
      try {
        const runtime = await requireSessionRuntime(registry, virtual.parentSessionId);
        const result = await handle({ request, response, sessionId, runtime });
        if (!response.headersSent && !response.writableEnded) response.json(result ?? {});
      } catch (error) {
        sendBridgeError(response, error, { route, sessionId }, log);
      }
    };
  const get = (path: string, handle: (call: VirtualCall) => unknown) =>
    app.get(`/session/:id/${path}`, answer(`GET /session/:id/${path}`, handle));
  const post = (path: string, handle: (call: VirtualCall) => unknown) =>
    app.post(`/session/:id/${path}`, answer(`POST /session/:id/${path}`, handle));

  for (const action of ['load', 'resume']) {
    post(action, async call => (await requireTarget(call)).load(parseClientIdHeader(call.request)));
  }
  get('events', async call => {
    const { request, response, sessionId, runtime } = call;
    const target = await requireTarget(call);
    const events = target.iterate(readSubscription(request, response, log));
    response.set('X-Tarn-Event-Epoch', target.epoch);
    await writeEvents(request, response, { sessionId, events, trusted: runtime.trusted }, log);
  });
  get('context', ({ sessionId, runtime }) => ({
    v: 1,
    sessionId,
    workspaceCwd: runtime.workspaceCwd,
    state: {},
  }));
  get('supported-commands', ({ sessionId }) => ({
    v: 1,
    sessionId,
    availableCommands: [],
    availableSkills: [],
  }));
  post('heartbeat', ({ request, sessionId }) => {
    const clientId = parseClientIdHeader(request);
    const lastSeenAt = Date.now();
    return { sessionId, ...(clientId !== undefined && { clientId }), lastSeenAt };
  });
  post('detach', ({ request, response }) => {
    parseClientIdHeader(request);
    response.status(204).end();
  });
}

async function requireTarget({ runtime, sessionId }: VirtualCall): Promise<VirtualSubagentTarget> {
  const target = await virtualSubagentSessions(runtime).getTarget(sessionId);
  if (target) return target;
  throw new SessionNotFoundError(sessionId);
}

/** Clients ask again as long as they get this answer about their own call. */
class SubagentNotFoundError extends ServeError {
  override readonly name = 'SubagentNotFoundError';

  constructor(sessionId: string, toolCallId: string) {
    super('The call has started no subagent yet.', {
      status: 404,
      code: 'session_not_found',
      fields: { sessionId, toolCallId },
    });
  }
}
