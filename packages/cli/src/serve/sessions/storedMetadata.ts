import type { SessionMetadata } from '@tarn-code/acp-bridge/bridge/sessions/sessionMetadata';
import { InvalidSessionMetadataError } from '@tarn-code/acp-bridge/bridge/sessions/sessionMetadata';
import { SessionNotFoundError } from '@tarn-code/acp-bridge/errors/serveErrors';
import {
  hasControlCharacter,
  isValidSessionPr,
  SESSION_PR_URL_MAX_LENGTH,
  type SessionPr,
  sidecarToPrInfos,
} from '@tarn-code/core/git/platforms/pullRequestKeys';
import { readSessionPrs, upsertSessionPr } from '@tarn-code/core/git/platforms/sessionPullRequests';
import { SESSION_TITLE_MAX_LENGTH } from '@tarn-code/core/sessions/recording/sessionTitle';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import type { ParsedBody } from '../http/requestParsing.ts';
import type { SessionCall } from './sessionGuards.ts';
import { storedSessions } from './storedSessions.ts';

/** Name and pull requests of a session, whether it is live or not. Gives both as they are then. */
export async function changeMetadata(call: SessionCall): Promise<SessionMetadata> {
  const { runtime, sessionId, body } = call;
  const displayName = parseDisplayName(body);
  const pullRequest = parseSessionPrMetadata(body);
  const { context } = call;
  const { bridge } = runtime;
  const store = storedSessions(runtime);
  const isLive = bridge.hasSession(sessionId);
  // Before anything is written: a stranger changes nothing.
  if (isLive) await bridge.updateSessionMetadata(sessionId, {}, context);
  const path = store.getPrSessionPath(sessionId);
  const prs = sidecarToPrInfos(
    (await (pullRequest ? upsertSessionPr(path, pullRequest) : readSessionPrs(path))) ?? [],
  );
  if (isLive) return bridge.updateSessionMetadata(sessionId, { displayName, prs }, context);
  if (displayName !== undefined) {
    const isRenamed = await store.renameSession(sessionId, displayName, 'manual');
    if (!isRenamed) throw new SessionNotFoundError(sessionId);
  }
  bridge.markSessionCatalogChanged();
  const name = displayName ?? (await store.getSessionListItem(sessionId))?.customTitle;
  return { ...(name !== undefined && { displayName: name }), prs };
}

function parseDisplayName({ displayName }: ParsedBody): string | undefined {
  if (displayName === undefined) return undefined;
  const name = typeof displayName === 'string' ? displayName.trim() : '';
  if (name && name.length <= SESSION_TITLE_MAX_LENGTH && !hasControlCharacter(name)) return name;
  throw new InvalidSessionMetadataError(
    'displayName',
    `\`displayName\` must be a non-empty string of at most ${SESSION_TITLE_MAX_LENGTH} characters, without control characters`,
  );
}

export function parseSessionPrMetadata({
  pr,
}: ParsedBody): Pick<SessionPr, 'number' | 'url' | 'state'> | undefined {
  if (pr === undefined) return undefined;
  if (isRecord(pr)) {
    const { number, url, state } = pr;
    const entry = { number, url, ...(state !== undefined && { state }), createdAt: '' };
    if (isValidSessionPr(entry)) {
      const { createdAt: _createdAt, ...valid } = entry;
      return valid;
    }
  }
  throw new InvalidSessionMetadataError(
    'pr',
    `\`pr\` must be an object with a positive integer \`number\` and an http(s) \`url\` of at most ${SESSION_PR_URL_MAX_LENGTH} characters, without control characters, and an optional \`state\` that is one of \`open\`, \`merged\`, or \`closed\``,
  );
}
