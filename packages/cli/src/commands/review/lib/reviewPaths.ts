/** Where the files of a review lie. No other file of the toolkit knows these names. */
import { createHash } from 'node:crypto';
import { existsSync, lstatSync, mkdirSync, realpathSync } from 'node:fs';
import { basename, dirname, join, resolve, sep } from 'node:path';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { findGitRoot, findMainCheckout } from '@tarn-code/core/git/gitFolders';
import { SCRATCH_INFIX } from '@tarn-code/core/git/worktrees/reviewTrees';
import { REVIEW_TMP_DIR } from '@tarn-code/core/git/worktrees/worktreeNames';
import { getRealPath } from '@tarn-code/core/utils/paths/paths';
import { ArgumentError } from './stepArguments.ts';

/** The main checkout, from whatever folder or worktree of it a step is started. */
export function findReviewRoot(directory: string = process.cwd()): string {
  return getRealPath(findMainCheckout(directory) ?? resolve(directory));
}

/** Holds the files of all reviews of a checkout. */
export function getRunFolder(root: string = findReviewRoot()): string {
  return join(root, REVIEW_TMP_DIR);
}

export function pullRequestTarget(number: number): string {
  return `pr-${number}`;
}

/** Each worktree has changes of its own. */
export function localTarget(directory: string = process.cwd()): string {
  const checkout = findGitRoot(directory);
  const isMain = !checkout || getRealPath(checkout) === findReviewRoot(directory);
  return isMain ? 'local' : safeTarget(`local-${basename(checkout)}`);
}

/** For the changes of one path, or for a diff that lies in a file. */
export function fileTarget(kind: 'file' | 'diff', path: string): string {
  return safeTarget(`${kind}-${path}`);
}

/** A file of a review, such as the `plan.json` of `pr-7`. */
export function tmpFile(target: string, name: string, root?: string): string {
  return join(getRunFolder(root), `${REVIEW_FILE_PREFIX}${safeTarget(target)}-${name}`);
}

/** Trees that lie beside the files don't begin with it. */
export const REVIEW_FILE_PREFIX = 'tarn-review-';

/** A file of the same review. */
export function besidePlan(planPath: string, name: string): string {
  const plan = resolve(planPath);
  return join(dirname(plan), `${basename(plan).replace(/(?:plan)?\.json$/, '')}${name}`);
}

export function worktreePath(number: number, root?: string): string {
  return join(getRunFolder(root), `review-${pullRequestTarget(number)}`);
}

export function reviewBranch(number: number): string {
  return `tarn-review/${pullRequestTarget(number)}`;
}

/** A tree beside the worktree in which something can be tried. */
export function scratchWorktreePath(worktree: string, label: string): string {
  const kept = label.replace(/[^\w.-]/g, '');
  if (kept !== '') return `${resolve(worktree)}${SCRATCH_INFIX}${kept}`;
  throw new ArgumentError(
    `scratch label ${JSON.stringify(label)} keeps no path-safe character (A-Za-z0-9._-); a tree cannot be named for it`,
  );
}

/** What the agents of a review were told. */
export function promptRecordDir(planPath: string): string {
  return besidePlan(planPath, 'prompts');
}

/** Turns any text into a part of a file name. Applied twice, it changes nothing more. */
export function safeTarget(target: string): string {
  if (/^[\w.-]{55}~[\da-f]{8}$/.test(target)) return target;
  const stem =
    target
      .replace(/[^\w.-]/g, '_')
      .replace(/\.{2,}/g, '_')
      .replace(/^[._]+/, '') || 'target';
  if (stem.length <= 64) return stem;
  return `${stem.slice(0, 55)}~${hashText(stem).slice(0, 8)}`;
}

/** The folder of the project in the per-user store, which the session names to its commands. */
export function projectDirFromEnv(env: NodeJS.ProcessEnv): string {
  const folder = env['TARN_CODE_PROJECT_DIR']?.trim();
  if (folder) return folder;
  throw new GeneratedWorkflowDirUnavailableError(
    'the CLI did not export TARN_CODE_PROJECT_DIR, so there is no directory the Workflow tool would load a generated script from. Run this command from inside a tarn session.',
  );
}

export class GeneratedWorkflowDirUnavailableError extends Error {
  override readonly name = 'GeneratedWorkflowDirUnavailableError';
}

/** Where the session's generated scripts lie, made if need be, and proven to lie where they are trusted. */
export function ensureWritableReviewWorkflowsDir(env: NodeJS.ProcessEnv = process.env): string {
  const root = getWorkflowsRoot(env);
  const folder = reviewWorkflowsDir(env);
  for (const path of [root, dirname(folder), folder]) {
    const stats = lstatSync(path, { throwIfNoEntry: false });
    if (!stats) break;
    if (stats.isSymbolicLink()) {
      throw new Error(
        `refusing to write a generated review script through the symlinked directory '${path}' — it would land outside the generated-workflows root the Workflow loader trusts.`,
      );
    }
  }
  mkdirSync(folder, { recursive: true });
  const [realFolder, realRoot] = [realpathSync.native(folder), realpathSync.native(root)];
  if (realFolder === realRoot || realFolder.startsWith(`${realRoot}${sep}`)) return folder;
  throw new Error(
    `refusing to write a generated review script: the canonical session directory '${realFolder}' escapes the canonical generated-workflows root '${realRoot}'.`,
  );
}

/** One for each plan, whatever path leads to it. Makes nothing. */
export function reviewWorkflowScriptPath(
  planPath: string,
  env: NodeJS.ProcessEnv = process.env,
): string {
  const plan = resolve(planPath);
  const digits = hashText(existsSync(plan) ? realpathSync.native(plan) : plan).slice(0, 10);
  return join(reviewWorkflowsDir(env), `review-${digits}.js`);
}

function reviewWorkflowsDir(env: NodeJS.ProcessEnv): string {
  const session = safeTarget(env['TARN_CODE_SESSION_ID'] ?? '');
  return join(getWorkflowsRoot(env), 'review', session);
}

function getWorkflowsRoot(env: NodeJS.ProcessEnv): string {
  return join(projectDirFromEnv(env), basename(new Storage('').getGeneratedWorkflowsDir()));
}

function hashText(text: string): string {
  return createHash('sha256').update(text).digest('hex');
}
