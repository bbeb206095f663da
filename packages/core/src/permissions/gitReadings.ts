/**
 * What git shows where a command names no file: `git log -p` prints the changes of all, also of those that lie
 * no more in the folder.
 */
import { existsSync, statSync } from 'node:fs';
import { join, relative, sep } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { findGitFolders } from '../git/gitFolders.ts';
import { findRepositoryPrograms } from '../git/repositoryPrograms.ts';
import { readAsUser } from '../git/strictGit.ts';
import { getUsedKeys, hideUsedKeys } from '../secrets/usedKeys.ts';
import { enterGitFolders, readGitCall } from '../shell/lines/gitOptions.ts';
import { LISTED_NAME, resolvePath, UNKNOWN_TEXT } from '../shell/lines/lineWords.ts';
import { readStartedPrograms } from '../shell/lines/startedPrograms.ts';
import { getRealPath } from '../utils/paths/paths.ts';
import { answerOnce } from './answerOnce.ts';
import { listHistoryFiles } from './gitHistoryFiles.ts';
import type { GitReading } from './shellOperations/operations.ts';

/**
 * Absolute. Nothing when it may be any file, also where git takes too long to tell. `mayMatter` says whether a
 * rule is about anything in that work tree.
 */
export function listFilesOfGit(
  folder: string,
  reading: GitReading,
  mayMatter: (workTree: string) => boolean,
): Promise<readonly string[] | undefined> {
  if (reading.isElsewhere) return Promise.resolve(undefined);
  const [repository, ...others] = findGitFolders(folder);
  if (!repository) return Promise.resolve([]);
  const { path, workTree } = repository;
  const isRelevant = mayMatter(workTree);
  return answerOnce(['files', folder, reading, isRelevant, getLastMove(path)], async () => {
    // By its settings, a repository may also show what lies elsewhere.
    if (others.length > 0 || startsPrograms(folder)) return undefined;
    const names = isRelevant ? await listNames(folder, workTree, reading) : [];
    return names && [...new Set(names)].map(name => join(workTree, name));
  });
}

/** Git notes there when it goes to another commit. */
function getLastMove(gitFolder: string): number | undefined {
  return statSync(join(gitFolder, 'logs/HEAD'), { throwIfNoEntry: false })?.mtimeMs;
}

/**
 * Whether a key of the user may be in what git prints: the same command tells. One that is not understood may
 * print anything.
 */
export async function mayShowUsedKey(
  folder: string,
  { subcommand, args, ...reading }: GitReading,
): Promise<boolean> {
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
  const query = [subcommand, ...options, ...others, ...behind];
  return answerOnce(['key', folder, query, getUsedKeys().size], async () => {
    try {
      const shown = await readAsUser(folder, query, LIMITS);
      return hideUsedKeys(shown) !== shown;
    } catch {
      return true;
    }
  });
}

/** The files that `git add .` takes in for the first time. Nothing when git does not tell them in a moment. */
export async function listAddedFiles(line: string, cwd: string): Promise<string[] | undefined> {
  const added: string[] = [];
  for (const { name, words, place } of readStartedPrograms(line, cwd)) {
    const [, ...args] = words;
    const call = readGitCall(args);
    const { subcommand } = call;
    if (name !== 'git' || args[subcommand] !== 'add') continue;
    const given = args.slice(subcommand + 1);
    // It takes in only what git knows.
    if (given.some(word => /^(?:-\w*u|--update$)/.test(word))) continue;
    const operands = given.filter(word => !word.startsWith('-'));
    const isKnown = operands.length > 0 && !operands.some(isComputed);
    const { folders } = enterGitFolders(place, call);
    for (const folder of folders.filter(it => findGitFolders(it).length > 0)) {
      const query = ['ls-files', '-z', '--others', '--exclude-standard', '--'];
      const names = await listGit(folder, [...query, ...(isKnown ? operands : [':/'])]);
      if (!names) return undefined;
      added.push(...names.map(it => join(folder, it)));
    }
  }
  return added;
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

async function listNames(
  folder: string,
  workTree: string,
  { subcommand, args, isUnchanged, storedFiles }: GitReading,
): Promise<readonly string[] | undefined> {
  const { others, paths } = splitArguments(folder, args);
  if (isSearchOfFiles(subcommand, others)) return [];
  // `git cat-file -p HEAD:a.txt` names its file.
  if (subcommand === 'cat-file' && others.every(word => /^-p$|^[\w@][^\0\x01]*:/.test(word)))
    return [];
  // What is in submodules, only their own repositories know.
  if (others.some(word => /^--sub/.test(word))) return undefined;
  const query = isUnchanged && getQuery(subcommand, others);
  const answer = query ? askForNames(folder, query, paths) : Promise.resolve(undefined);
  const isLate = sleep(HEAD_START_MS, false, { ref: false });
  const isQuick = await Promise.race([answer.then(names => names !== undefined), isLate]);
  // Where git takes its time, both are looked for at once.
  const history = isQuick ? undefined : listHistoryFiles(workTree);
  const shown = await answer;
  if (shown) return shown;
  // What only its number names is shown whatever stands behind it.
  const isLimited =
    paths.length > 0 &&
    /^(?:diff|grep|log)$/.test(subcommand) &&
    !others.some(word => /^(?:[\da-f]{4,}|--f(?:o\w*|ull-diff))$/i.test(word)) &&
    paths.every(path => PLAIN_PATH.test(path));
  const known = await history;
  const stored = storedFiles ? ['--cached', '--others'] : [];
  if (storedFiles === 'usual') stored.push('--exclude-standard');
  const staged = await listGit(workTree, ['ls-files', '-z', ...stored]);
  if (!known || !staged) return undefined;
  const names = [...known, ...staged];
  if (!isLimited) return names;
  const tops = paths.map(path => relative(workTree, resolvePath(path, getRealPath(folder))));
  return names.filter(name =>
    tops.some(top => top === '' || `${name}/`.startsWith(`${top.replaceAll(sep, '/')}/`)),
  );
}

const HEAD_START_MS = 200;

/** Without the signs that git reads as a pattern. */
const PLAIN_PATH = /^[\w./@+-]+$/;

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
  /^-(?:\d+|[bnpuw]|U\d+|-(?:all|cached|first-parent|follow|full-diff|no-color|no-ext-diff|no-merges|oneline|patch|reverse|staged|stat|unified=\d+|(?:after|author|before|format|grep|max-count|pretty|since|until)=[^\0\x01]*))$/;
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
): Promise<string[] | undefined> {
  const format = subcommand === 'log' ? ['--format='] : [];
  const options = [...words, ...format, '--name-only', '-z', '--no-renames', '--no-relative'];
  const query = ['-c', 'log.showRoot=true', subcommand, ...options];
  return listGit(folder, [...query, '--', ...paths], LIMITS);
}

/** What git prints with `-z`. Nothing when it fails, or takes its time. */
export async function listGit(
  folder: string,
  query: readonly string[],
  limits = PATIENT_LIMITS,
): Promise<string[] | undefined> {
  try {
    return (await readAsUser(folder, query, limits)).split('\0').filter(Boolean);
  } catch {
    return undefined;
  }
}

/** The user waits for the verdict, and all that git has printed is looked through at once. */
const LIMITS = { timeoutMs: 1_000, maxOutputBytes: 32 * 1024 * 1024 };
/** Where nothing else tells it. On a busy machine the simplest call takes more than a second, and a question longer. */
const PATIENT_LIMITS = { ...LIMITS, timeoutMs: 10_000 };
