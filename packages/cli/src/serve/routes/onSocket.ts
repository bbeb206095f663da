import type { IncomingMessage } from 'node:http';
import type { WebSocket } from 'ws';
import type { ServeRoutes } from '../app/serveRoutes.ts';
import type { Gate } from '../gates/gate.ts';
import {
  isTrustedLoopbackCaller,
  OperatorRequiredError,
  requestHasOperatorAuthority,
} from '../gates/mutationGate.ts';
import { UntrustedWorkspaceError } from '../workspaces/untrustedWorkspace.ts';
import { requireRuntime, resolveWorkspaceRuntime } from '../workspaces/workspaceResolvers.ts';
import type { WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';

export interface SocketRouteOptions {
  /** Only for operators: it acts with all of the user's rights. */
  isStrict?: boolean;
  /** "others": all but the project that the daemon was started for. */
  needsTrust?: boolean | 'others';
  /** Where the socket of the primary workspace has a path of its own, such as `/acp`. */
  primaryPath?: string;
  /** "daemon": there is one for all workspaces. */
  form?: 'both' | 'daemon';
  /** In place of origin and token, for programs that have none to show. */
  gate?: Gate;
}

export interface SocketCall {
  socket: WebSocket;
  request: IncomingMessage;
  runtime: WorkspaceRuntime;
  params: Readonly<Record<string, string>>;
  fromLoopback: boolean;
  /** Called after each `await`: throws when the workspace was restarted or removed meanwhile. */
  assertOpen: () => void;
}

/**
 * Mounts a WebSocket as `onWorkspace` mounts a route: at `/workspace/…` for the primary workspace, at
 * `/workspaces/:workspace/…` for each one. Who may not come in gets an answer and no socket.
 */
export function onSocket(
  { sockets, daemon: { registry }, operators }: ServeRoutes,
  path: string,
  { isStrict, needsTrust, primaryPath, form = 'both', gate }: SocketRouteOptions,
  handle: (call: SocketCall) => void,
): void {
  const mount = (
    match: (rawPath: string) => Record<string, string> | undefined,
    findRuntime: (params: Readonly<Record<string, string>>) => WorkspaceRuntime,
  ) =>
    sockets.mount({
      match,
      gate,
      admit(request, params) {
        if (isStrict && !requestHasOperatorAuthority(request, operators)) {
          throw new OperatorRequiredError();
        }
        const runtime = findRuntime(params);
        const mustBeTrusted = needsTrust === 'others' ? !runtime.primary : needsTrust;
        if (mustBeTrusted && !runtime.trusted)
          throw new UntrustedWorkspaceError(runtime.workspaceCwd);
        runtime.generationGuard.assertOpen();
        return runtime;
      },
      open: (socket, request, runtime, params) =>
        handle({
          socket,
          request,
          runtime,
          params,
          fromLoopback: isTrustedLoopbackCaller(request),
          assertOpen: runtime.generationGuard.assertOpen,
        }),
    });

  mount(
    rawPath => matchPath(rawPath, primaryPath ?? `/workspace${path}`),
    () => requireRuntime(registry.primaryEntry),
  );
  if (form === 'daemon') return;
  mount(
    rawPath => matchWorkspacePath(rawPath, path),
    params => resolveWorkspaceRuntime(registry, params['workspace'] ?? ''),
  );
}

/** The selector may hold anything in its encoded form, so it is decoded only when it is known to be one segment. */
function matchWorkspacePath(rawPath: string, path: string): Record<string, string> | undefined {
  const length = path.split('/').length - 1;
  const suffix = `/${dropSlash(rawPath).split('/').slice(-length).join('/')}`;
  const params = matchPath(suffix, path);
  const selector = pluralWorkspaceRawSelector(rawPath, suffix);
  const workspace = selector && decode(selector);
  return params && workspace ? { ...params, workspace } : undefined;
}

/** Of a path such as `/workspaces/%2Fhome%2Fme/acp`, still encoded. */
export function pluralWorkspaceRawSelector(rawPath: string, suffix: string): string | undefined {
  const path = dropSlash(rawPath);
  if (!path.startsWith(PLURAL_PREFIX) || !path.endsWith(suffix)) return undefined;
  const selector = path.slice(PLURAL_PREFIX.length, -suffix.length);
  const isInPlace = path.length > PLURAL_PREFIX.length + suffix.length;
  const isStep = /^(?:\.|%2e){1,2}$/i.test(selector);
  return isInPlace && !/[\\/]/.test(selector) && !isStep ? selector : undefined;
}

/** `pattern`: "/terminals/:id". */
function matchPath(rawPath: string, pattern: string): Record<string, string> | undefined {
  const given = dropSlash(rawPath).split('/');
  const wanted = pattern.split('/');
  if (given.length !== wanted.length) return undefined;
  const params: Record<string, string> = {};
  for (const [index, name] of wanted.entries()) {
    const segment = given[index] ?? '';
    if (!name.startsWith(':')) {
      if (segment !== name) return undefined;
      continue;
    }
    const value = decode(segment);
    if (!value) return undefined;
    params[name.slice(1)] = value;
  }
  return params;
}

function dropSlash(path: string): string {
  return path.length > 1 && path.endsWith('/') ? path.slice(0, -1) : path;
}

function decode(segment: string): string | undefined {
  try {
    return decodeURIComponent(segment);
  } catch {
    return undefined;
  }
}

const PLURAL_PREFIX = '/workspaces/';
