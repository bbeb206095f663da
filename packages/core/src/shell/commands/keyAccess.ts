/** Which commands of a line can reach a key of the user. */
import { hasGitKeys, hasGitPasswordInWords } from '../../git/gitKeys.ts';
import { hideUsedKeys } from '../../secrets/usedKeys.ts';
import { readGitCall } from '../lines/gitOptions.ts';
import { findSetNames } from '../lines/lineVariables.ts';
import {
  countRunnerWords,
  isEnvAssignmentToken,
  leaveOutTime,
  readSimpleCommands,
  type SimpleCommand,
} from './commandSplitting.ts';
import { mayLookOutside } from './gitConfigRisks.ts';
import { getKnownProgramName } from './programName.ts';
import { readWordPieces, scanShellTokens } from './shellTokens.ts';
import { readShellWord } from './shellWord.ts';

export interface KeyAccess {
  hasKey(command: SimpleCommand): boolean;
  /** Whether a text in which variables are replaced, as a here-document is, may hold one. */
  hasKeyIn(text: string): boolean;
}

export function readKeyAccess(commands: readonly SimpleCommand[], directory?: string): KeyAccess {
  const setNames = findSetNames(commands);
  const hasGitKey = commands.some(showsGitSettings) && mayHaveGitKeys(commands, directory);
  return {
    hasKey: command => showsKeys(command, setNames) || (hasGitKey && showsGitSettings(command)),
    hasKeyIn: text => findVariables(text).some(name => mayHoldKey(name, setNames)),
  };
}

/** Whether git may print a password that nobody would find in its output, as `git config --list` does. */
export function showsPasswordInWords(
  commands: readonly SimpleCommand[],
  directory?: string,
): boolean {
  return (
    directory !== undefined &&
    commands.some(showsSecretSettings) &&
    hasGitPasswordInWords(directory)
  );
}

function showsSecretSettings(command: SimpleCommand): boolean {
  const { name, args } = readCall(command);
  const [subcommand = '', ...words] = args.slice(readGitCall(args).subcommand);
  const isPlain = PLAIN_SETTING.test(words.at(-1) ?? '') && !words.some(it => LISTING.test(it));
  return name === 'git' && /^(?:config|var)$/.test(subcommand) && !isPlain;
}

/** Such as `user.name`. */
const PLAIN_SETTING = /^(?!.*(?:pass|token|secret|key$))[\w-]+\.[\w./-]+$/i;
const LISTING = /^(?:-[^\Wl]*l\w*|--list|--get-regexp)$/;

