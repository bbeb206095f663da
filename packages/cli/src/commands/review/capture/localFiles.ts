/** What of a change can be shown as a diff, and what can't. */
import { lstatSync, type Stats, statSync } from 'node:fs';
import { join } from 'node:path';
import { listGit } from '@tarn-code/core/git/strictGit';
import { REVIEW_TMP_DIR } from '@tarn-code/core/git/worktrees/worktreeNames';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import { parseDiff } from '../diff/diffParser.ts';
import { sliceDiffByLines } from '../diff/diffPlan.ts';
import type { PlanReport } from '../diff/planTypes.ts';
import { MAX_ARRAY_ITEMS } from '../lib/validators.ts';

/** All new files together. */
export const UNTRACKED_CAPTURE_BYTES = 10 * 1_024 * 1_024;

export function listUntracked(root: string, pathspec?: string, excludesStandard = true): string[] {
  const query = [
    '--literal-pathspecs',
    'ls-files',
    '--others',
    ...(excludesStandard ? ['--exclude-standard'] : []),
    '--full-name',
    '-z',
    ...(pathspec === undefined ? [] : ['--', pathspec]),
  ];
  // Names end with a NUL byte, so git does not quote them, and they count from the top of the
  // repository wherever the command runs.
  const paths = listGit(root, query);
  // An empty list is truthy and passes: having no new files is no failure.
  if (!paths) throw new Error('git does not tell which files are new');
  return paths;
}

export function describeUndiffable(path: string, stats: Stats): string | undefined {
  // Git lists a nested repository as one folder and does not go into it, so a folder can turn up
  // among the files.
  if (stats.isDirectory()) {
    return 'is a directory (an embedded git repository, most likely) — git cannot diff it as a file';
  }
  if (!stats.isSymbolicLink()) return undefined;
  try {
    // The stats passed in describe the link itself, while this call follows it. A dangling link
    // throws here and counts as an ordinary new file, since git can show the link.
    const leadsToFolder = statSync(path).isDirectory();
    return leadsToFolder ? 'is a symlink to a directory — git cannot diff it as a file' : undefined;
  } catch {
    return undefined;
  }
}

/** The new files that are captured, and those that are not, with the reason. */
export function sortUntracked(
  root: string,
  paths: readonly string[],
  findDenial: (file: string) => string | undefined,
): { captured: string[]; notSeen: NonNullable<PlanReport['notSeen']> } {
  const captured: string[] = [];
  const notSeen: NonNullable<PlanReport['notSeen']> = [];
  // The files share this room in the order of the list. A file that does not fit takes nothing
  // from it: of 6, 5 and 3 MiB the first and the third are captured, and 1 MiB is left.
  let room = UNTRACKED_CAPTURE_BYTES;
  for (const path of paths) {
    const file = join(root, path);
    const stats = lstatSync(file, { throwIfNoEntry: false });
    // A file that has vanished since the listing is passed over without a note, as are the files
    // of reviews.
    if (!stats || isPlumbing(path)) continue;
    const isTooLarge = stats.size > room;
    const rule = findDenial(file);
    // The rule comes before the size, so a closed file is reported as closed even when it is also
    // too large.
    const reason = rule
      ? `is new, and the rule "${rule}" closes it`
      : isTooLarge
        ? 'is new, and too large to be captured with the others'
        : describeUndiffable(file, stats);
    if (reason) notSeen.push({ path, reason });
    else {
      room -= stats.size;
      captured.push(path);
    }
  }
  return { captured, notSeen };
}

/** Leaves out the changes of files that a rule closes, also of one that has moved out of a closed folder. */
export function dropClosedSections(
  root: string,
  diff: Buffer,
  findDenial: (file: string) => string | undefined,
): { open: Buffer; notSeen: NonNullable<PlanReport['notSeen']> } {
  const files = parseDiff(diff.toString('utf8')).map(file => {
    // A renamed file counts under both names; the first rule found, beginning with the new name,
    // becomes the reason.
    const names = [file.path, ...(file.renameFrom ? [file.renameFrom] : [])];
    return { ...file, rule: names.map(name => findDenial(join(root, name))).find(Boolean) };
  });
  const notSeen = files.flatMap(({ path, rule }) =>
    rule ? [{ path, reason: `has changed, and the rule "${rule}" closes it` }] : [],
  );
  // With nothing to leave out, the same buffer goes back, byte for byte.
  if (notSeen.length === 0) return { open: diff, notSeen };
  const ranges = files
    .filter(({ rule }) => !rule)
    .map(({ diffStart, diffEnd }) => ({ startLine: diffStart, endLine: diffEnd }));
  return { open: sliceDiffByLines(diff, ranges), notSeen };
}

/** Names them at once, and for the plan. */
export function tellNotSeen(
  notSeen: NonNullable<PlanReport['notSeen']>,
): Pick<PlanReport, 'notSeen'> {
  // At most 20 are printed, while the plan takes up to its own limit for lists.
  for (const { path, reason } of notSeen.slice(0, MAX_NAMED)) {
    writeStderrLine(`NOTE: not captured: ${JSON.stringify(path)} ${reason}.`);
  }
  return notSeen.length > 0 ? { notSeen: notSeen.slice(0, MAX_ARRAY_ITEMS) } : {};
}

const MAX_NAMED = 20;

/** Leaves out the files of reviews themselves, unless they are what the user wants to look at. */
export function dropPlumbingSections(diff: Buffer, pathspec?: string): Buffer {
  if (diff.length === 0 || diff.length > UNTRACKED_CAPTURE_BYTES) return diff;
  if (pathspec !== undefined && isPlumbing(pathspec)) return diff;
  const files = parseDiff(diff.toString('utf8'));
  const kept = files.filter(({ path }) => !isPlumbing(path));
  if (kept.length === files.length) return diff;
  return sliceDiffByLines(
    diff,
    kept.map(({ diffStart, diffEnd }) => ({ startLine: diffStart, endLine: diffEnd })),
  );
}

function isPlumbing(path: string): boolean {
  // The slash on both sides makes the folder match itself and what lies in it, but no sibling:
  // with `a/b` as the folder, `a/b/c` matches and `a/bc` does not.
  return `${path}/`.startsWith(`${REVIEW_TMP_DIR.replaceAll('\\', '/')}/`);
}
