// Binds a session to a worktree, in a small file beside the transcript.
import { mkdir, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { atomicWriteJSON } from '../../utils/files/atomicWrite.ts';
import { readSidecar } from './readSidecar.ts';

export interface WorktreeSession {
  slug: string;
  worktreePath: string;
  worktreeBranch: string;
  /** Where the session worked before it entered the worktree. */
  originalCwd: string;
  workspaceCwd?: string;
  originalBranch: string;
  originalHeadCommit: string;
  /** The binding that replaced this one. */
  supersededBy?: string;
  supersedes?: string;
}

export function isValidWorktreeSession(value: unknown): value is WorktreeSession {
  if (typeof value !== 'object' || value === null) return false;
  const fields = new Map<string, unknown>(Object.entries(value));
  return (
    REQUIRED_FIELDS.every(name => typeof fields.get(name) === 'string') &&
    OPTIONAL_FIELDS.every(name => ['string', 'undefined'].includes(typeof fields.get(name)))
  );
}

const REQUIRED_FIELDS = [
  'slug',
  'worktreePath',
  'worktreeBranch',
  'originalCwd',
  'originalBranch',
  'originalHeadCommit',
] satisfies Array<keyof WorktreeSession>;

const OPTIONAL_FIELDS = ['workspaceCwd', 'supersededBy', 'supersedes'] satisfies Array<
  keyof WorktreeSession
>;

/** Null when there is no usable file. Other read errors are the caller's. */
export async function readWorktreeSession(
  path: string,
  signal?: AbortSignal,
): Promise<WorktreeSession | null> {
  signal?.throwIfAborted();
  const value = await readSidecar(path, signal);
  signal?.throwIfAborted();
  return isValidWorktreeSession(value) ? value : null;
}

export async function writeWorktreeSession(path: string, session: WorktreeSession): Promise<void> {
  // The session may have written nothing yet.
  await mkdir(dirname(path), { recursive: true });
  await atomicWriteJSON(path, session, { mode: 0o600 });
}

export async function clearWorktreeSession(path: string): Promise<void> {
  await rm(path, { force: true });
}