/** Whether a program gets a key among its words or as its input, perhaps in parts: `mkdir "${API_KEY:0:9}"`. */
export function givesKeyOn(line: string): boolean {
  // `${!name}` is the variable that another one names, and `$_` the last word of the command before.
  if (/\$(?:\{[!_]|_\b)/.test(line)) return true;
  const commands = readSimpleCommands(line) ?? [];
  const setNames = findSetNames(commands);
  const texts = (scanShellTokens(line) ?? []).filter(
    ({ kind, expands }) => kind === 'heredoc' && expands,
  );
  return (
    commands.some(command => namesKey(command, setNames)) ||
    texts.some(({ text }) => findVariables(text).some(name => mayHoldKey(name, setNames)))
  );
}

type SetNames = ReadonlyMap<string, unknown>;

function namesKey(command: SimpleCommand, setNames: SetNames): boolean {
  const expansions = getTexts(command)
    .flatMap(readWordPieces)
    .filter(({ kind }) => kind === 'expansion')
    .map(({ text }) => text);
  const shown = expansions.filter(text => !ONLY_WHETHER_SET.test(text));
  return shown.flatMap(findVariables).some(it => mayHoldKey(it, setNames));
}

function showsKeys(command: SimpleCommand, setNames: SetNames): boolean {
  const { name, args } = readCall(command);
  // Whether there is one.
  if (/^(?:\[\[?|test)$/.test(name) && /^-[nz] \0(?: \]\]?)?$/.test(args.join(' '))) return false;
  if (namesKey(command, setNames)) return true;
  if (name === 'printenv' && args.length > 0) {
    return args.some(it => it.includes('\0') || mayHoldKey(it, setNames));
  }
  if (name === 'pgrep') return args.some(word => /^-\w*[afl]|^--(?:full|list)/.test(word));
  if (name === 'go') {
    const names = args.slice(1);
    return args[0] === 'env' && (names.length === 0 || !names.every(it => PLAIN_GO.test(it)));
  }
  if (name === 'npm') return args[0] === 'config';
  if (name === 'top') return args.some(word => /^-\w*c/.test(word));
  if (name === 'set') return args.length === 0;
  // `xargs` and `find` start what stands behind them.
  if ([name, ...(/^(?:xargs|find)$/.test(name) ? args : [])].some(it => SHOWING_ALL.test(it))) {
    return true;
  }
  return readFiles(command).some(path => KEY_FILE.test(path));
}

/** Of its own environment, or what other processes were started with. */
const SHOWING_ALL = /^(?:env|printenv|ps|pgrep|pstree)$/;
const PLAIN_GO = /^GO(?:ARCH|BIN|CACHE|MOD|MODCACHE|OS|PATH|ROOT|VERSION)$/;
const ONLY_WHETHER_SET = /^\$\{\w+:?\+[^$`]*\}$/;

/** Those of the user, where the project is the home folder. */
export const KEY_FILE =
  /(?:^|\/)(?:\.(?:netrc|npmrc|pypirc|git-credentials|pgpass)$|\.(?:ssh|gnupg)(?:\/|$)|\.(?:aws|docker|kube)\/(?:c[^/]*)?$|\.tarn\/[^/]*$)|^(?=([\s\S]*?\/proc\/))\1[\s\S]*(?:environ|cmdline)/;

function findVariables(text: string): string[] {
  return [...text.matchAll(/\$\{?[!#]?(\w+)/g)].map(([, name = '']) => name);
}

function mayHoldKey(name: string, setNames: SetNames): boolean {
  const value = process.env[name];
  if (value !== undefined && hideUsedKeys(value) !== value) return true;
  // The shell may have it from elsewhere.
  return KEY_NAME.test(name) && (value !== undefined || !setNames.has(name));
}

const KEY_NAME = /KEY|TOKEN|SECRET|PASS|CREDENTIAL/i;

/** Git signs in with keys that stand there. */
function showsGitSettings(command: SimpleCommand): boolean {
  const { name, args } = readCall(command);
  if (name === 'git') {
    const [subcommand = '', ...rest] = args.slice(readGitCall(args).subcommand);
    if (/^(?:config|var)$/.test(subcommand) || (subcommand === 'remote' && rest.length > 0)) {
      return true;
    }
    // The remote of a branch may be an address.
    if (rest.some(word => /:remotename/.test(word))) return true;
    // Where they stand.
    if (subcommand === 'rev-parse' && rest.some(it => /git-(?:dir|path|common)/.test(it))) {
      return true;
    }
  }
  if (/^(?:xargs|find)$/.test(name) && args.includes('git')) return true;
  if (/^[ef]?grep$/.test(name) && args.some(it => /^(?:-\w*[rR]|--[dr])/.test(it))) {
    const [, ...folders] = args.filter(word => !word.startsWith('-'));
    const isNarrow = args.some(it => /^--include=\W*\.\w+$/.test(it));
    return !isNarrow && (folders.length === 0 || folders.some(it => ALL_FILES.test(it)));
  }
  return readFiles(command).some(path => GIT_SETTINGS.test(path));
}

const ALL_FILES = /^(?:[./]*|.*\0.*)$/s;
/** `.g*\/config` may be them as well. */
export const GIT_SETTINGS =
  /(?:^|\/)\.(?:git(?:\/?$|\/config)|gitconfig$|[^/]*\0.*\/)|^(?=(.*?(?:^|\/)\.git\/))\1.*\0/s;

function mayHaveGitKeys(commands: readonly SimpleCommand[], directory?: string): boolean {
  return directory === undefined || mayLookOutside(commands, directory) || hasGitKeys(directory);
}

function getTexts({ words, redirects }: SimpleCommand): string[] {
  return [...words, ...redirects.flatMap(({ target }) => target ?? [])];
}

/** Words that may name a file whose text the command shows. */
function readFiles(command: SimpleCommand): string[] {
  const { name, args } = readCall(command);
  const targets = command.redirects.flatMap(({ target }) => target ?? []);
  const words = /^(?:ls|stat|\[\[?|test)$/.test(name) ? [] : args;
  return [...words, ...targets.map(target => readShellWord(target).value)];
}

export function readCall({ words }: SimpleCommand): { name: string; args: string[] } {
  const rest = leaveOutTime(words);
  const first = rest.findIndex(word => !isEnvAssignmentToken(word));
  if (first < 0) return { name: '', args: [] };
  const start = first + countRunnerWords(rest.slice(first));
  const [program = '', ...args] = rest.slice(start).map(word => readShellWord(word).value);
  return { name: getKnownProgramName(program) ?? program, args };
}
