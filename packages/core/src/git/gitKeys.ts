/** The keys with which git signs in often stand in its settings, and `git remote -v` prints them. */
import { existsSync, readdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { hideUsedKeys, rememberUsedKeys, rememberUsedPassword } from '../secrets/usedKeys.ts';
import { parseGitConfig } from './gitConfigFile.ts';
import { findGitFolders, getCommonFolder, readTextIfPossible } from './gitFolders.ts';

/** Of the user and of the repository that a folder belongs to. */
export function rememberGitKeysOf(directory: string): void {
  for (const settings of readSettings(directory)) rememberGitKeys(settings);
}

export function hasGitKeys(directory: string): boolean {
  return readSettings(directory).some(
    settings =>
      findHeaders(settings).length > 0 ||
      findNamedKeys(settings).length > 0 ||
      findAll(settings, SIGNING_ADDRESS).some(
        ([, user = '', password]) => password || /\d/.test(user),
      ),
  );
}

/**
 * Whether a password stands there that is taken out of no output, since it could be any word. Nobody may see it
 * unasked then.
 */
export function hasGitPasswordInWords(directory: string): boolean {
  return readSettings(directory)
    .flatMap(findNamedKeys)
    .some(value => {
      rememberUsedPassword(value);
      return hideUsedKeys(value) === value;
    });
}

function readSettings(directory: string): string[] {
  try {
    const folders = findGitFolders(directory).map(({ path }) => getCommonFolder(path));
    const files = new Set([...listOwnFiles(), ...folders.flatMap(listSettings)]);
    const texts: string[] = [];
    // A set goes through what joins it on the way.
    for (const file of files) {
      const text = readTextIfPossible(file) ?? '';
      texts.push(text);
      if (files.size > MAX_FILES) continue;
      for (const [, path = ''] of findAll(text, INCLUDED)) {
        files.add(resolve(dirname(file), path.trimEnd().replace(/^~(?=\/)/, homedir())));
      }
    }
    return texts;
  } catch {
    // Git itself could not read it either.
    return [];
  }
}

/** Those of submodules lie below, each perhaps in folders of its own: `modules/libs/a`. */
function listSettings(folder: string): string[] {
  const own = join(folder, 'config');
  const below = existsSync(own) ? join(folder, 'modules') : folder;
  if (!existsSync(below)) return [own];
  const folders = readdirSync(below, { withFileTypes: true }).filter(it => it.isDirectory());
  return [own, ...folders.flatMap(({ name }) => listSettings(join(below, name)))];
}

/** Takes the text of a settings file as it is written: names hold keys, too. */
export function rememberGitKeys(settings: string): void {
  for (const [, user = '', password = ''] of findAll(settings, SIGNING_ADDRESS)) {
    // A key may also stand in the place of the name.
    if (/\d/.test(user)) rememberUsedKeys(user);
    rememberUsedPassword(password);
  }
  for (const header of findHeaders(settings)) {
    // `Authorization: basic <key>`, or a few cookies.
    rememberUsedKeys(...header.replace(/^[\w-]+:/, '').split(/[\s;]+/));
  }
  for (const value of findNamedKeys(settings)) rememberUsedPassword(value);
}

function findHeaders(settings: string): string[] {
  if (!/extraheader/i.test(settings)) return [];
  return (parseGitConfig(settings) ?? [])
    .filter(({ name, value }) => name.endsWith('.extraheader') && value !== '')
    .map(({ value }) => value)
    .slice(0, MAX_KEYS);
}

/** Of mail servers and other programs: `sendemail.smtpPass`, `github.token`. */
function findNamedKeys(settings: string): string[] {
  if (!KEY_NAME.test(settings)) return [];
  return (parseGitConfig(settings) ?? [])
    .filter(({ name }) => !name.startsWith('alias.') && KEY_NAME.test(name))
    .map(({ value }) => value)
    .filter(value => !/^(?:~\/|true$|false$|$)/.test(value))
    .slice(0, MAX_KEYS);
}

const KEY_NAME = /(?:pass(?:wd|word|phrase)?|token|secret|api-?key)(?=\s*=|$)/i;

/** A stranger's settings must not fill the memory. */
const MAX_KEYS = 50;

function findAll(text: string, pattern: RegExp): RegExpExecArray[] {
  return [...text.matchAll(pattern)].slice(0, MAX_KEYS);
}

const MAX_FILES = 50;

/** The user's own settings, and those of the machine. */
export function listOwnFiles(): string[] {
  const { GIT_CONFIG_GLOBAL: chosen, XDG_CONFIG_HOME: folder } = process.env;
  const own = [
    join(homedir(), '.gitconfig'),
    join(folder ?? join(homedir(), '.config'), 'git/config'),
  ];
  return ['/etc/gitconfig', ...(chosen ? [chosen] : own)];
}

/** `[include]` or `[includeIf "…"]` with `path = other` below. */
const INCLUDED =
  /^[^\S\r\n\u2028\u2029]*\[include(?:if)?\b(?:(?!\]).)*\]\s*path\s*=\s*"?([^"\n]+)/gim;
const SIGNING_ADDRESS = /:\/\/([^\s/:@"]{1,1000})(?::([^\s/@"]{1,1000}))?@/g;
