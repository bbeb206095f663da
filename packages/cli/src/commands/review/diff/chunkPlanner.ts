/** Shares out a diff: neighbours together, and long sections cut where a new block begins. */
import type { ChunkFile, DiffChunk, DiffHunk, FileSection } from './planTypes.ts';

export const DEFAULT_MAX_CHUNK_LINES = 400;

interface Span {
  startLine: number;
  endLine: number;
}

export function planChunks(
  lines: readonly string[],
  files: readonly FileSection[],
  maxLines: number = DEFAULT_MAX_CHUNK_LINES,
): DiffChunk[] {
  if (lines.length === 0) return [];
  const spans: Span[] = [];
  let open: Span | undefined;
  for (const span of listSections(lines.length, files).flatMap(it => cut(lines, it, maxLines))) {
    if (open && span.endLine - open.startLine < maxLines) open.endLine = span.endLine;
    else spans.push((open = { startLine: span.startLine, endLine: span.endLine }));
  }
  let firstFile = 0;
  return spans.map((span, index) => {
    while ((files[firstFile]?.diffEnd ?? Number.POSITIVE_INFINITY) < span.startLine) firstFile++;
    return describeChunk(lines, files, firstFile, span, index + 1);
  });
}

interface Section extends Span {
  hunks: readonly DiffHunk[];
}

/** Text in front of the first file goes with that file, since each line belongs to somebody. */
function listSections(lineCount: number, files: readonly FileSection[]): Section[] {
  if (files.length === 0) return [{ startLine: 1, endLine: lineCount, hunks: [] }];
  return files.map(({ diffStart, diffEnd, hunks }, index) => ({
    startLine: index === 0 ? 1 : diffStart,
    endLine: diffEnd,
    hunks,
  }));
}

function cut(lines: readonly string[], section: Section, maxLines: number): Span[] {
  const spans: Span[] = [];
  const hunkStarts = new Set(section.hunks.map(hunk => hunk.diffStart));
  let { startLine } = section;
  while (section.endLine - startLine >= maxLines) {
    const next = findCut(lines, hunkStarts, startLine, startLine + maxLines);
    spans.push({ startLine, endLine: next - 1 });
    startLine = next;
  }
  spans.push({ startLine, endLine: section.endLine });
  return spans;
}

/** The last place where a new block begins, else one between two hunks, else any. None comes early. */
function findCut(
  lines: readonly string[],
  hunkStarts: ReadonlySet<number>,
  start: number,
  end: number,
): number {
  const earliest = start + Math.ceil((end - start) / 4);
  for (const isGood of [
    (line: number) => isSafeSplitPoint(lines, line),
    (line: number) => hunkStarts.has(line),
  ]) {
    for (let line = end; line >= earliest; line--) if (isGood(line)) return line;
  }
  return end;
}

/** Whether a block without indentation begins at a line of the new file, behind an empty one. */
export function isSafeSplitPoint(lines: readonly string[], line: number): boolean {
  const [before, first] = [lines[line - 2], lines[line - 1]];
  if (before === undefined || !first) return false;
  if (!/^[+ ]\S/.test(first)) return false;
  return before === '' || /^[+ ]\s*$/.test(before);
}

function describeChunk(
  lines: readonly string[],
  files: readonly FileSection[],
  firstFile: number,
  { startLine, endLine }: Span,
  id: number,
): DiffChunk {
  let chars = 0;
  for (let line = startLine; line <= endLine; line++) chars += (lines[line - 1]?.length ?? 0) + 1;
  const touched: ChunkFile[] = [];
  for (let index = firstFile; index < files.length; index++) {
    const file = files[index];
    if (!file || file.diffStart > endLine) break;
    touched.push({ path: file.path, ...findNewLines(lines, file, startLine, endLine) });
  }
  return { id, startLine, endLine, lines: endLine - startLine + 1, chars, files: touched };
}

function findNewLines(
  lines: readonly string[],
  { hunks }: FileSection,
  startLine: number,
  endLine: number,
): Omit<ChunkFile, 'path'> {
  const shown = hunks.filter(hunk => hunk.diffStart <= endLine && hunk.diffEnd >= startLine);
  const [first, last] = [shown[0], shown.at(-1)];
  if (!first || !last) return { newStart: 0, newEnd: 0 };
  const newStart = first.newStart + countNewLines(lines, first, startLine - 1);
  const newEnd = last.newStart + countNewLines(lines, last, endLine) - 1;
  return newEnd < newStart ? { newStart: 0, newEnd: 0 } : { newStart, newEnd };
}

/** Those of the new file that a hunk shows up to a line of the diff. */
function countNewLines(lines: readonly string[], hunk: DiffHunk, upTo: number): number {
  if (upTo >= hunk.diffEnd) return hunk.newCount;
  let count = 0;
  for (let line = hunk.diffStart + 1; line <= upTo; line++) {
    if (!/^[-\\]/.test(lines[line - 1] ?? '')) count++;
  }
  return count;
}
