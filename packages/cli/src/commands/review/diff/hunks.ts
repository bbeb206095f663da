/** Single hunks of the reviewed diff: listed, cut out, and applied or taken back on their own. */
import { realpathSync } from 'node:fs';
import { readGit, startStrictGit } from '@tarn-code/core/git/strictGit';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readRegularText } from '@tarn-code/core/utils/files/regularFile';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { readPlan } from '../lib/planFile.ts';
import { ArgumentError, readStepArguments } from '../lib/stepArguments.ts';
import { scratchPathFor } from '../trees/scratchTrees.ts';
import { parseDiff } from './diffParser.ts';
import type { DiffHunk, FileSection } from './planTypes.ts';

const OPTIONS = { plan: { type: 'string' }, reverse: { type: 'string' } } as const;

/** Lists hunks, prints one as a patch, or takes it back in a scratch tree. */
export function runHunks(stepArguments: string[]): unknown {
  const { values, positionals } = readStepArguments(stepArguments, OPTIONS, 1);
  if (!values.plan) throw new ArgumentError('--plan must name the plan of the review');
  const plan = readPlan(values.plan);
  const diff = readRegularText(plan.diffPathAbsolute);
  const [id] = positionals;
  // Without a name the hunks are listed, one per line, and the first word of each is the name to
  // pass back.
  if (id === undefined) {
    if (values.reverse !== undefined) throw new ArgumentError('name the hunk, such as src/a.ts:1');
    return listHunks(diff)
      .map(
        ({ id: name, header, addedLines, removedLines }) =>
          `${name} +${addedLines} -${removedLines} ${header}`,
      )
      .join('\n');
  }
  // The greedy first group leaves only the last colon as separator: `a:b.ts:2` is hunk 2 of
  // `a:b.ts`. A name of another form leaves `path` undefined, which finds no section and ends in
  // the error below.
  const [, path, number] = /^(.*):(\d+)$/s.exec(id) ?? [];
  const file = parseDiff(diff).find(section => section.path === path);
  // Number 0 looks at index -1 and so finds nothing, like a number past the last hunk.
  if (!file?.hunks[Number(number) - 1])
    throw new ArgumentError(`there is no hunk ${JSON.stringify(id)}`);
  const patch = extractHunkPatch(diff, file, Number(number));
  if (values.reverse === undefined) return patch;
  const tree = scratchPathFor(plan, values.reverse);
  // Below the root of a repository, `git apply` ignores paths outside the current directory and
  // can still succeed. The hunk would be reported as taken back with nothing changed.
  if (gitTreeState(tree) !== 'root') {
    throw new Error(
      `there is no scratch tree ${JSON.stringify(values.reverse)}. Make it by scratch-tree.`,
    );
  }
  const { status, stderr, error } = gitApply(tree, ['--reverse'], patch);
  if (status === 0) return { reversed: id, tree };
  throw new Error(`the hunk can't be taken back: ${stderr || error}`);
}

export interface HunkEntry {
  /** Such as `src/a.ts:2`. */
  id: string;
  path: string;
  n: number;
  header: string;
  addedLines: number;
  removedLines: number;
}

export function listHunks(diff: string): HunkEntry[] {
  const lines = diff.split('\n');
  return parseDiff(diff).flatMap(({ path, hunks }) =>
    hunks.map((hunk, index) => {
      // `diffStart` counts from 1, so used as an index it already points past the `@@` line to the
      // first line of the body.
      const body = lines.slice(hunk.diffStart, hunkBodyEnd(lines, hunk));
      const count = (sign: string) => body.filter(line => line.startsWith(sign)).length;
      const n = index + 1;
      const header = lines[hunk.diffStart - 1] ?? '';
      return {
        id: `${path}:${n}`,
        path,
        n,
        header,
        addedLines: count('+'),
        removedLines: count('-'),
      };
    }),
  );
}

/**
 * Git leaves out a count of 1: `@@ -1 +1 @@` means one line on each side. The groups are the old
 * count, the new start and the new count.
 */
const HUNK_HEADER = /^@@ -\d+(?:,(\d+))? \+(\d+)(?:,(\d+))? @@/;

/** The last line of a hunk, by the counts of its header. */
export function hunkBodyEnd(
  lines: readonly string[],
  { diffStart, diffEnd }: Pick<DiffHunk, 'diffStart' | 'diffEnd'>,
): number {
  const header = HUNK_HEADER.exec(lines[diffStart - 1] ?? '');
  if (!header) return diffEnd;
  let [old, fresh] = [Number(header[1] ?? 1), Number(header[3] ?? 1)];
  let end = diffStart;
  while ((old > 0 || fresh > 0) && end < diffEnd) {
    const sign = lines[end]?.charAt(0) ?? '';
    // A shared line uses up one of each side. An entirely empty line counts as shared too, as its
    // leading blank may have been stripped.
    if (sign === ' ' || sign === '') [old, fresh] = [old - 1, fresh - 1];
    else if (sign === '-') old--;
    else if (sign === '+') fresh--;
    else if (sign !== '\\') break;
    end++;
  }
  // The marker for a missing newline is in neither count, so one after the last counted line has
  // to be taken here.
  while (end < diffEnd && lines[end]?.startsWith('\\')) end++;
  return end;
}

