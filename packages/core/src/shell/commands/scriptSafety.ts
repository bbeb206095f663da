import type { CommandSafety } from './simpleCommandSafety.ts';
import { scanDelimitedSection } from './textScans.ts';

/** Judges the words behind `sed`: the script may only select, change and print what flows through. */
export function classifySedCommandSafety(args: readonly string[]): CommandSafety {
  return readSedScripts(args)?.every(isReadingSedScript) ? 'read-only' : 'unknown';
}

/** Nothing when an option may bring more of them. */
export function readSedScripts(args: readonly string[]): string[] | undefined {
  const scripts: string[] = [];
  const operands: string[] = [];
  for (let index = 0; index < args.length; index++) {
    const word = args[index]!;
    if (word === '--') {
      operands.push(...args.slice(index + 1));
      break;
    }
    if (!word.startsWith('-') || word === '-') operands.push(word);
    else if (/^(?:-[nErsuz]*e|--expression)$/.test(word)) scripts.push(args[++index] ?? '\0');
    else if (word.startsWith('--expression=')) scripts.push(word.slice('--expression='.length));
    else if (!SED_OPTIONS.test(word)) return undefined;
  }
  return scripts.length > 0 ? scripts : [operands.shift() ?? '\0'];
}

const SED_OPTIONS =
  /^(?:-[nErsuz]+|--(?:quiet|silent|regexp-extended|separate|unbuffered|null-data|posix))$/;

/** Reads every command of the script. One that we don't know, or can't follow, ends the proof. */
export function isReadingSedScript(script: string): boolean {
  // A bracket at the start of a bracket expression is read differently by different programs.
  if (/[\0]|\[\^?\]/.test(script)) return false;
  let position = 0;
  const skip = (pattern: RegExp) => {
    pattern.lastIndex = position;
    const length = pattern.exec(script)?.[0].length ?? -1;
    position += Math.max(length, 0);
    return length >= 0;
  };
  const skipSection = (delimiter: string) => {
    const end = scanDelimitedSection(script, position, delimiter);
    const section = script.slice(position, end);
    position = end;
    // For some programs the delimiter does not count inside of brackets, so these must end before it.
    return end >= 0 && !section.replace(SED_BRACKETS, '').includes('[');
  };
  const skipAddress = () => {
    if (script[position] !== '/') return skip(SED_ADDRESS);
    position++;
    return skipSection('/') && skip(/I?/y);
  };

  while (skip(/[\s;]*/y) && position < script.length) {
    if (/[\d$/]/.test(script[position]!)) {
      if (!skipAddress()) return false;
      if (skip(/\s*,\s*/y) && !skipAddress()) return false;
    }
    skip(/\s*!?\s*/y);
    const command = script[position++] ?? '';
    if (command === 's' || command === 'y') {
      const delimiter = script[position++] ?? '';
      if (!/[/|,#:@!~%]/.test(delimiter)) return false;
      if (!skipSection(delimiter) || !skipSection(delimiter)) return false;
      if (command === 's') skip(/[gpIi\d]*/y);
    } else if (/[qQ]/.test(command)) {
      skip(/\s*\d*/y);
    } else if (!/[pdDPgGhHnNxl={}]/.test(command)) {
      return false;
    }
    if (command !== '{' && !/^[ \t]*(?:[;}\n]|$)/.test(script.slice(position))) return false;
  }
  return true;
}

/** A bracket that is text, `[a-z]`, and `[[:alpha:]_]`. */
const SED_BRACKETS = /\\[\s\S]|\[(?:\[:[a-z]+:\]|[^\][\\]|\\[^\][])+\]/g;
const SED_ADDRESS = /(?:\d+(?:~\d+)?|[+~]\d+|\$)/y;

/** Judges the words behind `awk`. */
export function classifyAwkCommandSafety(args: readonly string[]): CommandSafety {
  let index = 0;
  let program: string | undefined;
  while (index < args.length && program === undefined) {
    const word = args[index++]!;
    if (word === '--') {
      program = args[index];
      if (program === undefined) return 'unknown';
    } else if (word === '-F' || word === '-v') {
      if (!args[index++]) return 'unknown';
    } else if (word.startsWith('-')) {
      if (!/^-[Fv]/.test(word)) return 'unknown';
    } else {
      program = word;
    }
  }
  if (program === undefined) return 'read-only';
  const verdict = classifyAwkScriptSafety(program);
  if (verdict !== 'read-only') return verdict;
  // One sign between fields is no code, wherever an `awk` looks for that.
  const isKnownKind = (word: string, at: number) =>
    at >= index ? FOUND_FILE.test(word) : args[at - 1] === '-v' && SET_VARIABLE.test(word);
  const others = args
    .map((word, at) => (isKnownKind(word, at) ? word.replaceAll('\0', '*') : word))
    .filter((word, at) => !/^-F(?:.|\\t)?$/.test(word) && args[at - 1] !== '-F');
  return classifyAwkScriptSafety(others.join(' ')) === 'read-only' ? 'read-only' : 'unknown';
}

/** `n="$n"`: whatever the shell puts in, the script gets it as a text. */
const SET_VARIABLE = /^[a-z]\w*=[\w.\0-]*$/;
/** With a slash in front of what the shell puts in, it is neither an option nor sets a variable. */
const FOUND_FILE = /^[\w.][\w.-]*\/[\w./\0-]*$/;

export function classifyAwkScriptSafety(program: string): CommandSafety {
  // With a slash, as in `/a"b/`, text can't be told from patterns without a parser for the whole language.
  if (!program.includes('/') && /\bprintf?\b[^;}\n]{0,500}>\s*"[^"]+"/.test(program))
    return 'write';
  if (program.includes('\0') || UNCLEAR_AWK.test(program)) return 'unknown';
  if (/print/.test(program) && /[>|]/.test(leaveOutCondition(program))) return 'unknown';
  const calls = program.match(/(?=[A-Za-z_])(?<![A-Za-z_]\d*)\w+(?=\s*\()/g) ?? [];
  return calls.every(name => AWK_FUNCTIONS.has(name)) ? 'read-only' : 'unknown';
}

/**
 * In `$1 > 5 {print $2}` the sign compares, and so it does in the parentheses of `if ($2 > m[$1])`.
 * Elsewhere it may belong to a `print`.
 */
function leaveOutCondition(program: string): string {
  return program.replace(/^[\s\w$.()<>=!&]*(?=\{)/, '').replace(/\([ \w$.[\]<>=!&+*-]*\)/g, '()');
}

/** `ARGV` holds the files that are read, so a script can choose others, and `ENVIRON` the user's keys. */
const UNCLEAR_AWK = /[@`]|\|(?!\|)|\b(?:getline|system|close|fflush|ARG[CV]|ENVIRON|SYMTAB)\b/;

/** What may stand in front of a parenthesis. */
const AWK_FUNCTIONS: ReadonlySet<string> = new Set(
  (
    'if while for in print printf length substr index split match sub gsub gensub sprintf ' +
    'tolower toupper int sqrt exp log sin cos atan2 rand srand'
  ).split(' '),
);
