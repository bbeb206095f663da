/**
 * A review works in a worktree that a step of `tarn review` has made for it. The lease says for which
 * session and prompt, so that no other session takes the tree, and it goes when the prompt has ended.
 */
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { mkdir, open, rm } from 'node:fs/promises';
import { basename, join, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { Storage } from '../../config/storage/storage.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { atomicWriteFile } from '../../utils/files/atomicWrite.ts';
import { withFileLock } from '../../utils/files/fileLock.ts';
import { readText } from '../../utils/json/members.ts';
import { parseJson } from '../../utils/json/parseJson.ts';
import { canonicalizeWorkspacePath } from '../../utils/paths/paths.ts';
import { findMainCheckout } from '../gitFolders.ts';
import { REVIEW_TMP_DIR } from './worktreeNames.ts';

export interface ReviewWorktreeLease {
  sessionId: string;
  /** The prompt in which the worktree was made. */
  promptId: string;
  /** Such as `pr-7`. */
  target: string;
  repositoryRoot: string;
  worktreePath: string;
  /** Empty for changes of the user's own: they lie in his checkout, and only trees beside the path are made. */
  branch: string;
}

/** In the per-user store, where no repository can bring one along. */
function leaseDirectory(repositoryRoot: string): string {
  const root = canonicalizeWorkspacePath(repositoryRoot);
  return join(new Storage(root).getProjectDir(), 'review-leases');
}

export function leasePath(repositoryRoot: string, target: string): string {
  return join(leaseDirectory(repositoryRoot), `${target}.json`);
}

/** Nothing for a file that is no lease, or not yet. */
export function readLease(path: string): ReviewWorktreeLease | undefined {
  let text: string;
  try {
    text = readFileSync(path, 'utf8');
  } catch (error) {
    if (!hasErrorCode(error, 'ENOENT')) log.debug(`Failed to read review lease ${path}:`, error);
    return undefined;
  }
  const value = parseJson(text);
  const read = (name: keyof ReviewWorktreeLease) => readText(value, name);
  const [sessionId, promptId, target] = [read('sessionId'), read('promptId'), read('target')];
  const [repositoryRoot, worktreePath] = [read('repositoryRoot'), read('worktreePath')];
  const branch = read('branch');
  if (sessionId === undefined || promptId === undefined || target === undefined) return undefined;
  if (repositoryRoot === undefined || worktreePath === undefined) return undefined;
  if (branch === undefined) return undefined;
  return { sessionId, promptId, target, repositoryRoot, worktreePath, branch };
}

/**
 * Fails when another session that still runs has the target. Without a session there is no lease: in a
 * plain shell the user looks after the worktree himself.
 */
export async function createReviewWorktreeLease(
  lease: ReviewWorktreeLease,
  isAlive: (sessionId: string) => Promise<boolean>,
): Promise<void> {
  const { sessionId, promptId, target } = lease;
  if (!LEASE_NAME.test(target)) return;
  if (!sessionId || !promptId) return assertNotLeased(lease, isAlive);
  const repositoryRoot = resolve(lease.repositoryRoot);
  const worktreePath = resolve(repositoryRoot, lease.worktreePath);
  const text = `${JSON.stringify({ sessionId, promptId, target, repositoryRoot, worktreePath, branch: lease.branch }, null, 2)}\n`;
  const path = leasePath(repositoryRoot, target);
  await mkdir(leaseDirectory(repositoryRoot), { recursive: true, mode: 0o700 });
  // Two sessions may find the lease of a third one that has ended.
  await withFileLock(path, async () => {
    if (await createExclusively(path, text)) return;
    await assertNotLeased(lease, isAlive);
    await atomicWriteFile(path, text, { mode: 0o600 });
  });
}

/** Fails when another session that still runs works in the tree. */
export async function assertNotLeased(
  {
    sessionId,
    target,
    repositoryRoot,
  }: Pick<ReviewWorktreeLease, 'sessionId' | 'target' | 'repositoryRoot'>,
  isAlive: (sessionId: string) => Promise<boolean>,
): Promise<void> {
  const holder = (await readSettledLease(leasePath(repositoryRoot, target)))?.sessionId;
  if (holder === undefined || holder === sessionId || !(await isAlive(holder))) return;
  throw new Error(
    `review worktree lease for ${target} is held by another session (session ${holder}); end that review, or wait until it has finished`,
  );
}

async function createExclusively(path: string, text: string): Promise<boolean> {
  try {
    const file = await open(path, 'wx', 0o600);
    await file.writeFile(text).finally(() => file.close());
    return true;
  } catch (error) {
    if (hasErrorCode(error, 'EEXIST')) return false;
    throw error;
  }
}

/** Between its creation and its text a lease is empty, and yet held. */
async function readSettledLease(path: string): Promise<ReviewWorktreeLease | undefined> {
  for (;;) {
    const lease = readLease(path);
    const changedAt = statSync(path, { throwIfNoEntry: false })?.mtimeMs;
    if (lease || changedAt === undefined) return lease;
    // Since then, the clock may have been put back.
    if (Math.abs(Date.now() - changedAt) > UNREADABLE_MS) return undefined;
    await sleep(READ_AGAIN_MS);
  }
}

const UNREADABLE_MS = 5_000;
const READ_AGAIN_MS = 50;

/** Removes what one prompt of a session has leased. Never fails. */
export async function cleanupReviewWorktreeLeases(
  sessionId: string,
  promptId: string,
  repositoryRoot: string,
  gitTimeoutMs: number = GIT_TIMEOUT_MS,
): Promise<void> {
  try {
    for (const { path, lease } of listLeases(resolve(repositoryRoot))) {
      if (lease.sessionId !== sessionId || lease.promptId !== promptId) continue;
      const { removeReviewTrees } = await import('./reviewTrees.ts');
      if (await removeReviewTrees(lease, gitTimeoutMs)) await rm(path, { force: true });
    }
  } catch (error) {
    log.debug('Failed to clean up review worktree leases:', error);
  }
}

const GIT_TIMEOUT_MS = 30_000;

export interface LeaseHolder {
  getSessionId(): string;
  getSessionRuntimeBaseDir(): string;
  getProjectRoot(): string;
}

/** For the reviews that a session has begun. */
export function listOwnLeases(session: LeaseHolder): ReviewWorktreeLease[] {
  const root = findMainCheckout(session.getProjectRoot());
  if (root === undefined) return [];
  const store = session.getSessionRuntimeBaseDir();
  const found = Storage.runWithResolvedRuntimeBaseDir(store, () => listLeases(root));
  const leases = found.map(({ lease }) => lease);
  return leases.filter(({ sessionId }) => sessionId === session.getSessionId());
}

function listLeases(repositoryRoot: string): Array<{ path: string; lease: ReviewWorktreeLease }> {
  const folder = leaseDirectory(repositoryRoot);
  if (!existsSync(folder)) return [];
  const root = canonicalizeWorkspacePath(repositoryRoot);
  return readdirSync(folder).flatMap(name => {
    const path = join(folder, basename(name));
    const lease = isReviewLeaseFile(name) ? readLease(path) : undefined;
    const isMeant = lease && canonicalizeWorkspacePath(lease.repositoryRoot) === root;
    return isMeant && namesOwnTree(lease, root) ? { path, lease } : [];
  });
}

/**
 * What a lease names is deleted in the end, and agents work there. One that an agent has written in a
 * sandbox must not reach anything else.
 */
function namesOwnTree(
  { worktreePath, branch, target }: ReviewWorktreeLease,
  root: string,
): boolean {
  const place = join(root, REVIEW_TMP_DIR, basename(worktreePath));
  const isOwnBranch = branch === '' || branch === `tarn-review/${target}`;
  return isOwnBranch && canonicalizeWorkspacePath(worktreePath) === place;
}

function isReviewLeaseFile(name: string): boolean {
  return name.endsWith('.json') && LEASE_NAME.test(name.slice(0, -'.json'.length));
}

const LEASE_NAME = /^[A-Za-z0-9][A-Za-z0-9._~-]{0,63}$/;

const log = createDebugLogger('REVIEW_LEASES');
