import fs from 'node:fs';
import path from 'node:path';
import { createDebugLogger } from '../log/debugLogger.ts';
import { getErrorMessage, hasErrorCode } from '../utils/errors/errors.ts';
import { noteOpenedFolder } from '../utils/paths/networkShares.ts';
import { isResolvedPathWithinDirectory } from '../utils/paths/paths.ts';
import { directoryKinds, PathCache } from './pathCaches.ts';

export interface RootDirectories {
  /** The primary directory first. */
  directories: readonly string[];
  /** Those that can't be removed. */
  initialDirectories: readonly string[];
}

/** The folders that a session may work in: its own, and those the user added. */
export class WorkspaceContext {
  private directories: ReadonlySet<string>;
  private initialDirectories: ReadonlySet<string>;
  private readonly resolvedPathCache = new PathCache<string>();
  private readonly listeners = new Set<() => void>();

  constructor(primaryDirectory: string) {
    const { directories, initialDirectories } =
      WorkspaceContext.resolveRootDirectories(primaryDirectory);
    this.directories = new Set(directories);
    this.initialDirectories = new Set(initialDirectories);
    for (const directory of directories) noteOpenedFolder(directory);
  }

  static resolveAndValidateDir(directory: string, baseDirectory = ''): string {
    const absolute = path.resolve(baseDirectory, directory);
    const status = fs.statSync(absolute, { throwIfNoEntry: false });
    if (!status) throw new Error(`Directory does not exist: ${absolute}`);
    if (!status.isDirectory()) throw new Error(`Path is not a directory: ${absolute}`);
    return fs.realpathSync.native(absolute);
  }

  static resolveRootDirectories(
    primaryDirectory: string,
    additionalDirectories: readonly string[] = [],
  ): RootDirectories {
    const primary = WorkspaceContext.resolveAndValidateDir(primaryDirectory);
    const additional = additionalDirectories.map(it => WorkspaceContext.resolveAndValidateDir(it));
    return { directories: [...new Set([primary, ...additional])], initialDirectories: [primary] };
  }

  getDirectories(): string[] {
    return [...this.directories];
  }

  getInitialDirectories(): string[] {
    return [...this.initialDirectories];
  }

  isInitialDirectory(directory: string): boolean {
    return this.initialDirectories.has(resolveOrAbsolute(directory));
  }

  addDirectory(directory: string, baseDirectory?: string): void {
    let resolved: string;
    try {
      resolved = WorkspaceContext.resolveAndValidateDir(directory, baseDirectory);
    } catch (error) {
      debugLogger.warn(`Skipping unreadable directory: ${directory} (${getErrorMessage(error)})`);
      return;
    }
    this.replaceRoots([...this.directories, resolved], this.initialDirectories);
  }

  /** False for a folder that can't be removed or wasn't there. */
  removeDirectory(directory: string): boolean {
    const resolved = resolveOrAbsolute(directory);
    if (this.initialDirectories.has(resolved)) {
      debugLogger.warn(`Cannot remove initial directory: ${resolved}`);
      return false;
    }
    if (!this.directories.has(resolved)) return false;
    const remaining = this.getDirectories().filter(it => it !== resolved);
    this.replaceRoots(remaining, this.initialDirectories);
    return true;
  }

  setDirectories(directories: readonly string[]): void {
    const resolved = directories.map(it => WorkspaceContext.resolveAndValidateDir(it));
    this.replaceRoots(resolved, this.initialDirectories);
  }

  /** Moves the session to other folders. Those that the user added stay. */
  applyRootDirectories({ directories, initialDirectories }: RootDirectories): void {
    const added = this.getDirectories().filter(it => !this.initialDirectories.has(it));
    this.resolvedPathCache.clear();
    this.replaceRoots([...directories, ...added], initialDirectories);
  }

  isPathWithinWorkspace(file: string): boolean {
    try {
      const resolved = this.fullyResolvedPath(file);
      return this.getDirectories().some(root => isResolvedPathWithinDirectory(resolved, root));
    } catch {
      // What can't be resolved, such as a link that leads to itself, can't be vouched for.
      return false;
    }
  }

  /** Without symbolic links, also for a path that doesn't exist yet. */
  fullyResolvedPath(file: string): string {
    return this.resolvedPathCache.remember(file, () => resolveMissingPath(path.resolve(file)));
  }

  /**
   * Every command can replace a file by a link to somewhere else. So what was learned about paths
   * holds for one batch of tool calls and not beyond a command.
   */
  clearPathCache(): void {
    this.resolvedPathCache.clear();
    directoryKinds.clear();
  }

  /** Gives back the function that ends the subscription. */
  onDirectoriesChanged(listener: () => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  private replaceRoots(directories: Iterable<string>, initialDirectories: Iterable<string>): void {
    const before = [this.directories, this.initialDirectories] as const;
    this.directories = new Set(directories);
    this.initialDirectories = new Set(initialDirectories);
    for (const directory of this.directories) noteOpenedFolder(directory);
    if (isSameSet(before[0], this.directories) && isSameSet(before[1], this.initialDirectories)) {
      return;
    }
    this.notifyDirectoriesChanged();
  }

  private notifyDirectoriesChanged(): void {
    for (const listener of [...this.listeners]) {
      try {
        listener();
      } catch (error) {
        debugLogger.error('A listener for workspace folders failed:', error);
      }
    }
  }
}

/** A folder that is gone can still be named by its path. */
function resolveOrAbsolute(directory: string): string {
  try {
    return WorkspaceContext.resolveAndValidateDir(directory);
  } catch {
    return path.resolve(directory);
  }
}

/**
 * The real path of what exists, with the missing names behind it. A link whose target is missing
 * counts as its target: that is where a write through it would create the file.
 */
function resolveMissingPath(file: string): string {
  try {
    return fs.realpathSync.native(file);
  } catch (error) {
    if (!hasErrorCode(error, 'ENOENT', 'ENOTDIR')) throw error;
  }
  const folder = path.dirname(file);
  if (folder === file) return file;
  const realFolder = resolveMissingPath(folder);
  const resolved = path.join(realFolder, path.basename(file));
  const target = readLink(resolved);
  return target === undefined ? resolved : resolveMissingPath(path.resolve(realFolder, target));
}

function readLink(file: string): string | undefined {
  try {
    return fs.readlinkSync(file);
  } catch {
    return undefined;
  }
}

function isSameSet(one: ReadonlySet<string>, other: ReadonlySet<string>): boolean {
  return one.size === other.size && [...one].every(it => other.has(it));
}

const debugLogger = createDebugLogger('WORKSPACE');
