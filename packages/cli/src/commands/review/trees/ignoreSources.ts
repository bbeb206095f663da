/** Whether git ignores a path, and who has said so: the repository, or only the tools of the review. */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { isAbsolute, join } from 'node:path';
import { startGitForBytes } from '@tarn-code/core/git/gitRunner';
import { gitOpts, listGit } from '@tarn-code/core/git/strictGit';
import { readMember } from '@tarn-code/core/utils/json/members';

export interface IgnoreRule {
  /** The file that holds the rule, as git prints it. */
  source: string;
  pattern: string;
}

/** What reviews install and build counts as ignored everywhere, and the user's own list does not count. */
export function pipelineExcludeArgs(): string[] {
  excludes ??= { path: writeExcludes() };
  return excludes.path === undefined ? [] : ['-c', `core.excludesFile=${excludes.path}`];
}

let excludes: { path: string | undefined } | undefined;

function writeExcludes(): string | undefined {
  try {
    const folder = mkdtempSync(join(tmpdir(), 'tarn-review-excludes-'));
    process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
    const path = join(folder, 'excludes');
    writeFileSync(path, 'node_modules/\ndist/\n', { flag: 'wx', mode: 0o600 });
    return path.replaceAll('\\', '/');
  } catch {
    return undefined;
  }
}

/** By path. Nothing when git could not answer. */
export function ignoreSourcesOf(
  directory: string,
  paths: readonly string[],
): Map<string, IgnoreRule> | undefined {
  const query = [...pipelineExcludeArgs(), 'check-ignore', '-z', '-v', '--stdin'];
  const input = paths.map(path => `${path}\0`).join('');
  let output = '';
  try {
    output = startGitForBytes(directory, query, { ...gitOpts(), input }).toString('utf8');
  } catch (error) {
    // Git ends this way when it ignores none of them.
    if (readMember(error, 'status') !== 1) return undefined;
  }
  const fields = output.split('\0');
  const rules = new Map<string, IgnoreRule>();
  for (let index = 0; index + 3 < fields.length; index += 4) {
    const [source = '', , pattern = '', path = ''] = fields.slice(index, index + 4);
    rules.set(path, { source, pattern });
  }
  return rules;
}

/** Those that belong to the repository. */
export function trackedIgnoreSources(
  directory: string,
  sources: readonly string[],
): ReadonlySet<string> {
  const own = sources.filter(
    source => source !== '' && !isAbsolute(source) && !source.split('/').includes('..'),
  );
  if (own.length === 0) return new Set();
  return new Set(listGit(directory, ['--literal-pathspecs', 'ls-files', '-z', '--', ...own]));
}

/** By the repository's own rules, or because reviews make such files. */
export function isIgnoredByIntent(directory: string, path: string): boolean {
  const source = ignoreSourcesOf(directory, [path])?.get(path)?.source;
  if (source === undefined) return false;
  const isOurs = pipelineExcludeArgs().some(argument => argument.endsWith(`=${source}`));
  return isOurs || trackedIgnoreSources(directory, [source]).has(source);
}
