/**
 * Files that git tracks but does not look at, because somebody has told it so. An edit to one is in no
 * diff, so nobody can say that such a tree was reviewed.
 */
import { lstatSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { gitProbe, listGit } from '@tarn-code/core/git/strictGit';
import { hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';

/** Null when git does not tell. */
export function invisibleTrackedPaths(root: string): string[] | null {
  const records = listGit(root, ['ls-files', '-v', '-z']);
  if (!records) return null;
  const tagged = records.filter(record => /^[a-zS]/.test(record)).map(record => record.slice(2));
  const query = ['config', '--worktree', '--type=bool', '--get', 'core.sparseCheckout'];
  if (tagged.length === 0 || gitProbe(root, query).out !== 'true') return tagged;
  const folders: FolderVerdicts = new Map();
  const absent = tagged.filter(
    path => !path.includes('\uFFFD') && isPathProvablyAbsent(root, path, folders),
  );
  const input = absent.map(path => `${path}\0`).join('');
  const wanted = listGit(root, ['sparse-checkout', 'check-rules', '-z'], { input });
  if (!wanted) return tagged;
  // What a sparse checkout leaves out is missing on purpose.
  const expected = new Set(absent);
  for (const path of wanted) expected.delete(path);
  return tagged.filter(path => !expected.has(path));
}

export type FolderVerdicts = Map<string, boolean>;

/** Whether a path is missing for sure, and not only out of reach. */
export function isPathProvablyAbsent(
  root: string,
  path: string,
  folders: FolderVerdicts = new Map(),
): boolean {
  const file = join(root, path);
  try {
    lstatSync(file);
    return false;
  } catch (error) {
    if (!hasErrorCode(error, 'ENOENT')) return false;
  }
  const walked: string[] = [];
  const decide = (verdict: boolean) => {
    for (const folder of walked) folders.set(folder, verdict);
    return verdict;
  };
  for (let folder = dirname(file); ; folder = dirname(folder)) {
    walked.push(folder);
    const known = folders.get(folder);
    if (known !== undefined) return decide(known);
    try {
      return decide(statSync(folder).isDirectory());
    } catch (error) {
      if (!hasErrorCode(error, 'ENOENT') || folder === dirname(folder)) return decide(false);
    }
  }
}

/** Why nobody may say that there is nothing new. */
export function invisibleStopRefusal(paths: readonly string[] | null): string {
  if (!paths) {
    return 'The tracked-file visibility bits could not be enumerated (`git ls-files -v` failed) — a stop is a DECIDED outcome, and a tree the capture cannot measure cannot be decided. Re-run the review.';
  }
  return `${describePaths(paths)} — \`git diff\` is blind to any edit on them, so no decided stop can be made: the bytes it would certify were read by no round. ${CLEAR_BITS}`;
}

/** Why a later round can't build on this one. */
export function invisibleCandidateRefusal(paths: readonly string[] | null): string {
  if (!paths) {
    return 'The tracked-file visibility bits could not be enumerated (`git ls-files -v` failed) — the cache candidate is withheld: an anchor recorded over a tree the capture cannot measure would let a later round certify bytes no round ever read. Re-run the review.';
  }
  return `${describePaths(paths)} — \`hash-object\` reads the worktree bytes through the bit while \`git diff\` cannot see them, so the cache candidate is withheld: promoted, it would anchor a later round on bytes this round never reviewed. ${CLEAR_BITS}`;
}

function describePaths(paths: readonly string[]): string {
  const example = sanitizeLine((paths[0] ?? '').slice(0, 96));
  return `${paths.length} tracked path(s) carry an --assume-unchanged or --skip-worktree bit (e.g. ${example})`;
}

const CLEAR_BITS =
  'Clear the bit(s) (`git update-index --no-assume-unchanged` / `--no-skip-worktree`) and re-run the review.';
