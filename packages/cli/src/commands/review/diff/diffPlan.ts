/*
 * Turns the text of a diff into the plan that later steps read, and cuts ranges of lines out of
 * the raw diff. `buildDiffPlan` splits the text once and hands the same lines to the section
 * finder and the chunk planner, so that their line numbers agree. It then has `chunksCoverDiff`
 * prove the result before it returns anything. Ranges count from 1 and include their last line.
 */
import { DEFAULT_MAX_CHUNK_LINES, planChunks } from './chunkPlanner.ts';
import { findSections, splitDiffLines } from './diffParser.ts';
import type { DiffChunk, DiffPlan, FileKind } from './planTypes.ts';

/** Fails rather than leave a line that no reader is given. */
export function buildDiffPlan(
  diff: string,
  maxChunkLines: number = DEFAULT_MAX_CHUNK_LINES,
): DiffPlan {
  const lines = splitDiffLines(diff);
  const lineCount = lines.length;
  const files = findSections(lines);
  const chunks = planChunks(lines, files, maxChunkLines);
  if (!chunksCoverDiff(chunks, lineCount)) {
    throw new Error(
      `diff-plan: chunks do not tile the diff (${chunks.length} chunks over ${lineCount} lines). Refusing to plan a review with a coverage hole.`,
    );
  }
  // Both ends count, hence the 1: a section from 11 to 13 has 3 lines. Lines outside all sections
  // enter none of these sums.
  const countLines = (kind: FileKind) =>
    files
      .filter(file => file.kind === kind)
      .reduce((sum, { diffStart, diffEnd }) => sum + diffEnd - diffStart + 1, 0);
  return {
    diffLines: lineCount,
    diffChars: diff.length,
    srcDiffLines: countLines('source'),
    testDiffLines: countLines('test'),
    generatedDiffLines: countLines('generated'),
    docsDiffLines: countLines('docs'),
    wrapperSignal: files.some(file => file.wrapperSignal),
    files,
    chunks,
  };
}

type LineRange = Pick<DiffChunk, 'startLine' | 'endLine'>;

/** Whether each line belongs to exactly one chunk. */
export function chunksCoverDiff(chunks: readonly LineRange[], lineCount: number): boolean {
  let next = 1;
  // Sorts a copy, since the caller's order must stay as it is.
  for (const { startLine, endLine } of [...chunks].sort(byStart)) {
    // A start above `next` is a gap, one below it an overlap. An empty or reversed range fails
    // too.
    if (startLine !== next || endLine < startLine) return false;
    next = endLine + 1;
  }
  // Without chunks `next` is still 1, so an empty diff counts as covered.
  return next === lineCount + 1;
}

/** On bytes, since a diff shows files in any encoding. */
export function sliceDiffByLines(diff: Buffer, ranges: readonly LineRange[]): Buffer {
  const starts = [0];
  for (let at = diff.indexOf(LF); at >= 0; at = diff.indexOf(LF, at + 1)) starts.push(at + 1);
  // A line past the last one starts at the end of the buffer, so a range may end with a last line
  // that has no newline.
  const startOf = (line: number) => starts[line - 1] ?? diff.length;
  const pieces = [...ranges]
    .sort(byStart)
    .map(({ startLine, endLine }) => diff.subarray(startOf(startLine), startOf(endLine + 1)));
  return Buffer.concat(pieces);
}

const LF = 0x0a;

function byStart(one: LineRange, other: LineRange): number {
  return one.startLine - other.startLine;
}
