import type { ListSessionsRequest, ListSessionsResponse } from '@agentclientprotocol/sdk';
import { SessionService } from '@tarn-code/core/sessions/store/sessionService';
import { readMember } from '@tarn-code/core/utils/json/members';
import { runInRuntimeFolder } from '../config/runtimeFolder.ts';
import { invalidParams } from './requestErrors.ts';
import { toSessionInfo } from './sessionPayloads.ts';
import { loadCachedSettings } from './settingsCache.ts';

/** The saved sessions of a folder, a page at a time. */
export async function listStoredSessions({
  cwd,
  cursor,
  _meta,
}: ListSessionsRequest): Promise<ListSessionsResponse> {
  const folder = cwd || process.cwd();
  const from = parseAcpSessionListCursor(cursor);
  const { merged } = loadCachedSettings(folder);
  const page = await runInRuntimeFolder(merged, folder, () =>
    new SessionService(folder).listSessions({
      size: normalizeAcpSessionListSize(readMember(_meta, 'size')),
      ...(from !== undefined && { cursor: from }),
    }),
  );
  return {
    sessions: page.items.map(toSessionInfo),
    ...(page.nextCursor !== undefined && { nextCursor: String(page.nextCursor) }),
  };
}

export function parseAcpSessionListCursor(cursor: string | null | undefined): number | undefined {
  if (!cursor) return undefined;
  const text = cursor.trim();
  const number = text === '' ? Number.NaN : Number(text);
  if (number >= 0 && number <= Number.MAX_SAFE_INTEGER) return number;
  throw invalidParams(`Invalid cursor: "${cursor}" is not a valid numeric cursor`);
}

export function normalizeAcpSessionListSize(size: unknown): number {
  if (typeof size !== 'number' || !Number.isFinite(size)) return DEFAULT_SIZE;
  return Math.min(Math.max(Math.trunc(size), 1), MAX_SIZE);
}

const DEFAULT_SIZE = 50;
const MAX_SIZE = 200;
