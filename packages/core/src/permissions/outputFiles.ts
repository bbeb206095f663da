/** Files that no output of an allowed command fills unasked. */
import { existsSync, statSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { basename, join, relative } from 'node:path';
import { isBinaryFile } from '../files/content/binaryDetection.ts';
import { findSteeringPlaces } from '../git/repositoryPrograms.ts';
import { splitCommands } from '../shell/commands/commandSplitting.ts';
import { readStartedPrograms } from '../shell/lines/startedPrograms.ts';
import { getRealPath, isSubpath } from '../utils/paths/paths.ts';
import { isAutoModeProtectedWritePath } from './autoMode/protectedWrites.ts';
import { findNamedSteeringBelow } from './autoMode/steeringFiles.ts';
import { canonicalizePath } from './canonicalPaths.ts';
import { isCommandOutput } from './commandOutputs.ts';
import { type CopiedFile, findCopiedFiles } from './copiedFiles.ts';
import { someBelow } from './folderWalk.ts';
import { isLog } from './keptAnswers.ts';
import { findNamedPlaces } from './namedPlaces.ts';
import { isInWorkspace, isOpen, isPlaceOfWork, type PlaceOwner } from './openPlaces.ts';
import { EDIT_TOOLS } from './ruleParser.ts';
import {
  extractShellOperationsAcrossCommand,
  type ShellVirtualOp,
} from './shellOperations/extract.ts';
import { expandWildcards } from './wildcardExpansion.ts';

/**
 * Who allowed `git log *` did not give away what he has written: `git log > src/main.ts`. New files and the
 * logs of earlier runs are free.
 */
export function replacesWork(owner: PlaceOwner, line: string, cwd: string): boolean {
  return extractShellOperationsAcrossCommand(line, cwd)
    .filter(({ isOutput }) => isOutput)
    .flatMap(operation => expandWildcards({ ...operation, cwdUnknown: false }) ?? [operation])
    .some(
      ({ filePath = '' }) =>
        !OWN_OUTPUT.test(filePath) &&
        hasText(filePath) &&
        !isFreeLog(owner, filePath) &&
        !(isLog(filePath) && isCommandOutput(owner, filePath)),
    );
}

/** Who allowed `gcc` did not give away his script `run`: `gcc -o run a.c`. What a compiler has made before is no text. */
export async function replacesTexts(line: string, cwd: string): Promise<boolean> {
  const replaced = extractShellOperationsAcrossCommand(line, cwd)
    .filter(({ virtualTool, isOutput }) => virtualTool === 'write_file' && !isOutput)
    .map(({ filePath = '' }) => filePath)
    .filter(path => !basename(path).includes('.') && hasText(path));
  return (await Promise.all(replaced.map(isBinaryFile))).includes(false);
}

/** In a folder for temporary files, where the next run fills it again. */
export function isFreeLog(owner: PlaceOwner, path: string): boolean {
  return (
    isTemporary(canonicalizePath(path) ?? path) &&
    (OWN_OUTPUT.test(path) || isCommandOutput(owner, path))
  );
}

const OWN_OUTPUT = /\.(?:log|out|tmp)$/;

export function hasText(path: string): boolean {
  try {
    const status = statSync(path, { throwIfNoEntry: false });
    return status?.isFile() === true && status.size > 0;
  } catch {
    return false;
  }
}

/** Who allowed `git log` or `cp` did not allow to fill `~/.bashrc` with it, also by a link to that. */
export function fillsProtectedFile(line: string, cwd: string): boolean {
  const operations = extractShellOperationsAcrossCommand(line, cwd);
  const isLinked = ({ virtualTool, filePath = '' }: ShellVirtualOp) =>
    virtualTool === 'read_file' && isAutoModeProtectedWritePath(filePath);
  if (MAKING_LINKS.test(line) && operations.some(isLinked)) return true;
  if (findCopiedFiles(readStartedPrograms(line, cwd)).some(bringsSteeringFiles)) return true;
  return operations
    .filter(({ virtualTool }) => virtualTool === 'edit' || virtualTool === 'write_file')
    .flatMap(operation => expandWildcards(operation) ?? [operation])
    .some(
      ({ filePath = '', hasWildcards, isOutput, namedLike }) =>
        isAutoModeProtectedWritePath(filePath) ||
        findNames(namedLike).some(name => isAutoModeProtectedWritePath(`${filePath}/${name}`)) ||
        (isOutput && hasWildcards && mayBecomeSteering(filePath)),
    );
}

/** With `mv new tools`, `new/hooks` becomes `tools/hooks`, where git looks for what it runs. */
function bringsSteeringFiles({ from, to }: CopiedFile): boolean {
  const places = findSteeringPlaces(to) ?? [];
  const below = [
    ...places.filter(it => it !== to && isSubpath(to, it)).map(it => relative(to, it)),
    ...findNamedSteeringBelow(to),
  ];
  // An earlier command of the line may make the folder.
  return below.length > 0 && (!existsSync(from) || below.some(it => existsSync(join(from, it))));
}

const MAKING_LINKS = /\bln\b|^(?=(.*?\bcp\b))\1.*\s-(?:\w*[ls]|-[ls])/s;

function findNames(filePath: string | undefined): string[] {
  if (filePath === undefined) return [];
  const found = expandWildcards({ virtualTool: 'list_directory', filePath, hasWildcards: true });
  return (found ?? []).map(it => basename(it.filePath ?? ''));
}

/**
 * The line may make `.profile` of it, and of `$(x)/config` the settings of git. With an ending such as `.log`, it is
 * nothing of that kind.
 */
function mayBecomeSteering(filePath: string): boolean {
  const slash = filePath.lastIndexOf('/');
  const name = filePath.slice(slash + 1);
  const star = name.lastIndexOf('*');
  const isHidden = star >= 0 && /^[*.]/.test(name) && !name.slice(star).includes('.');
  if (slash >= 0 && isHidden && !/^\*.*\./s.test(name)) return true;
  return filePath.slice(0, slash + 1).includes('*') && !HARMLESS_ENDING.test(name);
}

const HARMLESS_ENDING = /\.(?:csv|html|log|out|tmp|txt)$/;

/**
 * Who allowed `git log` or `cp` meant the project, and neither `~/.config/nvim/init.lua` nor another computer. Folders
 * for temporary files are free.
 */
export function reachesElsewhere(owner: PlaceOwner, line: string, cwd: string): boolean {
  const makesLinks = MAKING_LINKS.test(line);
  return extractShellOperationsAcrossCommand(line, cwd).some(
    ({ virtualTool, filePath, cwdUnknown }) =>
      filePath !== undefined &&
      (CONNECTION.test(filePath) ||
        // What a link leads to may come later.
        (makesLinks && virtualTool === 'read_file' && !isOpen(owner, filePath)) ||
        (EDIT_TOOLS.has(virtualTool) &&
          !cwdUnknown &&
          !isPlaceOfWork(owner, filePath) &&
          !isTemporary(canonicalizePath(filePath) ?? filePath))),
  );
}

/**
 * Whether an archive may be unpacked through a link of the project: with `out` leading to the home folder, its file
 * `out/.bashrc` comes to lie there.
 */
export function unpacksThroughLinks(owner: PlaceOwner, line: string, cwd: string): boolean {
  const programs = readStartedPrograms(line, cwd).filter(({ words }) =>
    UNPACKING.test(words.join(' ')),
  );
  if (programs.length === 0) return false;
  const folders = [
    ...programs.flatMap(({ place }) => place.folders),
    ...splitCommands(line).flatMap(command => findNamedPlaces(command, cwd)),
  ];
  const leadsOut = (path: string) =>
    statSync(path, { throwIfNoEntry: false })?.isDirectory() === true &&
    (!isInWorkspace(owner, path) || isAutoModeProtectedWritePath(`${getRealPath(path)}/x`));
  return folders.some(
    folder =>
      folder === undefined ||
      someBelow(folder, (path, entry) => entry.isSymbolicLink() && leadsOut(path)),
  );
}

const UNPACKING =
  /^(?:\S*\/)?(?:(?:bsd|g)?tar (?:.* )?(?:-?[a-zA-Z]*x|--(?:extract|get)\b)|unzip (?!-\w*[lptvZ])|7z\w? [ex] |cpio )/s;

/** For the shell, `/dev/tcp/example.org/80` is no file. */
const CONNECTION = /^\/dev\/(?:tcp|udp)\//;

function isTemporary(path: string): boolean {
  return !isSubpath(homedir(), path) && TEMPORARY.some(folder => isSubpath(folder, path));
}

const TEMPORARY = [...new Set([tmpdir(), getRealPath(tmpdir()), '/tmp', '/private/tmp'])];
