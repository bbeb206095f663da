/** Rules such as `Bash(git *)`, where git has more options than a user thinks of when he writes one. */
import { existsSync } from 'node:fs';
import {
  countRunnerWords,
  isEnvAssignmentToken,
  leaveOutTime,
  readSimpleCommands,
} from '../shell/commands/commandSplitting.ts';
import { normalizeExecutableName } from '../shell/commands/commandWrappers.ts';
import { stripQuoting } from '../shell/commands/shellTokens.ts';
import { type KnownVariables, readShellWord, type ShellWord } from '../shell/commands/shellWord.ts';
import { readOperands } from '../shell/commands/simpleCommandSafety.ts';
import { readGitCall } from '../shell/lines/gitOptions.ts';
import { resolvePath } from '../shell/lines/lineWords.ts';
import type { ReadOption } from '../shell/lines/options.ts';
import { type GitCall, getGitCall, isPlainSetting } from './gitCallsTable.ts';
import { listGit } from './gitReadings.ts';
import { readValues } from './usualCalls.ts';

/** Where a command runs, as far as that is known, and what its variables may hold. */
export interface CommandSurroundings {
  directory?: string | undefined;
  variables?: KnownVariables;
  /** No branch or tag there has a name like an option: see `hasOnlyPlainNames`. */
  hasPlainNames?: boolean;
  /** What variables hold for sure: see `readPlainValues`. */
  values?: ReadonlyMap<string, string>;
}

/**
 * Whether the `*` of a rule means what stands in its place. What the rule itself names, the user has allowed:
 * `git lfs *`, `git push --force *`.
 */
export function coversGitCall(
  rule: string,
  command: string,
  { directory, variables, hasPlainNames = false, values = new Map() }: CommandSurroundings,
): boolean {
  const words = readWords(fillInValues(hasPlainNames ? fillInNames(command) : command, values));
  if (normalizeExecutableName(stripQuoting(words[0] ?? '')) !== 'git' || !rule.includes('*')) {
    return true;
  }
  // Counted like the arguments, so without `git` itself.
  const named = countNamedWords(rule) - 1;
  const args = words.slice(1).map(word => readShellWord(word, variables));
  const { options, subcommand } = readGitCall(args.map(({ value }) => value));
  const given = args.slice(0, subcommand + 1);
  if (given.some(it => it.mayBeOption || it.mayBeSeveral || it.mayVanish)) return false;
  const isKnown = ({ name, value = '' }: ReadOption) =>
    KNOWN_OPTIONS.test(name) || (name === '-c' && isPlainSetting(value));
  if (!options.every(it => it.index < named || isKnown(it))) return false;

  const call = getGitCall(args[subcommand]?.value ?? '');
  const isNamed = subcommand < named;
  if (!call || (isNamed && call.isOpenWhenNamed)) return isNamed;
  const start = Math.max(subcommand + 1, named);
  const told = args.slice(subcommand + 1, start).map(({ value }) => value);
  return coversArguments(isNamed ? addOptions(call) : call, args.slice(start), {
    directory,
    isNamed,
    told: told.filter(it => !it.startsWith('-')),
  });
}

/** `told` are words of the rule behind the subcommand. */
function coversArguments(
  call: GitCall,
  args: readonly ShellWord[],
  {
    directory,
    isNamed,
    told,
  }: { directory: string | undefined; isNamed: boolean; told: readonly string[] },
): boolean {
  const found = readOperands(call, readValues(call, args))?.map(({ value }) => value);
  if (!found) return false;
  const words = args.map(({ value }) => value);
  if (call.takesPlaces && words.some(it => it.includes('\0'))) return false;
  // Blanks inside of a word, as in a message, begin no option.
  const line = ` ${words.map(it => it.replace(/\s+/g, '\x1f')).join(' ')} `;
  if (call.unusual?.test(line)) return false;
  const operands = [...told, ...found];
  const [first] = operands;
  if (!isNamed && first !== undefined && call.actions?.test(first) === false) return false;
  if (call.takesRemote && !isRemote(first, directory)) return false;
  // `Bash(git submodule foreach *)` was given for just that.
  const isTold = told.length > 0 && call.accepts?.(told, []) === false;
  return isTold || call.accepts?.(operands, words) !== false;
}

/**
 * Whoever made a repository may have called its branch `--exec=./run`, and `git push origin $(git branch --show-current)`
 * would start that.
 */
