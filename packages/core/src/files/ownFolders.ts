import path from 'node:path';
import { Storage } from '../config/storage/storage.ts';
import type { SessionValues } from '../config/values.ts';
import { findMainCheckout } from '../git/gitFolders.ts';
import { REVIEW_TMP_DIR } from '../git/worktrees/worktreeNames.ts';
import { shippedFolderPath } from '../runtime/shippedFiles.ts';
import { getAgentFolder, getAttachmentFolder } from '../sessions/store/sessionPaths.ts';
import { worksForChat } from '../sessions/worksForChat.ts';
import { getRealPath } from '../utils/paths/paths.ts';
import { getChatFolder, getOutputFiles } from './sessionFiles.ts';

export interface FolderOwner
  extends Pick<SessionValues, 'getTargetDir' | 'getSessionId' | 'getSessionSourceType'> {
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
    // What the user has sent to a daemon.
    path.join(storage.getProjectDir(), 'attachments'),
    path.join(config.getSessionRuntimeBaseDir(), 'tmp'),
    ...getReviewFolders(config.getTargetDir()),
    ...storage.getUserSkillsDirs(),
    shippedFolderPath('skills/bundled'),
    Storage.getUserExtensionsDir(),
    Storage.getMemoriesDir(),
    Storage.getPlansDir(config.getTargetDir(), config.plansDirectory),
    Storage.getUserWorkflowsDir(),
    storage.getWorkflowRunsDir(),
  ];
}

/**
 * What remains of them for the members of a chat. The rest tells of the owner's own work: his memories, the files
 * that he has sent, what his sessions have read.
 */
function getFoldersForChats(config: FolderOwner): string[] {
  const storage = config.getStorage();
  const sessionId = config.getSessionId();
  return [
    getAgentFolder(storage, sessionId),
    getAttachmentFolder(storage, sessionId),
    getChatFolder(sessionId),
    ...getOutputFiles(config),
    path.join(Storage.getPlansDir(config.getTargetDir(), config.plansDirectory), `${sessionId}.md`),
    ...storage.getUserSkillsDirs(),
    shippedFolderPath('skills/bundled'),
    Storage.getUserExtensionsDir(),
  ];
}

/** Reviews keep the change, its plan and a worktree there. */
function getReviewFolders(directory: string): string[] {
  const root = findMainCheckout(directory);
  // A repository may bring a link in its place, which would open what it leads to.
  const folder = root && path.join(getRealPath(root), REVIEW_TMP_DIR);
  return folder && getRealPath(folder) === folder ? [folder] : [];
}

/** Links are followed: one that leads out of the agent's folders opens nothing. */
export function isInOwnFolder(config: FolderOwner, target: string): boolean {
  try {
    const folders = worksForChat(config) ? getFoldersForChats(config) : getOwnFolders(config);
    return folders.some(folder => Storage.isPathWithinDirectory(target, folder));
  } catch {
    return false;
  }
}
