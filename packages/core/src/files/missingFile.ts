import { type Dirent, existsSync, readdirSync, statSync } from 'node:fs';
import path from 'node:path';
import { isSubpath } from '../utils/paths/paths.ts';
import { getEditDistance } from '../utils/text/editDistance.ts';

/**
 * What a colleague would say about a path that leads nowhere: what lies beside it, or where in the working
 * folder a file of its name is. Empty when there is nothing to say.
 */
export function hintAtNeighbours(missing: string, workingFolder: string): string {
  const folder = path.dirname(missing);
  const names = readNames(folder);
  if (!names) {
    const namesakes = findNamesakes(path.basename(missing), workingFolder);
    if (namesakes.length > 0) {
      return ` There is no folder ${folder}, but there is ${namesakes.join(', ')} in ${workingFolder}.`;
    }
    const parent = findExistingFolder(folder);
    return ` There is no folder ${folder}; the path ends at ${parent}${listAll(readNames(parent))}.`;
  }
  const wanted = path.basename(missing).toLowerCase();
  const near = names
    .map(name => ({ name, distance: getEditDistance(wanted, name.toLowerCase()) }))
    .filter(({ name, distance }) => distance <= 2 || isSameStem(wanted, name.toLowerCase()))
    .sort((one, other) => one.distance - other.distance)
    .slice(0, MAX_NAMES)
    .map(({ name }) => name);
  const place = ` It was looked for in ${folder}`;
  if (near.length > 0) return `${place}, where there is: ${near.join(', ')}.`;
  return `${place}${listAll(names)}.`;
}

/**
 * `/src/x.js` and `/workspace/src/x.js` are often meant for a file of the working folder. Says so when there
 * is one and the given path leads nowhere; nobody has to be asked about it then.
 */
export function findMisplacedPath(given: string, folder: string): string | undefined {
  if (!path.isAbsolute(given) || isSubpath(folder, given) || existsSync(given)) return undefined;
  const segments = given.slice(path.parse(given).root.length).split(path.sep);
  const meant = segments
    .map((_, index) => path.join(...segments.slice(index)))
    .find(file => isFile(path.join(folder, file)));
  return meant && `There is no ${given}. In the working folder, ${folder}, there is ${meant}.`;
}

/** The uppermost folder that has to be made for a new file. */
export function findNewFolder(filePath: string): string | undefined {
  const folder = path.dirname(filePath);
  return existsSync(folder) ? undefined : (findNewFolder(folder) ?? folder);
}

/** From the top down, and not for ever: it saves a search, and must not take longer than one. */
function findNamesakes(name: string, workingFolder: string): string[] {
  const found: string[] = [];
  const folders = [workingFolder];
  for (let at = 0; at < folders.length && at < MAX_FOLDERS && found.length < MAX_NAMES; at++) {
    const folder = folders[at]!;
    for (const entry of readEntries(folder)) {
      const place = path.join(folder, entry.name);
      if (entry.isFile() && entry.name === name) found.push(path.relative(workingFolder, place));
      const isOwn = !entry.name.startsWith('.') && entry.name !== 'node_modules';
      if (entry.isDirectory() && isOwn) folders.push(place);
    }
  }
  return found;
}

function readEntries(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    return [];
  }
}

function isFile(file: string): boolean {
  return statSync(file, { throwIfNoEntry: false })?.isFile() ?? false;
}

function readNames(folder: string): string[] | undefined {
  try {
    return readdirSync(folder).sort();
  } catch {
    return undefined;
  }
}

function listAll(names: readonly string[] = []): string {
  const isShort = names.length > 0 && names.length <= MAX_ALL_NAMES;
  return isShort ? `, which holds: ${names.join(', ')}` : '';
}

function isSameStem(one: string, other: string): boolean {
  return path.parse(one).name === path.parse(other).name;
}

function findExistingFolder(folder: string): string {
  const parent = path.dirname(folder);
  return readNames(parent) || parent === folder ? parent : findExistingFolder(parent);
}

const MAX_NAMES = 3;
const MAX_ALL_NAMES = 30;
const MAX_FOLDERS = 300;
