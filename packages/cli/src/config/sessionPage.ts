/*
 * Gives an editor one page of a folder's saved sessions in the protocol's own shape. The cursor
 * arrives as text and goes to the store as a number, and the store's next one is sent back as
 * text, ready for the following request. A cursor that makes no sense is refused with an error of
 * its own class, while a size that makes no sense is replaced or brought into range.
 */
import type {
  ListSessionsRequest,
  ListSessionsResponse,
  SessionInfo,
} from '@agentclientprotocol/sdk';
import type { SessionListItem } from '@tarn-code/core/sessions/store/sessionList';
import type { SessionService } from '@tarn-code/core/sessions/store/sessionService';
import { readMember } from '@tarn-code/core/utils/json/members';

/** The saved sessions of a folder, a page at a time, as editors get them. */
export async function readSessionPage(
  store: Pick<SessionService, 'listSessions'>,
  { cursor, _meta }: Pick<ListSessionsRequest, 'cursor' | '_meta'>,
): Promise<ListSessionsResponse> {
  const from = parseAcpSessionListCursor(cursor);
  const page = await store.listSessions({
    size: normalizeAcpSessionListSize(readMember(_meta, 'size')),
    ...(from !== undefined && { cursor: from }),
  });
  return {
    sessions: page.items.map(toSessionInfo),
    ...(page.nextCursor !== undefined && { nextCursor: String(page.nextCursor) }),
  };
}

export class InvalidSessionCursorError extends Error {
  override readonly name = 'InvalidSessionCursorError';
}

function parseAcpSessionListCursor(cursor: unknown): number | undefined {
  if (!cursor) return undefined;
  const text = String(cursor).trim();
  // `Number('')` is 0, so a cursor of blanks would pass as a valid one. NaN fails the comparison
  // below.
  const number = text === '' ? Number.NaN : Number(text);
  if (number >= 0 && number <= Number.MAX_SAFE_INTEGER) return number;
  throw new InvalidSessionCursorError(`Invalid cursor: "${cursor}" is not a valid numeric cursor`);
}

function normalizeAcpSessionListSize(size: unknown): number {
  if (typeof size !== 'number' || !Number.isFinite(size)) return DEFAULT_SIZE;
  // 0.5 is cut to 0 and raised to 1; 500 becomes 200.
  return Math.min(Math.max(Math.trunc(size), 1), MAX_SIZE);
}

function toSessionInfo(item: SessionListItem): SessionInfo {
  const { sessionId, cwd, customTitle, prompt, mtime, startTime, gitBranch, titleSource } = item;
  return {
    sessionId,
    cwd,
    title: customTitle || prompt || '(session)',
    updatedAt: new Date(mtime).toISOString(),
    _meta: {
      createdAt: startTime,
      startTime,
      preview: prompt,
      ...(gitBranch && { gitBranch }),
      ...(titleSource && { titleSource }),
    },
  };
}

const DEFAULT_SIZE = 50;
const MAX_SIZE = 200;
