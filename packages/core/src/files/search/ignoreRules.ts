import { createHash } from 'node:crypto';
import path from 'node:path';
import { normalizeTarnCustomIgnoreFileNames, TARN_IGNORE_FILE_NAME } from '../ignoreFileNames.ts';
import { createRules, isRuledOut, readRuleFile } from '../ignoreRules.ts';

export interface IgnoreRuleOptions {
  projectRoot: string;
  useGitignore: boolean;
  useTarnignore: boolean;
  customIgnoreFiles?: readonly string[];
  /** Names of folders that are never searched. */
  ignoreDirs?: readonly string[];
}

/** Only the ignore files of the project's root are read: git's own lists know the others. */
export function loadIgnoreRules(options: IgnoreRuleOptions): Ignore {
  const { projectRoot, useGitignore, useTarnignore, customIgnoreFiles, ignoreDirs = [] } = options;
  const rules = new Ignore();
  if (useGitignore) rules.add(readRuleFile(path.join(projectRoot, '.gitignore')));
  if (useTarnignore) {
    const names = normalizeTarnCustomIgnoreFileNames(customIgnoreFiles);
    for (const name of [TARN_IGNORE_FILE_NAME, ...names]) {
      rules.addSource(readRuleFile(path.join(projectRoot, name)));
    }
  }
  if (ignoreDirs.length > 0) rules.hasOwnSources = true;
  return rules.add(['.git', ...ignoreDirs].map(name => (name.endsWith('/') ? name : `${name}/`)));
}

/** Tests a row; true when it is ignored. */
export type RowFilter = (row: string) => boolean;

/** Rules in the form of `.gitignore`, for the rows of a file list. */
export class Ignore {
  private rules = createRules('');
  private readonly fingerprint = createHash('sha256');
  private directoryFilter: RowFilter | undefined;
  /** Whether anything is ruled out that git would list. */
  hasOwnSources = false;

  /** The text of an ignore file, or a list of patterns. */
  add(patterns: string | readonly string[]): this {
    const text = typeof patterns === 'string' ? patterns : patterns.join('\n');
    this.rules = createRules(text, this.rules);
    this.fingerprint.update(JSON.stringify(patterns));
    this.directoryFilter = undefined;
    return this;
  }

  addSource(text: string): this {
    if (/^\s*[^#\s]/m.test(text)) this.hasOwnSources = true;
    return this.add(text);
  }

  /** Changes whenever the rules do. */
  getFingerprint(): string {
    return this.fingerprint.copy().digest('hex');
  }

  /** For rows with a slash at their end. */
  getDirectoryFilter(): RowFilter {
    this.directoryFilter ??= row => isRuledOut(this.rules, row);
    return this.directoryFilter;
  }

  getFileFilter(): RowFilter {
    return row => isRuledOut(this.rules, row);
  }
}
