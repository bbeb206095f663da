import {
  type GitLogEntry,
  LOG_FIELD_COUNT,
  LOG_FORMAT,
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

const DEFAULT_LOG_LIMIT = 50;
const MAX_LOG_LIMIT = 200;
