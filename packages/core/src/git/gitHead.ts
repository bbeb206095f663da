import { execFileSync } from 'node:child_process';
import { execCommand } from '../utils/process/processRunner.ts';

/**
 * The commit that HEAD names. Blocks until git answers: only for the moment before a command that
 * may move HEAD faster than an answer would come.
 */
export function getGitHeadSync(directory: string): string | undefined {
  try {
    const output = execFileSync('git', HEAD_QUERY, {
      cwd: directory,
      encoding: 'utf8',
      stdio: ['ignore', 'pipe', 'ignore'],
      timeout: TIMEOUT_MS,
      windowsHide: true,
    });
    return output.trim() || undefined;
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
    const { stdout } = await execCommand('git', args, { cwd: directory, timeout: TIMEOUT_MS });
    return stdout.trim();
  } catch {
    return undefined;
  }
}

const HEAD_QUERY = ['rev-parse', 'HEAD'];
const TIMEOUT_MS = 2_000;
