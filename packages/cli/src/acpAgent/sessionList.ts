/*
 * Takes the folder's cached settings first, because the runtime folder in which the page is read
 * is set up from them.
 */
import type { ListSessionsRequest, ListSessionsResponse } from '@agentclientprotocol/sdk';
import { SessionService } from '@tarn-code/core/sessions/store/sessionService';
import { runInRuntimeFolder } from '../config/runtimeFolder.ts';
import { InvalidSessionCursorError, readSessionPage } from '../config/sessionPage.ts';
import { invalidParams } from './requestErrors.ts';
import { loadCachedSettings } from './settingsCache.ts';

/** The saved sessions of a folder, a page at a time. */
export async function listStoredSessions(
  request: ListSessionsRequest,
): Promise<ListSessionsResponse> {
  // An empty `cwd` counts as none, hence `||`.
  const folder = request.cwd || process.cwd();
  const { merged } = loadCachedSettings(folder);
  return runInRuntimeFolder(merged, folder, () =>
    readSessionPage(new SessionService(folder), request),
  ).catch(error => {
    // A bad cursor becomes an error about the request's parameters; other errors pass on
    // unchanged.
    throw error instanceof InvalidSessionCursorError ? invalidParams(error.message) : error;
  });
}
