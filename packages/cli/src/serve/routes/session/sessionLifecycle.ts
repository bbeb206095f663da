import { parseSessionSource } from '@tarn-code/acp-bridge/bridge/sessions/sessionSource';
import { MAX_WORKSPACE_PATH_LENGTH } from '@tarn-code/acp-bridge/errors/serveErrors';
import type { LiveReplayMode } from '@tarn-code/acp-bridge/events/turnCompaction';
import { APPROVAL_MODES } from '@tarn-code/core/config/approvalMode';
import { SESSION_TRANSCRIPT_MAX_LIMIT } from '@tarn-code/core/sessions/reader/pageSelection';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { sendBridgeError } from '../../http/bridgeErrorReply.ts';
import {
  type ParsedBody,
  parseClientIdHeader,
  RequestError,
  safeBody,
} from '../../http/requestParsing.ts';
import { isReservedSessionSource } from '../../sessions/reservedSources.ts';
import type { WorkspaceRegistry } from '../../workspaces/workspaceRegistry.ts';
import { requireRuntime, resolveWorkspaceRuntime } from '../../workspaces/workspaceResolvers.ts';
import type { WorkspaceRuntime } from '../../workspaces/workspaceRuntime.ts';

/** Sessions begin, are joined, and end. */
export function registerSessionLifecycle({ app, daemon, guards }: ServeRoutes): void {
  const { registry, log } = daemon;

  app.post('/session', async (request, response) => {
    try {
      const body = safeBody(request);
      const runtime = findRuntime(registry, readOptionalCwd(body));
      const session = await runtime.bridge.spawnOrAttach({
        workspaceCwd: runtime.workspaceCwd,
        clientId: parseClientIdHeader(request),
        sessionScope: body['sessionScope'],
        sessionId: readOptionalText(body, 'sessionId'),
        modelServiceId: readOptionalText(body, 'modelServiceId'),
        approvalMode: readOptionalApprovalMode(body),
        ...readRequestedSessionSource(body),
      });
      response.json(session);
    } catch (error) {
      sendBridgeError(response, error, { route: 'POST /session' }, log);
    }
  });

  for (const action of ['load', 'resume'] as const) {
    const route = `POST /session/:id/${action}`;
    app.post(`/session/:id/${action}`, async (request, response) => {
      const sessionId = request.params.id;
      try {
        const body = safeBody(request);
        const runtime =
          registry.resolveLiveSessionOwner(sessionId) ??
          findRuntime(registry, readOptionalCwd(body));
        response.json(
          await runtime.bridge.restoreSession(action, {
            sessionId,
            clientId: parseClientIdHeader(request),
            historyPageSize: readHistoryPageSize(body),
            liveReplayMode: readLiveReplayMode(body),
          }),
        );
      } catch (error) {
        sendBridgeError(response, error, { route, sessionId }, log);
      }
    });
  }

  app.get(
    '/session/:id/status',
    guards.withOwnerSession('GET /session/:id/status', ({ runtime, sessionId }) =>
      runtime.bridge.getSessionSummary(sessionId),
    ),
  );

  app.delete(
    '/session/:id',
    guards.withOwnerMutableSession(
      'DELETE /session/:id',
      async ({ runtime, sessionId, context, response }) => {
        await runtime.bridge.closeSession(sessionId, context);
        response.status(204).end();
      },
    ),
  );

  app.post(
    '/session/:id/detach',
    guards.withOwnerSession(
      'POST /session/:id/detach',
      ({ runtime, sessionId, context, response }) => {
        runtime.bridge.detachClient(sessionId, context.clientId);
        response.status(204).end();
      },
    ),
  );

  app.post(
    '/session/:id/heartbeat',
    guards.withOwnerSession('POST /session/:id/heartbeat', ({ runtime, sessionId, context }) =>
      runtime.bridge.recordHeartbeat(sessionId, context),
    ),
  );
}

function findRuntime(registry: WorkspaceRegistry, cwd: string | undefined): WorkspaceRuntime {
  return cwd === undefined
    ? requireRuntime(registry.primaryEntry)
    : resolveWorkspaceRuntime(registry, cwd);
}

function readHistoryPageSize(body: ParsedBody): number | undefined {
  const size = body['historyPageSize'];
  if (size === undefined) return undefined;
  const isValid = typeof size === 'number' && Number.isSafeInteger(size) && size >= 1;
  if (isValid && size <= SESSION_TRANSCRIPT_MAX_LIMIT) return size;
  throw new RequestError(
    `\`historyPageSize\` must be between 1 and ${SESSION_TRANSCRIPT_MAX_LIMIT}`,
    'invalid_transcript_limit',
    { maxLimit: SESSION_TRANSCRIPT_MAX_LIMIT },
  );
}

function readLiveReplayMode(body: ParsedBody): LiveReplayMode | undefined {
  const mode = body['liveReplayMode'];
  if (mode === undefined || mode === 'full' || mode === 'summary') return mode;
  throw new RequestError(
    '`liveReplayMode` must be `full` or `summary`',
    'invalid_live_replay_mode',
  );
}

function readOptionalCwd(body: ParsedBody): string | undefined {
  const cwd = body['cwd'];
  if (cwd === undefined) return undefined;
  if (typeof cwd !== 'string') {
    throw new RequestError('`cwd` must be a string absolute path when provided');
  }
  if (cwd.length <= MAX_WORKSPACE_PATH_LENGTH) return cwd;
  throw new RequestError(`\`cwd\` exceeds the ${MAX_WORKSPACE_PATH_LENGTH}-character limit`);
}

export function readOptionalApprovalMode(body: ParsedBody): string | undefined {
  const given = body['approvalMode'];
  if (given === undefined) return undefined;
  const mode = APPROVAL_MODES.find(each => each === given);
  if (mode) return mode;
  throw new RequestError(
    '`approvalMode` must be a known approval mode when provided',
    'invalid_approval_mode',
    { allowed: APPROVAL_MODES },
  );
}

function readRequestedSessionSource(body: ParsedBody) {
  const { sourceType, sourceId } = body;
  const reservedFor = isReservedSessionSource(sourceType);
  if (reservedFor) {
    throw new RequestError(
      `The requested session source is reserved for daemon-owned ${reservedFor} sessions.`,
      'reserved_session_source',
    );
  }
  const { error, ...source } = parseSessionSource(sourceType, sourceId);
  if (error !== undefined) throw new RequestError(error, 'invalid_session_source');
  return source;
}

export function readOptionalText(body: ParsedBody, name: string): string | undefined {
  const value = body[name];
  if (value === undefined || (typeof value === 'string' && value !== '')) return value;
  throw new RequestError(`\`${name}\` must be a non-empty string when provided`);
}
