import {
  type DiffTotals,
  type GitLogEntry,
  LOG_FIELD_COUNT,
  LOG_FORMAT,
  type NumstatEntry,
  parseGitNumstat,
  parseLogFields,
  splitPieces,
} from './diffParser.ts';
import { findGitRoot } from './gitFolders.ts';
import { type GitReadOptions, runGit } from './gitRunner.ts';

export interface GitLogOptions extends GitReadOptions {
  limit?: number;
  skip?: number;
  /** Such as `main..feature`. One that git could take for an option is ignored. */
  range?: string;
}

export interface GitLogPage {
  /** Newest first. */
  entries: GitLogEntry[];
  /** There are older commits. */
  hasMore: boolean;
}

/** Null when the history can't be read; an empty page when there is none yet. */
export async function fetchGitLog(
  directory: string,
  { limit = DEFAULT_LOG_LIMIT, skip = 0, range, ...options }: GitLogOptions = {},
): Promise<GitLogPage | null> {
  const root = findGitRoot(directory);
  if (root === undefined) return null;
  const count = Math.min(MAX_LOG_LIMIT, Math.max(1, limit));
  const isUsable = range !== undefined && /^(?!-|\.\.)[\w./~^-]+$/.test(range);
  const output = await runGit(
    [
      '--no-optional-locks',
      'log',
      '-z',
      `--format=${LOG_FORMAT}`,
      '-n',
      `${count + 1}`,
      ...(skip > 0 ? ['--skip', `${skip}`] : []),
      ...(isUsable ? [range, '--'] : []),
    ],
    root,
    options,
  );
  if (output === null) {
    const head = await runGit(['rev-parse', '--verify', 'HEAD'], root, options);
    return head === null ? { entries: [], hasMore: false } : null;
  }
  const pieces = splitPieces(output);
  const found = Math.floor(pieces.length / LOG_FIELD_COUNT);
  const entries = Array.from({ length: Math.min(found, count) }, (_, index) =>
    parseLogFields(pieces.slice(index * LOG_FIELD_COUNT, (index + 1) * LOG_FIELD_COUNT)),
  );
  return { entries: entries.filter(entry => entry !== null), hasMore: found > count };
}

export interface GitCommitDetail extends GitLogEntry, DiffTotals {
  /** What stands below the subject. */
  body: string;
  /** The first ones, compared with the first parent. */
  files: Array<Pick<NumstatEntry, 'path' | 'added' | 'removed' | 'isBinary'>>;
  hiddenCount: number;
}

/** Null when there is no such commit. */
export async function fetchGitCommitDetail(
  directory: string,
  sha: string,
  options?: GitReadOptions,
): Promise<GitCommitDetail | null> {
  const root = findGitRoot(directory);
  if (root === undefined || !/^[\da-f]{4,64}$/i.test(sha)) return null;
  const format = `--format=${LOG_FORMAT}%x00%b`;
  const output = await runGit(
    ['--no-optional-locks', 'log', '-1', format, sha, '--'],
    root,
    options,
  );
  const fields = (output ?? '').replace(/\n$/, '').split('\0');
  const body = fields.pop() ?? '';
  const entry = parseLogFields(fields);
  if (!entry) return null;
  const [parent] = entry.parents;
  const compared = parent === undefined ? ['--root', entry.sha] : [parent, entry.sha];
  const numstat = await runGit([...COMMIT_DIFF, ...compared], root, options);
  const { stats, perFileStats } = parseGitNumstat(numstat ?? '');
  const files = [...perFileStats].map(([path, { added, removed, isBinary }]) => ({
    path,
    added,
    removed,
    isBinary,
  }));
  const hiddenCount = Math.max(0, stats.filesCount - files.length);
  return { ...entry, body: body.trimEnd(), files, ...stats, hiddenCount };
}

const COMMIT_DIFF = [
  '--no-optional-locks',
  'diff-tree',
  '--no-commit-id',
  '--no-ext-diff',
  '--no-textconv',
  '-r',
  '-M',
  '-z',
  '--numstat',
] as const;

const DEFAULT_LOG_LIMIT = 50;
const MAX_LOG_LIMIT = 200;
