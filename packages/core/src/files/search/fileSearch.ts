/** Finds files of the workspace while the user types a part of their name. */
import { createDebugLogger } from '../../log/debugLogger.ts';
import {
  type GitPrefetch,
  getChangeState,
  getStateKey,
  hasFileListChanged,
  noteCheck,
  scanWorkingTreeForChange,
  updateChangeState,
} from './changeState.ts';
import { crawl, type FullCrawlOptions } from './crawl.ts';
import { FzfWorkerHandle, type MatcherOptions } from './fzfWorkerHandle.ts';
import { filter } from './globFilter.ts';
import { loadIgnoreRules } from './ignoreRules.ts';
import { hasGlobSyntax, ResultCache } from './resultCache.ts';

export interface FileSearchOptions {
  /** Where files are looked for, and what the rows are relative to. */
  projectRoot: string;
  useGitignore?: boolean;
  useTarnignore?: boolean;
  customIgnoreFiles?: readonly string[];
  ignoreDirs?: readonly string[];
  maxDepth?: number;
  /** Called when there are other files than at the last search. */
  onListChanged?: () => void;
}

export interface SearchOptions {
  signal?: AbortSignal;
  maxResults?: number;
}

export class FileSearch {
  private readonly options: FileSearchOptions;
  private index: FileIndex | undefined;
  private initializing: Promise<FileIndex> | undefined;
  private refreshing: Promise<void> | undefined;
  /** The last search that is under way; the others wait or are dropped. */
  private running: Promise<unknown> = Promise.resolve();
  private newestSearch = 0;
  private nextFolderCrawl = 0;
  private isDisposed = false;

  constructor(options: FileSearchOptions) {
    this.options = options;
  }

  async initialize(): Promise<void> {
    await this.getIndex();
  }

  /**
   * Rows, the best first. Shows what is known now and looks for changes behind it. Fails with an
   * abort error when the signal says so or a newer search has begun.
   */
  async search(
    pattern: string,
    { signal, maxResults = DEFAULT_MAX_RESULTS }: SearchOptions = {},
  ): Promise<string[]> {
    const number = ++this.newestSearch;
    const index = await this.getIndex();
    this.refreshBehind();
    await this.running;
    signal?.throwIfAborted();
    if (number !== this.newestSearch) throw createOvertakenError();
    const search = index.find(pattern, maxResults, signal);
    this.running = search.catch(() => {});
    const found = await search;
    signal?.throwIfAborted();
    // The file may be a moment old, and its user knows that it is there.
    if (found.length === 0) this.refreshBehind(true);
    return found;
  }

  /** Ends the matcher's thread. */
  dispose(): void {
    this.isDisposed = true;
    this.index?.dispose();
    this.index = undefined;
  }

  private async getIndex(): Promise<FileIndex> {
    if (this.isDisposed) throw new Error('The file search has ended.');
    if (this.index) return this.index;
    this.initializing ??= this.build().finally(() => {
      this.initializing = undefined;
    });
    return await this.initializing;
  }

  private async build(): Promise<FileIndex> {
    const options = this.getCrawlOptions();
    const stateKey = getStateKey(options);
    // Another search of this process may have made the same list a moment ago.
    const known = hasFileListChanged(stateKey, options.crawlDirectory)
      ? undefined
      : getChangeState(stateKey);
    const fileList = known?.fileList ?? (await this.crawl(stateKey, options));
    return this.useIndex(await FileIndex.create(fileList));
  }

  private refreshBehind(isSure = false): void {
    if (isSure && this.refreshing) {
      void this.refreshing.then(() => this.refreshBehind(true));
      return;
    }
    this.refreshing ??= this.refresh(isSure)
      .catch(error => logger.debug('The file list could not be renewed:', error))
      .finally(() => {
        this.refreshing = undefined;
      });
  }

  /** Looks only every few seconds, unless it is sure that something is missing. */
  private async refresh(isSure: boolean): Promise<void> {
    if (this.isDisposed) return;
    const options = this.getCrawlOptions();
    const { crawlDirectory, useGitignore } = options;
    const stateKey = getStateKey(options);
    if (!isSure && !hasFileListChanged(stateKey, crawlDirectory)) return;
    const state = getChangeState(stateKey);
    if (state) {
      noteCheck(stateKey);
      const verdict = await scanWorkingTreeForChange(state, crawlDirectory, useGitignore);
      // Without git only the folders themselves can tell, which may take long.
      const isDue = state.gitRootMtimeMs === undefined && Date.now() > this.nextFolderCrawl;
      if (!verdict.changed && !isDue) return;
      const fileList = await this.crawl(stateKey, options, verdict.prefetch);
      if (!isSameList(fileList, state.fileList)) await this.replaceIndex(fileList);
    } else {
      await this.replaceIndex(await this.crawl(stateKey, options));
    }
  }

