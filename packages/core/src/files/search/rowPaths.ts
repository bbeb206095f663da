/**
 * A row is the path of a file or folder from the working folder, with slashes on every platform. A
 * folder's ends with one; "." is the working folder itself.
 */
import path from 'node:path';
import ignore from 'ignore';
import { foldCase, getRealPath } from '../../utils/paths/paths.ts';

export function toPosix(target: string): string {
  return path.sep === '/' ? target : target.replaceAll(path.sep, '/');
}

/** "." when both are the same folder. */
export function getPosixRelative(from: string, to: string): string {
  const [start, end] = [from, to].map(each => getRealPath(path.resolve(each)));
  return toPosix(path.relative(start ?? from, end ?? to)) || '.';
}

/** A row as it would be if the working folder were the crawled one. */
export function stripCrawlDirectoryPrefix(entry: string, relativeToCrawlDir: string): string {
  if (entry === '.' || relativeToCrawlDir === '' || relativeToCrawlDir === '.') return entry;
  if (entry === relativeToCrawlDir) return '.';
  const prefix = `${relativeToCrawlDir}/`;
  return entry.startsWith(prefix) ? entry.slice(prefix.length) || '.' : entry;
}

/** What the ignore rules are asked about a folder that the crawler has found, or nothing. */
export function toCrawlerExcludeRelativePath(
  crawlDirectory: string,
  dirPath: string,
): string | undefined {
  const relative = path.relative(crawlDirectory, dirPath);
  if (relative === '' || relative.startsWith('..') || path.isAbsolute(relative)) return undefined;
  const posix = toPosix(relative);
  return isValidIgnorePath(posix) ? posix : undefined;
}

/** The matcher throws for paths that lead out of its root. */
export function isValidIgnorePath(row: string): boolean {
  return ignore.isPathValid(row);
}

/** Turns a path as git lists it into a row. */
export function posixPathUnderGitRoot(
  normalizedFile: string,
  relativeToGitRoot: string,
  relativeToCrawlDir: string,
  normGitRoot: string,
  normCrawlDir: string,
): string {
  if (normGitRoot === normCrawlDir) {
    return joinRows(relativeToCrawlDir, dropSlashesAtEnd(normalizedFile));
  }
  return joinRows(
    relativeToCrawlDir,
    sliceAfterGitPathspecPrefix(normalizedFile, relativeToGitRoot),
  );
}

function sliceAfterGitPathspecPrefix(file: string, relativeToGitRoot: string): string {
  const prefix = `${relativeToGitRoot}/`;
  if (foldCase(file.slice(0, prefix.length)) === foldCase(prefix) && file.length > prefix.length) {
    return file.slice(prefix.length);
  }
  const bare = dropSlashesAtEnd(file);
  return foldCase(bare) === foldCase(relativeToGitRoot) ? `${bare}/` : bare;
}

function dropSlashesAtEnd(file: string): string {
  return file.endsWith('/') ? file.replace(/(?<!\/)\/+$/, '') : file;
}

function joinRows(folder: string, file: string): string {
  return folder === '' || folder === '.' ? file : path.posix.join(folder, file);
}