export async function hasOnlyPlainNames(
  line: string,
  folders: ReadonlyArray<string | undefined>,
): Promise<boolean> {
  // What comes from elsewhere in the same line is not known yet.
  if (fillInNames(line) === line || /\b(?:checkout|clone|fetch|pull|switch)\b/.test(line))
    return false;
  for (const folder of folders) {
    if (folder === undefined) return false;
    const head = await listGit(folder, ['rev-parse', '--abbrev-ref', 'HEAD']);
    const names = await listGit(folder, ['for-each-ref', '--format=%(refname:lstrip=2)%00']);
    if (!head || !names || [...head, ...names].some(it => it.trim().startsWith('-'))) return false;
  }
  return true;
}

/** Puts `HEAD` in the place of what prints the name of a branch or tag. */
export function fillInNames(text: string): string {
  return text.replace(PRINTS_NAME, 'HEAD');
}

const PRINTS_NAME =
  /\$\(git (?:branch --show-current|rev-parse --abbrev-ref HEAD|symbolic-ref --short HEAD|describe(?: --(?:abbrev=\d+|always|tags))*)\)/g;

/**
 * The variables that a line sets before all else, and nowhere again: `V=1.2; git tag v$V && git push origin v$V`. For a
 * push it matters what stands there, since `+main` would be a forced one.
 */
export function readPlainValues(line: string): ReadonlyMap<string, string> {
  const values = new Map<string, string>();
  if (SETS_NAMED_VARIABLE.test(line)) return values;
  const [start = ''] = /^(?:\w+=[^\s;$`()<>|&]*(?:;|\n| && )\s*)*/.exec(line) ?? [];
  for (const [, name = '', , value = ''] of start.matchAll(
    /(?<!\S)(\w+)=(["']?)(\w[\w./-]*)\2(?=;|\s)/g,
  )) {
    const isSetOnce =
      line.match(new RegExp(`(?<![$\\w])(?<!\\$\\{)${name}(?!\\w)`, 'g'))?.length === 1;
    if (isSetOnce) values.set(name, value);
  }
  return values;
}

/** The name may be computed, as in `read "${a}b"`. */
const SETS_NAMED_VARIABLE =
  /\b(?:declare|eval|export|getopts|let|local|mapfile|printf|read|readarray|readonly|source|typeset|unset)\b/;

function fillInValues(text: string, values: ReadonlyMap<string, string>): string {
  return text.replace(
    /\$(?:(\w+)|\{(\w+)\})/g,
    (all, plain, braced) => values.get(plain ?? braced) ?? all,
  );
}

/**
 * `git diff --name-only | xargs git add` takes in what git knows already, as `git add --update` does. Names of such files
 * may look like options, and none of `git add` does harm with them.
 */
export function writeListedAddAsUpdate(line: string): string {
  return line.replace(LISTED_ADD, 'git add --update');
}

const LISTED_ADD =
  /\bgit (?:diff(?= [^|]{0,99}--name-only)(?: -z| --(?:cached|diff-filter=\w+|name-only|staged))+|ls-files(?: -[mz]| --modified)*) ?\| ?xargs (?:-[0r]+ )*git add(?: --)?(?=\s*(?:$|;|&&))/g;

/** `git *`, `git:*` and the like, which name no subcommand. */
export function coversAllOfGit(rule = ''): boolean {
  return /^(?:\S*\/)?git(?: -\S+(?: [^\s*-]\S*)?)*(?: |:)?\*/.test(rule);
}

function addOptions({ more, ...call }: GitCall): GitCall {
  if (!more) return call;
  const { short = '', long = '' } = call;
  return { ...call, short: `${more.short ?? ''}${short}`, long: `${more.long ?? ''} ${long}` };
}

function isRemote(name: string | undefined, directory: string | undefined): boolean {
  if (name === undefined) return true;
  return directory === undefined ? name === 'origin' : !existsSync(resolvePath(name, directory));
}

const KNOWN_OPTIONS = /^(?:-[CP]|--(?:no-pager|no-optional-locks|literal-pathspecs))$/;

function readWords(command: string): readonly string[] {
  const words = leaveOutTime(readSimpleCommands(command)?.[0]?.words ?? []);
  const started = words.slice(words.findIndex(word => !isEnvAssignmentToken(word)) >>> 0);
  return started.slice(countRunnerWords(started));
}

/** Those in front of the first `*`. */
function countNamedWords(rule: string): number {
  const words = readWords(rule);
  return words.findIndex(word => word.includes('*')) >>> 0;
}
