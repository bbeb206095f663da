/** Files that git does not look at go with a worktree all the same: a database, an `.env`, a report. */
import { lstat, readdir, readFile, stat, writeFile } from 'node:fs/promises';
import { join, posix, resolve } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { createGitClient } from '../gitClient.ts';
import { WORKTREE_SESSION_FILE } from './worktreeNames.ts';

/** What filters and tools put there while the worktree was made is no work. The list vanishes with it. */
export async function noteIgnoredFiles(worktreePath: string): Promise<void> {
  const files = await listIgnoredFiles(worktreePath);
  if (files.length === 0) return;
  await writeFile(await getListPath(worktreePath), files.join('\0'));
  // The clock of the files is a coarse one, and what is written from now on has to be newer.
  await delay(CLOCK_STEP_MS);
}

const CLOCK_STEP_MS = 20;

/** Relative paths; a folder of which everything is ignored comes as one, with a slash at its end. */
export async function findIgnoredWork(worktreePath: string): Promise<string[]> {
  const listPath = await getListPath(worktreePath);
  const [files, known, noted] = await Promise.all([
    listIgnoredFiles(worktreePath),
    readFile(listPath, 'utf8').catch(() => ''),
    stat(listPath).catch(() => undefined),
  ]);
  const before = new Set(known.split('\0'));
  const found = await Promise.all(
    files.map(file =>
      noted && before.has(file) ? findChangedSince(worktreePath, file, noted.mtimeMs) : [file],
    ),
  );
  return found.flat();
}

/** The files at a path that were made or written later. */
async function findChangedSince(root: string, path: string, time: number): Promise<string[]> {
  const status = await lstat(join(root, path));
  if (!status.isDirectory()) return status.ctimeMs > time ? [path] : [];
  const names = (await readdir(join(root, path))).filter(name => !MADE_ANEW.has(name));
  const found: string[] = [];
  for (const name of names) {
    found.push(...(await findChangedSince(root, posix.join(path, name), time)));
  }
  return found;
}

async function listIgnoredFiles(worktreePath: string): Promise<string[]> {
  const command = ['ls-files', '--others', '--ignored', '--exclude-standard', '--directory', '-z'];
  const output = await createGitClient(worktreePath).raw(command);
  const files = output.split('\0').filter(Boolean);
  const documents = files
    .filter(file => /(?:^|\/)target\/$/.test(file))
    .map(async folder => (await readdir(join(worktreePath, folder))).map(name => folder + name));
  return [...files, ...(await Promise.all(documents)).flat()].filter(
    file => TARGET_DOCUMENT.test(file) || !file.split('/').some(it => MADE_ANEW.has(it)),
  );
}

/** Compilers put none at the top of that folder, but an agent may have written its report there. */
const TARGET_DOCUMENT =
  /^(?:(?!node_modules\/)[^/]+\/)*target\/[^/]+\.(?:csv|docx|md|pdf|txt|xlsx)$/;

async function getListPath(worktreePath: string): Promise<string> {
  const path = await createGitClient(worktreePath).raw(['rev-parse', '--git-path', LIST_NAME]);
  return resolve(worktreePath, path.replace(/\n$/, ''));
}

const LIST_NAME = 'tarn-ignored-files';

/**
 * Packages and caches: a command brings them back. What is built may be what the agent was asked for, except in
 * `target`, which every test run fills.
 */
const MADE_ANEW: ReadonlySet<string> = new Set([
  WORKTREE_SESSION_FILE,
  'node_modules',
  'bower_components',
  '.venv',
  'venv',
  '__pycache__',
  '.tox',
  '.mypy_cache',
  '.pytest_cache',
  '.ruff_cache',
  '.gradle',
  '.next',
  '.nuxt',
  '.turbo',
  '.cache',
  '.parcel-cache',
  '.DS_Store',
  'target',
]);
