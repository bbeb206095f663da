/** Where `cp`, `mv` and the like put files, by the names that these have there. */
import { type Dirent, statSync } from 'node:fs';
import { basename, join } from 'node:path';
import { readGitCall } from '../shell/lines/gitOptions.ts';
import {
  getFlagValue,
  getPositionalArgs,
  LISTED_NAME,
  resolvePath,
  UNKNOWN_TEXT,
} from '../shell/lines/lineWords.ts';
import { readStartedPrograms, type StartedProgram } from '../shell/lines/startedPrograms.ts';
import { someBelow } from './folderWalk.ts';
import { isInWorkspace, type PlaceOwner } from './openPlaces.ts';
import { expandPlaces } from './wildcardExpansion.ts';

export interface CopiedFile {
  program: string;
  from: string;
  /** Of a folder, this is where it comes to lie as a whole. */
  to: string;
  isFolder: boolean;
  /** The program leaves what is there already. */
  keepsOthers: boolean;
}

export function findCopiedFiles(programs: readonly StartedProgram[]): CopiedFile[] {
  return programs.flatMap(program => {
    const { name, words } = program;
    if (/^(?:cp|install|ln|mv)$/.test(name)) return findCopies(program);
    const { subcommand } = readGitCall(words.slice(1));
    const isMove = name === 'git' && words[subcommand + 1] === 'mv';
    return isMove ? findCopies({ ...program, name: 'mv', words: words.slice(subcommand + 1) }) : [];
  });
}

/** What goes to a folder for build results or temporary files may soon be deleted there. */
export function putsWorkAway(owner: PlaceOwner, line: string, cwd: string): boolean {
  return findCopiedFiles(readStartedPrograms(line, cwd)).some(
    ({ program, from, to }) =>
      program === 'mv' &&
      isInWorkspace(owner, from) &&
      !isMadeAnew(from, cwd) &&
      (isMadeAnew(to, cwd) || !isInWorkspace(owner, to)),
  );
}

function findCopies({ name, words, place }: StartedProgram): CopiedFile[] {
  // Wildcards and what the shell computes: any name that is there.
  const args = words.slice(1).map(word => word.replace(COMPUTED, '*'));
  const operands = getPositionalArgs(args, WITH_VALUE);
  const named = getFlagValue(args, '-t', '--target-directory', WITH_VALUE);
  const sources = named === undefined && operands.length > 1 ? operands.slice(0, -1) : operands;
  const target = named ?? (operands.length > 1 ? operands.at(-1)! : '.');
  const has = (option: RegExp) => args.some(word => option.test(word));
  if (name === 'install' && has(/^(?:-[a-zA-Z]*d|--directory)/)) return [];
  const keepsOthers =
    has(/^(?:-[a-zA-Z]*[bn]|--(?:backup|no-clobber))/) ||
    (name === 'ln' && !has(/^(?:-[a-zA-Z]*f|--force)/));
  return place.folders.flatMap(folder =>
    (expandPlaces([resolvePath(target, folder)]) ?? []).flatMap(top =>
      sources.flatMap(source => {
        // `cp -r a/. b` copies what is in `a`.
        const isContent = /(?:^|\/)\.{1,2}\/?$/.test(source);
        const found = expandPlaces([resolvePath(source, folder)]) ?? [];
        return found.map(from => ({
          program: name,
          from,
          to: isDirectory(top) && !isContent ? join(top, basename(from)) : top,
          isFolder: isDirectory(from),
          keepsOthers,
        }));
      }),
    ),
  );
}

const COMPUTED = new RegExp(`[${UNKNOWN_TEXT}${LISTED_NAME}]`, 'g');
const WITH_VALUE: ReadonlySet<string> = new Set(
  '-S -g -m -o -t --group --mode --owner --suffix --target-directory'.split(' '),
);

/** The files that get another text. Build results come anew each time. */
export function findOverwrittenFiles(
  copies: readonly CopiedFile[],
  cwd: string,
  hasText: (path: string) => boolean,
): string[] {
  const overwritten: string[] = [];
  const add = (path: string) => {
    if (hasText(path) && !isMadeAnew(path, cwd)) overwritten.push(path);
    return overwritten.length > MAX_NAMED;
  };
  for (const { from, to, isFolder, keepsOthers } of copies) {
    if (keepsOthers || from === to) continue;
    if (!isFolder) add(to);
    else if (isDirectory(to)) {
      someBelow(from, (path: string, entry: Dirent) =>
        entry.isDirectory() ? false : add(`${to}${path.slice(from.length)}`),
      );
    }
  }
  return overwritten;
}

const MAX_NAMED = 20;

/** `rm -rf build` and the next build take away what is in there. */
export function isMadeAnew(path: string, cwd: string): boolean {
  return MADE_ANEW.test(path.startsWith(`${cwd}/`) ? path.slice(cwd.length) : path);
}

const MADE_ANEW =
  /\/(?:build|coverage|dist|node_modules|out|target|te?mp|__pycache__|\.(?:cache|next|nuxt|output|turbo))(?:\/|$)|\.(?:log|out|tmp)$/;

function isDirectory(path: string): boolean {
  try {
    return statSync(path, { throwIfNoEntry: false })?.isDirectory() === true;
  } catch {
    // It is closed to this user, and so to the command.
    return false;
  }
}
