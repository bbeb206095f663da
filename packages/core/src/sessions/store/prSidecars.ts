// Which sessions have opened pull requests is kept in files beside the transcripts.
import { readdirSync } from 'node:fs';
import { getErrorMessage, hasErrorCode } from '../../utils/errors/errors.ts';
import { readLines } from '../../utils/files/jsonl.ts';
import { readText } from '../../utils/json/members.ts';
import { sessionBelongsToProject } from './projectMembership.ts';
import {
  type ArchiveState,
  getChatsDirForState,
  getSessionFilePath,
  getSessionIdOfPrSidecar,
  type ProjectStore,
} from './sessionPaths.ts';

/** Also of sessions that have no transcript yet, and of other projects that share the folder. */
export function listSessionIdsWithPrSidecar(store: ProjectStore, state: ArchiveState): string[] {
  try {
    const names = readdirSync(getChatsDirForState(store.storage, state));
    return names.flatMap(name => getSessionIdOfPrSidecar(name) ?? []);
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return [];
    throw error;
  }
}

/** Yes, unless the transcript proves that it is another project's. */
export async function sessionPrSidecarBelongsToCurrentProject(
  store: ProjectStore,
  sessionId: string,
  state: ArchiveState,
): Promise<boolean> {
  let cwd: string | undefined;
  try {
    const [record] = await readLines(getSessionFilePath(store.storage, sessionId, state), 1);
    cwd = readText(record, 'cwd');
  } catch (error) {
    if (!hasErrorCode(error, 'ENOENT')) {
      store.warn(
        `sessionPrSidecarBelongsToCurrentProject: failed to read ${sessionId}: ${getErrorMessage(error)}`,
      );
    }
  }
  return cwd === undefined || sessionBelongsToProject(store.storage, { sessionId, cwd });
}
