/*
 * Starts, joins, restores, closes and leaves sessions. Starting and restoring can't use the
 * session guards, which expect an owner, so those routes choose a runtime themselves and answer
 * their own errors; the remaining routes sit behind a guard. Restoring and closing both go through
 * the archive coordinator under the session's id, which keeps them out of each other's way.
 */
import { MAX_WORKSPACE_PATH_LENGTH } from '@tarn-code/acp-bridge/errors/serveErrors';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { sendBridgeError } from '../../http/bridgeErrorReply.ts';
import { shapeReplayForClient } from '../../http/eventShaping.ts';
import {
  type ParsedBody,
  parseClientIdHeader,
  RequestError,
  safeBody,
} from '../../http/requestParsing.ts';
import { assertNoLiveCall } from '../../live/liveSessionSource.ts';
import { archiveCoordinator } from '../../sessions/archiveCoordinator.ts';
import { assertSessionIdIsFree } from '../../sessions/sessionLocation.ts';
import { findSessionOwner } from '../../sessions/sessionOwner.ts';
import {
  parseHistoryPageSize,
  parseLiveReplayMode,
  parseOptionalApprovalMode,
  parseOptionalText,
  parseRequestedSessionSource,
} from '../../sessions/sessionRequestParsing.ts';
import { storedSessions } from '../../sessions/storedSessions.ts';
import { parseWorktreeRequest } from '../../sessions/worktreeRequest.ts';
import { assertModeFitsTrust } from '../../workspaces/untrustedWorkspace.ts';
import type { WorkspaceRegistry } from '../../workspaces/workspaceRegistry.ts';
import {
  isPortableAbsolutePath,
  requireRuntime,
  resolveWorkspaceRuntime,
} from '../../workspaces/workspaceResolvers.ts';
import type { WorkspaceRuntime } from '../../workspaces/workspaceRuntime.ts';

