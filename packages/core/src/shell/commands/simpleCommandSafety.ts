/**
 * Judges one simple command by its words. Both classifiers end here, the one over the syntax tree
 * and the fallback without it.
 */

import { getShellConfiguration } from '../execution/shellConfiguration.ts';
import { readGitCall } from '../lines/gitOptions.ts';
import {
  type ArgumentRule,
  DOCKER_STATE,
  FIND_WORDS,
  GH_READING,
  GIT_SUBCOMMANDS,
  HARMLESS_ASSIGNMENT,
  READING_COMMANDS,
  type ReadingCommand,
  SUBCOMMANDS,
  VERSION_QUESTIONS,
  WORD_PATTERNS,
  WRITING_COMMANDS,
  XXD_OPTIONS,
  XXD_OPTIONS_WITH_VALUE,
} from './commandSafetyTables.ts';
import { countRunnerWords, isEnvAssignmentToken, type SimpleCommand } from './commandSplitting.ts';
import { leavesArchive } from './compressionOptions.ts';
import { getKnownProgramName } from './programName.ts';
import { classifyAwkCommandSafety, classifySedCommandSafety } from './scriptSafety.ts';
import { type KnownVariables, readShellWord, type ShellWord } from './shellWord.ts';
import { isActiveVariable } from './steeringVariables.ts';

/** `read-only` is a proof, `write` is certain, and everything else is `unknown`. */
export type CommandSafety = 'read-only' | 'write' | 'unknown';

export function mergeSafety(...verdicts: readonly CommandSafety[]): CommandSafety {
  if (verdicts.includes('write')) return 'write';
  return verdicts.includes('unknown') ? 'unknown' : 'read-only';
}

/** Substitutions make a command unknown, unless the caller judges what runs in them himself. */
export function evaluateSimpleCommand(
  { words, redirects }: SimpleCommand,
  variables?: KnownVariables,
  { judgesSubstitutions = false } = {},
): CommandSafety {
  const hasUnjudged =
    !judgesSubstitutions && words.some(word => readShellWord(word, variables).runsCommands);
  return mergeSafety(
    hasUnjudged ? 'unknown' : 'read-only',
    evaluateCommandWords(words, variables),
    ...redirects.map(({ operator, target }) => evaluateRedirect(operator, target, variables)),
  );
}

/** An assignment by itself changes what the commands behind it do. */
export function assignsForOthers(commands: readonly SimpleCommand[]): boolean {
  const isAssignment = ({ words }: SimpleCommand) =>
    words.length > 0 && words.every(isEnvAssignmentToken);
  return (
    commands.some(({ redirects }) => redirects.some(({ variable }) => variable)) ||
    (commands.length > 1 && commands.some(isAssignment))
  );
}

function evaluateCommandWords(words: readonly string[], variables?: KnownVariables): CommandSafety {
  // `> f` and what follows `}` have none.
  if (words.length === 0) return 'read-only';
  if (words.every(word => isPlainAssignment(word, variables))) return 'read-only';
  // Only `read` itself splits its line by this.
  if (words[1] === 'read' && /^IFS=/.test(words[0]!) && isPlainAssignment(words[0]!)) {
    return evaluateCommandWords(words.slice(1), variables);
  }
  if (HARMLESS_ASSIGNMENT.test(words[0]!)) {
    // There it is no word of the shell, but a program that can write.
    return words[1] === 'time' ? 'unknown' : evaluateCommandWords(words.slice(1), variables);
  }
  // An assignment in front can choose the code that runs.
  if (isEnvAssignmentToken(words[0]!)) return 'unknown';
  // A word of `bash`. For others it is a program, and `cmd` sets the clock with it.
  if (words[0] === 'time' && words.length > 1 && getShellConfiguration().shell === 'bash') {
    const timed = words.slice(words[1] === '-p' ? 2 : 1);
    // `time PATH=.` sets it for all that follows, and has no use.
    return timed.every(isEnvAssignmentToken) ? 'unknown' : evaluateCommandWords(timed, variables);
  }

  const runnerWords = countRunnerWords(words);
  if (runnerWords > 0) return evaluateCommandWords(words.slice(runnerWords), variables);

  const [program, ...args] = words.map(word => readShellWord(word, variables));
  const name = program?.value.includes('\0') ? undefined : getKnownProgramName(program!.value);
  if (!name) return 'unknown';
  if (args.length === 1 && tellsVersion(name, args[0]!.value)) return 'read-only';
  // Behind `--` each word is a file, also one such as `-a/../../.bashrc`.
  if (WRITING_COMMANDS.has(name) && args.some(({ value }) => value === '--' || !isOption(value)))
    return 'write';
  const command = READING_COMMANDS.get(name);
  if (!command) return 'unknown';
  const verdict = evaluateArguments(name, command, args);
  return [program!, ...args].some(word => word.isUnsafe)
    ? mergeSafety(verdict, 'unknown')
    : verdict;
}

