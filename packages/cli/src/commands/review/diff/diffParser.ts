/** Finds the files and hunks of a diff, and what kind of file each is. */
import { isGeneratedFile } from '@tarn-code/core/attribution/generatedFiles';
import { extractFilePath, readQuotedPath } from '@tarn-code/core/git/diffParser';
import type { DiffHunk, FileKind, FileSection } from './planTypes.ts';

export function parseDiff(diff: string): FileSection[] {
  return findSections(splitDiffLines(diff));
}

/** For those who need the lines themselves, too. */
export function findSections(lines: readonly string[]): FileSection[] {
  const files: FileSection[] = [];
  let at = lines.findIndex(isFileHeader);
  while (at >= 0 && at < lines.length) {
    const section = readSection(lines, at);
    files.push(section);
    at = section.diffEnd;
  }
  return files;
}

/** The final newline begins no further line. */
export function splitDiffLines(diff: string): string[] {
  const lines = diff.split('\n');
  if (lines.at(-1) === '') lines.pop();
  return lines;
}

function isFileHeader(line: string): boolean {
  return line.startsWith('diff --git ');
}

function readSection(lines: readonly string[], start: number): FileSection {
  let at = start + 1;
  while (at < lines.length && !isFileHeader(lines[at] ?? '') && !HUNK.test(lines[at] ?? '')) at++;
  const header = lines.slice(start, at);
  const hunks: DiffHunk[] = [];
  while (at < lines.length && !isFileHeader(lines[at] ?? '')) {
    const hunk = readHunk(lines, at);
    if (hunk) hunks.push(hunk);
    // Text between two hunks belongs to the section as well.
    at = hunk ? hunk.diffEnd : at + 1;
  }
  const path = readNewPath(header);
  const renameFrom = header.find(line => line.startsWith('rename from '))?.slice(12);
  const isWrapper = hasWrapperSignal(lines, start, at);
  return {
    path,
    kind: classifyFile(path),
    diffStart: start + 1,
    diffEnd: at,
    binary: header.some(line => /^(?:GIT binary patch|Binary files .* differ)$/s.test(line)),
    ...(renameFrom !== undefined && { renameFrom: readQuotedPath(renameFrom) }),
    ...(isWrapper && { wrapperSignal: true as const }),
    hunks,
  };
}

/** The header says how many lines follow, so `--- a/x` in a hunk is a removed line. */
function readHunk(lines: readonly string[], start: number): DiffHunk | undefined {
  const header = HUNK.exec(lines[start] ?? '');
  if (!header) return undefined;
  const [oldStart = 0, oldCount = 1, newStart = 0, newCount = 1] = header
    .slice(1, 5)
    .map(digits => (digits === undefined ? undefined : Number(digits)));
  let [oldLeft, newLeft] = [oldCount, newCount];
  let at = start + 1;
  for (; at < lines.length; at++) {
    const mark = lines[at]?.charAt(0);
    // "\ No newline at end of file" belongs to the line above.
    if (mark === '\\') continue;
    if (oldLeft <= 0 && newLeft <= 0) break;
    if (mark !== '+') oldLeft--;
    if (mark !== '-') newLeft--;
  }
  return { diffStart: start + 1, diffEnd: at, oldStart, oldCount, newStart, newCount };
}

const HUNK = /^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@/;

function readNewPath(header: readonly string[]): string {
  const named = extractFilePath(header.slice(1));
  if (named !== null) return named;
  // Without hunks, as after a change of mode, only the first line names the file.
  const paths = splitHeaderPaths((header[0] ?? '').slice('diff --git '.length));
  return paths ? readQuotedPath(paths[1]).replace(/^b\//, '') : '';
}

/**
 * The two paths of `diff --git a/x b/x`, as they are written. Blanks in a name make that ambiguous, so
 * both sides are taken for the same path where that is possible.
 */
export function splitHeaderPaths(rest: string): [string, string] | undefined {
  if (rest.startsWith('"')) {
    const first = /^"(?:[^"\\]|\\.)*"/s.exec(rest)?.[0];
    if (first === undefined || rest[first.length] !== ' ') return undefined;
    const second = rest.slice(first.length + 1);
    return second.startsWith('"') && !isQuoted(second) ? undefined : [first, second];
  }
  const quote = rest.indexOf(' "');
  if (quote > 0 && rest.endsWith('"')) {
    const second = rest.slice(quote + 1);
    return isQuoted(second) ? [rest.slice(0, quote), second] : undefined;
  }
  if (rest.length >= 5 && rest.length % 2 === 1) {
    const half = (rest.length - 5) / 2;
    const [first, second] = [rest.slice(0, half + 2), rest.slice(half + 3)];
    const isSame = first.startsWith('a/') && second.startsWith('b/') && rest[half + 2] === ' ';
    if (isSame && first.slice(2) === second.slice(2)) return [first, second];
  }
  const split = rest.lastIndexOf(' b/');
  return split > 0 ? [rest.slice(0, split), rest.slice(split + 1)] : undefined;
}

function isQuoted(token: string): boolean {
  return /^"(?:[^"\\]|\\.)*"$/s.test(token);
}

export function classifyFile(path: string): FileKind {
  if (isGeneratedFile(path)) return 'generated';
  if (isTestPath(path)) return 'test';
  return DOCS_PATH.test(path) ? 'docs' : 'source';
}

export function isTestPath(path: string): boolean {
  return TEST_PATH.test(path);
}

// `src/a.test.ts`, `test_a.py`, `a_test.go`, `ATest.java`, and all below `tests/` or `e2e/`.
const TEST_PATH =
  /(?:^|\/)(?:tests?|__tests__|specs?|e2e|testdata|fixtures)\/|[._-](?:test|spec)s?\.[^/]+$|(?:^|\/)test_[^/]+\.py$|(?:^|\/)[^/]*[a-z\d](?:Test|Tests|Spec)\.[^/.]+$/;
const DOCS_PATH = /\.(?:md|mdx|markdown|rst|adoc|txt)$|(?:^|\/)(?:LICENSE|CHANGELOG|AUTHORS)$/i;

/**
 * An added class or function that hands its calls to another one of the same interface, as in
 * `class CachedStore implements Store { get(key) { return this.store.get(key) } }`.
 */
function hasWrapperSignal(lines: readonly string[], start: number, end: number): boolean {
  let hasHead = false;
  let passedOn = 0;
  for (let at = start; at < end; at++) {
    const line = lines[at] ?? '';
    if (!line.startsWith('+') || line.startsWith('+++ ')) continue;
    hasHead ||= WRAPPER_HEAD.test(line);
    if (hasHead && PASSED_ON.test(line) && ++passedOn >= MIN_PASSED_ON) return true;
  }
  return false;
}

const WRAPPER_HEAD =
  /\bclass \w.{0,1000}\b(?:implements|extends)\b|\bclass \w{0,200}(?:Proxy|Wrapper|Decorator|Adapter)\b|\bfunction (?:with|wrap)[A-Z]\w*|^\+\s*impl\b.*\bfor\b/;
const PASSED_ON = /\b(?:this|self|inner|wrapped|delegate|target)\.(?:#?\w+\.)?\w+\(/;
const MIN_PASSED_ON = 2;
