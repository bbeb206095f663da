import type { Request, RequestHandler, Response } from 'express';
import type { ServeRoutes } from '../app/serveRoutes.ts';
import { isTrustedLoopbackCaller } from '../gates/mutationGate.ts';
import { sendBridgeError } from '../http/bridgeErrorReply.ts';
import {
  type ParsedBody,
  parseClientIdHeader,
  RequestError,
  safeBody,
} from '../http/requestParsing.ts';
import { UntrustedWorkspaceError } from '../workspaces/untrustedWorkspace.ts';
import {
  requireRuntime,
  resolveManagedWorkspaceRuntime,
  resolveWorkspaceRuntime,
  resolveWorkspaceRuntimeWithLiveCompatibility,
} from '../workspaces/workspaceResolvers.ts';
import type { WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';

export interface WorkspaceRouteOptions {
  /** Only for operators: it acts with all of the user's rights. */
  isStrict?: boolean;
  needsTrust?: boolean;
  /** Where the route of the primary workspace has a path of its own, such as `/file`. */
  primaryPath?: string;
  /** Where only one of the two exists. */
  forms?: 'both' | 'primary' | 'qualified';
  /** Also while the workspace is being removed, for what may still come to its end there. */
  servesDraining?: boolean;
  /** Also where the conversations without a project live. */
  servesConversations?: boolean;
}

export interface WorkspaceCall {
  request: Request;
  response: Response;
  runtime: WorkspaceRuntime;
  params: Readonly<Record<string, string>>;
  body: ParsedBody;
  clientId: string | undefined;
  fromLoopback: boolean;
  /** Called after each `await`: throws when the workspace was restarted or removed meanwhile. */
  assertOpen: () => void;
}

/**
 * Mounts one handler for the primary workspace (`/workspace/…`) and for each one by its id or path
 * (`/workspaces/:workspace/…`). What it returns is sent as JSON, and what it throws is answered.
 */
export function onWorkspace(
  { app, daemon, requireOperator }: ServeRoutes,
  method: 'get' | 'post' | 'put' | 'patch' | 'delete',
  path: string,
  options: WorkspaceRouteOptions,
  handle: (call: WorkspaceCall) => unknown,
): void {
  const { registry, log } = daemon;
  const { isStrict, needsTrust, primaryPath, forms = 'both' } = options;
  const resolve = chooseResolver(options);
  const mount = (fullPath: string, findRuntime: (request: Request) => WorkspaceRuntime) => {
    const route = `${method.toUpperCase()} ${fullPath}`;
    const answer: RequestHandler = async (request, response) => {
      try {
        const runtime = findRuntime(request);
        if (needsTrust && !runtime.trusted) throw new UntrustedWorkspaceError(runtime.workspaceCwd);
        const result = await handle({
          request,
          response,
          runtime,
          params: readParams(request),
          body: safeBody(request),
          clientId: readKnownClient(request, runtime),
          fromLoopback: isTrustedLoopbackCaller(request),
          assertOpen: runtime.generationGuard.assertOpen,
        });
        if (!response.headersSent) response.json(result ?? {});
      } catch (error) {
        sendBridgeError(response, error, { route }, log);
      }
    };
    app[method](fullPath, ...(isStrict ? [requireOperator] : []), answer);
  };
  if (forms !== 'qualified') {
    mount(primaryPath ?? `/workspace${path}`, () => requireRuntime(registry.primaryEntry));
  }
  if (forms !== 'primary') {
    mount(`/workspaces/:workspace${path}`, request =>
      resolve(registry, String(request.params['workspace'] ?? '')),
    );
  }
}

function chooseResolver({ servesDraining, servesConversations }: WorkspaceRouteOptions) {
  if (servesConversations) return resolveWorkspaceRuntimeWithLiveCompatibility;
  return servesDraining ? resolveManagedWorkspaceRuntime : resolveWorkspaceRuntime;
}

/** The routes have no parameters that may hold several segments. */
export function readParams({ params }: Pick<Request, 'params'>): Record<string, string> {
  return Object.fromEntries(Object.entries(params).map(([name, value]) => [name, String(value)]));
}

function readKnownClient(request: Request, { bridge }: WorkspaceRuntime): string | undefined {
  const clientId = parseClientIdHeader(request);
  if (clientId === undefined || bridge.knownClientIds().has(clientId)) return clientId;
  throw new RequestError(
    `Client id "${clientId}" is not registered for this workspace`,
    'invalid_client_id',
    { clientId },
  );
}