  private async crawl(
    stateKey: string,
    options: FullCrawlOptions,
    prefetch?: GitPrefetch,
  ): Promise<readonly string[]> {
    const startedAt = Date.now();
    const { fileList, untracked, deleted } = await crawl(options, prefetch);
    this.nextFolderCrawl = Date.now() + CRAWL_REST_FACTOR * (Date.now() - startedAt);
    updateChangeState(stateKey, options.crawlDirectory, fileList, untracked, deleted);
    return fileList;
  }

  private async replaceIndex(fileList: readonly string[]): Promise<void> {
    const index = await FileIndex.create(fileList);
    // The old matcher first answers what it was asked.
    await this.running;
    this.useIndex(index);
    this.options.onListChanged?.();
  }

  private useIndex(index: FileIndex): FileIndex {
    this.index?.dispose();
    this.index = index;
    if (this.isDisposed) this.dispose();
    return index;
  }

  private getCrawlOptions(): FullCrawlOptions {
    const { projectRoot, useGitignore = true, useTarnignore = true, maxDepth } = this.options;
    const rules = { ...this.options, useGitignore, useTarnignore };
    return {
      crawlDirectory: projectRoot,
      cwd: projectRoot,
      ignore: loadIgnoreRules(rules),
      ignoreBesideGit: loadIgnoreRules({ ...rules, useGitignore: false }),
      useGitignore,
      maxFiles: MAX_FILES,
      ...(maxDepth !== undefined && { maxDepth }),
    };
  }
}

/** One list of rows with what is needed to search it. */
class FileIndex {
  private readonly rows: readonly string[];
  private readonly cache: ResultCache;
  private readonly matcher: FzfWorkerHandle;

  private constructor(rows: readonly string[], matcher: FzfWorkerHandle) {
    this.rows = rows;
    this.cache = new ResultCache(rows);
    this.matcher = matcher;
  }

  static async create(fileList: readonly string[]): Promise<FileIndex> {
    // Among equally good matches the order of the list counts, and short paths are likelier meant.
    const rows = fileList.toSorted((one, other) => one.length - other.length);
    return new FileIndex(rows, await FzfWorkerHandle.create(rows, MATCHER_OPTIONS));
  }

  async find(given: string, maxResults: number, signal?: AbortSignal): Promise<string[]> {
    const pattern = given.replace(/^\.\//, '');
    if (pattern === '') return this.listTop(maxResults);
    const base = this.cache.get(pattern);
    if (base.isExactMatch) return base.files.slice(0, maxResults);
    if (hasGlobSyntax(pattern)) {
      return (await filter(this.rows, pattern, signal)).slice(0, maxResults);
    }
    const found = await this.match(pattern, base.files, Math.max(maxResults, MAX_KEPT_RESULTS));
    return putExactFirst(found, pattern).slice(0, maxResults);
  }

  dispose(): void {
    this.matcher.dispose();
  }

  private async match(pattern: string, base: readonly string[], limit: number): Promise<string[]> {
    if (base !== this.rows) {
      const matcher = await FzfWorkerHandle.create(base, MATCHER_OPTIONS);
      const found = await matcher.find(pattern);
      matcher.dispose();
      this.cache.set(pattern, found);
      return found;
    }
    const found = await this.matcher.find(pattern, limit);
    // A longer pattern can only be looked for in complete results.
    if (found.length < limit) this.cache.set(pattern, found);
    return found;
  }

  /** What lies directly in the folder, its folders first. */
  private listTop(maxResults: number): string[] {
    const top = this.rows.filter(row => row !== '.' && /^[^/]+\/?$/.test(row));
    const byName = (one: string, other: string) => (one < other ? -1 : 1);
    const folders = top.filter(row => row.endsWith('/')).sort(byName);
    const files = top.filter(row => !row.endsWith('/')).sort(byName);
    return [...folders, ...files].slice(0, maxResults);
  }
}

const DEFAULT_MAX_RESULTS = 100;
/** Walking through all folders takes at most this part of the time. */
const CRAWL_REST_FACTOR = 20;
const MAX_FILES = 200_000;
/** More of them would take longer to hand over than to find again. */
const MAX_KEPT_RESULTS = 2_000;
/** Names are matched from their end: the file counts more than the folders before it. */
const MATCHER_OPTIONS: MatcherOptions = {
  fuzzy: 'v1',
  casing: 'case-insensitive',
  forward: false,
};

/** A user who has typed a whole name means that file. */
function putExactFirst(found: string[], pattern: string): string[] {
  const exact = found.find(row => row === pattern || row === `${pattern}/`);
  return exact === undefined ? found : [exact, ...found.filter(row => row !== exact)];
}

function isSameList(one: readonly string[], other: readonly string[]): boolean {
  return one.length === other.length && one.every((row, index) => row === other[index]);
}

function createOvertakenError(): Error {
  return new DOMException('A newer search has begun.', 'AbortError');
}

const logger = createDebugLogger('FILE_SEARCH');
