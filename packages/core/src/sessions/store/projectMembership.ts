import { dirname, sep } from 'node:path';
import { getProjectHash, Storage } from '../../config/storage/storage.ts';
import { readText } from '../../utils/json/members.ts';
import {
  canonicalizeWorkspacePath,
  isResolvedPathWithinDirectory,
} from '../../utils/paths/paths.ts';
import { readRuntimeStatus } from '../sidecars/runtimeStatus.ts';

export type ProjectStorage = Pick<Storage, 'getProjectRoot' | 'getRuntimeStatusPath'>;

/** Whose session a transcript holds, from its first record. */
export interface SessionHead {
  sessionId: string;
  cwd: string;
}

/**
 * Whether a session that began in a folder belongs to the project. One that ran in a worktree of the
 * project does, and so does one whose running process says so.
 */
export async function sessionBelongsToProject(
  storage: ProjectStorage,
  { sessionId, cwd }: SessionHead,
  signal?: AbortSignal,
): Promise<boolean> {
  signal?.throwIfAborted();
  const projectRoot = storage.getProjectRoot();
  // Nearly always. The other ways ask the file system.
  if (cwd === projectRoot) return true;
  const projectHash = getProjectHash(projectRoot);
  if (getProjectHash(cwd) === projectHash) return true;
  if (dirname(cwd) === projectRoot && isConversationRoot(projectRoot)) return true;
  const worktrees = cwd.lastIndexOf(WORKTREES);
  // The project may be a folder of the repository whose worktree it was.
  const repository = canonicalizeWorkspacePath(cwd.slice(0, Math.max(0, worktrees)));
  const project = canonicalizeWorkspacePath(projectRoot);
  if (worktrees > 0 && isResolvedPathWithinDirectory(project, repository)) return true;
  const status = await readRuntimeStatus(storage.getRuntimeStatusPath(sessionId), signal);
  signal?.throwIfAborted();
  return status?.sessionId === sessionId && getProjectHash(status.workDir) === projectHash;
}

/** Conversations without a project have a folder each, and all of them are kept together. */
function isConversationRoot(projectRoot: string): boolean {
  const root = canonicalizeWorkspacePath(Storage.getConversationRoot());
  return canonicalizeWorkspacePath(projectRoot) === root;
}

/** Whether a session that began there had a worktree to itself. */
export function isInWorktree(cwd: string): boolean {
  return cwd.includes(WORKTREES);
}

const WORKTREES = `${sep}.tarn${sep}worktrees${sep}`;

export function toSessionHead(record: unknown): SessionHead | undefined {
  const sessionId = readText(record, 'sessionId');
  const cwd = readText(record, 'cwd');
  return sessionId !== undefined && cwd !== undefined ? { sessionId, cwd } : undefined;
}
