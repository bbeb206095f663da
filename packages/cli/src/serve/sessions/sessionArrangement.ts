/** How the user arranges the sessions of a workspace: groups, pins and colours. */
import { ServeError, SessionNotFoundError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { SessionOrganizationError } from '@tarn-code/core/sessions/store/sessionGroups';
import {
  type SessionOrganization,
  SessionOrganizationService,
  type SessionOrganizationUpdate,
} from '@tarn-code/core/sessions/store/sessionOrganization';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import { type ParsedBody, RequestError } from '../http/requestParsing.ts';
import { hostedService } from '../services/hostedService.ts';
import type { WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';
import { archiveCoordinator } from './archiveCoordinator.ts';
import { storedSessions } from './storedSessions.ts';

export const sessionOrganization = hostedService(
  'groups and pins of sessions',
  (runtime: WorkspaceRuntime) => {
    // The service writes to the same storage as the session store of this runtime, and its
    // warnings go out through that store too.
    const store = storedSessions(runtime);
    return new SessionOrganizationService(store.storage, message => store.warn(message));
  },
);

/** Nobody deletes the session meanwhile, so that nothing is noted of one that is gone. */
export function organizeSession(
  daemon: ServeDaemon,
  runtime: WorkspaceRuntime,
  sessionId: string,
  body: ParsedBody,
): Promise<SessionOrganization & { sessionId: string }> {
  // The body is parsed before the coordinator is asked, so a malformed one never waits for its
  // turn. As this function isn't async, that error is thrown at once and does not come as a
  // rejected promise.
  const update = parseOrganizationUpdate(body);
  return archiveCoordinator(daemon).runSharedMany([sessionId], async () => {
    // A live session may have no transcript yet, so the bridge is asked first and the stored ones,
    // archived or not, only after it.
    const isThere =
      runtime.bridge.hasSession(sessionId) ||
      (await storedSessions(runtime).sessionExistsInAnyState(sessionId));
    if (!isThere) throw new SessionNotFoundError(sessionId);
    const view = await arrange(runtime, it => it.updateSessionOrganization(sessionId, update));
    return { sessionId, ...view };
  });
}

/** `false` tells that nothing has changed. */
export async function arrange<Result>(
  runtime: WorkspaceRuntime,
  change: (service: SessionOrganizationService) => Promise<Result>,
): Promise<Result> {
  try {
    const result = await change(sessionOrganization(runtime));
    // Only a strict `false` counts as no change: a change that gives `undefined` still marks the
    // catalog. One that throws leaves it unmarked.
    if (result !== false) runtime.bridge.markSessionCatalogChanged();
    return result;
  } catch (error) {
    if (!(error instanceof SessionOrganizationError)) throw error;
    const { code, field, message } = error;
    // A `group_not_found` becomes a 404, and a code without an entry in the table becomes a 400.
    throw new ServeError(message, {
      status: STATUS_BY_CODE[code] ?? 400,
      code,
      fields: field === undefined ? {} : { field },
      cause: error,
    });
  }
}

function parseOrganizationUpdate(body: ParsedBody): SessionOrganizationUpdate {
  const { isPinned, groupId, color } = body;
  if (isPinned !== undefined && typeof isPinned !== 'boolean') {
    throw new RequestError('`isPinned` must be a boolean when provided');
  }
  // An absent field is left out, while `null` is passed on, so `{ color: null }` differs from
  // `{}`. The tests are against `undefined`, which is why `isPinned: false` gets through.
  return {
    ...(isPinned !== undefined && { isPinned }),
    ...(groupId !== undefined && { groupId: parseNullableText('groupId', groupId) }),
    ...(color !== undefined && { color: parseNullableText('color', color) }),
  };
}

function parseNullableText(name: string, value: unknown): string | null {
  if (value === null || typeof value === 'string') return value;
  throw new RequestError(`\`${name}\` must be a string or null when provided`);
}

const STATUS_BY_CODE: Partial<Record<SessionOrganizationError['code'], number>> = {
  group_name_conflict: 409,
  group_not_found: 404,
  session_organization_store_unreadable: 500,
};
