import { statSync } from 'node:fs';
import path from 'node:path';
import { readRegularText } from '../utils/files/regularFile.ts';
import { IgnoreRuleList } from './ignoreRuleList.ts';

/** Answers for one pass over many paths; the rule files are looked at once in it. */
export type IsIgnored = (file: string) => boolean;

/** Rules as git reads them: the last one that matches decides. */
export function createRules(text: string, base?: IgnoreRuleList, folder?: string): IgnoreRuleList {
  return new IgnoreRuleList(simplifyRules(text), folder, base);
}

// The matcher tries each `**` in all ways, so `a/**/a/**/a/**/b` from a strange project could take years. With
// too many of them, what lies between the last ones is left out: such a rule covers more files, never less.
// An exception would do the same, and is dropped.
function simplifyRules(text: string): string {
  if (text.length <= LONGEST_RULE && !text.includes('**/')) return text;
  return text
    .split('\n')
    .map(line => {
      if (line.length > LONGEST_RULE) return '';
      const pieces = line.split(ANY_FOLDERS);
      if (pieces.length - 1 <= MAX_ANY_FOLDERS) return line;
      if (line.startsWith('!')) return '';
      return [...pieces.slice(0, MAX_ANY_FOLDERS), pieces.at(-1)].join('**/');
    })
    .join('\n');
}

const ANY_FOLDERS = /(?<=^!?|\/)\*\*\//;
const MAX_ANY_FOLDERS = 2;
/** No path is longer, and the matcher fails for all files when one rule is too large for it. */
const LONGEST_RULE = 4_096;

/**
 * The way to ask rules about a path, since time also grows with its folders. Far down, a file counts as if
 * it lay higher up under the same name.
 */
export function isRuledOut(rules: IgnoreRuleList, rulePath: string): boolean {
  if (rulePath.length <= 2 * MAX_FOLDERS) return rules.ignores(rulePath);
  const names = rulePath.split('/');
  const end = names.splice(rulePath.endsWith('/') ? -2 : -1);
  return rules.ignores([...names.slice(0, MAX_FOLDERS), ...end].join('/'));
}

const MAX_FOLDERS = 50;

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
