/** Goes through a command line as the shell does: from command to command, with what is known by then. */
import {
  groupIntoCommands,
  isEnvAssignmentToken,
  leaveOutPatterns,
  type SimpleCommand,
} from '../commands/commandSplitting.ts';
import { readShellText } from '../commands/shellTokens.ts';
import { isSplitByShell, readLineVariables } from '../commands/shellWord.ts';
import { addEmptyValues, findForLoops } from './forLoops.ts';
import { findSetNames, noteAssignments, setVariables } from './lineVariables.ts';
import { type LineVariables, readWords, UNKNOWN_TEXT } from './lineWords.ts';
import { fillTopFolder } from './topFolder.ts';
import { followLine, getOwnCommand, type WorkingPlace } from './workingFolders.ts';
import { readFedLines } from './wrappers.ts';

/** One simple command, when the shell comes to it. */
export interface LineStep {
  command: SimpleCommand;
  /**
   * Without quotes, and with what loops and `read` put into variables. What the shell may split stands
   * there again in pieces: of `head -n $n`, the first one may be the number, and the next one a file.
   */
  words: readonly string[];
  place: WorkingPlace;
  /** Lines in its substitutions. The shell runs them first, in the same place. */
  substitutions: readonly string[];
  /** What loops and `read` have set, and what the line itself has. */
  variables: LineVariables;
  assigned: LineVariables;
  /** Each value that a variable may have here, also none. */
  possible: LineVariables;
  /** What is known of the text that the command reads. Who knows more than nothing says so here. */
  input: string;
}

export interface LineEnd {
  place: WorkingPlace;
  /** What shells of the line get to read as commands, such as a here-document. */
  fedLines: readonly string[];
}

/** What is known of the text that the shell puts in for a word, or nothing. */
export type WordReader = (word: string, place: WorkingPlace) => string | undefined;

export function* readLineSteps(
  line: string,
  start: WorkingPlace,
  readKnownWord: WordReader = () => undefined,
): Generator<LineStep, LineEnd> {
  const { tokens, substitutions } = readShellText(line);
  const commands = groupIntoCommands(leaveOutPatterns(tokens));
  const followed = followLine(tokens, start);
  const variables = readUnsureVariables(commands, start.setOutside);
  const constants = new Map<string, string[]>();
  const namedOnce = findNamedOnce(line);
  const surelySet = new Map<string, string[]>();
  const [front = ''] = FIRST_ASSIGNMENTS.exec(line) ?? [];
  const loops = findForLoops(tokens);
  const assigned = new Map<string, string[]>();
  const values = readLineVariables(commands);
  const pending = [...substitutions];
  for (const [index, command] of commands.entries()) {
    const nextStart = commands[index + 1]?.start ?? Number.POSITIVE_INFINITY;
    const inside = pending.findIndex(it => it.start >= nextStart);
    const own = pending.splice(0, inside < 0 ? pending.length : inside);
    const unsure = addEmptyValues(new Map([...constants, ...variables]), loops, command.start);
    const possible = new Map([...(start.outside ?? []), ...unsure, ...surelySet]);
    const written = command.words.map(word => fillTopFolder(word, followed.current));
    const known = written.map(word => readKnownWord(word, followed.current));
    const words = written.flatMap(
      (word, index) => known[index] ?? readWords(word, index === 0 ? variables : possible),
    );
    const step: LineStep = {
      command,
      words: written.flatMap((word, index) => {
        if (known[index] !== undefined) return known[index];
        if (index === 0) return readWords(word, variables);
        const read = readWords(word, possible);
        return isSplitByShell(word, values) ? [...read, ...read.flatMap(split)] : read;
      }),
      place: followed.current,
      substitutions: own.map(it => it.line),
      variables,
      possible,
      assigned,
      input: UNKNOWN_TEXT,
    };
    yield step;
    setVariables(variables, words, step.input);
    for (const word of command.words.every(isEnvAssignmentToken) ? command.words : []) {
      const [, name = '', value = ''] = CONSTANT.exec(word) ?? [];
      if (!namedOnce.has(name)) continue;
      constants.set(name, [value]);
      if (command.end <= front.length) surelySet.set(name, [value]);
    }
    noteAssignments(assigned, command.words);
    followed.pass(getOwnCommand(words), command);
  }
  const fedLines = [...pending.map(it => it.line), ...readFedLines(tokens)];
  return { place: followed.current, fedLines };
}

/** Where nothing else in the line can set it, such a variable has this value or none. */
const CONSTANT = /^(\w+)=([\w./@%+,-]+)$/;

/** Nothing in front of these can keep the shell from them: `d=src; cat $d/a` reads no `/a`. */
const FIRST_ASSIGNMENTS = /^(?:\s*[a-z]\w*=[\w./@%+,-]+[ \t]*(?:;(?!;)|\n|&&))+/;

/** But for where it is used. `printf -v x` and `${x:=a}` set it as well. */
function findNamedOnce(line: string): ReadonlySet<string> {
  const names = new Set<string>();
  const repeated = new Set<string>();
  for (const [name] of line.replace(/\$(?:\w+|\{\w+\})/g, ' ').matchAll(/\w+/g)) {
    (names.has(name) ? repeated : names).add(name);
  }
  return new Set([...names].filter(name => !repeated.has(name)));
}

/**
 * A loop may come back to a command after another one has set its variable, and `$(…)` may get it from
 * the line around it. Then all values count, or none is known.
 */
function readUnsureVariables(
  commands: readonly SimpleCommand[],
  setOutside: ReadonlySet<string> = new Set(),
): Map<string, string[]> {
  const variables = new Map<string, string[]>();
  const ways = findSetNames(commands);
  for (const [name, [first, ...others]] of ways) {
    if (setOutside.has(name) || others.some(way => way !== first)) {
      variables.set(name, [UNKNOWN_TEXT]);
    }
  }
  for (const { words } of commands) {
    const isRepeated = words[0] === 'for' && (ways.get(words[1] ?? '')?.length ?? 0) > 1;
    if (!isRepeated) continue;
    const values = words.flatMap(word => readWords(word, variables));
    setVariables(variables, values, UNKNOWN_TEXT);
  }
  return variables;
}

function split(word: string): string[] {
  // Of `grep -m$n`, the number, the pattern and the file.
  return word.includes(UNKNOWN_TEXT)
    ? [UNKNOWN_TEXT, UNKNOWN_TEXT]
    : word.split(/\s+/).filter(Boolean);
}
