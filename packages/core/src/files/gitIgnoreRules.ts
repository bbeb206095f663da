/*
 * Tells whether git's ignore rules leave out a file, for a root that may lie inside a larger
 * repository. Each pass starts with look(), whose answer turns a file into a path from the
 * repository's folder and asks the rules of the folder that holds it. Those are built from the top
 * down, each list on its parent's, and are kept between passes until a stamp or a parent changes.
 */
import { existsSync } from 'node:fs';
import path from 'node:path';
import { resolveGitDirFromRoot } from '../git/gitFolders.ts';
import type { IgnoreRuleList } from './ignoreRuleList.ts';
import {
  createRules,
  type IsIgnored,
  isRuledOut,
  readRuleFile,
  readStamp,
  toRulePath,
} from './ignoreRules.ts';

interface FolderRules {
  /**
   * Compared by identity: a new list above makes this entry stale, though its own file is the
   * same.
   */
  parent: IgnoreRuleList;
  stamp: string;
  /** All rules that hold in this folder, those of the folders above included. */
  rules: IgnoreRuleList;
}

/**
 * The `.gitignore` files from the repository's root down to each file. Every folder's rules stand
 * behind those of its parent, in git's order, and nothing below an ignored folder comes back.
 */
export class GitIgnoreRules {
  private readonly root: string;
  private base: { folder: string; excludeFile: string } | undefined;
  private exclude: { stamp: string; rules: IgnoreRuleList } | undefined;
  private readonly folders = new Map<string, FolderRules>();

  constructor(root: string) {
    this.root = root;
  }

  look(): IsIgnored {
    this.base ??= findBase(this.root);
    // With the repository in /repo and the root in /repo/packages/app, the prefix is
    // `packages/app/`, so src/a.ts is judged as packages/app/src/a.ts and the rules of the folders
    // above the root count too.
    const fromBase = path.relative(this.base.folder, this.root).replaceAll(path.sep, '/');
    const prefix = fromBase && `${fromBase}/`;
    // Lives for one pass, so each folder's stamp is read once in it, and a changed rule file shows
    // in the next.
    const seen = new Map<string, IgnoreRuleList>();
    return file => {
      const belowRoot = toRulePath(this.root, file);
      if (belowRoot === undefined) return false;
      const rulePath = prefix + belowRoot;
      if (GIT_FOLDER.test(rulePath)) return true;
      return isRuledOut(this.rulesOf(path.posix.dirname(rulePath), seen), rulePath);
    };
  }

  /**
   * Needed when the repository's place may have changed, as look() searches for it only once.
   */
  clear(): void {
    this.base = undefined;
    this.exclude = undefined;
    this.folders.clear();
  }

  private rulesOf(folder: string, seen: Map<string, IgnoreRuleList>): IgnoreRuleList {
    const known = seen.get(folder);
    if (known) return known;
    const isTop = folder === '.';
    const parent = isTop ? this.excludeRules() : this.rulesOf(path.posix.dirname(folder), seen);
    // The slash has the folder judged as a folder, so that rules like `dist/` fit. An ignored one
    // passes on its parent's rules, and its own .gitignore is not read.
    const rules =
      !isTop && isRuledOut(parent, `${folder}/`) ? parent : this.readFolder(folder, parent);
    seen.set(folder, rules);
    return rules;
  }

  private readFolder(folder: string, parent: IgnoreRuleList): IgnoreRuleList {
    const file = path.join(this.base?.folder ?? this.root, folder, '.gitignore');
    const stamp = readStamp(file);
    const cached = this.folders.get(folder);
    if (cached?.stamp === stamp && cached.parent === parent) return cached.rules;
    // Without a .gitignore the parent's list itself is handed down, which adds no layer to search.
    const rules = stamp
      ? createRules(readRuleFile(file), parent, folder === '.' ? '' : `${folder}/`)
      : parent;
    this.folders.set(folder, { parent, stamp, rules });
    return rules;
  }

  private excludeRules(): IgnoreRuleList {
    const file = this.base?.excludeFile ?? '';
    const stamp = file && readStamp(file);
    if (this.exclude?.stamp !== stamp) {
      this.exclude = { stamp, rules: createRules(stamp ? readRuleFile(file) : '') };
    }
    return this.exclude.rules;
  }
}

function findBase(root: string): { folder: string; excludeFile: string } {
  // Climbs until a folder has a .git entry. At the top of the disk dirname gives the same folder
  // again, which ends the search with the root as its own base.
  for (let folder = root; ; folder = path.dirname(folder)) {
    const gitPath = path.join(folder, '.git');
    if (existsSync(gitPath)) {
      return { folder, excludeFile: path.join(findCommonGitDir(folder), 'info', 'exclude') };
    }
    if (folder === path.dirname(folder)) return { folder: root, excludeFile: '' };
  }
}

/**
 * A linked worktree's git folder names the shared one in commondir: `../..` from
 * /repo/.git/worktrees/x leads to /repo/.git, whose info/exclude holds for all worktrees.
 */
function findCommonGitDir(root: string): string {
  const gitDir = resolveGitDirFromRoot(root) ?? path.join(root, '.git');
  return path.resolve(gitDir, readRuleFile(path.join(gitDir, 'commondir')).trim());
}

/**
 * Fits .git only as a whole part of the path, so .gitignore and .github are left to the rules.
 */
const GIT_FOLDER = /(^|\/)\.git(\/|$)/;