function tellsVersion(name: string, argument: string): boolean {
  if (VERSION_QUESTIONS.has(`${name} ${argument}`)) return true;
  const command = READING_COMMANDS.get(name);
  return /^--(?:help|version)$/.test(argument) && command?.isHarmless === true;
}

/** An index is evaluated, even in quotes. */
function isPlainAssignment(word: string, variables?: KnownVariables): boolean {
  const [, name] = /^([A-Za-z_]\w*)\+?=(?!\()/.exec(word) ?? [];
  return name !== undefined && !isActiveVariable(name) && !readShellWord(word, variables).isUnsafe;
}

const WRITING_REDIRECTS: ReadonlySet<string> = new Set(['>', '>>', '>|', '&>', '&>>', '<>']);
/** A here-document's text is judged where it stands. */
const HEREDOC_REDIRECTS: ReadonlySet<string> = new Set(['<<', '<<-']);

export function evaluateRedirect(
  operator: string,
  target: string | undefined,
  variables?: KnownVariables,
): CommandSafety {
  if (HEREDOC_REDIRECTS.has(operator)) return 'read-only';
  // What is thrown away changes nothing.
  if (operator.includes('>') && target === '/dev/null') return 'read-only';
  if (WRITING_REDIRECTS.has(operator)) return 'write';
  const isDuplicate = operator === '>&' || operator === '<&';
  if (target === undefined) return 'unknown';
  const { value, isUnsafe, runsCommands, mayBeDevice } = readShellWord(target, variables);
  if (isUnsafe || runsCommands) return 'unknown';
  if (isDuplicate) {
    if (/^(?:\d+-?|-)$/.test(value)) return 'read-only';
    return operator === '<&' || /[\0$`*?()[\]{}]/.test(value) ? 'unknown' : 'write';
  }
  return operator === '<' && mayBeDevice ? 'unknown' : 'read-only';
}

function evaluateArguments(
  name: string,
  command: ReadingCommand,
  args: readonly ShellWord[],
): CommandSafety {
  if (command.takesAnyText) return 'read-only';
  if (name === 'xxd') return evaluateXxd(args);
  // This script has run parts of odd file names.
  if (name === 'zgrep' && args.some(word => word.mayBeSeveral || word.value.includes('\n'))) {
    return 'unknown';
  }
  const texts = args.map(word => word.value);
  const rule = command.rule && ARGUMENT_RULES[command.rule];
  const first = rule?.(texts, args, name) ?? 'read-only';
  // Rules without an option table have said everything.
  if (first !== 'read-only' || (rule && !command.short && !command.long)) return first;
  return readOperands(command, args) ? 'read-only' : 'unknown';
}

type Rule = (texts: string[], words: readonly ShellWord[], name: string) => CommandSafety;

const ARGUMENT_RULES: Readonly<Record<ArgumentRule, Rule>> = {
  awk: (texts, words) => {
    // Of `-v *`, the second file would be the program. So would the next word behind an empty `-F$x`.
    const mayMoveProgram = words.some(
      (word, index) =>
        (isOption(word.value) || /^-[Fv]$/.test(texts[index - 1] ?? '')) &&
        (!isOneWord(word) || /^-\w\0+$/.test(word.value)),
    );
    return mayMoveProgram || words.some(mayChangeMeaning) || texts.some(mayBeConnection)
      ? 'unknown'
      : classifyAwkCommandSafety(texts);
  },
  // `@file` stands for the options that the file holds.
  binutils: (texts, words) => {
    // For symbols they may ask such a server for the debugging data.
    const mayAsk = process.env['DEBUGINFOD_URLS'] && texts.some(text => /^-\w*[asStx]/.test(text));
    const isPlain = !words.some(mayChangeMeaning) && !texts.some(text => /^[@\0]/.test(text));
    return isPlain && !mayAsk ? 'read-only' : 'unknown';
  },
  command: ([option = '']) => (/^-[vV]$/.test(option) ? 'read-only' : 'unknown'),
  compression: texts => (leavesArchive(texts) ? 'read-only' : 'unknown'),
  date: (_, words) => {
    // Any other operand sets the clock.
    const operands = readOperands(READING_COMMANDS.get('date')!, words);
    return operands?.every(({ value }) => value.startsWith('+')) ? 'read-only' : 'unknown';
  },
  // With any word it runs a program, or nearly does.
  env: ({ length }) => (length === 0 ? 'read-only' : 'unknown'),
  find: (_, words) => evaluateFind(words),
  gh: texts => {
    const at = texts.findIndex(text => /^(?:-q|--jq)(?:=|$)/.test(text));
    const size = texts[at]?.includes('=') ? 1 : 2;
    const filter = at < 0 ? '' : texts.slice(at, at + size).join(' ');
    const others = at < 0 ? texts : texts.toSpliced(at, size);
    // Its filters can read the environment, which has the keys.
    const isPlain = !/env|\0|\b(?:import|include)\b/i.test(filter);
    return isPlain && GH_READING.test(others.join(' ')) ? 'read-only' : 'unknown';
  },
  git: (_, words) => evaluateGit(words),
  // A program may read other files, and name them by parts, and write the environment in another code.
  jq: (texts, words) => {
    const isPlain =
      !findJqProgram(words)?.includes('\0') &&
      !words.some(mayChangeMeaning) &&
      // Where a value is missing, another word becomes the program.
      (words.every(isOneWord) || !texts.some(text => /^--[ajrsi]/.test(text)));
    return isPlain && !texts.some(text => JQ_ELSEWHERE.test(text)) ? 'read-only' : 'unknown';
  },
  printf: texts => {
    // `-v` and `%n` assign a variable, and `PATH` is one.
    const [format = ''] = texts[0] === '--' ? texts.slice(1) : texts;
    return !/^-|\0/.test(format) && hasOnlyPrintingFormats(format) ? 'read-only' : 'unknown';
  },
  ps: (texts, words) => {
    // Of `-o args e`, only the second word is a value.
    const isValue = (index: number): boolean =>
      index > 0 && PS_OPTION_WITH_VALUE.test(texts[index - 1]!) && !isValue(index - 1);
    const isKnown = texts.every((text, index) =>
      isValue(index) ? !/env|\0/i.test(text) : PS_WORD.test(text),
    );
    // What it can't read so, as `-axe` or the user of `-ue`, it reads once more without the dash.
    // There `e` shows the environment.
    const options = texts.filter((text, index) => /^-\w/.test(text) && !isValue(index));
    const isPlain =
      !options.some(text => text.includes('e')) || options.every(text => PS_SURE.test(text));
    return isKnown && isPlain && !words.some(mayChangeMeaning) ? 'read-only' : 'unknown';
  },
  read: (texts, words) => {
    // Variables in capitals may choose what other commands do, and an index is evaluated.
    for (let index = 0; index < texts.length; index++) {
      const text = texts[index]!;
      if (/^-r?[dnt]$/.test(text)) {
        if (!isOneWord(words[++index])) return 'unknown';
      } else if (!/^(?:-r|[a-z]\w*)$/.test(text) || text in process.env) return 'unknown';
    }
    return 'read-only';
  },
  sed: (texts, words) =>
    words.some(mayChangeMeaning) ? 'unknown' : classifySedCommandSafety(texts),
  signal: (texts, _, name) => processSafety(name, texts),
  sort: texts => evaluateOutputOption(texts) ?? 'read-only',
  subcommand: (texts, words, name) => {
    const group = SUBCOMMANDS.get(name);
    const inner = group?.get(texts.slice(0, 2).join(' '));
    const command = inner ?? group?.get(texts[0] ?? '');
    const operands = command && readOperands(command, words.slice(inner ? 2 : 1));
    if (!operands) return 'unknown';
    // With the name of a script it runs that, and `npm pkg set` writes.
    if (texts[0] === 'run' && operands.length > 0) return 'unknown';
    // Behind the container stand options for `ps`, which can show the environment.
    if (name === 'docker' && texts[0] === 'top' && operands.length !== 1) return 'unknown';
    if (name === 'docker' && texts[0] === 'inspect') {
      const formats = takeOptions(texts).flatMap((text, index) =>
        /^(?:-f|--format)$/.test(texts[index - 1] ?? '')
          ? text
          : (/^(?:-f(?=.)|--format=)(.*)$/s.exec(text)?.[1] ?? []),
      );
      if (formats.length !== 1 || !DOCKER_STATE.test(formats[0]!)) return 'unknown';
    }
    if (!operands.every(isOneWord)) return 'unknown';
    const asked = operands[0]?.value;
    if (name === 'npm' && texts[0] === 'pkg' && asked !== 'get') return 'unknown';
    if (name === 'npm' && texts[0] === 'config' && asked !== 'get' && asked !== 'list') {
      return 'unknown';
    }
    return 'read-only';
  },
  // `bash -n a.sh` only reads the script. A word such as `+n` would have it run one.
  syntax: ([option, script = ''], words) =>
    option === '-n' &&
    words.length === 2 &&
    /^[^-+\0]/.test(script) &&
    words.every(word => isOneWord(word) && !word.mayBeOption)
      ? 'read-only'
      : 'unknown',
  tar: (texts, words) => evaluateTar(texts, words),
  test: (_, words) => (isPlainTest(words) ? 'read-only' : 'unknown'),
  tree: texts => {
    // A letter behind `-L` is no value but one more option: `-Lo 2 file` writes.
    if (texts.some(text => /^-\w*(?:[PI].|L\d*\D)/.test(text))) return 'unknown';
    return evaluateOutputOption(texts, false) ?? 'read-only';
  },
  uniq: (texts, words) =>
    words.some(word => word.mayBeSeveral) ? 'unknown' : evaluateUniqSafety(texts),
  unzip: texts => (/^-\w*[lpvZ]/.test(texts[0] ?? '') ? 'read-only' : 'unknown'),
  words: (texts, _, name) => {
    const written = texts.map(text => ` ${text}`).join('');
    return WORD_PATTERNS.get(name)?.test(written) ? 'read-only' : 'unknown';
  },
  xargs: (_, words) => evaluateXargs(words),
};

/** `.env` and `"env"` are names in the data. */
const JQ_ELSEWHERE = /(?<![\w."])(?:import|include|env)\b/i;

function findJqProgram(words: readonly ShellWord[]): string | undefined {
  for (let index = 0; index < words.length; index++) {
    const { value } = words[index]!;
    if (value === '--') return words[index + 1]?.value;
    if (!isOption(value)) return value;
    if (/^--(?:arg|argjson|rawfile|slurpfile)$/.test(value)) index += 2;
    if (value === '--indent') index++;
  }
  return undefined;
}

/** Without a dash, `u` and `s` take none: `ps u e`. */
const PS_OPTION_WITH_VALUE =
  /^(?:[^-o]*o|-[^-CGgOopqstUu]*[CGgOopqstUu]|--(?:cols|format|[gp]?pid|sort|user))$/;
/** Every `ps` that selects all processes by `-e` takes these with a dash. */
const PS_SURE = /^-(?:[AacdeFfHjLlMmTwZ]*(?:o.*)?|p[\d,]*)$/;
/** `ps eww` and `ps -E` show the environment of each process, with all keys in there. */
const PS_WORD = /^(?:--[\w=%,+-]+|-(?!.*E)\w+(?:,\w+)*|[aAcfhjlLmnorsSTuvwxXZ]+|[\d,]+)$/;

/** The first word may do without its dash. Before a colon stands a host, if no slash comes first. */
function evaluateTar(texts: readonly string[], words: readonly ShellWord[]): CommandSafety {
  const [first = ''] = texts;
  const letters = /^[a-zA-Z]+$/.test(first) ? first.replace('f', '') : undefined;
  const asOptions =
    letters === undefined
      ? words
      : [
          { ...words[0]!, value: `-${letters}${first.includes('f') ? 'f' : ''}` },
          ...words.slice(1),
        ];
  const options = takeOptions(asOptions.map(({ value }) => value));
  const lists = options.some(text => /^(?:-[a-su-zA-Z]*t|--list$)/.test(text));
  // The first word says what is done.
  if (first.includes('\0')) return 'unknown';
  const isElsewhere = texts.some(text => /^[^/]*[:\0]/.test(text));
  const isKnown = readOperands(READING_COMMANDS.get('tar')!, asOptions) !== undefined;
  return lists && !isElsewhere && isKnown ? 'read-only' : 'unknown';
}

/** What it adds to the command may be anything, so no option of that may do harm. */
function evaluateXargs(words: readonly ShellWord[]): CommandSafety {
  let start = 0;
  for (; isOption(words[start]?.value ?? ''); start++) {
    const option = XARGS_OPTION.exec(words[start]!.value);
    if (!option) return 'unknown';
    const [, letter, attached] = option;
    const next = letter && !attached ? words[++start] : undefined;
    const value = next ? next.value : attached;
    // `-n$x` takes the next word where the variable is empty, and that may be a program.
    if (`${option[0]}${value}`.includes('\0')) return 'unknown';
    // Any other text could stand for the program itself.
    if (letter === 'I' && value !== '{}' && value !== '%') return 'unknown';
  }
  return start < words.length ? evaluateFedCommand(words.slice(start)) : 'read-only';
}

/** A command that gets more words than stand there. */
function evaluateFedCommand([program, ...args]: readonly ShellWord[]): CommandSafety {
  const name = program && getKnownProgramName(program.value);
  const command = name === undefined ? undefined : READING_COMMANDS.get(name);
  if (!name || !(command?.isHarmless || command?.takesAnyText)) return 'unknown';
  return evaluateArguments(name, command, [...args, FED_WORD]);
}

const FED_WORD: ShellWord = {
  value: '\0',
  mayBeOption: true,
  mayBeSeveral: true,
  mayBeDevice: true,
  mayVanish: true,
  isUnsafe: false,
  runsCommands: false,
};

const XARGS_OPTION = /^-(?:-null|-no-run-if-empty|[0rtx]*(?:([nLPsdI])(.*))?)$/s;

/** For GNU's `awk` the file `/inet/tcp/0/host/80` is a connection to that host. */
function mayBeConnection(text: string): boolean {
  return /\/inet[46]?\/|^\/[^/]*\0/.test(text);
}

function mayChangeMeaning({ mayBeOption }: ShellWord): boolean {
  return mayBeOption;
}

/** The words that are no options. Nothing when there is an option that the table doesn't know. */
export function readOperands(
  command: ReadingCommand,
  args: readonly ShellWord[],
): ShellWord[] | undefined {
  const operands: ShellWord[] = [];
  for (let index = 0; index < args.length; index++) {
    const word = args[index]!;
    const { value } = word;
    if (value === '--') {
      operands.push(...args.slice(index + 1));
      break;
    }
    if (word.mayBeOption) {
      // One such as `--to-file=$HOME/x` surely is.
      if (!command.isHarmless || isOption(value)) return undefined;
      operands.push(word);
    } else if (!isOption(value)) {
      operands.push(word);
    } else if (!(command.allowsNumber && /^-\d+$/.test(value))) {
      const kind = matchOption(command, value);
      if (!kind) return undefined;
      if (kind !== 'needs-value') continue;
      // `git branch --merged` means those merged into `HEAD`, `git tag -n` shows one line of each.
      if (OPEN_ENDED.test(value) && index === args.length - 1) continue;
      if (!isPlainValue(command, args[++index])) return undefined;
    }
  }
  return operands;
}

const OPEN_ENDED = /^(?:-n|--(?:no-)?(?:contains|merged))$/;

function isOption(value: string): boolean {
  return value.startsWith('-') && value !== '-';
}

/** Neither fewer nor more, or the words behind it would mean something else. */
function isOneWord(word: ShellWord | undefined): boolean {
  return word !== undefined && !word.mayVanish && !word.mayBeSeveral;
}

/** Versions differ in which options take a value, so what looks like an option is never one. */
function isPlainValue(command: ReadingCommand, word: ShellWord | undefined): boolean {
  if (!word || (!command.isHarmless && (word.mayBeOption || !isOneWord(word)))) return false;
  return !isOption(word.value) || /^-\d+$/.test(word.value);
}

/** Behind `--`, even `-c` is the name of a file. */
function takeOptions(args: readonly string[]): readonly string[] {
  const terminator = args.indexOf('--');
  return terminator < 0 ? args : args.slice(0, terminator);
}

type OptionKind = 'complete' | 'needs-value' | undefined;

/** Nothing for an option that the table doesn't know. */
export function matchOption(command: ReadingCommand, option: string): OptionKind {
  return option.startsWith('--') ? matchLong(command, option) : matchShort(command, option);
}

function matchLong({ long = '' }: ReadingCommand, option: string): OptionKind {
  const [, name = '', value] = /^--([^=]*)(=.*)?$/s.exec(option) ?? [];
  const names = ` ${long} `;
  if (!/^[\w-]+$/.test(name)) return undefined;
  if (names.includes(` ${name}= `)) return value === undefined ? 'needs-value' : 'complete';
  if (names.includes(` ${name}? `)) return 'complete';
  return value === undefined && names.includes(` ${name} `) ? 'complete' : undefined;
}

function matchShort({ short = '', isHarmless }: ReadingCommand, option: string): OptionKind {
  for (let index = 1; index < option.length; index++) {
    const position = option[index] === ':' ? -1 : short.indexOf(option[index]!);
    if (position < 0) return undefined;
    if (short[position + 1] !== ':') continue;
    const value = option.slice(index + 1);
    // With an empty variable `-k$x` takes the next word.
    if (!isHarmless && /^\0+$/.test(value)) return undefined;
    return value ? 'complete' : 'needs-value';
  }
  return 'complete';
}

/** Absent when no option names an output file. */
export function evaluateOutputOption(
  args: readonly string[],
  allowsLong = true,
  allowsShort = true,
): CommandSafety | undefined {
  const options = takeOptions(args);
  for (const [index, option] of options.entries()) {
    const isSeparate = (allowsShort && option === '-o') || (allowsLong && option === '--output');
    if (isSeparate) return index + 1 < options.length ? 'write' : 'unknown';
    if (allowsShort && option.startsWith('-o')) return 'write';
    if (allowsLong && option.startsWith('--output=')) {
      return option === '--output=' ? 'unknown' : 'write';
    }
  }
  return undefined;
}

/** Its second operand is a file that it writes. */
export function evaluateUniqSafety(args: readonly string[]): CommandSafety {
  let operands = 0;
  for (let index = 0; index < args.length; index++) {
    const word = args[index]!;
    if (word === '--') {
      operands += args.length - index - 1;
      break;
    }
    if (!isOption(word)) operands++;
    else if (UNIQ_OPTIONS_WITH_VALUE.test(word) && ++index >= args.length) return 'unknown';
  }
  return operands >= 2 ? 'write' : 'read-only';
}

const UNIQ_OPTIONS_WITH_VALUE = /^(?:-[cDdiuz]*[fsw]|--(?:skip-fields|skip-chars|check-chars))$/;

/** So does `xxd`, which has option words of its own. */
function evaluateXxd(args: readonly ShellWord[]): CommandSafety {
  let operands = 0;
  for (let index = 0; index < args.length; index++) {
    const { value, mayBeOption, mayBeSeveral } = args[index]!;
    if (mayBeOption || mayBeSeveral) return 'unknown';
    // Behind the first file, even `-p` is the name of another.
    if (operands > 0 || !isOption(value)) operands++;
    else if (XXD_OPTIONS_WITH_VALUE.test(value)) {
      if (!/^\d+$/.test(args[++index]?.value ?? '')) return 'unknown';
    } else if (!XXD_OPTIONS.test(value)) return 'unknown';
  }
  return operands >= 2 ? 'write' : 'read-only';
}

/**
 * Signals change the process that gets them. Listing signals and asking whether a process lives
 * are left to the user, since the forms differ between systems.
 */
export function processSafety(root: string, args: readonly string[]): CommandSafety {
  const options = takeOptions(args);
  if (args.length === 0 || args.includes('--help')) return 'unknown';
  if (options.some(option => /^(?:-h|-V|-help|-version|--version)$/.test(option))) return 'unknown';

  const isSignalOption = (word: string | undefined) =>
    word === '--signal' ||
    (word === '-s' && root !== 'pkill') ||
    (word === '-n' && root === 'kill');
  const isUncertain = options.some((option, index) => {
    const followsSignal = isSignalOption(options[index - 1]);
    const isComputed = /[\0$`*?()[\]{}]/.test(option);
    if (isComputed && (/^[-\0]/.test(option) || followsSignal)) return true;
    if (/^-[lL0]|^--(?:[\w-]*list|table)(?:=|$)/.test(option)) return true;
    if (followsSignal && ZERO_SIGNAL.test(option)) return true;
    const attached = /^(?:--signal=|-)(.*)$/s.exec(option)?.[1] ?? '';
    if (ZERO_SIGNAL.test(attached)) return true;
    const shortForm =
      root === 'kill' ? /^-[sn](.*)$/s : root === 'killall' ? /^-s(.*)$/s : undefined;
    return ZERO_SIGNAL.test(shortForm?.exec(option)?.[1] ?? '');
  });
  return isUncertain ? 'unknown' : 'write';
}

