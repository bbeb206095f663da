/** Reads what `git diff` and `git log` print. */

/** One `@@` section of a diff. */
export interface DiffHunk {
  oldStart: number;
  oldLines: number;
  newStart: number;
  newLines: number;
  /** With the character in front that says what became of each. */
  lines: string[];
}

export interface ParsedDiff {
  /** By the path in the repository: the new one of a renamed file. */
  hunks: Map<string, DiffHunk[]>;
  /** Files of which only a part was kept. */
  truncatedPaths: Set<string>;
}

export const MAX_FILE_LINES = 400;
export const MAX_FILE_BYTES = 1_024 * 1_024;

/** Each hunk says how many lines it has, so no line of a file is taken for a header. */
export function parseGitDiff(diff: string): ParsedDiff {
  const parsed: ParsedDiff = { hunks: new Map(), truncatedPaths: new Set() };
  const lines = diff.split('\n');
  let at = 0;
  while (at < lines.length) {
    if (!lines[at]?.startsWith('diff --git ')) {
      at++;
      continue;
    }
    const start = at++;
    while (at < lines.length && !/^(?:@@ |diff --git )/.test(lines[at] ?? '')) at++;
    const path = extractFilePath(lines.slice(start + 1, at));
    const file = readHunks(lines, at);
    at = file.end;
    if (path === null) continue;
    parsed.hunks.set(path, file.hunks);
    if (file.isTruncated) parsed.truncatedPaths.add(path);
  }
  return parsed;
}

function readHunks(lines: readonly string[], start: number) {
  const hunks: DiffHunk[] = [];
  let isTruncated = false;
  let room = { lines: MAX_FILE_LINES, bytes: MAX_FILE_BYTES };
  let at = start;
  for (;;) {
    const header = HUNK_HEADER.exec(lines[at] ?? '');
    if (!header) return { hunks, isTruncated, end: at };
    at++;
    const [oldStart = 0, oldLines = 1, newStart = 0, newLines = 1] = header
      .slice(1, 5)
      .map(count => (count === undefined ? undefined : Number(count)));
    const hunk: DiffHunk = { oldStart, oldLines, newStart, newLines, lines: [] };
    let left = { old: oldLines, new: newLines };
    for (; at < lines.length; at++) {
      const line = lines[at] ?? '';
      const isNote = line.startsWith('\\');
      if (!isNote && left.old <= 0 && left.new <= 0) break;
      if (!isNote) {
        left = {
          old: left.old - (line.startsWith('+') ? 0 : 1),
          new: left.new - (line.startsWith('-') ? 0 : 1),
        };
      }
      room = { lines: room.lines - 1, bytes: room.bytes - line.length };
      if (room.lines < 0 || room.bytes < 0) isTruncated = true;
      else hunk.lines.push(line);
    }
    if (hunk.lines.length > 0) hunks.push(hunk);
  }
}

const HUNK_HEADER = /^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@/;

/** The path of one file section, from the lines before its first hunk. */
export function extractFilePath(header: readonly string[]): string | null {
  const found = new Map<string, string>();
  for (const line of header) {
    if (line.startsWith('@@ ')) break;
    const prefix = PATH_PREFIXES.find(each => line.startsWith(each));
    if (prefix) found.set(prefix, readPath(line.slice(prefix.length)));
  }
  const renamed = found.get('rename to ') ?? found.get('copy to ');
  if (renamed !== undefined) return renamed;
  const newPath = found.get('+++ ');
  if (newPath !== undefined && newPath !== NO_FILE && newPath.startsWith('b/')) {
    return newPath.slice('b/'.length);
  }
  const oldPath = found.get('--- ');
  const isNamed = oldPath !== undefined && oldPath !== NO_FILE && oldPath.startsWith('a/');
  return isNamed ? oldPath.slice('a/'.length) : null;
}

const PATH_PREFIXES = ['+++ ', '--- ', 'rename to ', 'copy to '] as const;
const NO_FILE = '/dev/null';

/** Git puts a path with unusual characters into quotes, and a tab behind one with blanks. */
function readPath(written: string): string {
  return readQuotedPath(written.replace(/\t.*$/s, ''));
}

