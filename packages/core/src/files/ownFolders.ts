import path from 'node:path';
import { Storage } from '../config/storage/storage.ts';
import type { SessionValues } from '../config/values.ts';
import { shippedFolderPath } from '../runtime/shippedFiles.ts';

export interface FolderOwner extends Pick<SessionValues, 'getTargetDir'> {
  readonly plansDirectory?: string | undefined;
  getStorage(): Storage;
  getSessionRuntimeBaseDir(): string;
}

/** The folders that the agent keeps for itself. Looking into them needs no question. */
export function getOwnFolders(config: FolderOwner): string[] {
  const storage = config.getStorage();
  return [
    // Saved outputs of tools lie here.
    storage.getProjectTempDir(),
    path.join(storage.getProjectDir(), 'subagents'),
    path.join(config.getSessionRuntimeBaseDir(), 'tmp'),
    ...storage.getUserSkillsDirs(),
    shippedFolderPath('skills/bundled'),
    Storage.getUserExtensionsDir(),
    Storage.getMemoriesDir(),
    Storage.getPlansDir(config.getTargetDir(), config.plansDirectory),
    Storage.getUserWorkflowsDir(),
    storage.getWorkflowRunsDir(),
  ];
}

/** Links are followed: one that leads out of the agent's folders opens nothing. */
export function isInOwnFolder(config: FolderOwner, target: string): boolean {
  try {
    return getOwnFolders(config).some(folder => Storage.isPathWithinDirectory(target, folder));
  } catch {
    return false;
  }
}
