/** Where `cp`, `mv` and the like put files, by the names that these have there. */
import { type Dirent, statSync } from 'node:fs';
import { basename, extname, join } from 'node:path';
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

/**
 * Whether more happens than that a file gets a copy or another place. A text may become a program. And what goes to
 * a folder for build results or temporary files may soon be deleted there.
 */
export function givesOtherMeaning(owner: PlaceOwner, line: string, cwd: string): boolean {
  const putsAway = ({ program, from, to }: CopiedFile) =>
    program === 'mv' &&
    isInWorkspace(owner, from) &&
    !isMadeAnew(from, cwd) &&
    (isMadeAnew(to, cwd) || !isInWorkspace(owner, to));
  return findCopiedFiles(readStartedPrograms(line, cwd)).some(it => makesCode(it) || putsAway(it));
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
  const suffix = has(/^-(?:\w*S|-su)/)
    ? (getFlagValue(args, '-S', '--suffix', WITH_VALUE) ?? '.*')
    : undefined;
  return place.folders.flatMap(folder =>
    (expandPlaces([resolvePath(target, folder)]) ?? []).flatMap(top => {
      const spare = {
        program: name,
        from: top,
        to: `${top}${suffix}`,
        isFolder: false,
        keepsOthers,
      };
      const copies = sources.flatMap(source => {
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
      });
      return suffix === undefined ? copies : [...copies, spare];
    }),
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
function isMadeAnew(path: string, cwd: string): boolean {
  return MADE_ANEW.test(path.startsWith(`${cwd}/`) ? path.slice(cwd.length) : path);
}

const MADE_ANEW =
  /\/(?:build|coverage|dist|node_modules|out|target|te?mp|__pycache__|\.(?:cache|next|nuxt|output|turbo))(?:\/|$)|\.(?:log|out|tmp)$/;

/**
 * Whether a text becomes something that programs run or obey: with `cp notes.md conftest.py`, the next test runs the
 * words of whoever wrote the notes.
 */
function makesCode({ program, from, to, isFolder }: CopiedFile): boolean {
  const kind = getKind(to);
  // Whoever writes to that log, writes to the program.
  if (program === 'ln' && TEXT.test(kind) && !TEXT.test(getKind(from))) return true;
  return (
    !isFolder &&
    kind !== '' &&
    kind !== getKind(from) &&
    !TEXT.test(kind) &&
    !CODE.test(getKind(from))
  );
}

/** `a.js` and `a.js.bak` are of one kind. Without an ending, only some names mean anything. */
function getKind(path: string): string {
  const name = basename(path).replace(SPARE_COPY, '').toLowerCase();
  const ending = extname(name);
  return OBEYED_NAME.test(name) && (ending === '' || ending === '.txt') ? name : ending;
}

/** A star stands for what only the shell knows. */
const OBEYED_NAME =
  /^\.|^[^.]*\*[^.]*$|file$|^(?:configure|gradlew|mvnw)$|^(?:constraints|req(?:uirement)?s).*\.txt$/;
const SPARE_COPY =
  /(?:\.(?:bak|backup|copy|default|dist|example|old|orig|sample|template|tmpl)|~){1,9}$/i;
const TEXT =
  /^\.(?:adoc|csv|diff|err|gif|gz|html?|jpe?g|log|markdown|md|out|patch|pdf|png|rst|svg|te?xt|tgz|tmp|tsv|webp|xml|zip)$/;
const CODE =
  /^\.(?:[cm]?[jt]sx?|bash|c|cc|cpp|cs|css|dart|ex|exs|go|gradle|h|hpp|java|kts?|lua|php|pl|py|r|rb|rs|s[ac]ss|scala|sh|sql|svelte|swift|vue|zsh)$/;

function isDirectory(path: string): boolean {
  try {
    return statSync(path, { throwIfNoEntry: false })?.isDirectory() === true;
  } catch {
    // It is closed to this user, and so to the command.
    return false;
  }
}
