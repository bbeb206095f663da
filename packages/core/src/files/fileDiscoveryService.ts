import path from 'node:path';
import { GitIgnoreRules } from './gitIgnoreRules.ts';
import type { IsIgnored } from './ignoreRules.ts';
import { TarnIgnoreParser } from './tarnIgnoreParser.ts';

export interface FileFilteringOptions {
  respectGitIgnore?: boolean;
  respectTarnIgnore?: boolean;
  customIgnoreFiles?: readonly string[];
}

export const DEFAULT_FILE_FILTERING_OPTIONS: Required<FileFilteringOptions> = {
  respectGitIgnore: true,
  respectTarnIgnore: true,
  customIgnoreFiles: [],
};

export type IgnoreSides = Pick<FileFilteringOptions, 'respectGitIgnore' | 'respectTarnIgnore'>;

/** Tells which files below one folder the user wants left out. */
export class FileDiscoveryService {
  readonly root: string;
  private readonly gitRules: GitIgnoreRules;
  private readonly tarnRules: TarnIgnoreParser;

  constructor(root: string, options: { customIgnoreFiles?: readonly string[] } = {}) {
    this.root = path.resolve(root);
    this.gitRules = new GitIgnoreRules(this.root);
    this.tarnRules = new TarnIgnoreParser(this.root, options.customIgnoreFiles);
  }

  /**
   * Takes an absolute path or one relative to the root. A folder is written with a separator at its
   * end, since some rules are meant for folders only.
   */
  shouldIgnoreFile(file: string, options?: IgnoreSides): boolean {
    return this.filterFiles([file], options).length === 0;
  }

  filterFiles(files: readonly string[], options?: IgnoreSides): string[] {
    const isIgnored = this.look(options);
    return files.filter(file => !isIgnored(file));
  }

  /** For one pass over many files: the ignore files are looked at once in it. */
  look(options: IgnoreSides = {}): IsIgnored {
    const { respectGitIgnore, respectTarnIgnore } = {
      ...DEFAULT_FILE_FILTERING_OPTIONS,
      ...options,
    };
    const isIgnoredByGit = respectGitIgnore ? this.gitRules.look() : () => false;
    const isIgnoredByTarn = respectTarnIgnore ? this.tarnRules.look() : () => false;
    return file => isIgnoredByGit(file) || isIgnoredByTarn(file);
  }

  clearCache(): void {
    this.gitRules.clear();
    this.tarnRules.clear();
  }
}