/** Decodes `"b/\303\244.txt"`. A path without quotes stays as it is. */
export function readQuotedPath(path: string): string {
  if (!/^".*"$/s.test(path)) return path;
  const bytes: Buffer[] = [];
  for (const [piece, escaped] of path.slice(1, -1).matchAll(/\\([0-7]{3}|.)|[^\\]+/gs)) {
    if (escaped === undefined) bytes.push(Buffer.from(piece));
    else if (escaped.length === 3) bytes.push(Buffer.from([Number.parseInt(escaped, 8)]));
    else bytes.push(Buffer.from(ESCAPES[escaped] ?? escaped));
  }
  return Buffer.concat(bytes).toString('utf8');
}

const ESCAPES: Readonly<Record<string, string>> = {
  a: '\x07',
  b: '\b',
  f: '\f',
  n: '\n',
  r: '\r',
  t: '\t',
  v: '\v',
};

export interface NumstatEntry {
  path: string;
  /** 0 for a binary file, like the next one. */
  added: number;
  removed: number;
  isBinary: boolean;
  /** Of a renamed or copied file. */
  oldPath?: string;
}

export interface NumstatSummary {
  stats: DiffTotals;
  /** The first files only. */
  perFileStats: Map<string, Omit<NumstatEntry, 'path'>>;
}

export interface DiffTotals {
  filesCount: number;
  linesAdded: number;
  linesRemoved: number;
}

export const MAX_FILES = 200;

/** Goes through what `--numstat -z` prints. */
export function forEachNumstatEntry(output: string, visit: (entry: NumstatEntry) => void): void {
  const pieces = splitPieces(output);
  for (let index = 0; index < pieces.length; index++) {
    const match = /^([^\t]*)\t([^\t]*)\t(.*)$/s.exec(pieces[index] ?? '');
    if (!match) continue;
    const [, added = '', removed = '', path = ''] = match;
    const isBinary = added === '-' || removed === '-';
    const counts = {
      added: isBinary ? 0 : Number.parseInt(added, 10) || 0,
      removed: isBinary ? 0 : Number.parseInt(removed, 10) || 0,
      isBinary,
    };
    if (path !== '') visit({ path, ...counts });
    else {
      const [oldPath = '', newPath = ''] = pieces.slice(index + 1, index + 3);
      index += 2;
      visit({ path: newPath, ...counts, oldPath });
    }
  }
}

export function parseGitNumstat(output: string): NumstatSummary {
  const stats = { filesCount: 0, linesAdded: 0, linesRemoved: 0 };
  const perFileStats: NumstatSummary['perFileStats'] = new Map();
  forEachNumstatEntry(output, ({ path, ...file }) => {
    stats.filesCount++;
    stats.linesAdded += file.added;
    stats.linesRemoved += file.removed;
    if (perFileStats.size < MAX_FILES || perFileStats.has(path)) perFileStats.set(path, file);
  });
  return { stats, perFileStats };
}

/** The deleted files of what `--name-status -z` prints. */
export function parseDeletedFromNameStatus(output: string): Set<string> {
  const deleted = new Set<string>();
  const pieces = splitPieces(output);
  for (let index = 0; index < pieces.length; index++) {
    const status = pieces[index] ?? '';
    if (status === '') continue;
    const path = pieces[++index];
    if (/^[RC]/.test(status)) index++;
    else if (status.startsWith('D') && path) deleted.add(path);
  }
  return deleted;
}

export interface GitLogEntry {
  sha: string;
  shortSha: string;
  authorName: string;
  authorEmail: string;
  /** Whole seconds since 1970; 0 when unknown. */
  authorDate: number;
  subject: string;
  /** The names that point at the commit, as one text. */
  refs: string;
  parents: string[];
}

export const LOG_FORMAT = '%H%x00%h%x00%an%x00%ae%x00%at%x00%s%x00%D%x00%P';
export const LOG_FIELD_COUNT = 8;

export function parseLogFields(fields: readonly string[]): GitLogEntry | null {
  if (fields.length !== LOG_FIELD_COUNT) return null;
  const [sha = '', shortSha = '', authorName = '', authorEmail = '', date = ''] = fields;
  const [subject = '', refs = '', parents = ''] = fields.slice(5);
  const seconds = /^\d+$/.test(date) ? Number(date) : 0;
  return {
    sha,
    shortSha,
    authorName,
    authorEmail,
    authorDate: seconds,
    subject,
    refs,
    parents: parents.split(' ').filter(Boolean),
  };
}

/** Git ends each piece with the character, also the last one. */
export function splitPieces(output: string): string[] {
  const pieces = output.split('\0');
  if (pieces.at(-1) === '') pieces.pop();
  return pieces;
}
