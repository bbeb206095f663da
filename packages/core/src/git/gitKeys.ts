/** The keys with which git signs in often stand in its settings, and `git remote -v` prints them. */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { rememberUsedKeys, rememberUsedPassword } from '../secrets/usedKeys.ts';
import { findGitFolders, getCommonFolder, readTextIfPossible } from './gitFolders.ts';

/** Of the user and of the repository that a folder belongs to. */
export function rememberGitKeysOf(directory: string): void {
  try {
    const folders = findGitFolders(directory).map(({ path }) => getCommonFolder(path));
    for (const file of [...OWN_SETTINGS, ...folders.map(folder => join(folder, 'config'))]) {
      rememberGitKeys(readTextIfPossible(file) ?? '');
    }
  } catch {
    // Git itself could not read it either.
  }
}

/** Takes the text of a settings file as it is written: names hold keys, too. */
export function rememberGitKeys(settings: string): void {
  for (const [, user = '', password = ''] of findAll(settings, SIGNING_ADDRESS)) {
    // A key may also stand in the place of the name.
    if (/\d/.test(user)) rememberUsedKeys(user);
    rememberUsedPassword(password);
  }
  for (const [, value] of findAll(settings, HEADER)) rememberUsedKeys(value);
}

/** A stranger's settings must not fill the memory. */
const MAX_KEYS = 50;

function findAll(text: string, pattern: RegExp): RegExpExecArray[] {
  return [...text.matchAll(pattern)].slice(0, MAX_KEYS);
}

const OWN_SETTINGS = ['.gitconfig', '.config/git/config'].map(name => join(homedir(), name));

const SIGNING_ADDRESS = /:\/\/([^\s/:@"]{1,1000})(?::([^\s/@"]{1,1000}))?@/g;
const HEADER = /^\s*extraheader\s*=.*?([^\s"]+)"?[ \t]*$/gim;
