/** Puts the list together in which files are searched. */
import type { Ignore, RowFilter } from './ignoreRules.ts';
import { isValidIgnorePath, stripCrawlDirectoryPrefix } from './rowPaths.ts';

/** ".", then folders, then files. */
export function buildResultsFromFileSet(
  files: Iterable<string>,
  extraDirectories: Iterable<string> = [],
): string[] {
  const directories = new Set(extraDirectories);
  const fileRows = [...files];
  for (const file of fileRows) addAncestors(directories, file);
  return ['.', ...directories, ...fileRows];
}

function addAncestors(directories: Set<string>, row: string): void {
  const end = row.lastIndexOf('/', row.length - 2);
  if (end === -1) return;
  const parent = row.slice(0, end + 1);
  // A folder that is there already came with its own ancestors.
  if (directories.has(parent)) return;
  addAncestors(directories, parent);
  directories.add(parent);
}

export interface ResultFilterOptions {
  ignore: Ignore;
  maxDepth?: number;
}

/** Files in `prevalidatedFiles` are not tested against the rules again. */
export function applyFilters(
  results: readonly string[],
  { ignore, maxDepth }: ResultFilterOptions,
  relativeToCrawlDir: string,
  prevalidatedFiles: ReadonlySet<string> = new Set(),
): string[] {
  const isDirectoryIgnored = ignore.getDirectoryFilter();
  const isFileIgnored = ignore.getFileFilter();
  return results.filter(row => {
    if (row === '.') return true;
    if (maxDepth !== undefined && getDepth(row, relativeToCrawlDir) > maxDepth) return false;
    if (row.endsWith('/')) return isValidIgnorePath(row) && !isDirectoryIgnored(row);
    if (prevalidatedFiles.has(row)) return true;
    return (
      isValidIgnorePath(row) &&
      !isUnderIgnoredDirectory(row, isDirectoryIgnored) &&
      !isFileIgnored(row)
    );
  });
}

/** A file or folder directly in the crawled folder has depth 0. */
function getDepth(row: string, relativeToCrawlDir: string): number {
  const below = stripCrawlDirectoryPrefix(row, relativeToCrawlDir);
  return below.replace(/\/$/, '').split('/').length - 1;
}

function isUnderIgnoredDirectory(row: string, isIgnored: RowFilter): boolean {
  const end = row.lastIndexOf('/', row.length - 2);
  if (end === -1) return false;
  const parent = row.slice(0, end + 1);
  let answers = ignoredDirectories.get(isIgnored);
  if (!answers) {
    answers = new Map();
    ignoredDirectories.set(isIgnored, answers);
  }
  let answer = answers.get(parent);
  if (answer === undefined) {
    answer = isUnderIgnoredDirectory(parent, isIgnored) || isIgnored(parent);
    answers.set(parent, answer);
  }
  return answer;
}

/** Thousands of files share a folder. */
const ignoredDirectories = new WeakMap<RowFilter, Map<string, boolean>>();

/** Folders come first in the list; still at least one file stays. */
export function applyMaxFilesLimit(results: string[], maxFiles: number | undefined): string[] {
  if (maxFiles === undefined || results.length <= maxFiles) return results;
  const isFile = (row: string) => row !== '.' && !row.endsWith('/');
  const kept = results.slice(0, maxFiles);
  if (kept.some(isFile)) return kept;
  const firstFile = results.findIndex(isFile);
  return firstFile === -1 ? kept : results.slice(0, firstFile + 1);
}