const ZERO_SIGNAL = /^(?:SIG)?0+$/i;

/** What it runs for each file may do no harm either. */
function evaluateFind(words: readonly ShellWord[]): CommandSafety {
  // Any of them could end a command in there, and begin what else `find` can do.
  if (words.some(mayChangeMeaning)) return 'unknown';
  const mayMissValue = words.some(
    ({ mayVanish }, index) => mayVanish && isOption(words[index - 1]?.value ?? ''),
  );
  if (mayMissValue) return 'unknown';
  const rest: string[] = [];
  for (let index = 0; index < words.length; index++) {
    if (words[index]!.value !== '-exec') {
      rest.push(words[index]!.value);
      continue;
    }
    const start = index + 1;
    while (index < words.length && !endsFindClause(words, index)) index++;
    if (index >= words.length) return 'unknown';
    const verdict = evaluateFedCommand(words.slice(start, index));
    if (verdict !== 'read-only') return verdict;
  }
  return hasOnlyReadingFindWords(rest) ? 'read-only' : 'unknown';
}

/** A plus that does not follow `{}` is a word like any other. */
function endsFindClause(words: readonly ShellWord[], index: number): boolean {
  const { value } = words[index]!;
  return value === ';' || (value === '+' && words[index - 1]?.value === '{}');
}

