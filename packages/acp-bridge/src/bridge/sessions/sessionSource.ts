/** Who or what has created a session, and how that is kept with it. */
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readMember } from '@tarn-code/core/utils/json/members';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import type { AgentChild } from '../../process/agentChild.ts';
import { SERVE_CONTROL_EXT_METHODS } from '../../protocol/extMethods.ts';
import { DAEMON_OWNED_STANDALONE_CREATION_KEY } from '../../protocol/metaKeys.ts';

export type ParsedSessionSource =
  { sourceType?: string; sourceId?: string; error?: undefined } | { error: string };

/** Refused are values that could not be shown or compared later. */
export function parseSessionSource(sourceType: unknown, sourceId: unknown): ParsedSessionSource {
  if (sourceType === undefined && sourceId === undefined) return {};
  if (typeof sourceType !== 'string' || !SOURCE_TYPE.test(sourceType)) {
    return { error: '`sourceType` must match [a-z][a-z0-9_-]{0,63} when provided' };
  }
  if (sourceId === undefined) return { sourceType };
  const isUsable =
    typeof sourceId === 'string' &&
    sourceId.length > 0 &&
    sourceId.length <= MAX_SESSION_SOURCE_ID_LENGTH &&
    !CONTROL_CHARACTER.test(sourceId);
  if (isUsable) return { sourceType, sourceId };
  return {
    error: `\`sourceId\` must be a non-empty string of at most ${MAX_SESSION_SOURCE_ID_LENGTH} characters without control characters`,
  };
}

const SOURCE_TYPE = /^[a-z][a-z0-9_-]{0,63}$/;
const CONTROL_CHARACTER = /[\u0000-\u001f\u007f]/;
export const MAX_SESSION_SOURCE_ID_LENGTH = 256;

export interface SourcedSession {
  sessionId: string;
  sourceType?: string | undefined;
  sourceId?: string | undefined;
  /** The agent in which it lives. */
  channel: { child: Pick<AgentChild, 'request'> };
}

export interface SourceKeeping {
  initTimeoutMs: number;
  daemonOwnedStandaloneCreation?: boolean;
}

/** Has the agent write the source into the transcript. Never fails: without it the source ends with the daemon. */
export async function persistSessionSource(
  { sessionId, sourceType, sourceId, channel }: SourcedSession,
  logContext: string,
  { initTimeoutMs, daemonOwnedStandaloneCreation = false }: SourceKeeping,
): Promise<boolean> {
  const params = {
    sessionId,
    sourceType,
    ...(sourceId !== undefined && { sourceId }),
    ...(daemonOwnedStandaloneCreation && { [DAEMON_OWNED_STANDALONE_CREATION_KEY]: true }),
  };
  try {
    const answer = await channel.child.request(SERVE_CONTROL_EXT_METHODS.sessionSource, params, {
      timeoutMs: initTimeoutMs,
      label: 'sessionSource',
    });
    return readMember(answer, 'persisted') === true;
  } catch (error) {
    writeStderrLineSafe(
      `tarn serve: source metadata for ${logContext} was not persisted (${getErrorMessage(error)}) — the source is live-only until restart (reported to the caller via sourcePersisted=false)`,
    );
    return false;
  }
}

export interface RestoredSource {
  sourceType?: string | undefined;
  sourceId?: string | undefined;
}

/** A stored session may come back without its source, which the request then brings along. */
export async function applyRestoreSourceIfMissing(
  entry: SourcedSession,
  { sourceType, sourceId }: RestoredSource,
  keeping: SourceKeeping & { markSessionCatalogChanged: () => void },
): Promise<boolean | undefined> {
  if (entry.sourceType || !sourceType) return undefined;
  entry.sourceType = sourceType;
  entry.sourceId = sourceId;
  keeping.markSessionCatalogChanged();
  return persistSessionSource(entry, `${entry.sessionId} during session restore`, keeping);
}
