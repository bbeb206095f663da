import { existsSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { findGitFolders, findGitRoot } from '../git/gitFolders.ts';
import { findInnerClone } from '../git/innerClones.ts';
import { hasOwnDrivers, hasOwnPrograms, hasOwnSettings } from '../git/repositoryPrograms.ts';
import { listCommands } from '../shell/commands/commandSafety.ts';
import { splitCommands } from '../shell/commands/commandSplitting.ts';
import { localGitConfigMakesCommandUnsafe } from '../shell/commands/gitConfigRisks.ts';
import { enterGitFolders, readGitCall } from '../shell/lines/gitOptions.ts';
import { getPositionalArgs, resolvePath } from '../shell/lines/lineWords.ts';
import { readStartedPrograms } from '../shell/lines/startedPrograms.ts';
import { findNamedPlaces } from './namedPlaces.ts';

/**
 * Whether git may start hooks and programs of a repository that the line works in. In a folder that
 * nobody trusts, "git status" says nothing of them.
 */
export function mayStartRepositoryPrograms(
  line: string,
  directory: string,
  isMeant: (folder: string) => boolean = () => true,
): boolean {
  const programs = readStartedPrograms(line, directory);
  const placesOf = (names: RegExp) =>
    programs.filter(({ name }) => names.test(name)).flatMap(({ place }) => place.folders);
  // The steps of our own reviews run no hooks and filters, but they fetch.
  if (placesOf(/^(?:tarn|review)$/).some(it => isMeant(it) && hasOwnSettings(it))) return true;
  // GitHub's own program asks git, too.
  const places: Array<string | undefined> = placesOf(/^(?:git|gh)$/);
  if (places.length === 0) return false;
  places.push(...splitCommands(line).flatMap(command => findNamedPlaces(command, directory)));
  return places.some(place => place !== undefined && isMeant(place) && hasOwnPrograms(place));
}

/**
 * Whether git would take checked-in files or an installed package for a repository, with settings that nobody has
 * made here. Git itself keeps a folder called `.git` out of every commit, but not one called `fixture`.
 */
function isBroughtAlong(folder: string): boolean {
  try {
    return findGitFolders(folder).some(
      ({ path, workTree }) => path === workTree || /[\\/]node_modules[\\/]/.test(path),
    );
  } catch {
    return true;
  }
}

/**
 * Whether a repository in a trusted project needs an answer of its own. A fresh clone has no programs, but an unpacked
 * archive may bring a whole `.git` with them.
 */
export function isForeignRepository(
  folder: string,
  project: string,
  readTrust?: (folder: string) => boolean | undefined,
): boolean {
  if (isBroughtAlong(folder)) return true;
  const clone = findInnerClone(project, folder);
  return clone !== undefined && readTrust?.(clone) !== true;
}

/** `git fetch ./clone main` brings the work of others, and after `git switch` the next test would run it. */
export function fetchesFromFolder(line: string, directory: string): boolean {
  return readStartedPrograms(line, directory).some(({ name, words, place }) => {
    const call = readGitCall(words.slice(1));
    const [subcommand, ...args] = words.slice(1 + call.subcommand);
    const [source] = getPositionalArgs(args, new Set(['--depth']));
    if (name !== 'git' || subcommand !== 'fetch' || source === undefined) return false;
    return enterGitFolders(place, call).folders.some(it => existsSync(resolvePath(source, it)));
  });
}

/**
 * Whether git would show files by a program that the user has chosen for all repositories, and that takes its
 * code from this one: a filter `python3 -m x` where strangers have put an `x.py`.
 */
export function showsByForeignCode(
  line: string,
  directory: string,
  isForeign: (folder: string) => boolean = () => true,
): boolean {
  return (
    line.includes('git') &&
    (hasOwnDrivers() || liesApart(directory)) &&
    localGitConfigMakesCommandUnsafe(listCommands(line), directory, isForeign)
  );
}

/** The repository lies in a folder that a file names. */
function liesApart(directory: string): boolean {
  const root = findGitRoot(directory);
  return root !== undefined && statSync(join(root, '.git')).isFile();
}
