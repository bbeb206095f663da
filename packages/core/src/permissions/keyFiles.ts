/**
 * Files in which a key of the user stands: settings of git, `.env`, what a command in the background has
 * printed. `cat` shows such a file without the key, `rev` with the key in a form that is not found.
 */
import type { Dirent } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { findGitFolders, readTextIfPossible } from '../git/gitFolders.ts';
import { rememberGitKeysOf } from '../git/gitKeys.ts';
import { hideUsedKeys } from '../secrets/usedKeys.ts';
import { findAlteringPieces } from '../shell/commands/disguisedKeys.ts';
import { hasErrorCode } from '../utils/errors/errors.ts';
import { readRegularText } from '../utils/files/regularFile.ts';
import { getRealPath } from '../utils/paths/paths.ts';
import { someBelow } from './folderWalk.ts';
import { mayShowUsedKey } from './gitReadings.ts';
import {
  extractShellOperationsAcrossCommand,
  type ShellVirtualOp,
} from './shellOperations/extract.ts';
import { passesFilter } from './shellOperations/fileFilters.ts';
import { expandPlaces, expandWildcards } from './wildcardExpansion.ts';

/** What a line would read of files if it changes none. What looks like a change shows the file then. */
export function extractShownFiles(line: string, cwd: string): ShellVirtualOp[] {
  return extractShellOperationsAcrossCommand(line, cwd)
    .filter(({ showsContent, virtualTool }) => showsContent || virtualTool === 'edit')
    .map(operation => ({ ...operation, showsContent: true }));
}

/** Also those of which only the name, the size or the like is told. */
export function extractNamedFiles(line: string, cwd: string): ShellVirtualOp[] {
  return extractShellOperationsAcrossCommand(line, cwd).map(it => ({ ...it, showsContent: true }));
}

export async function mayDisguiseKeyFiles(line: string, cwd: string): Promise<boolean> {
  const isAltered = findAlteringPieces(line).some(it => extractShownFiles(it, cwd).length > 0);
  if (!isAltered) return false;
  rememberGitKeysOf(cwd);
  return extractShownFiles(line, cwd).some(mayReachKey) || mayDisguiseCommittedKey(line, cwd);
}

/** The history has keys that lie in no file any more. */
async function mayDisguiseCommittedKey(line: string, cwd: string): Promise<boolean> {
  const findReadings = (text: string) =>
    extractShellOperationsAcrossCommand(text, cwd).filter(({ gitReading }) => gitReading);
  const isAltered = findAlteringPieces(line.replace(COMPUTED_COMMIT, 'HEAD')).some(
    it => findReadings(it).length > 0,
  );
  if (!isAltered) return false;
  const answers = findReadings(line).map(
    ({ filePath = cwd, gitReading }) => gitReading && mayShowUsedKey(filePath, gitReading),
  );
  return (await Promise.all(answers)).includes(true);
}

/** In `git diff $(git merge-base main HEAD)` nothing takes a text apart. */
const COMPUTED_COMMIT =
  /\$\(git (?:branch|describe|merge-base|rev-list|rev-parse) [^()$`|;&<>]*\)/g;

function mayReachKey(operation: ShellVirtualOp): boolean {
  const { namesFrom, onlyFiles = {}, reachesBelow, followsLinks } = operation;
  const readsLinks = followsLinks || namesFrom !== undefined;
  const paths = namesFrom
    ? expandPlaces(namesFrom)
    : expandWildcards(operation)?.flatMap(it => it.filePath ?? []);
  if (!paths) return true;
  let room = MAX_SETTINGS_FILES;
  const isKeyFile = (top: string, path: string, entry: Dirent) =>
    !entry.isDirectory() &&
    (!entry.isSymbolicLink() || readsLinks) &&
    passesFilter(onlyFiles, path.slice(top.length)) &&
    (entry.isSymbolicLink() ||
      MAY_HOLD_KEYS.test(path) ||
      (SETTINGS_FILE.test(entry.name) && room-- > 0)) &&
    (!onlyFiles.areTracked || mayBeTracked(path)) &&
    holdsUsedKey(path);
  const isBelow = (top: string) => {
    let isFound = false;
    // In a very large project only the upper folders count, where such files mostly are.
    someBelow(top, (path, entry) => {
      isFound = isKeyFile(top, path, entry);
      return isFound;
    });
    return isFound;
  };
  return paths.some(
    path => holdsUsedKey(path, true) || ((reachesBelow || namesFrom) && isBelow(path)),
  );
}

/** Of all files below a folder, only these are looked into. */
const MAY_HOLD_KEYS = /\/(?:\.[^/]*|config(?:\.[^/]*)?|[^/]*\.(?:env|output))$/;
/** And these, which are many in some projects. Those of the upper folders come first. */
const SETTINGS_FILE =
  /\.(?:ya?ml|json[5c]?|toml|ini|conf|cfg|properties|tf|tfvars|pem|key|xml|plist|sh|ps1|sql|txt)$/i;
const MAX_SETTINGS_FILES = 2_000;

/** The list of git has the names as they are. One that can't be read may have any. */
function mayBeTracked(path: string): boolean {
  try {
    return findGitFolders(dirname(path)).some(folder =>
      readTextIfPossible(join(folder.path, 'index'))?.includes(`${basename(path)}\0`),
    );
  } catch {
    return true;
  }
}

/** `isLargeOne` is the answer for more than can be read in a moment. */
export function holdsUsedKey(path: string, isLargeOne = false): boolean {
  try {
    const text = readRegularText(path, MAX_BYTES);
    return hideUsedKeys(text) !== text;
  } catch (error) {
    return isLargeOne && hasErrorCode(error, 'EFBIG');
  }
}

/** Whose keys the system need not know. No commit and no other program should get them in passing. */
export function isNamedLikeKeys(path: string): boolean {
  return [path, getRealPath(path)].some(it => NAMES_OF_KEYS.test(it));
}

/** Whether the line takes a text out of such a file to hand it on, as for the message of a commit. */
export function handsOnKeyFiles(line: string, cwd: string): boolean {
  return extractShownFiles(line, cwd).some(operation => {
    const { reachesBelow, onlyFiles = {}, filePath = '' } = operation;
    if (isNamedLikeKeys(filePath)) return true;
    const paths = expandWildcards(operation)?.flatMap(it => it.filePath ?? []);
    const isBelow = (top: string) =>
      someBelow(
        top,
        path => isNamedLikeKeys(path) && passesFilter(onlyFiles, path.slice(top.length)),
      );
    return !paths || paths.some(path => isNamedLikeKeys(path) || (reachesBelow && isBelow(path)));
  });
}

const NAMES_OF_KEYS =
  /(?:^|\/)(?:\.env(?:\.(?!(?:default|defaults|dist|example|sample|template|test)$)[^/]*)?|\.(?:netrc|pgpass|pypirc)|id_(?:rsa|dsa|ecdsa|ed25519)|[^/]+\.(?:jks|key|keystore|p12|pem|pfx))$/i;

const MAX_BYTES = 32 * 1024 * 1024;
