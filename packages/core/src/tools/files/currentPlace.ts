/**
 * Spares the model another look at a file: an edit that can't be made shows the lines that it is
 * about, as they stand.
 */
import type { FileStatus, SeenLines } from '../../files/fileReadCache.ts';
import { ToolNames } from '../base/toolNames.ts';
import { buildLineIndex, findMatchedSlices, seekSequenceWithTransform } from './editMatching.ts';
import type { FileChangeConfig } from './fileChange.ts';

/**
 * The lines around the quoted text, or those most like it. From then on they count as read, unless the
 * file changes again.
 */
export function showCurrentPlace(
  config: FileChangeConfig,
  filePath: string,
  status: FileStatus,
  text: string,
  quoted: string,
  replaceAll: boolean,
): string | undefined {
  const { lines } = buildLineIndex(text);
  const matches = findMatchedSlices(text, quoted);
  const slice = matches[0]?.slice;
  const first =
    slice === undefined
      ? findAlmost(text, lines, quoted)
      : text.slice(0, text.indexOf(slice)).split('\n').length - 1;
  const isAnywhere = first === undefined && text.length <= MAX_CHARS;
  if ((first === undefined && !isAnywhere) || !mayShow(config, filePath)) return undefined;
  const [start, end] = isAnywhere ? [0, lines.length] : widen(first ?? 0, quoted, lines.length);
  const shown = lines.slice(start, end).join('\n');
  if (shown.length > MAX_CHARS) return undefined;
  const seenLines: SeenLines = { total: lines.length, ranges: [[start, end]] };
  const read = { full: false, cacheable: false, seenLines };
  config.getFileReadCache().recordRead(filePath, status, read);
  const advice = adviseRepetition(matches.length, replaceAll);
  return `Lines ${start + 1}-${end} are now as follows and count as read. ${advice}\n${shown}`;
}

function adviseRepetition(count: number, replaceAll: boolean): string {
  if (count === 0) return 'old_string was not found: quote these lines instead.';
  if (count === 1 || replaceAll) return 'If the change still fits, repeat it.';
  return `old_string was found ${count} times: repeat the change with more lines around it.`;
}

function widen(first: number, quoted: string, total: number): [start: number, end: number] {
  const end = first + quoted.split('\n').length + LINES_AROUND;
  return [Math.max(0, first - LINES_AROUND), Math.min(total, end)];
}

function findAlmost(text: string, lines: readonly string[], quoted: string): number | undefined {
  // Each line is looked at, and everything else would have to wait for seconds.
  if (text.length > MAX_COMPARED_CHARS) return undefined;
  return findButForBlanks(lines, quoted) ?? findMostAlike(lines, toLines(quoted));
}

/** A short text that is about to be replaced, as a whole. From then on it counts as read. */
export function showWholeText(
  config: FileChangeConfig,
  filePath: string,
  status: FileStatus,
  text: string,
): string | undefined {
  if (text.length > MAX_CHARS || !mayShow(config, filePath)) return undefined;
  config.getFileReadCache().recordRead(filePath, status, { full: true, cacheable: false });
  return `Its text is now as follows and counts as read. If all of it is still to be replaced, repeat the call.\n${text}`;
}

/** Models often get the indentation or a word wrong, and can't see where. */
export function findLinesLike(
  config: FileChangeConfig,
  filePath: string,
  text: string,
  quoted: string,
): string | undefined {
  // Each line is looked at, and everything else would have to wait for seconds.
  if (text.length > MAX_COMPARED_CHARS) return undefined;
  const { lines } = buildLineIndex(text);
  const count = toLines(quoted).length;
  const same = findButForBlanks(lines, quoted);
  if (same !== undefined) {
    const shown = lines.slice(same, same + count).join('\n');
    if (shown.length > MAX_CHARS) return undefined;
    return `From line ${same + 1} on it stands there with other blanks:\n${shown}`;
  }
  const alike = mayShow(config, filePath) ? findMostAlike(lines, toLines(quoted)) : undefined;
  if (alike === undefined) return undefined;
  const start = Math.max(0, alike - 1);
  const end = Math.min(lines.length, alike + count + 1);
  const shown = lines.slice(start, end).join('\n');
  return shown.length > MAX_CHARS
    ? undefined
    : `The lines most like it are ${start + 1}-${end}:\n${shown}`;
}

/** Where the quoted text would begin if its longest line were the one that shares most words with it. */
function findMostAlike(lines: readonly string[], quoted: readonly string[]): number | undefined {
  const longest = quoted.reduce(
    (best, line) => (line.trim().length > best.length ? line : best),
    '',
  );
  const wanted = readWords(longest);
  if (wanted.size < MIN_WORDS) return undefined;
  let best: { index: number; likeness: number } | undefined;
  for (const [index, line] of lines.entries()) {
    const words = readWords(line);
    const shared = [...words].filter(word => wanted.has(word)).length;
    const likeness = (2 * shared) / (words.size + wanted.size);
    if (likeness > (best?.likeness ?? MIN_LIKENESS)) best = { index, likeness };
  }
  return best && Math.max(0, best.index - quoted.indexOf(longest));
}

function readWords(line: string): Set<string> {
  return new Set(line.slice(0, MAX_LINE_CHARS).match(/[\p{L}\p{N}_]+/gu));
}

function findButForBlanks(lines: readonly string[], quoted: string): number | undefined {
  if (!quoted.trim()) return undefined;
  const dropBlanks = (line: string) => line.replace(/\s+/g, '');
  return seekSequenceWithTransform(lines.map(dropBlanks), toLines(quoted), dropBlanks);
}

function toLines(quoted: string): string[] {
  return quoted.replace(/\n$/, '').split('\n');
}

/** The edit has not been approved yet, and must not show what a read would ask for. */
function mayShow(config: FileChangeConfig, filePath: string): boolean {
  const manager = config.getPermissionManager();
  const read = { toolName: ToolNames.READ_FILE, filePath, cwd: config.getTargetDir() };
  return (
    config.getWorkspaceContext().isPathWithinWorkspace(filePath) &&
    !manager?.findMatchingDenyRule(read) &&
    !manager?.hasMatchingAskRule(read)
  );
}

const LINES_AROUND = 5;
const MIN_WORDS = 2;
const MIN_LIKENESS = 0.6;
const MAX_LINE_CHARS = 1_000;
const MAX_CHARS = 5_000;
const MAX_COMPARED_CHARS = 10_000_000;
