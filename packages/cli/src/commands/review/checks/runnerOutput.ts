/** What the output of builds and tests says. */
import { isAbsolute, relative } from 'node:path';
import { stripVTControlCharacters } from 'node:util';
import type { WorkspacePackage } from './workspacePackages.ts';

/** The test files that have failed, by what Vitest and its like print. */
export function failingFilesOf(output: string, root: string): string[] {
  const files = new Set<string>();
  for (const match of stripColours(output).matchAll(FAILED_FILE)) {
    const [, sign, tag, path = '', rest = ''] = match;
    if (sign === '❯' && !rest.includes('failed')) continue;
    const named = isAbsolute(path) ? relative(root, path) : path;
    const file = named.replaceAll('\\', '/').replace(/^\.\//, '');
    files.add(tag === undefined ? file : `${tag.trim()}::${file}`);
  }
  return [...files].sort();
}

// Matches ` FAIL  |cli| src/a.test.ts > name` and ` ❯ src/b.test.cts (3 tests | 1 failed)`.
const FAILED_FILE =
  /(?<=^|\s)(FAIL|❯)\s+(?:\|([^|\n]+)\|\s+)?([\w@.:\\/-]+\.(?:test|spec)\.[cm]?[jt]sx?)\b(.*)$/gm;

function stripColours(text: string): string {
  return stripVTControlCharacters(text);
}

/** Members of the workspace that a build could not find, because they are not built yet. */
export function unresolvedWorkspaceDeps(
  output: string,
  packages: readonly Pick<WorkspacePackage, 'name'>[],
): string[] {
  const known = new Set(packages.map(({ name }) => name));
  const names = Array.from(output.matchAll(UNRESOLVED), ([, module, bundled]) => {
    const segments = (module ?? bundled ?? '').split('/');
    return segments.slice(0, segments[0]?.startsWith('@') ? 2 : 1).join('/');
  });
  return [...new Set(names)].filter(name => known.has(name));
}

const UNRESOLVED = /Cannot find module '([^']+)'|Could not resolve "([^"]+)"/g;

/** Beginning and end, with the lines between them that say most. */
export function trimOutput(output: string): string {
  if (output.length <= HEAD_CHARS + TAIL_CHARS) return output;
  const middle = output.slice(HEAD_CHARS, output.length - TAIL_CHARS);
  const kept = middle
    .split('\n')
    .filter(line => TELLING_LINE.test(stripColours(line)))
    .slice(0, MAX_KEPT_LINES)
    .map(line => line.slice(0, MAX_KEPT_CHARS));
  const omitted = `${middle.length} characters omitted`;
  const marker =
    kept.length > 0
      ? `... [${omitted}; module-resolution errors and runner summaries kept] ...\n${kept.join('\n')}`
      : `... [${omitted}] ...`;
  return `${output.slice(0, HEAD_CHARS)}\n\n${marker}\n\n${output.slice(-TAIL_CHARS)}`;
}

const HEAD_CHARS = 4_000;
const TAIL_CHARS = 12_000;
const MAX_KEPT_LINES = 40;
const MAX_KEPT_CHARS = 500;
const TELLING_LINE =
  /Cannot find module '|Could not resolve "|^\s*(?:FAIL|❯.*failed|Tests?:?\s+\d|Test Files?\s+\d|Test Suites:)/;
