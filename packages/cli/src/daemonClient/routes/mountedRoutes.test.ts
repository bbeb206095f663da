import { readFileSync, writeFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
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

/** Rows whose route nobody has mounted yet, below the subject with which it will come. */
const LIST = fileURLToPath(new URL('awaitedRoutes.txt', import.meta.url));

test('the daemon has a route for each method of the client', () => {
  // All that mounting the routes takes.
  const { app } = createServeApp({
    options: parseServeOptions([], {}),
    log: createDaemonLog(),
    registry: new WorkspaceRegistry(),
    getPort: () => 0,
  } as Partial<ServeDaemon> as ServeDaemon);
  const rows = [...Object.values(daemonRoutes), ...Object.values(namedWorkspaceRoutes)];
  const missing = new Set(
    rows.flatMap(({ label, path }) => {
      const method = methodOf(label);
      return isMounted(app, method, path) ? [] : `${method} ${path}`;
    }),
  );
  const lines = readFileSync(LIST, 'utf8').trim().split('\n');
  expect([...missing].filter(line => !lines.includes(line))).toEqual([]);

  // What has been mounted leaves the list by itself.
  const left = lines.filter(line => !/^[A-Z]+ \//.test(line) || missing.has(line));
  if (left.length < lines.length) writeFileSync(LIST, `${left.join('\n')}\n`);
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
