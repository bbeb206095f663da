import { type AnswerReader, json } from '../answers/readAnswer.ts';
import type { DaemonSessionSummary, RestoreSessionRequest } from '../answers/sessions.ts';
import {
  parseRestoredStandaloneSession,
  parseStandaloneDirectoryResult,
  parseStandaloneListPage,
  parseStandaloneLookup,
  parseStandaloneMetadataResult,
  parseStandaloneSession,
  parseStandaloneSessionOptions,
  type StandaloneSession,
  validateBatch,
} from '../answers/standaloneSessions.ts';
import { createUuid } from '../clientId.ts';
import {
  DaemonHttpError,
  DaemonStandaloneCreationOutcomeUnknownError,
} from '../daemonClientErrors.ts';
import { SESSION_CREATION_TIMEOUT_MS } from '../transport/timeouts.ts';
import { resolveRestoreTimeoutMs } from './restoreTimeout.ts';
import { callRoute, type RouteCaller, route } from './route.ts';

export interface StandaloneSessionRequest {
  sessionId?: string;
  modelServiceId?: string;
  approvalMode?: string;
  [field: string]: unknown;
}

/** What a look at the daemon has shown after a creation whose end is unknown. */
export type StandaloneCreationRecovery =
  | { state: 'existing'; session: DaemonSessionSummary }
  | { state: 'creating' | 'absent'; sessionId: string }
  | { state: 'unknown'; sessionId: string; error: unknown };

/** Sessions without a project. Their ids are written in lower case. */
export const standaloneSessionRoutes = {
  getStandaloneSessionOptions: route(
    'GET /standalone/session-options',
    () => ({ feature: 'standalone_session_options', mode: 'rest' }),
    checked(parseStandaloneSessionOptions),
  ),
  listStandaloneSessionsPage: route(
    'GET /standalone/sessions',
    (options: { cursor?: string; pageSize?: number; archiveState?: string } = {}) => {
      const { cursor, pageSize, archiveState } = options;
      return { query: { cursor, size: pageSize, archiveState } };
    },
    checked(parseStandaloneListPage),
  ),
  repairStandaloneSessionDirectory: route(
    'POST /standalone/sessions/:id/repair-directory',
    (sessionId: string) => ({ params: [sessionId.toLowerCase()], body: {} }),
    checkedSession(parseStandaloneDirectoryResult),
  ),
  renameStandaloneSession: route(
    'PATCH /standalone/sessions/:id/metadata',
    (sessionId: string, displayName: string, clientId?: string) => ({
      params: [sessionId.toLowerCase()],
      body: { displayName },
      clientId,
    }),
    checkedSession(parseStandaloneMetadataResult),
  ),
  deleteStandaloneSessions: batchRoute('delete', 'removed', 'notFound', 'fileCleanupPending'),
  archiveStandaloneSessions: batchRoute('archive'),
  unarchiveStandaloneSessions: batchRoute('unarchive'),
  loadStandaloneSession: restoreRoute('load'),
  resumeStandaloneSession: restoreRoute('resume'),
};

const creation = route(
  'POST /standalone/sessions',
  (request: StandaloneSessionRequest & { sessionId: string }) => ({
    feature: 'standalone_sessions',
    body: request,
    usualTimeoutMs: SESSION_CREATION_TIMEOUT_MS,
    mode: 'rest',
  }),
  async (response, label, [{ sessionId }]) =>
    parseStandaloneSession(await json(response, label), label, sessionId),
);

const lookup = route(
  'GET /standalone/sessions/:id',
  (sessionId: string) => ({ params: [sessionId] }),
  checkedSession(parseStandaloneLookup),
);

/** When the answer is lost, the session may exist all the same: the error then says what is known. */
export async function createStandaloneSession(
  caller: RouteCaller,
  options: StandaloneSessionRequest = {},
): Promise<StandaloneSession> {
  await caller.requests.requireCapability('standalone_sessions');
  const sessionId = (options.sessionId ?? createUuid()).toLowerCase();
  try {
    return await callRoute(caller, creation, [{ ...options, sessionId }]);
  } catch (error) {
    if (error instanceof DaemonHttpError && !isStandaloneCreationOutcomeUnknown(error)) throw error;
    const recovery = await recoverStandaloneCreation(caller, sessionId);
    throw new DaemonStandaloneCreationOutcomeUnknownError(sessionId, recovery, error);
  }
}

async function recoverStandaloneCreation(
  caller: RouteCaller,
  sessionId: string,
): Promise<StandaloneCreationRecovery> {
  try {
    const found = await callRoute(caller, lookup, [sessionId]);
    return 'state' in found
      ? { state: 'creating', sessionId }
      : { state: 'existing', session: found };
  } catch (error) {
    const isAbsent =
      error instanceof DaemonHttpError &&
      error.status === 404 &&
      error.code === 'standalone_session_not_found';
    return isAbsent ? { state: 'absent', sessionId } : { state: 'unknown', sessionId, error };
  }
}

/** A refusal of the daemon carries a code. Without one, a proxy or an accident has answered. */
function isStandaloneCreationOutcomeUnknown({ status, code }: DaemonHttpError): boolean {
  if (code === 'standalone_creation_outcome_unknown') return true;
  return status < 400 || status === 408 || status === 504 || (status >= 500 && !code);
}

function batchRoute(action: string, ...lists: string[]) {
  return route(
    `POST /standalone/sessions/${action}`,
    (sessionIds: readonly string[]) => ({
      body: { sessionIds: sessionIds.map(id => id.toLowerCase()) },
    }),
    checked((answer, label) => validateBatch(answer, label, lists)),
  );
}

function restoreRoute(action: 'load' | 'resume') {
  return route(
    `POST /standalone/sessions/:id/${action}`,
    (
      sessionId: string,
      { timeoutMs, ...request }: RestoreSessionRequest = {},
      clientId?: string,
    ) => ({
      params: [sessionId.toLowerCase()],
      body: request,
      clientId,
      timeoutMs: client => resolveRestoreTimeoutMs(client, timeoutMs),
    }),
    checkedSession(parseRestoredStandaloneSession),
  );
}

function checked<Answer>(parse: (answer: unknown, label: string) => Answer): AnswerReader<Answer> {
  return async (response, label) => parse(await json(response, label), label);
}

/** The answer must be about the session that was asked for. */
function checkedSession<Answer>(
  parse: (answer: unknown, label: string, expectedId: string) => Answer,
) {
  return async (response: Response, label: string, [sessionId]: [string, ...unknown[]]) =>
    parse(await json(response, label), label, sessionId.toLowerCase());
}