/** `n` counts from 1. */
export function extractHunkPatch(diff: string, file: FileSection, n: number): string {
  const lines = diff.split('\n');
  const [first] = file.hunks;
  const hunk = file.hunks[n - 1];
  if (!first || !hunk) throw new Error(`${file.path} has no hunk ${n}`);
  // All that stands before the first hunk is the header of the file, whichever hunk is wanted.
  const whole = lines.slice(file.diffStart - 1, first.diffStart - 1);
  // A copy may show only in the header lines, so `renameFrom` alone does not decide.
  const isMoved =
    file.renameFrom !== undefined || whole.some(line => /^(?:rename|copy) from /.test(line));
  const header = whole.filter(line => !FILE_METADATA.test(line));
  // A tab ends the name on this line; Git puts one after names with blanks.
  const fresh = header
    .find(line => line.startsWith('+++ '))
    ?.slice(4)
    .replace(/\t.*/, '');
  if (isMoved && fresh) {
    // The hunk is for a tree in which the file has moved already.
    const old = fresh.replace(/^("?)b\//, '$1a/');
    // Both sides must name the new path once the rename lines are gone. For `old name.ts` moved to
    // `new.ts` the header becomes `diff --git a/new.ts b/new.ts` with `--- a/new.ts`. A quoted
    // name keeps its opening quote.
    for (const [index, line] of header.entries()) {
      if (line.startsWith('diff --git ')) header[index] = `diff --git ${old} ${fresh}`;
      else if (line.startsWith('--- ')) header[index] = `--- ${old}`;
    }
  }
  // The closing newline is needed, since Git rejects a patch whose last line is cut off.
  return `${[...header, ...lines.slice(hunk.diffStart - 1, hunkBodyEnd(lines, hunk))].join('\n')}\n`;
}

/**
 * These lines speak of the change to the file as a whole. If they stayed, taking back one hunk
 * would also undo the move or the change of mode. `new file mode` and `deleted file mode` don't
 * match and stay, since they say that one side has no file.
 */
const FILE_METADATA =
  /^(?:index |similarity index |dissimilarity index |rename (?:from|to) |copy (?:from|to) |old mode |new mode )/;

export interface ApplyResult {
  /**
   * The exit code of Git, missing when the failure carried none.
   */
  status?: number;
  stderr: string;
  /** Git could not be run. */
  error?: string;
}

/**
 * Failures come back as a result instead of being thrown, so callers must look at `status`.
 */
export function gitApply(
  directory: string,
  options: readonly string[],
  patch: string,
): ApplyResult {
  try {
    // The last `-` makes Git read the patch from its standard input. `nowarn` applies lines with
    // odd whitespace unchanged and without warnings.
    const command = ['apply', '--whitespace=nowarn', ...options, '-'];
    startStrictGit(directory, command, { timeoutMs: GIT_MS, input: patch });
    return { status: 0, stderr: '' };
  } catch (error) {
    const status = readMember(error, 'status');
    const stderr = readText(error, 'stderr')?.trim() ?? getErrorMessage(error).split('\n')[0] ?? '';
    if (typeof status === 'number') return { status, stderr };
    return { stderr, error: readText(error, 'code') ?? getErrorMessage(error) };
  }
}

const GIT_MS = 60_000;

type TreeState = 'root' | 'subdir' | 'not-repo' | 'unrunnable';

export function gitTreeState(directory: string): TreeState {
  let top: string;
  try {
    top = readGit(directory, ['rev-parse', '--show-toplevel']).toString('utf8').trim();
  } catch {
    return 'not-repo';
  }
  try {
    // Both paths are resolved first, or a directory reached through a symbolic link would not
    // equal the path that Git prints.
    const isRoot = realpathSync.native(top) === realpathSync.native(directory);
    return isRoot ? 'root' : 'subdir';
  } catch {
    return 'unrunnable';
  }
}

/** By the path of a file the numbers of its new lines. */
export function parseAddedLines(diff: string): Map<string, number[]> {
  const added = new Map<string, number[]>();
  const lines = diff.split('\n');
  for (const { path, hunks } of parseDiff(diff)) {
    const numbers: number[] = [];
    for (const hunk of hunks) {
      let line = hunk.newStart;
      for (const text of lines.slice(hunk.diffStart, hunkBodyEnd(lines, hunk))) {
        if (text.startsWith('+')) numbers.push(line);
        // Removed lines and the newline marker take no number in the new file. With `newStart` 10,
        // the lines ` a`, `-b`, `+c` give `a` 10 and `c` 11, so only 11 is noted.
        if (!/^[-\\]/.test(text)) line++;
      }
    }
    // A file that only lost lines gets no entry, not an empty list.
    if (numbers.length > 0) added.set(path, numbers);
  }
  return added;
}
