/**
 * Language servers don't look at the disk by themselves, so somebody has to tell them what has changed.
 * Watching the tree would cost a handle for each folder all day long; a look before a request costs a
 * few hundredths of a second.
 */
import { stat } from 'node:fs/promises';
import path from 'node:path';
import { setImmediate as yieldToOthers } from 'node:timers/promises';
import { fdir } from 'fdir';
import type { IsIgnored } from '../files/ignoreRules.ts';
import { findForeignTree } from '../git/worktrees/worktreeNames.ts';
import { getExtension } from './languageIds.ts';

/** Changes with every change of the file. */
type Stamp = string;
export type FileSnapshot = ReadonlyMap<string, Stamp>;

/** By the protocol's numbers. */
export const FileChangeType = { Created: 1, Changed: 2, Deleted: 3 } as const;

export interface FileChange {
  path: string;
  type: (typeof FileChangeType)[keyof typeof FileChangeType];
}

export interface ChangedFilesOptions {
  getFolders(): readonly string[];
  /** For one pass over many files. */
  createIgnoreTest(): IsIgnored;
}

export class ChangedFiles {
  private readonly options: ChangedFilesOptions;
  private extensions: ReadonlySet<string> = new Set();
  /** From before the start of any server: what has changed since is news to each. */
  private readonly firstSeen = new Map<string, Stamp>();
  /** Files that git leaves out. Generated code is among them, which other files use. */
  private ignored: ReadonlySet<string> = new Set();
  /** Folders that git leaves out and that hold too much to look at, with what was last seen there. */
  private readonly tooLarge = new Map<string, FileSnapshot>();
  private last: FileSnapshot = new Map();
  private next: Promise<FileSnapshot> | undefined;
  private running: Promise<unknown> = Promise.resolve();

  constructor(options: ChangedFilesOptions) {
    this.options = options;
  }

  /** To be called before a server starts that is for files with these extensions. */
  async cover(extensions: Iterable<string>): Promise<void> {
    const before = this.extensions;
    const added = [...extensions].filter(it => !before.has(it));
    if (added.length === 0) return;
    this.extensions = new Set([...before, ...added]);
    const isFirst = before.size === 0;
    for (const [file, stamp] of await this.look()) {
      if (isFirst || added.includes(getExtension(file))) this.firstSeen.set(file, stamp);
    }
  }

  getFirstSnapshot(): FileSnapshot {
    return this.firstSeen;
  }

  /** The files that people work on. */
  async listOwnFiles(): Promise<string[]> {
    return [...(await this.look()).keys()].filter(file => !this.ignored.has(file));
  }

  /** What the last look has found. */
  listSeen(): string[] {
    return [...this.last.keys()];
  }

  /** One look serves all who ask before it has begun: one that goes on may have missed a change. */
  look(): Promise<FileSnapshot> {
    this.next ??= this.running.then(async () => {
      await yieldToOthers();
      this.next = undefined;
      const run = this.lookNow();
      this.running = run.catch(() => {});
      return run;
    });
    return this.next;
  }

  private async lookNow(): Promise<FileSnapshot> {
    const isIgnored = this.options.createIgnoreTest();
    const found = await Promise.all(
      this.options.getFolders().map(folder => this.listFiles(folder, isIgnored)),
    );
    const ignored = new Set(found.flatMap(it => it.ignored));
    const files = [...new Set([...found.flatMap(it => it.own), ...ignored])];
    const snapshot = new Map([...this.tooLarge.values()].flatMap(seen => [...seen]));
    for (let start = 0; start < files.length; start += FILES_AT_ONCE) {
      const batch = files.slice(start, start + FILES_AT_ONCE);
      const stamps = await Promise.all(batch.map(readStamp));
      for (const [index, file] of batch.entries()) {
        const stamp = stamps[index];
        if (stamp !== undefined) snapshot.set(file, stamp);
      }
    }
    this.ignored = ignored;
    this.last = snapshot;
    return snapshot;
  }

