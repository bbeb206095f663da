/**
 * What git shows where a command names no file: `git log -p` prints the changes of all, also of those that lie
 * no more in the folder.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { findGitFolders } from '../git/gitFolders.ts';
import { findRepositoryPrograms } from '../git/repositoryPrograms.ts';
import { listGit, readGit } from '../git/strictGit.ts';
import { getUsedKeys, hideUsedKeys } from '../secrets/usedKeys.ts';
import { LISTED_NAME, resolvePath, UNKNOWN_TEXT } from '../shell/lines/lineWords.ts';
import type { GitReading } from './shellOperations/operations.ts';

/** Absolute. Nothing when it may be any file. */
export function listFilesOfGit(folder: string, reading: GitReading): string[] | undefined {
  if (known.size === 0) setTimeout(() => known.clear(), REMEMBERED_MS).unref();
  const key = JSON.stringify([folder, reading]);
  if (!known.has(key)) known.set(key, findFiles(folder, reading));
  return known.get(key);
}

/** Each rule asks for the same command, and so does the text of a question. */
const known = new Map<string, string[] | undefined>();
const REMEMBERED_MS = 1_000;

function findFiles(folder: string, reading: GitReading): string[] | undefined {
  if (reading.isElsewhere) return undefined;
  const [repository, ...others] = findGitFolders(folder);
  if (!repository) return [];
  const names =
    others.length === 0 && !startsPrograms(folder) ? listNames(folder, reading) : undefined;
  return names && [...new Set(names)].map(name => join(repository.workTree, name));
}

/**
 * Whether a key of the user may be in what git prints: the same command tells. One that is not understood may
 * print anything.
 */
export function mayShowUsedKey(folder: string, { subcommand, args, ...reading }: GitReading) {
  if (getUsedKeys().size === 0 || findGitFolders(folder).length === 0) return false;
  const { others, paths } = splitArguments(folder, args);
  if (isSearchOfFiles(subcommand, others)) return false;
  const isKnown =
    reading.isUnchanged &&
    !reading.isElsewhere &&
    !startsPrograms(folder) &&
    /^(?:cat-file|diff|log|show)$/.test(subcommand) &&
    others.every(word => isPlain(word) || /^[\w@][\w./@{}~^-]*:[^\0\x01]+$/.test(word)) &&
    !paths.some(isComputed);
  if (!isKnown) return true;
  const options = subcommand === 'cat-file' ? [] : ['--no-ext-diff', '--no-textconv'];
  const behind = paths.length > 0 ? ['--', ...paths] : [];
  try {
    const query = [subcommand, ...options, ...others, ...behind];
    const shown = readGit(folder, query, LIMITS).toString('utf8');
    return hideUsedKeys(shown) !== shown;
  } catch {
    return true;
  }
}

/** Nobody has allowed the command yet, and a format may check who has signed. */
function startsPrograms(folder: string): boolean {
  const { showingChanges, readingFiles, fetchingObjects } = findRepositoryPrograms(folder, true);
  return showingChanges || readingFiles || fetchingObjects;
}

/** Without a commit, `git grep` searches what is there. */
function isSearchOfFiles(subcommand: string, others: readonly string[]): boolean {
  return subcommand === 'grep' && others.filter(word => !word.startsWith('-')).length < 2;
}

function listNames(folder: string, reading: GitReading): string[] | undefined {
  const { subcommand, args, isUnchanged } = reading;
  const { others, paths } = splitArguments(folder, args);
  if (isSearchOfFiles(subcommand, others)) return [];
  const query = isUnchanged && getQuery(subcommand, others);
  const shown = query && askForNames(folder, query, paths);
  if (shown) return shown;
  // What only its number names is shown whatever stands behind it.
  const isLimited =
    /^(?:diff|grep|log)$/.test(subcommand) &&
    !others.some(word => /^[\da-f]{4,}$/i.test(word)) &&
    !paths.some(isComputed);
  const searched = isLimited && paths.length > 0 ? paths : [':/'];
  const committed = askForNames(folder, WHOLE_HISTORY, searched);
  const staged = listGit(folder, ['ls-files', '-z', '--full-name', '--', ...searched]);
  return committed && staged && [...committed, ...staged];
}

const WHOLE_HISTORY = ['log', '--all', '--reflog', '--full-history', '-m'];

/** Like git, which takes a word for a path when such a file is there. */
function splitArguments(
  folder: string,
  args: readonly string[],
): { others: readonly string[]; paths: readonly string[] } {
  const end = args.indexOf('--');
  if (end >= 0) return { others: args.slice(0, end), paths: args.slice(end + 1) };
  const first = args.findIndex((word, index) => {
    const before = args[index - 1] ?? '';
    // It may be the value of that option.
    if (word.startsWith('-') || (before.startsWith('-') && !PLAIN_OPTION.test(before)))
      return false;
    return /[*?[]/.test(word) || (!isComputed(word) && existsSync(resolvePath(word, folder)));
  });
  if (first < 0) return { others: args, paths: [] };
  return { others: args.slice(0, first), paths: args.slice(first).filter(it => !/^-/.test(it)) };
}

function isComputed(word: string): boolean {
  return word.includes(UNKNOWN_TEXT) || word.includes(LISTED_NAME);
}

/** The same command, where all of its words are understood. */
function getQuery(subcommand: string, words: readonly string[]): string[] | undefined {
  if (!words.every(isPlain)) return undefined;
  const same = words.map((word, index) =>
    word.startsWith('-') || words[index - 1] === '-n' ? word : toCommits(word),
  );
  if (subcommand === 'diff') return ['diff', ...same];
  if (subcommand === 'log') return ['log', ...same];
  // `show` itself would print what is no commit.
  return subcommand === 'show' ? ['log', '--no-walk', '-c', ...same] : undefined;
}

function isPlain(word: string): boolean {
  return PLAIN_OPTION.test(word) || PLAIN_REVISION.test(word);
}

const PLAIN_OPTION =
  /^-(?:\d+|[bnpuw]|U\d+|-(?:all|cached|first-parent|no-color|no-ext-diff|no-merges|oneline|patch|reverse|staged|stat|unified=\d+|(?:after|author|before|format|grep|max-count|pretty|since|until)=[^\0\x01]*))$/;
const PLAIN_REVISION = /^[\w@^][\w./@{}~^-]*$/;

/** Git then fails for anything else, such as the number of a file's text. */
function toCommits(revisions: string): string {
  return revisions.replace(/(?:(?!\.\.).)+/g, revision =>
    /^\.+$/.test(revision) ? revision : `${revision}^{commit}`,
  );
}

function askForNames(
  folder: string,
  [subcommand = '', ...words]: readonly string[],
  paths: readonly string[],
): string[] | undefined {
  const format = subcommand === 'log' ? ['--format='] : [];
  const options = [...words, ...format, '--name-only', '-z', '--no-renames', '--no-relative'];
  const query = ['-c', 'log.showRoot=true', '-c', 'log.follow=false', subcommand, ...options];
  return listGit(folder, [...query, '--', ...paths], LIMITS);
}

const LIMITS = { timeoutMs: 3_000 };
