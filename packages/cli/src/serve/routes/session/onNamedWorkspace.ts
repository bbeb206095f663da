import type { Request, RequestHandler, Response } from 'express';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { sendBridgeError } from '../../http/bridgeErrorReply.ts';
import { type ParsedBody, safeBody } from '../../http/requestParsing.ts';
import { resolveWorkspaceRuntime } from '../../workspaces/workspaceResolvers.ts';
import type { WorkspaceRuntime } from '../../workspaces/workspaceRuntime.ts';
import { readParams } from '../onWorkspace.ts';

export interface NamedWorkspaceCall {
  request: Request;
  response: Response;
  runtime: WorkspaceRuntime;
  params: Readonly<Record<string, string>>;
  body: ParsedBody;
  /** Aborted when the client has gone. */
  signal: AbortSignal;
}

export type NamedWorkspaceMethod = 'get' | 'post' | 'patch' | 'delete';

/**
 * Mounts a handler for stored sessions under both forms in which clients name a workspace:
 * `/workspaces/:workspace/…` and, after all fixed routes, `/workspace/<encoded path>/…`. Any client may
 * ask, also one that has joined no session yet.
 */
export function onNamedWorkspace(
  { app, daemon }: ServeRoutes,
  method: NamedWorkspaceMethod,
  path: string,
  handle: (call: NamedWorkspaceCall) => unknown,
): void {
  for (const form of ['/workspaces/:workspace', '/workspace/:workspace']) {
    const route = `${method.toUpperCase()} ${form}${path}`;
    app[method](
      form + path,
      answering(daemon, route, (request, response, signal) => {
        const params = readParams(request);
        const runtime = resolveWorkspaceRuntime(daemon.registry, params['workspace'] ?? '');
        return handle({ request, response, runtime, params, body: safeBody(request), signal });
      }),
    );
  }
}

/** What the handler returns is sent as JSON, and what it throws is answered. */
export function answering(
  { log }: Pick<ServeRoutes['daemon'], 'log'>,
  route: string,
  handle: (request: Request, response: Response, signal: AbortSignal) => unknown,
): RequestHandler {
  return async (request, response) => {
    const client = new AbortController();
    response.once('close', () => client.abort());
    try {
      const result = await handle(request, response, client.signal);
      if (!response.headersSent && !client.signal.aborted) response.json(result ?? {});
    } catch (error) {
      if (!client.signal.aborted) sendBridgeError(response, error, { route }, log);
    }
  };
}
