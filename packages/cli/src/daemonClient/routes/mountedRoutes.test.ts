import type { Express } from 'express';
import { expect, test } from 'vitest';
import { createServeApp } from '../../serve/app/createServeApp.ts';
import type { ServeDaemon } from '../../serve/app/serveDaemon.ts';
import { createDaemonLog } from '../../serve/log/daemonLog.ts';
import { parseServeOptions } from '../../serve/runner/serveOptions.ts';
import { WorkspaceRegistry } from '../../serve/workspaces/workspaceRegistry.ts';
import { daemonRoutes } from '../daemonClient.ts';
import { namedWorkspaceRoutes } from '../workspaceDaemonClient.ts';
import { methodOf } from './route.ts';

test('the daemon has a route for each method of the client', () => {
  // All that mounting the routes takes.
  const { app } = createServeApp({
    options: parseServeOptions(['--session-shell'], {}),
    log: createDaemonLog(),
    registry: new WorkspaceRegistry(),
    getPort: () => 0,
  } as Partial<ServeDaemon> as ServeDaemon);
  const rows = [...Object.values(daemonRoutes), ...Object.values(namedWorkspaceRoutes)];
  const missing = rows.flatMap(({ label, path }) => {
    const method = methodOf(label);
    return isMounted(app, method, path) ? [] : `${method} ${path}`;
  });
  expect(missing).toEqual([]);
});

function isMounted({ router }: Express, method: string, path: string): boolean {
  return router.stack.some(
    ({ route }) =>
      route?.stack.some(each => each.method === method.toLowerCase()) &&
      isSamePath(route.path, path),
  );
}

/** A parameter may stand for any part. */
function isSamePath(mounted: string, asked: string): boolean {
  const [parts, others] = [mounted.split('/'), asked.split('/')];
  const isFree = (part = '') => /^[:{]/.test(part);
  return (
    parts.length === others.length &&
    parts.every((part, index) => part === others[index] || isFree(part) || isFree(others[index]))
  );
}
