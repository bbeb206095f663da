/** What the routes for files and git have in common. */
import { relative, sep } from 'node:path';
import type { Express, Request } from 'express';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { FsError } from '../../files/fsError.ts';
import type { WorkspaceFileSystem } from '../../files/workspaceFileSystem.ts';
import type { WorkspaceRuntime } from '../../workspaces/workspaceRuntime.ts';
import { onWorkspace, type WorkspaceCall, type WorkspaceRouteOptions } from '../onWorkspace.ts';

/** Nothing that lies in a project is kept by a browser, or taken for a page. */
export function applyReadHeaders(app: Express, paths: readonly string[]): void {
  const forms = paths.flatMap(path => [path, `/workspace${path}`, `/workspaces/:workspace${path}`]);
  app.use(forms, (_request, response, next) => {
    response.set({ 'Cache-Control': 'no-store', 'X-Content-Type-Options': 'nosniff' });
    next();
  });
}

export interface FileCall extends WorkspaceCall {
  files: WorkspaceFileSystem;
  /** Of the query. */
  requireQuery: (name: string) => string;
}

/** For the primary workspace the path has nothing in front: `/file`. */
export function onFiles(
  routes: ServeRoutes,
  method: 'get' | 'post',
  path: string,
  options: WorkspaceRouteOptions,
  handle: (call: FileCall) => unknown,
): void {
  const route = `${method.toUpperCase()} ${path}`;
  const { log } = routes.daemon;
  onWorkspace(routes, method, path, { ...options, primaryPath: path }, call => {
    const originator = call.clientId !== undefined && { originatorClientId: call.clientId };
    const files = call.runtime.files.forRequest({ route, ...originator });
    const requireQuery = (name: string) => {
      const value = call.request.query[name];
      if (typeof value === 'string' && value !== '') return value;
      log.warn(`${route} rejected request missing required ?${name}`);
      throw new FsError('parse_error', `${name} query parameter is required`);
    };
    return handle({ ...call, files, requireQuery });
  });
}

/** How answers name a file: relative to the workspace, with slashes. */
export function workspaceRelative({ workspaceCwd }: WorkspaceRuntime, path: string): string {
  return relative(workspaceCwd, path).replaceAll(sep, '/') || '.';
}

export function readCountQuery(
  { query }: Pick<Request, 'query'>,
  name: string,
  least = 1,
): number | undefined {
  const text = query[name];
  if (text === undefined || text === '') return undefined;
  const count = typeof text === 'string' && /^\d{1,15}$/.test(text) ? Number(text) : -1;
  if (count >= least) return count;
  throw new FsError('parse_error', `${name} must be an integer of at least ${least}`);
}
