/** Lists the files and folders that may be searched, by git where there is one. */

import type { Dirent } from 'node:fs';
import { readdir } from 'node:fs/promises';
import path from 'node:path';
import { setImmediate as yieldToOthers } from 'node:timers/promises';
import { fdir } from 'fdir';
import { findGitRoot } from '../../git/gitFolders.ts';
import { getRealPath } from '../../utils/paths/paths.ts';
import type { CrawlOptions, GitPrefetch } from './changeState.ts';
import { listTrackedFiles, listWorkingTree } from './gitListings.ts';
import type { Ignore } from './ignoreRules.ts';
import { applyFilters, applyMaxFilesLimit, buildResultsFromFileSet } from './resultList.ts';
import {
  getPosixRelative,
  isValidIgnorePath,
  posixPathUnderGitRoot,
  toCrawlerExcludeRelativePath,
  toPosix,
} from './rowPaths.ts';

/**
 * The two git listings go on to the change state, where their fingerprints are compared later.
 * Without them that comparison can't be made, and folders are walked again on a timer instead.
 */
export interface CrawlResult {
  fileList: readonly string[];
  /** As git listed them; missing where git was not asked. */
  untracked?: readonly string[];
  deleted?: readonly string[];
}

export interface FullCrawlOptions extends CrawlOptions {
  /** The rules without those that git has applied itself: a tracked file is never ignored by it. */
  ignoreBesideGit: Ignore;
}

export async function crawl(
  options: FullCrawlOptions,
  prefetch?: GitPrefetch,
): Promise<CrawlResult> {
  // Git comes first; undefined from it, not an empty list, is what starts the walk through the
  // folders.
  return (await crawlWithGit(options, prefetch)) ?? (await crawlFolders(options));
}

async function crawlWithGit(
  options: FullCrawlOptions,
  prefetch: GitPrefetch | undefined,
): Promise<CrawlResult | undefined> {
  const { crawlDirectory, cwd, useGitignore, ignoreBesideGit } = options;
  const gitRoot = prefetch?.gitRoot ?? findGitRoot(crawlDirectory);
  if (gitRoot === undefined) return undefined;
  const folder = getPosixRelative(gitRoot, crawlDirectory);
  // A prefetch spares two of the three listings, but only if both are there: a scan whose git call
  // failed may hand over undefined. An empty listing is truthy and counts as an answer.
  const listings =
    prefetch?.untracked && prefetch.deleted
      ? { ...prefetch, tracked: await listTrackedFiles(gitRoot, folder) }
      : await listWorkingTree(gitRoot, folder, useGitignore);
  const { tracked, untracked, deleted } = listings ?? {};
  // One failed listing gives up the whole git way, since a list made from the rest would lack
  // files or show deleted ones.
  if (!tracked || !untracked || !deleted) return undefined;

  // Git still names a deleted file as tracked until the deletion is staged, so these are taken out
  // below.
  const gone = new Set(deleted);
  const prefix = getPosixRelative(cwd, crawlDirectory);
  const roots = [getRealPath(gitRoot), getRealPath(crawlDirectory)] as const;
  const files = new Set<string>();
  for (const listing of [tracked, untracked]) {
    for (const [index, file] of listing.entries()) {
      // Index 0 matches too, so other work gets a turn before each listing and then after every
      // 4,000 rows.
      if (index % ROWS_AT_ONCE === 0) await yieldToOthers();
      if (!gone.has(file)) files.add(posixPathUnderGitRoot(file, folder, prefix, ...roots));
    }
  }
  await yieldToOthers();
  const results = buildResultsFromFileSet(files);
  await yieldToOthers();
  // With no rules beside git's, every file is handed on as already checked; otherwise the set is
  // empty and none is.
  const isChecked = ignoreBesideGit.hasOwnSources ? new Set<string>() : files;
  // The full rules would be wrong here: they would hide a tracked file that .gitignore matches,
  // such as one added by force.
  const fileList = await filterInSteps(results, { ...options, ignore: ignoreBesideGit }, isChecked);
  return { fileList, untracked, deleted };
}

