import { startGit, startGitSync } from './gitRunner.ts';

/**
 * The commit that HEAD names. Blocks until git answers: only for the moment before a command that
 * may move HEAD faster than an answer would come.
 */
export function getGitHeadSync(directory: string): string | undefined {
  try {
    return startGitSync(directory, HEAD_QUERY, { timeoutMs: TIMEOUT_MS }).trim() || undefined;
  } catch {
    return undefined;
  }
}

export async function getGitHead(directory: string): Promise<string | undefined> {
  return (await askGit(directory, HEAD_QUERY)) || undefined;
}

/** The number that `git rev-list --count …` prints; 0 when git fails. */
export async function runGitCount(directory: string, args: readonly string[]): Promise<number> {
  const output = (await askGit(directory, args)) ?? '';
  return /^[0-9]+$/.test(output) ? Number(output) : 0;
}

async function askGit(directory: string, args: readonly string[]): Promise<string | undefined> {
  try {
    return (await startGit(directory, args, { timeoutMs: TIMEOUT_MS })).trim();
  } catch {
    return undefined;
  }
}

const HEAD_QUERY = ['rev-parse', 'HEAD'];
const TIMEOUT_MS = 2_000;
