import { statSync } from 'node:fs';
import path from 'node:path';
import ignore, { type Ignore } from 'ignore';
import { readRegularText } from '../utils/files/regularFile.ts';

/** Answers for one pass over many paths; the rule files are looked at once in it. */
export type IsIgnored = (file: string) => boolean;

/** Rules as git reads them: the last one that matches decides. */
export function createRules(base?: Ignore, ...texts: string[]): Ignore {
  const rules = ignore({ ignorecase: FILE_NAMES_IGNORE_CASE });
  if (base) rules.add(base);
  // One by one: in a list each text would count as a single rule.
  for (const text of texts) rules.add(text);
  return rules;
}

/** Changes whenever the file does; empty without a file. */
export function readStamp(file: string): string {
  const status = statSync(file, { throwIfNoEntry: false });
  return status?.isFile() ? `${status.mtimeMs}:${status.size}:${status.ino}` : '';
}

export function readRuleFile(file: string): string {
  try {
    return readRegularText(file).replace(/^\uFEFF/, '');
  } catch {
    // Gone or unreadable since it was found: it rules out nothing.
    return '';
  }
}

/**
 * The form that rules are matched against, or nothing for what lies outside the root. A folder
 * keeps the slash at its end.
 */
export function toRulePath(root: string, file: string): string | undefined {
  const below = file.startsWith(root + path.sep) ? file.slice(root.length + 1) : file;
  const isPlain = below !== '' && !NEEDS_RESOLVING.test(below) && !path.isAbsolute(below);
  // Resolving costs more than matching, and nearly all of many thousand paths are plain.
  const relative = isPlain ? below : path.relative(root, path.resolve(root, file));
  if (relative === '' || NEEDS_RESOLVING.test(relative) || path.isAbsolute(relative)) {
    return undefined;
  }
  const slashed = path.sep === '/' ? relative : relative.replaceAll(path.sep, '/');
  const isFolder = file.endsWith('/') || file.endsWith(path.sep);
  return isFolder && !slashed.endsWith('/') ? `${slashed}/` : slashed;
}

/** Has a part that is empty, "." or "..". */
const NEEDS_RESOLVING = /(^|[\\/])(\.{0,2}[\\/]|\.{1,2}$)/;
const FILE_NAMES_IGNORE_CASE = process.platform === 'win32' || process.platform === 'darwin';
