/** Finds out what a command line does with git and GitHub, without running it. */
import { isAbsolute, relative } from 'node:path';
import { enterGitFolders, namesRepository, readGitCall } from '../shell/lines/gitOptions.ts';
import { readOptions } from '../shell/lines/options.ts';
import {
  readStartedPrograms,
  type StartedProgram,
  type TextRange,
} from '../shell/lines/startedPrograms.ts';

/** Whether a line makes a commit, and whether that is certainly in the repository of the folder. */
export function gitCommitContext(
  command: string,
  directory?: string,
): {
  hasCommit: boolean;
  attributableInCwd: boolean;
} {
  const commits = findCommits(command, directory);
  return { hasCommit: commits.length > 0, attributableInCwd: commits.some(it => it.isHere) };
}

/** Whether the first commit in the repository of the folder replaces the one before. */
export function isAmendCommit(command: string, directory?: string): boolean {
  const first = findCommits(command, directory).find(it => it.isHere);
  return first?.words.some(word => /^--am(?:e|en|end)?(?:=|$)/.test(word)) ?? false;
}

/**
 * The first commit that is certainly made in the repository of the folder. A text that a shell reads
 * anew has no place in the line.
 */
export function findAttributableCommitSegment(
  command: string,
  directory?: string,
): TextRange | null {
  return findCommits(command, directory).find(it => it.isHere)?.range ?? null;
}

/** Where a pull request is opened, in whichever folder. */
export function findGhPrCreateSegment(command: string): TextRange | null {
  return findNewPullRequest(command)?.range ?? null;
}

export function opensPullRequest(command: string): boolean {
  return findNewPullRequest(command) !== undefined;
}

/** The folder whose current branch the new pull request is of. Nothing when it may be another branch. */
export function findPullRequestFolder(command: string, directory: string): string | undefined {
  const { words = [], place } = findNewPullRequest(command, directory) ?? {};
  const isOther = words.some(word => /^(?:--(?:repo|head)(?:=|$)|-[RH])/.test(word));
  return isOther || place?.isUnknown || place?.folders.length !== 1 ? undefined : place.folders[0];
}

function findNewPullRequest(command: string, directory?: string): StartedProgram | undefined {
  if (!/gh/i.test(command)) return undefined;
  return readStartedPrograms(command, directory).find(({ name, words }) => {
    if (name !== 'gh') return false;
    const [group, action = ''] = words.slice(readOptions(words, 1, GH_OPTIONS_WITH_VALUE).end);
    return group === 'pr' && /^(?:create|new)$/.test(action);
  });
}

const GH_OPTIONS_WITH_VALUE: ReadonlySet<string> = new Set(['--repo', '-R', '--hostname']);

/** `isHere`: for certain in the repository of the folder, or in a folder below it. */
function findCommits(
  command: string,
  directory = '.',
): Array<StartedProgram & { isHere: boolean }> {
  if (!/commit/.test(command)) return [];
  return readStartedPrograms(command, directory).flatMap(program => {
    const args = program.words.slice(1);
    const call = readGitCall(args);
    if (program.name !== 'git' || args[call.subcommand] !== 'commit') return [];
    const { folders, isUnknown } = enterGitFolders(program.place, call);
    const isHere =
      !isUnknown && !namesRepository(call) && folders.every(it => liesIn(directory, it));
    return [{ ...program, isHere }];
  });
}

function liesIn(directory: string, folder: string): boolean {
  const path = relative(directory, folder);
  return !/^\.\.(?:[/\\]|$)/.test(path) && !isAbsolute(path);
}

/**
 * Estimates how many characters a commit has changed in each file, from what `--numstat` prints.
 */
export function parseNumstat(numstatOutput: string): Map<string, number> {
  const sizes = new Map<string, number>();
  for (const line of numstatOutput.split('\n')) {
    const [, added = '', removed = '', written = ''] = /^(\d+|-)\t(\d+|-)\t(.+)$/.exec(line) ?? [];
    if (!written) continue;
    // A renamed file counts under its new name.
    const joined = written.trim().replace(/\{[^{}]* => ([^{}]*)\}/g, '$1');
    const path = joined.slice(joined.includes(' => ') ? joined.indexOf(' => ') + 4 : 0);
    const isBinary = added === '-' && removed === '-';
    const size = isBinary
      ? BINARY_FILE_CHARACTERS
      : (Number(added) + Number(removed)) * CHARACTERS_PER_LINE;
    if (Number.isFinite(size)) sizes.set(path.replaceAll('//', '/'), size);
  }
  return sizes;
}

const BINARY_FILE_CHARACTERS = 1_024;
const CHARACTERS_PER_LINE = 40;
