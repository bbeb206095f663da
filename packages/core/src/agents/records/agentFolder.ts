import { existsSync } from 'node:fs';
import { keepForSession } from '../../config/sessionState.ts';
import { Storage } from '../../config/storage/storage.ts';
import type { ResumedSessionData } from '../../sessions/records/chatRecord.ts';
import { getAgentFolder } from '../../sessions/store/sessionPaths.ts';

export interface AgentFolderHost {
  getSessionId(): string;
  getStorage(): Storage;
  getResumedSessionData?(): ResumedSessionData | undefined;
}

/**
 * Where a session keeps what its agents have done. It stays where it is when the session goes on in
 * another project: agents may be writing there, and the model knows the paths.
 */
export function findAgentFolder(config: AgentFolderHost): string {
  const kept = folderOf(config);
  kept.path ??=
    findEarlierFolder(config) ?? getAgentFolder(config.getStorage(), config.getSessionId());
  return kept.path;
}

const folderOf = keepForSession<{ path: string | undefined }>(() => ({ path: undefined }));

/** The first record still names the project in which the session began. */
function findEarlierFolder(config: AgentFolderHost): string | undefined {
  const start = config.getResumedSessionData?.()?.conversation.messages[0]?.cwd;
  if (!start) return undefined;
  const storage = new Storage(start, config.getStorage().getRuntimeBaseDir());
  const folder = getAgentFolder(storage, config.getSessionId());
  return existsSync(folder) ? folder : undefined;
}
