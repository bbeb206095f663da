import { isDeepStrictEqual } from 'node:util';
import {
  SESSION_PR_LIST_LIMIT,
  type SessionPrInfo,
  sidecarToPrInfos,
} from '@tarn-code/core/git/platforms/pullRequestKeys';
import { readMember } from '@tarn-code/core/utils/json/members';
import { ServeError } from '../../errors/serveErrors.ts';
import { SESSION_EVENTS } from '../../events/eventTypes.ts';
import { SESSION_HISTORY_METHODS } from '../../protocol/extMethods.ts';
import type { BridgeState, ClientContext } from '../bridgeState.ts';
import { askSession, requireAnsweringSession, runSessionOperation } from './askSession.ts';
import type { SessionEntry } from './sessionEntries.ts';

export interface SessionMetadata {
  displayName?: string | undefined;
  /** All that the session has by now, not only a new one. */
  prs?: readonly SessionPrInfo[] | undefined;
}

/** The agent writes the name, since the transcript is its own. Clients get one event for all that is new. */
export async function updateSessionMetadata(
  state: BridgeState,
  sessionId: string,
  { displayName, prs }: SessionMetadata,
  context?: ClientContext,
): Promise<SessionMetadata> {
  const { entry, clientId } = requireAnsweringSession(state, sessionId, context);
  const before = pickMetadata(entry);
  if (displayName !== undefined) {
    const answer = await runSessionOperation(entry, () =>
      askSession(state, entry, SESSION_HISTORY_METHODS.rename, { title: displayName }),
    );
    if (readMember(answer, 'success') !== true) throw new SessionNotRenamedError(sessionId);
    entry.displayName = displayName;
  }
  if (prs) entry.prs = normalizePrs(prs);
  tellChange(state, entry, before, clientId);
  return pickMetadata(entry);
}

/** For changes that the daemon finds by itself. A session that isn't live has its list on the disk. */
export function setSessionPrs(
  state: BridgeState,
  sessionId: string,
  prs: readonly SessionPrInfo[],
): void {
  const entry = state.byId.get(sessionId);
  if (!entry) return;
  const before = pickMetadata(entry);
  entry.prs = normalizePrs(prs);
  tellChange(state, entry, before);
}

/** The newest are the last. */
function normalizePrs(prs: readonly SessionPrInfo[]): SessionPrInfo[] {
  return sidecarToPrInfos(prs).slice(-SESSION_PR_LIST_LIMIT);
}

function tellChange(
  state: BridgeState,
  entry: SessionEntry,
  before: SessionMetadata,
  clientId?: string,
): void {
  const metadata = pickMetadata(entry);
  if (isDeepStrictEqual(metadata, before)) return;
  state.options.onCatalogChanged?.();
  entry.events.publish({
    type: SESSION_EVENTS.metadataUpdated,
    data: { sessionId: entry.sessionId, ...metadata },
    ...(clientId !== undefined && { originatorClientId: clientId }),
  });
}

/** A client that gets no name takes it for one that was taken away. */
function pickMetadata({ displayName, prs = [] }: SessionEntry): SessionMetadata {
  return { ...(displayName !== undefined && { displayName }), prs };
}

export class InvalidSessionMetadataError extends ServeError {
  override readonly name = 'InvalidSessionMetadataError';

  constructor(field: string, message: string) {
    super(message, { status: 400, code: 'invalid_metadata', fields: { field } });
  }
}

class SessionNotRenamedError extends ServeError {
  override readonly name = 'SessionNotRenamedError';

  constructor(sessionId: string) {
    super('The name could not be saved.', {
      status: 409,
      code: 'session_not_renamed',
      fields: { sessionId },
    });
  }
}