async function crawlFolders(options: FullCrawlOptions): Promise<CrawlResult> {
  const { crawlDirectory, cwd, ignore, maxDepth, maxFiles = Number.POSITIVE_INFINITY } = options;
  const isIgnored = ignore.getDirectoryFilter();
  const prefix = getPosixRelative(cwd, crawlDirectory);
  const crawler = new fdir({
    relativePaths: true,
    suppressErrors: true,
    maxFiles,
    ...(maxDepth !== undefined && { maxDepth }),
    // Cuts off an ignored folder before it is read. Rules see paths relative to cwd with a slash
    // at the end: with the prefix packages, the folder app is tested as packages/app/.
    exclude: (_, folder) => {
      const row = toCrawlerExcludeRelativePath(crawlDirectory, folder);
      return row !== undefined && isIgnored(`${path.posix.join(prefix, row)}/`);
    },
  }).crawl(crawlDirectory);
  // The crawler yields files alone, so folders, empty ones included, come from a second walk that
  // runs beside it.
  const [found, directories] = await Promise.all([
    crawler.withPromise(),
    collectDirectoryRows(options),
  ]);
  const files = found.map(file => path.posix.join(prefix, toPosix(file)));
  const fileList = await filterInSteps(buildResultsFromFileSet(files, directories), options);
  return { fileList };
}

/** All folders, also those without a file. */
export async function collectDirectoryRows(options: CrawlOptions): Promise<string[]> {
  const { crawlDirectory, cwd, ignore, maxFiles = Number.POSITIVE_INFINITY } = options;
  const isIgnored = ignore.getDirectoryFilter();
  const maxDepth = options.maxDepth ?? Number.POSITIVE_INFINITY;
  const rows: string[] = [];
  await visit(crawlDirectory, getPosixRelative(cwd, crawlDirectory), 0);
  return rows;

  async function visit(folder: string, row: string, depth: number): Promise<void> {
    // The limit counts folder rows here, apart from the files; the joint limit is applied after
    // filtering.
    if (rows.length >= maxFiles) return;
    if (row !== '.') {
      const folderRow = `${row}/`;
      // Returning before the push and the descent hides an ignored folder together with everything
      // below it.
      if (!isValidIgnorePath(folderRow) || isIgnored(folderRow)) return;
      rows.push(folderRow);
    }
    // The row is pushed before this check, so folders one level beyond the limit are listed but
    // not opened: with maxDepth 0, those directly in the start folder appear.
    if (depth > maxDepth) return;
    for (const entry of await readFolder(folder)) {
      // A symbolic link is not a directory for a Dirent, so links are not followed and can't lead
      // the walk in circles.
      if (!entry.isDirectory()) continue;
      await visit(path.join(folder, entry.name), path.posix.join(row, entry.name), depth + 1);
    }
  }
}

async function readFolder(folder: string): Promise<Dirent[]> {
  // A folder that can't be read, or has vanished meanwhile, counts as empty and doesn't end the
  // walk.
  return await readdir(folder, { withFileTypes: true }).catch(() => []);
}

/** Testing a hundred thousand files in one go would hold up key presses. */
async function filterInSteps(
  results: readonly string[],
  options: CrawlOptions,
  prevalidatedFiles?: ReadonlySet<string>,
): Promise<readonly string[]> {
  const prefix = getPosixRelative(options.cwd, options.crawlDirectory);
  const kept: string[] = [];
  for (let start = 0; start < results.length; start += ROWS_AT_ONCE) {
    const rows = results.slice(start, start + ROWS_AT_ONCE);
    for (const row of applyFilters(rows, options, prefix, prevalidatedFiles)) kept.push(row);
    await yieldToOthers();
  }
  // Cut only after the filters, so that hidden rows don't use up the limit.
  return applyMaxFilesLimit(kept, options.maxFiles);
}

const ROWS_AT_ONCE = 4_000;
