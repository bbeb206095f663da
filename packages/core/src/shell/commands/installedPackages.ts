import { existsSync, readdirSync } from 'node:fs';
import { basename, join } from 'node:path';
import { readTextIfPossible } from '../../git/gitFolders.ts';
import { isRecord } from '../../utils/json/isRecord.ts';
import { readMember, readText } from '../../utils/json/members.ts';
import { parseJson } from '../../utils/json/parseJson.ts';
import { getRealPath } from '../../utils/paths/paths.ts';

/**
 * Whether `npx` would take one of the words for a program of the project in this folder, or for a package
 * that is installed there: such a one may lie under another name, and within another package.
 */
export function bringsProgram(project: string, words: readonly string[]): boolean {
  if (/^(?:\.{1,2}(?:[\\/]|$)|file:)/.test(words.find(word => !word.startsWith('-')) ?? ''))
    return true;
  // Of `@scope/server@1.2` the name, of `a@npm:b` both, and each word of `-c 'server .'`.
  const names = words
    .flatMap(word => word.split(/\s+|=|@?npm:/))
    .flatMap(word => /^((?:@[\w.-]+\/)?\w[\w.-]*)(?:@|$)/.exec(word)?.[1] ?? []);
  const packages = join(project, 'node_modules');
  if (names.some(name => existsSync(join(packages, '.bin', name)))) return true;
  const [ownName, ownPrograms, folders] = ['name', 'bin', 'directories'].map(it =>
    readMember(readManifest(project), it),
  );
  const programs = isRecord(ownPrograms) ? Object.keys(ownPrograms).map(it => basename(it)) : [];
  if (names.some(name => name === ownName || programs.includes(name))) return true;
  // All files of such a folder are programs.
  if (readMember(folders, 'bin') !== undefined) return true;
  return existsSync(packages) && holdsPackage(packages, names);
}

function holdsPackage(packages: string, names: readonly string[]): boolean {
  // Where this list is newer than the folders, it counts in their place.
  const list = readTextIfPossible(join(packages, '.package-lock.json')) ?? '';
  const isListed = (name: string) => list.includes(`"${name}"`) || list.includes(`/${name}"`);
  if (list.includes('\\') || names.some(isListed)) return true;
  const folders = new Set([getRealPath(packages)]);
  // A set goes through what joins it on the way.
  for (const folder of folders) {
    if (folders.size > MAX_FOLDERS) return true;
    if (names.includes(readText(readManifest(folder), 'name') ?? '')) return true;
    for (const inner of listPackages(folder)) folders.add(getRealPath(inner));
  }
  return false;
}

const MAX_FOLDERS = 30_000;

function readManifest(folder: string): unknown {
  return parseJson(readTextIfPossible(join(folder, 'package.json')) ?? '');
}

/** Those of an author lie in a folder `@author`. */
function listPackages(folder: string): string[] {
  if (!/^(?:node_modules$|@)/.test(basename(folder))) {
    const inner = join(folder, 'node_modules');
    return existsSync(inner) ? [inner] : [];
  }
  return readdirSync(folder, { withFileTypes: true })
    .filter(entry => !entry.isFile() && !entry.name.startsWith('.'))
    .map(({ name }) => join(folder, name));
}