/** Every word with a dash must be known, also where it could only be the value of another. */
export function hasOnlyReadingFindWords(args: readonly string[]): boolean {
  for (let index = 0; index < args.length; index++) {
    const word = args[index]!;
    if (!isOption(word) || FIND_WORDS.has(word)) continue;
    if (!FIND_WORDS.has(`${word}=`)) return false;
    const value = args[index + 1];
    const isPlain = value !== undefined && (!isOption(value) || SIGNED_FIND_VALUE.test(value));
    if (!isPlain) return false;
    index++;
  }
  return true;
}

/** `-5`, `-2k`, and rights such as `-u=x`. */
const SIGNED_FIND_VALUE = /^-(?:\d+[a-zA-Z]?|[ugoa]+[=+][rwxst]+(?:,[ugoa]+[=+][rwxst]+)*)$/;

function hasOnlyPrintingFormats(format: string): boolean {
  return !/%(?!%|[-+ #0-9.*']*(?:[bcdeEfFgGiosqQuxX]|\([^)]*\)T))/.test(
    format.replaceAll('%%', ''),
  );
}

/** `-v` evaluates the name of a variable, and a name may hold a substitution. */
function isPlainTest(words: readonly ShellWord[]): boolean {
  const isComputed = (word: ShellWord | undefined) => word?.value.includes('\0') === true;
  // Of two side by side, as in `[ "$a" "$b" ]`, the first may become `-v`.
  if (words.some((word, index) => isComputed(word) && isComputed(words[index + 1]))) return false;
  return words.every(({ value, mayBeSeveral }, index) => {
    if (mayBeSeveral) return false;
    if (value === ']') return index === words.length - 1;
    if (/[`[]|\$\(/.test(value)) return false;
    return !isOption(value) || TEST_OPERATORS.test(value);
  });
}

const TEST_OPERATORS = /^-(?:[abcdefghkLnoOGNprsStuwxz]|eq|ne|lt|le|gt|ge|nt|ot|ef|\d+)$/;

function evaluateGit(words: readonly ShellWord[]): CommandSafety {
  const { options, subcommand: start } = readGitCall(words.map(word => word.value));
  if (words.slice(0, start).some(mayChangeMeaning)) return 'unknown';
  const args = words.slice(start);
  const isQuestion = args.length === 0 && options.length === 1;
  // Any other option may choose programs.
  const known = isQuestion ? /^--(?:version|help)$/ : /^(?:-[CP]|--no-(?:pager|optional-locks))$/;
  if (!options.every(({ name }) => known.test(name))) return 'unknown';
  const subcommand = args[0];
  if (!subcommand) return 'read-only';
  const name = subcommand.value;
  // An alias of the repository may have the same name in another letter case.
  const command = GIT_SUBCOMMANDS.get(name);
  if (!command) return 'unknown';
  const rest = args.slice(1);
  const texts = rest.map(word => word.value);
  if (WRITING_GIT_OUTPUT.test(name)) {
    const output = evaluateOutputOption(texts, true, false);
    if (output) return output;
  }
  // These two start the program that checks signatures.
  const isFormat = (text: string) => /^--(?:format|pretty)(?:=|$)/.test(text);
  const mayCheck = (text: string, before = '') =>
    /%[-+ ]?G|signature/.test(text) ||
    (text.includes('\0') && (isFormat(text) || /^--(?:format|pretty)$/.test(before)));
  if (texts.some((text, index) => mayCheck(text, texts[index - 1]))) return 'unknown';
  const found = readOperands(command, rest);
  const operands = found?.map(word => word.value);
  const listingForm = GIT_LISTING_FORMS[name];
  // `git config core.{pager,x}` writes.
  if (!operands || (listingForm && !found?.every(isOneWord))) return 'unknown';
  return listingForm?.(operands, takeOptions(texts)) === false ? 'unknown' : 'read-only';
}

/** With other words these subcommands change something. */
const GIT_LISTING_FORMS: Readonly<
  Record<string, (operands: readonly string[], texts: readonly string[]) => boolean>
> = {
  bisect: operands => operands.join() === 'log',
  branch: (operands, texts) => operands.length === 0 || texts.includes('--list'),
  config: (operands, texts) =>
    // Behind the first operand, an option is one more operand.
    texts
      .slice(0, texts.findIndex(text => !text.startsWith('-')) >>> 0)
      .some(text => /^(?:--(?:get(?:-all|-regexp)?|list)|-l)$/.test(text)) ||
    // A name alone asks for its value. Words without a dot are commands in newer versions.
    (operands.length === 1 && operands[0] === texts.at(-1) && /^[\w-]+\./.test(operands[0]!)),
  notes: ([first = 'list']) => first === 'list',
  reflog: ([first = 'show']) => first === 'show',
  remote: (operands, texts) =>
    operands.length === 0 ||
    // With a name it would ask that computer.
    (operands.length === 1 && texts.at(-1) === 'show') ||
    (operands.length === 2 && texts[0] === 'get-url'),
  // `git stash -- show` puts the file `show` away.
  stash: (_, [first]) => first === 'list' || first === 'show',
  submodule: ([first = 'status']) => first === 'status',
  'symbolic-ref': operands => operands.length === 1,
  tag: (operands, texts) =>
    operands.length === 0 || texts.some(text => text === '-l' || text === '--list'),
  worktree: (_, [first]) => first === 'list',
};

const WRITING_GIT_OUTPUT = /^(?:blame|diff|log|range-diff|show)$/;
