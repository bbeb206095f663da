/*
 * Deletes, archives or unarchives a list of sessions in one request. Each action is mounted once
 * without a workspace and once for a named one, and both share the same parsing. The body is
 * checked as a whole before the operation starts, so a malformed list changes no session.
 */
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import {
  type ParsedBody,
  parseClientIdHeader,
  RequestError,
  safeBody,
} from '../../http/requestParsing.ts';
import { assertNoLiveCall } from '../../live/liveSessionSource.ts';
import {
  archiveSessions,
  deleteSessions,
  unarchiveSessions,
} from '../../sessions/sessionBatchOperations.ts';
import { answering, onNamedWorkspace } from './onNamedWorkspace.ts';

/** Many sessions at once. What has become of each one stands in the answer, whose status is 200 then. */
export function registerSessionBatch(routes: ServeRoutes): void {
  const { app, daemon } = routes;
  const operations = {
    delete: deleteSessions,
    archive: archiveSessions,
    unarchive: unarchiveSessions,
  };
  for (const [action, run] of Object.entries(operations)) {
    const parse = (body: ParsedBody) => {
      const sessionIds = parseSessionIdsBody(body);
      // For a delete this is `false` without a look at the body, so even a malformed
      // `resolveConflicts` is ignored there.
      const resolveConflicts = action !== 'delete' && parseResolveConflicts(body);
      if (action !== 'unarchive') assertNoLiveCall(sessionIds);
      return { sessionIds, resolveConflicts };
    };
    const path = `/sessions/${action}`;
    app.post(
      path,
      answering(daemon, `POST ${path}`, request => {
        // The parsed id is dropped; the call matters only for the error it may raise before
        // anything is deleted.
        if (action === 'delete') parseClientIdHeader(request);
        return run(daemon, parse(safeBody(request)));
      }),
    );
    // Here the path has settled the workspace, so the runtime goes along with the ids.
    onNamedWorkspace(routes, 'post', path, ({ request, runtime, body }) => {
      if (action === 'delete') parseClientIdHeader(request);
      return run(daemon, { ...parse(body), runtime });
    });
  }
}

export function parseSessionIdsBody({ sessionIds }: ParsedBody): string[] {
  const isBatch =
    Array.isArray(sessionIds) &&
    sessionIds.length >= 1 &&
    sessionIds.length <= MAX_BATCH_SIZE &&
    sessionIds.every(id => typeof id === 'string' && id !== '');
  // Duplicates fall out and the first order stays: `a, b, a` becomes `a, b`. The limit applies
  // before that, so 101 copies of one id are refused.
  if (isBatch) return [...new Set<string>(sessionIds)];
  throw new RequestError(
    `\`sessionIds\` must contain between 1 and ${MAX_BATCH_SIZE} session id strings.`,
  );
}

/**
 * The default stands in only for a missing field; `null` is refused.
 */
function parseResolveConflicts({ resolveConflicts = false }: ParsedBody): boolean {
  if (typeof resolveConflicts === 'boolean') return resolveConflicts;
  throw new RequestError('`resolveConflicts` must be a boolean when provided');
}

const MAX_BATCH_SIZE = 100;
