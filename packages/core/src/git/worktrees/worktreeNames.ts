/** How worktrees and their branches are called. */
import { randomBytes, randomInt } from 'node:crypto';
import { basename, dirname, join } from 'node:path';

/** Inside of a repository: each worktree is a folder in it. */
export const USER_WORKTREES_FOLDER = join('.tarn', 'worktrees');

/** Below the main checkout: what the reviews of a project need while they go on. */
export const REVIEW_TMP_DIR = join('.tarn', 'tmp');

export function getUserWorktreePath(root: string, slug: string): string {
  return join(root, USER_WORKTREES_FOLDER, slug);
}

/** Names the session that owns a worktree, in its top folder. */
export const WORKTREE_SESSION_FILE = '.tarn-session';

export function worktreeBranchForSlug(slug: string): string {
  return `worktree-${slug}`;
}

export function isValidWorktreeSlug(slug: string): boolean {
  return /^[A-Za-z0-9_][A-Za-z0-9._-]{0,63}$/.test(slug) && !/\.\.|\.$|\.lock$/i.test(slug);
}

/** For somebody who has not thought of a name. */
export function generateAutoSlug(): string {
  const pick = (words: readonly string[]) => words[randomInt(words.length)];
  return `${pick(ADJECTIVES)}-${pick(NOUNS)}-${randomBytes(3).toString('hex')}`;
}

const ADJECTIVES = ['swift', 'bright', 'calm', 'keen', 'bold', 'eager', 'kind', 'quick'] as const;
const NOUNS = ['fox', 'owl', 'elm', 'oak', 'ray', 'sky', 'leaf', 'pine'] as const;

/** The number that "#42" or the address of a pull request stands for. */
export function parsePRReference(input: unknown): number | null {
  if (typeof input !== 'string') return null;
  const text = input.trim();
  const digits = /^#([1-9]\d*)$/.exec(text)?.[1] ?? PULL_REQUEST_URL.exec(text)?.[1];
  const number = Number(digits);
  return Number.isSafeInteger(number) && number > 0 ? number : null;
}

const PULL_REQUEST_URL = /^https?:\/\/[^/\s]+\/[^/\s?#]+\/[^/\s?#]+\/pull\/(\d+)(?:[/?#]\S*)?$/i;

export function getPullRequestSlug(number: number): string {
  return `pr-${number}`;
}

/** The outermost one at or above this folder: what lies in it can look like another worktree. */
export function findPullRequestWorktree(directory: string): string | undefined {
  return /^.*?[\\/]\.tarn[\\/]worktrees[\\/]pr-\d+(?=[\\/]|$)/is.exec(directory)?.[0];
}

/** The same, also for the trees that reviews make of a pull request. */
export function findForeignTree(directory: string): string | undefined {
  const inReview = /^.*?[\\/]\.tarn[\\/]tmp[\\/]review-pr-[^\\/]+/is.exec(directory)?.[0];
  return findPullRequestWorktree(directory) ?? inReview;
}

/**
 * The file of the project of which this one is a copy, because it lies in a worktree below the project. A
 * folder that holds worktrees is a copy of the whole project.
 */
export function findCopiedFile(path: string): string | undefined {
  const [, root, rest = ''] = FILE_OF_WORKTREE.exec(path) ?? FOLDER_OF_WORKTREES.exec(path) ?? [];
  return root === undefined ? undefined : `${root}${rest}` || '/';
}

const FILE_OF_WORKTREE =
  /^(.*?)[\\/]\.tarn[\\/](?:worktrees[\\/]|tmp[\\/]review-pr-)[^\\/]+([\\/].*)?$/is;
const FOLDER_OF_WORKTREES = /^(.*?)[\\/]\.tarn(?:[\\/](?:worktrees|tmp))?$/is;

/** The folder of a worktree that lies at or above this one: the nearest one of any name. */
export function findEnclosingWorktree(
  directory: string,
): { path: string; slug: string; root: string } | undefined {
  for (let path = directory; dirname(path) !== path; path = dirname(path)) {
    const worktrees = dirname(path);
    const settings = dirname(worktrees);
    if (basename(worktrees) !== 'worktrees' || basename(settings) !== '.tarn') continue;
    return { path, slug: basename(path), root: dirname(settings) };
  }
  return undefined;
}

/** What the model is told when a session begins in a worktree. */
export function buildStartupWorktreeNotice(
  worktree: { slug: string; worktreePath: string; branch: string; wasReattached: boolean },
  override: { overrodeResumedWorktree?: boolean; overriddenSlug?: string } = {},
): string {
  const { slug, worktreePath, branch, wasReattached } = worktree;
  const what = wasReattached ? 'Re-attached to worktree' : 'Active worktree';
  const notice = `[Startup] ${what}: "${slug}" at ${worktreePath} (branch: ${branch}). Continue using this path for all file operations.`;
  const { overrodeResumedWorktree, overriddenSlug } = override;
  if (!overrodeResumedWorktree || !overriddenSlug) return notice;
  return `${notice}\nNote: --worktree overrode the resumed session's previous worktree "${overriddenSlug}". That worktree directory was left intact; re-attach with \`tarn --worktree ${overriddenSlug}\` if needed.`;
}
