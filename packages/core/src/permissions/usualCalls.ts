/**
 * Rules such as `Bash(pytest …)`, which an answer that allows always keeps. They cover a program as it
 * is used every day, and not all that its options can do.
 */
import { describeFileNames } from '../shell/commands/commandSafety.ts';
import type { ReadingCommand } from '../shell/commands/commandSafetyTables.ts';
import { isEnvAssignmentToken, readSimpleCommands } from '../shell/commands/commandSplitting.ts';
import { normalizeExecutableName } from '../shell/commands/commandWrappers.ts';
import { stripQuoting } from '../shell/commands/shellTokens.ts';
import { readLineVariables, readShellWord, type ShellWord } from '../shell/commands/shellWord.ts';
import { matchOption, readOperands } from '../shell/commands/simpleCommandSafety.ts';
import { isFreeAssignment } from '../shell/commands/steeringVariables.ts';
import { resolvePath } from '../shell/lines/lineWords.ts';
import { mayRunFoundCode } from './foreignTrees.ts';
import { countCheckerRunner, matchProgram } from './programSpellings.ts';
import { USUAL_MARK } from './ruleParser.ts';
import { getUsualCalls, type UsualCalls } from './usualCallsTable.ts';

/** The rule for a command and its like. Nothing when only one for exactly this command will do. */
export function suggestUsualRule(command: string, directory: string): string | undefined {
  const call = readCall(command, directory);
  if (!call) return undefined;
  const { name, args, usual } = call;
  const place = usual.place?.exec(readOperands(usual, args)?.[0]?.value ?? '')?.[1];
  if (usual.place && !place) return undefined;
  const texts = args.map(({ value }) => value);
  const named = [place ? [place] : [], ...findNamedOptions(usual, texts)];
  if (named.some(words => words.some(word => !/^[\w./=+,:@-]+$/.test(word)))) return undefined;
  const rule = [name, ...named.flat()].join(' ');
  return coversUsualCall(rule, command, directory) ? `${rule} ${USUAL_MARK}` : undefined;
}

/**
 * `rule` is the text in front of the mark. Without a directory, any file may lie in it. `isFed` says that the
 * line has something for the command to read.
 */
export function coversUsualCall(
  rule: string,
  command: string,
  directory: string | undefined,
  isFed = false,
): boolean {
  const call = readCall(command, directory);
  if (isFed && call?.usual.obeysInput) return false;
  const required = call && matchProgram(rule, call.name, directory);
  if (!required) return false;
  // There, the output of another command may have become a test or the settings of a linter.
  if (mayRunFoundCode(command) && call.args.some(it => IN_TEMPORARY_FOLDER.test(it.value))) {
    return false;
  }
  const { place } = call.usual;
  if (place) {
    const allowed = required.shift();
    const operands = readOperands(call.usual, call.args) ?? [];
    const isThere = ({ value }: ShellWord) => place.exec(value)?.[1] === allowed;
    if (!allowed || !operands.every(isThere)) return false;
  }
  let args: readonly ShellWord[] | undefined = call.args;
  for (const words of groupOptions(required)) args = args && withoutWords(args, words);
  return args !== undefined && isUsual(call.usual, args);
}

const IN_TEMPORARY_FOLDER = /(?:^|[^\w.~])\/(?:tmp|var\/(?:folders|tmp))\//;

/** Whatever their options are, these do no more than the name says, and put no text anywhere. */
export function isPlainRule(rule: string): boolean {
  return /^(?:mkdir|rmdir|touch) \*$/.test(rule);
}

export interface SearchedPlaces extends Pick<UsualCalls, 'endsAt' | 'foundIn' | 'members'> {
  places: readonly string[];
}