  private async listFiles(
    folder: string,
    isIgnored: IsIgnored,
  ): Promise<{ own: string[]; ignored: string[] }> {
    const ignoredFolders: string[] = [];
    const files = await this.crawl(folder, target => {
      if (!isIgnored(withSeparator(target))) return false;
      ignoredFolders.push(target);
      return true;
    });
    const ignored = files.filter(isIgnored);
    for (const target of ignoredFolders.sort()) {
      if (!this.tooLarge.has(target)) ignored.push(...(await this.listIgnoredFolder(target)));
    }
    return { own: files.filter(file => !isIgnored(file)), ignored };
  }

  /** Generated code is worth a look. The libraries of a whole language are not, before each request. */
  private async listIgnoredFolder(folder: string): Promise<string[]> {
    let folders = 0;
    const files = await this.crawl(folder, () => ++folders > MAX_IGNORED_FOLDERS);
    if (folders <= MAX_IGNORED_FOLDERS && files.length <= MAX_IGNORED_FILES) return files;
    // A server must not take them for deleted.
    const seen = [...this.last].filter(([file]) => file.startsWith(withSeparator(folder)));
    this.tooLarge.set(folder, new Map(seen));
    return [];
  }

  private crawl(folder: string, isLeftOut: (folder: string) => boolean): Promise<string[]> {
    // Linters run the settings that lie beside a file, and nobody has trusted those of a reviewed change.
    const own = findForeignTree(folder);
    return new fdir()
      .withFullPaths()
      .exclude(
        (name, target) =>
          SKIPPED_FOLDERS.has(name) || findForeignTree(target) !== own || isLeftOut(target),
      )
      .filter(file => this.isOfInterest(file))
      .crawl(folder)
      .withPromise();
  }

  private isOfInterest(file: string): boolean {
    return this.extensions.has(getExtension(file)) || PROJECT_FILES.test(path.basename(file));
  }
}

/** Nothing for a file that is gone. */
export async function readStamp(file: string): Promise<Stamp | undefined> {
  const status = await stat(file).catch(() => undefined);
  // The last time can't be set back, as some tools do with the other one.
  return status?.isFile()
    ? `${status.size} ${status.mtimeMs} ${status.ctimeMs} ${status.ino}`
    : undefined;
}

export function compareSnapshots(before: FileSnapshot, now: FileSnapshot): FileChange[] {
  const changes: FileChange[] = [];
  for (const [file, stamp] of now) {
    const old = before.get(file);
    if (old === stamp) continue;
    const type = old === undefined ? FileChangeType.Created : FileChangeType.Changed;
    changes.push({ path: file, type });
  }
  for (const file of before.keys()) {
    if (!now.has(file)) changes.push({ path: file, type: FileChangeType.Deleted });
  }
  return changes;
}

function withSeparator(folder: string): string {
  return folder.endsWith(path.sep) ? folder : folder + path.sep;
}

/** They say how a project is built, so a change in one may concern every file. */
export const PROJECT_FILES =
  /^(?:[jt]sconfig.*\.json|package\.json|deno\.jsonc?|go\.(?:mod|sum|work)|Cargo\.(?:toml|lock)|pyproject\.toml|pyrightconfig\.json|setup\.(?:py|cfg)|requirements.*\.txt|compile_commands\.json|compile_flags\.txt|CMakeLists\.txt|\.clangd|pom\.xml|(?:build|settings)\.gradle(?:\.kts)?|Gemfile|composer\.json|.+\.(?:csproj|fsproj|sln)|mix\.exs|pubspec\.yaml)$/;

const SKIPPED_FOLDERS: ReadonlySet<string> = new Set(['.git', '.hg', '.svn', 'node_modules']);
const FILES_AT_ONCE = 512;
const MAX_IGNORED_FOLDERS = 500;
const MAX_IGNORED_FILES = 2_000;
