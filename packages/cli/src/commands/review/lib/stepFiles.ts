/**
 * What steps read and write. Inside of a session they run without a question, so there they touch
 * nothing but the files of reviews, and read nothing beyond the checkout: a remark of a stranger must
 * not end up in `~/.bashrc`.
 */
import { fstatSync, mkdirSync, readFileSync, statSync } from 'node:fs';
import { dirname, join, relative, resolve } from 'node:path';
import { resolveGitDirFromRoot } from '@tarn-code/core/git/gitFolders';
import { addExcludeRules } from '@tarn-code/core/git/worktrees/worktreeMarker';
import { atomicWriteFileSync } from '@tarn-code/core/utils/files/atomicWrite';
import { readTextIfPresent } from '@tarn-code/core/utils/files/readTextIfPresent';
import { readRegularText } from '@tarn-code/core/utils/files/regularFile';
import { isWithinRoot } from '@tarn-code/core/utils/paths/pathContainment';
import {
  canonicalizeWorkspacePath,
  isResolvedPathWithinDirectory,
} from '@tarn-code/core/utils/paths/paths';
import { findReviewRoot, getRunFolder, REVIEW_FILE_PREFIX, tmpFile } from './reviewPaths.ts';
import { ArgumentError } from './stepArguments.ts';

/** Before any work is done. */
export function assertWritableOutPath(out: string): void {
  const trimmed = out.trim();
  if (trimmed === '') throw new ArgumentError('--out must name a file path');
  const isFolder = statSync(resolve(out), { throwIfNoEntry: false })?.isDirectory();
  if (/[/\\]$/.test(trimmed) || isFolder) {
    throw new ArgumentError(`--out names a directory, not a file: ${out}`);
  }
  if (isInSession() && !isReviewFile(out)) {
    throw new ArgumentError(
      `--out must name a file such as ${tmpFile('pr-7', 'notes.md')}, and not ${out}`,
    );
  }
}

/** No file of a worktree either: as its `.git`, a text would tell git which programs to start. */
function isReviewFile(path: string): boolean {
  const place = relative(getRunFolder(), canonicalizeWorkspacePath(resolve(path)));
  return place.startsWith(REVIEW_FILE_PREFIX);
}

/** A repository could bring a plan of its own, and steps do what a plan says. */
export function assertPlanPath(path: string): void {
  if (!isInSession() || isReviewFile(path)) return;
  throw new ArgumentError(`--plan must name the plan that a capture has written, and not ${path}`);
}

/** Diffs and trees lie directly in the folder of reviews. */
export function assertReviewPlace(path: string): void {
  if (!isInSession() || dirname(resolve(path)) === getRunFolder()) return;
  throw new ArgumentError(`the plan names ${path}, which is no place of a review`);
}

export function assertReadablePath(path: string): void {
  if (!isInSession() || isInside(path, findReviewRoot())) return;
  throw new ArgumentError(`a step reads only what lies in ${findReviewRoot()}, not ${path}`);
}

/**
 * Whether standard input is a text that stands in the command itself: that comes from a pipe, or from a
 * file without a name. Steps run unasked and tell what they read, and any file can be put behind a `<`.
 */
export function isWrittenInCommand(): boolean {
  const input = fstatSync(0);
  return !input.isFile() || input.nlink === 0;
}

/** What a step is given as `-` or as the path of a file. */
export function readGivenText(path: string): string {
  if (path !== '-') {
    assertReadablePath(path);
    return readRegularText(path);
  }
  if (isInSession() && !isWrittenInCommand()) {
    throw new ArgumentError('a text for standard input has to stand in the command itself');
  }
  return readFileSync(0, 'utf8');
}

/**
 * Makes the folders above. A reader sees the old file or the new one. Not through links: a repository
 * may bring one in the place of a file that a review is going to write.
 */
export function writeStepFile(path: string, content: string | Uint8Array): string {
  const target = resolve(path);
  const folder = getRunFolder();
  if (isWithinRoot(target, folder) && !isInside(dirname(target), folder)) {
    throw new Error(`${target} leads elsewhere by a symbolic link, so it is not written`);
  }
  mkdirSync(dirname(target), { recursive: true });
  atomicWriteFileSync(target, content, { noFollow: true });
  return target;
}

/** For steps that begin a review. */
export async function openRunFolder(root: string): Promise<void> {
  const folder = getRunFolder(root);
  if (!isInside(folder, folder)) {
    throw new Error(`${folder} leads elsewhere by a symbolic link, so no review is written there`);
  }
  mkdirSync(folder, { recursive: true });
  // Asking git for the place of the file would take as long as the rest of a small step.
  const gitFolder = resolveGitDirFromRoot(root);
  const rules = gitFolder && readTextIfPresent(join(gitFolder, 'info/exclude'));
  if (!rules?.split(/\r?\n/).includes(EXCLUDE_RULE)) await addExcludeRules(root, [EXCLUDE_RULE]);
}

const EXCLUDE_RULE = '/.tarn/tmp/';

/** `folder` is taken as it is written, so a link in it leads out of it. */
function isInside(path: string, folder: string): boolean {
  return isResolvedPathWithinDirectory(canonicalizeWorkspacePath(resolve(path)), folder);
}

/** There the model calls the steps, and the user is not asked. */
export function isInSession(): boolean {
  return Boolean(process.env['TARN_CODE_SESSION_ID']);
}