/** The places in which a test runner or a linter runs all code that it finds. */
export function findSearchedPlaces(command: string, directory: string): SearchedPlaces | undefined {
  const call = readCall(command, directory);
  if (!call?.usual.runsFound) return undefined;
  const { usual, args } = call;
  const operands = usual.runsFound === 'named' ? (readOperands(usual, args) ?? []) : [];
  // `a/test_b.py::test_c` and `./a/...` stand for what is there.
  const named = operands.map(({ value }) => value.replace(/::.*$|\/?\.\.\.$/s, ''));
  const areKnown = named.length > 0 && named.every(it => !/[\0*?[{]/.test(it));
  return {
    places: areKnown ? named.map(it => resolvePath(it, directory)) : [directory],
    ...(usual.endsAt && { endsAt: usual.endsAt }),
    ...(usual.foundIn && { foundIn: usual.foundIn }),
    ...(usual.members && { members: usual.members }),
  };
}

interface Call {
  /** The words that a rule begins with, such as `npx vitest` or `PYTHONPATH=src pytest`. */
  name: string;
  usual: UsualCalls;
  args: readonly ShellWord[];
}

function readCall(command: string, directory: string | undefined): Call | undefined {
  const commands = readSimpleCommands(command.replace(/\$\(nproc\)/g, '8'));
  if (commands?.length !== 1) return undefined;
  const written = commands[0]!.words;
  const first = written.findIndex(word => !isEnvAssignmentToken(word));
  const steering = written
    .slice(0, Math.max(0, first))
    .filter(word => PRODUCTION.test(word) || !isFreeAssignment(word));
  if (!steering.every(word => /^\w+=[\w./:,@+-]*$/.test(word))) return undefined;
  const words = written.slice(first);
  const plain = words.map(stripQuoting);
  const runner = countCheckerRunner(plain);
  const variables = readLineVariables(commands, describeFileNames(commands, directory));
  const program = normalizeExecutableName(plain[runner] ?? '');
  for (let length = MOST_WORDS; length > 0; length--) {
    const end = runner + length;
    const usual = getUsualCalls([program, ...plain.slice(runner + 1, end)].join(' '));
    if (!usual || end > words.length || plain.slice(0, end).some(it => it.includes(' '))) continue;
    const args = words.slice(end).map(word => readShellWord(word, variables));
    const name = [...steering, ...plain.slice(0, end)].join(' ');
    return { name, usual, args };
  }
  return undefined;
}

/** Tests empty the tables of the database that this chooses. */
const PRODUCTION = /_ENV(?:IRONMENT)?=(?!["']?(?:ci|dev|development|local|testing|test)["']?$)/i;

/** As in `npm --prefix web run test`. */
const MOST_WORDS = 5;

/** What a rule has to name, since it makes another command of it. Each with its value. */
function findNamedOptions({ more = '', less = '' }: UsualCalls, words: readonly string[]) {
  const known = `${more} ${less}`.split(' ').filter(Boolean);
  const options = words.slice(0, words.indexOf('--') >>> 0);
  return options.flatMap((word, index) => {
    if (known.includes(word)) return [[word]];
    if (known.includes(`${word}=`)) return [options.slice(index, index + 2)];
    return known.includes(/^[^=]*=/.exec(word)?.[0] ?? '') ? [[word]] : [];
  });
}

/** An option and the value behind it stand side by side in the command, too. */
function groupOptions(words: readonly string[]): string[][] {
  const groups: string[][] = [];
  for (const word of words) {
    if (word.startsWith('-') || groups.length === 0) groups.push([word]);
    else groups.at(-1)!.push(word);
  }
  return groups;
}

/** Nothing when they do not stand there. */
function withoutWords(args: readonly ShellWord[], words: readonly string[]) {
  const start = args.findIndex((_, index) =>
    words.every((word, offset) => args[index + offset]?.value === word),
  );
  // `tsc --noEmit false` does what the rule excludes.
  const isTakenBack = /^(?:false|null)$/i.test(args[start + words.length]?.value ?? '');
  return start < 0 || isTakenBack ? undefined : args.toSpliced(start, words.length);
}

function isUsual(usual: UsualCalls, args: readonly ShellWord[]): boolean {
  if (args.length === 1 && /^--(?:help|version)$/.test(args[0]!.value)) return true;
  const end = args.findIndex(({ value }) => value === '--');
  const own = end < 0 ? args : args.slice(0, end + 1);
  const others = end < 0 ? [] : args.slice(end + 1);
  const isUnfit = (word: ShellWord) => mayBeOption(word) || !fits(usual, word.value);
  if (usual.behind ? !isUsual(usual.behind, others) : others.some(isUnfit)) return false;
  if (args.some(({ isUnsafe }) => isUnsafe)) return false;
  if (!usual.readsTexts && args.some(({ value }) => NO_FILE.test(value))) return false;
  if (usual.accepts?.(args.map(({ value }) => value)) === false) return false;
  if (usual.unusual?.test(` ${args.map(({ value }) => value).join(' ')} `)) return false;
  const rest = readValues(usual, own).filter(({ value }) => !usual.words?.test(value));
  const operands = readOperands(usual, rest);
  return operands?.every(({ value }) => fits(usual, value)) ?? false;
}

/** With a plain word in the place of each value that can be none but a value. */
export function readValues(options: ReadingCommand, args: readonly ShellWord[]): ShellWord[] {
  // The parser leaves out the dash of `git commit -F - <<X`.
  const isOpen = !args.some(({ value }) => value === '--') && needsValue(options, args.at(-1));
  const given = isOpen ? [...args, PLAIN_VALUE] : args;
  return given.map((word, index) =>
    isQuotedValue(options, given[index - 1], word) ? PLAIN_VALUE : word,
  );
}

function fits({ operands = ANY_FILE }: UsualCalls, value: string): boolean {
  return operands.test(value);
}

/** Behind `-m`, also `"$(cat <<'X' …)"` is a message, whatever it begins with. What runs in there is judged by itself. */
function isQuotedValue(
  usual: ReadingCommand,
  option: ShellWord | undefined,
  word: ShellWord,
): boolean {
  return (
    needsValue(usual, option) && word.value.includes('\0') && !word.mayVanish && !word.mayBeSeveral
  );
}

function needsValue(usual: ReadingCommand, option: ShellWord | undefined): boolean {
  return (
    option?.value.startsWith('-') === true && matchOption(usual, option.value) === 'needs-value'
  );
}

const PLAIN_VALUE = readShellWord('x');

/**
 * Whatever the line writes there would be a file of settings, of tests or of packages. A value that looks like an
 * option may become one of another program: `--new-from-rev=--output=x`.
 */
const NO_FILE =
  /^-$|^-\w.*-$|^--\w.*=-$|(?:^|[^\w.~])\/(?:dev\/(?!null$)|proc\/)|^--?[\w.-]+=-(?!\d)/s;

/** Of `@file`, many programs read further options. */
const ANY_FILE = /^(?!@[\w./])/;

function mayBeOption(word: ShellWord): boolean {
  return word.mayBeOption || word.value.startsWith('-');
}
