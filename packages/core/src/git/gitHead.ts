import { join } from 'node:path';
import { openNoFollow } from '../utils/files/fileIdentity.ts';
import { startGit, startGitSync } from './gitRunner.ts';
import { isCommitId, isValidRefName } from './refNames.ts';

export type GitHead = { type: 'branch'; name: string } | { type: 'detached'; name: string };

/** What is checked out, read from a git directory without starting git. */
export async function readGitHead(gitFolder: string): Promise<GitHead | undefined> {
  const line = (await readFirstLineNoFollow(join(gitFolder, 'HEAD')))?.trim() ?? '';
  if (!line.startsWith('ref:'))
    return isCommitId(line) ? { type: 'detached', name: line } : undefined;
  const name = /^refs\/heads\/(.*)$/.exec(line.slice('ref:'.length).trim())?.[1];
  return name !== undefined && isValidRefName(name) ? { type: 'branch', name } : undefined;
}

/** Nothing for a link, and for whatever can't be read. */
export async function readFirstLineNoFollow(path: string): Promise<string | undefined> {
  try {
    const file = await openNoFollow(path);
    try {
      const buffer = Buffer.alloc(MAX_GIT_METADATA_BYTES);
      const { bytesRead } = await file.read(buffer, 0, buffer.length, 0);
      return buffer.toString('utf8', 0, bytesRead).split('\n', 1)[0];
    } finally {
      await file.close();
    }
  } catch {
    return undefined;
  }
}

const MAX_GIT_METADATA_BYTES = 64 * 1_024;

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