/** Sessions begin, are joined, and end. */
export function registerSessionLifecycle({ app, daemon, guards }: ServeRoutes): void {
  const { registry, log } = daemon;

  app.post('/session', async (request, response) => {
    try {
      const body = safeBody(request);
      const sessionId = parseOptionalText(body, 'sessionId');
      const cwd = parseOptionalWorkspaceCwd(body);
      // The live owner is asked only when the client names a session but no directory. A given
      // `cwd` decides by itself, and without either the primary workspace is used.
      const owner =
        sessionId !== undefined && cwd === undefined
          ? registry.resolveLiveSessionOwner(sessionId)
          : undefined;
      const runtime = owner ?? findRuntime(registry, cwd);
      // An id that is live in this runtime is joined. Any other must not belong to a stored
      // session already, or a new conversation would begin under an old one's id.
      if (sessionId !== undefined && !runtime.bridge.hasSession(sessionId)) {
        await assertSessionIdIsFree(storedSessions(runtime), sessionId);
      }
      const approvalMode = parseOptionalApprovalMode(body);
      // Checked before the spawn, so a mode that doesn't fit the workspace's trust starts nothing.
      if (approvalMode) assertModeFitsTrust(runtime, approvalMode);
      // The remaining fields are parsed while this argument is built, so a malformed one throws
      // before the bridge is called.
      const session = await runtime.bridge.spawnOrAttach({
        workspaceCwd: runtime.workspaceCwd,
        clientId: parseClientIdHeader(request),
        sessionScope: body['sessionScope'],
        sessionId,
        modelServiceId: parseOptionalText(body, 'modelServiceId'),
        approvalMode,
        worktree: parseWorktreeRequest(body, runtime),
        ...parseRequestedSessionSource(body),
      });
      response.json(session);
    } catch (error) {
      sendBridgeError(response, error, { route: 'POST /session' }, log);
    }
  });

  for (const action of ['load', 'resume'] as const) {
    // The label keeps `:id` as it stands, the same for all sessions; the actual id is passed to
    // the error reply beside it.
    const route = `POST /session/:id/${action}`;
    app.post(`/session/:id/${action}`, async (request, response) => {
      const sessionId = request.params.id;
      try {
        // The whole body is parsed before any owner is searched for, so a malformed request costs
        // no lookup.
        const body = safeBody(request);
        const clientId = parseClientIdHeader(request);
        const historyPageSize = parseHistoryPageSize(body);
        const liveReplayMode = parseLiveReplayMode(body);
        const source = parseRequestedSessionSource(body);
        const cwd = parseOptionalWorkspaceCwd(body);
        // Here a live owner wins even over a given `cwd`, unlike in `POST /session`. Without one,
        // the given directory decides; if there is none either, the owner is searched for, and the
        // primary workspace is the last resort.
        const runtime =
          registry.resolveLiveSessionOwner(sessionId) ??
          (cwd === undefined ? await findSessionOwner(registry, sessionId) : undefined) ??
          findRuntime(registry, cwd);
        // One that is just being closed or moved comes back when that is done.
        const session = await archiveCoordinator(daemon).runSharedMany([sessionId], () =>
          runtime.bridge.restoreSession(action, {
            sessionId,
            clientId,
            historyPageSize,
            liveReplayMode,
            ...source,
          }),
        );
        // What is replayed depends on the trust of the workspace, as with the live event stream.
        response.json(shapeReplayForClient(session, runtime.trusted));
      } catch (error) {
        sendBridgeError(response, error, { route, sessionId }, log);
      }
    });
  }

  app.get(
    '/session/:id/status',
    guards.withOwnerReadSession('GET /session/:id/status', ({ runtime, sessionId }) =>
      runtime.bridge.getSessionSummary(sessionId),
    ),
  );

  app.delete(
    '/session/:id',
    guards.withOwnerMutableSession(
      'DELETE /session/:id',
      async ({ runtime, sessionId, context, response }) => {
        // Comes before the lock, so a session in a live call is refused without waiting.
        assertNoLiveCall([sessionId]);
        // Exclusive, where the restore above is shared: restores of one session may overlap, but
        // none runs beside its closing.
        await archiveCoordinator(daemon).runExclusiveMany([sessionId], () =>
          runtime.bridge.closeSession(sessionId, context),
        );
        response.status(204).end();
      },
    ),
  );

  app.post(
    '/session/:id/detach',
    guards.withOwnerReadSession(
      'POST /session/:id/detach',
      async ({ runtime, sessionId, context, response }) => {
        // Only this client leaves; the session itself isn't closed, which is why the guard for
        // reading is enough.
        await runtime.bridge.detachClient(sessionId, context.clientId);
        response.status(204).end();
      },
    ),
  );

  app.post(
    '/session/:id/heartbeat',
    guards.withOwnerReadSession('POST /session/:id/heartbeat', ({ runtime, sessionId, context }) =>
      runtime.bridge.recordHeartbeat(sessionId, context),
    ),
  );
}

/**
 * No directory means the primary workspace. A given one must resolve, with no falling back to the
 * primary.
 */
function findRuntime(registry: WorkspaceRegistry, cwd: string | undefined): WorkspaceRuntime {
  return cwd === undefined
    ? requireRuntime(registry.primaryEntry)
    : resolveWorkspaceRuntime(registry, cwd);
}

function parseOptionalWorkspaceCwd(body: ParsedBody): string | undefined {
  const cwd = body['cwd'];
  // Only a missing field counts as not given; `null` goes on to the type check and is refused.
  if (cwd === undefined) return undefined;
  if (typeof cwd !== 'string') {
    throw new RequestError('`cwd` must be a string absolute path when provided');
  }
  // The length is checked first, so an overlong text never reaches the path check.
  if (cwd.length > MAX_WORKSPACE_PATH_LENGTH) {
    throw new RequestError(`\`cwd\` exceeds the ${MAX_WORKSPACE_PATH_LENGTH}-character limit`);
  }
  if (isPortableAbsolutePath(cwd)) return cwd;
  throw new RequestError('`cwd` must be an absolute path when provided');
}
