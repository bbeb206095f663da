/**
 * Words that the shell works out may become options that start a program: in `git fetch $(cat notes.txt)` a stranger's
 * notes name it, and in `tar cf a.tar *` a file called `--checkpoint-action=exec=…` does.
 */
import { readdirSync } from 'node:fs';
import { readSimpleCommands, type SimpleCommand } from '../shell/commands/commandSplitting.ts';
import { readShellText, readWordPieces, type WordPiece } from '../shell/commands/shellTokens.ts';
import { noteAssignments, setVariables } from '../shell/lines/lineVariables.ts';
import { type LineVariables, UNKNOWN_TEXT } from '../shell/lines/lineWords.ts';
import { readStartedPrograms } from '../shell/lines/startedPrograms.ts';
import { hasStartingOptions, startsHiddenProgramBy } from './hiddenPrograms.ts';

/** Tells of each command of a line that a rule allows whether it may get such an option. */
export function createOptionJudge(line: string, cwd: string): (command: string) => boolean {
  let known: { variables: LineVariables; sources: Sources } | undefined;
  return command => {
    if (!/[$`*?[{]/.test(command)) return false;
    if (!known) {
      const commands = readSimpleCommands(line) ?? [];
      known = { variables: readVariables(commands), sources: findSources(commands) };
    }
    const { variables, sources } = known;
    const programs = readStartedPrograms(command, cwd, variables).map(({ words }) => words);
    // What the text doesn't tell may be nothing: `find . $X-delete`.
    const readings = programs.flatMap(words => [
      words,
      words.map(it => it.replaceAll(UNKNOWN_TEXT, '')),
    ]);
    if (readings.some(isHidden)) return true;
    if (!programs.some(hasStartingOptions)) return false;
    const [own] = readSimpleCommands(command) ?? [];
    return (own?.words ?? []).some(
      (word, index, words) =>
        !isMessage(words, index) &&
        (mayBeOption(word, { sources, cwd, depth: 0 }) || mayFindOption(word, cwd)),
    );
  };
}

function isHidden(words: readonly string[]): boolean {
  return startsHiddenProgramBy(words) || (words[0] === 'find' && words.includes('-delete'));
}

/** `git commit -m "$(…)"` takes any text for a message. */
function isMessage(words: readonly string[], index: number): boolean {
  return (
    /^(?:-[a-zA-Z]*m|--message)$/.test(words[index - 1] ?? '') &&
    /^"/.test(words[index] ?? '') &&
    /^(?:\S+ )*?git (?:-C \S+ )?(?:commit|merge|notes|stash|tag) /.test(words.join(' '))
  );
}

function readVariables(commands: readonly SimpleCommand[]): Map<string, string[]> {
  const variables = new Map<string, string[]>();
  for (const { words } of commands) {
    const assignments = DECLARATION.test(words[0] ?? '') ? words.slice(1) : words;
    noteAssignments(variables, assignments);
    setVariables(variables, words, UNKNOWN_TEXT);
  }
  return variables;
}

const DECLARATION = /^(?:export|declare|local|readonly|typeset)$/;

/** From variable to the words that the line puts into it. */
type Sources = ReadonlyMap<string, readonly string[]>;

function findSources(commands: readonly SimpleCommand[]): Sources {
  const sources = new Map<string, string[]>();
  const add = (name: string, word: string) =>
    sources.set(name, [...(sources.get(name) ?? []), word]);
  for (const [index, { words }] of commands.entries()) {
    for (const word of words) {
      const [, name, value = ''] = /^([A-Za-z_]\w*)(?:\[[^\]]*\])?\+?=(.*)$/s.exec(word) ?? [];
      if (name) add(name, value);
    }
    const at = words.findIndex(word => /^(?:for|read|mapfile|readarray|printf|set)$/.test(word));
    const [first = '', ...rest] = at < 0 ? [] : words.slice(at);
    if (first === 'for') for (const word of rest.slice(2)) add(rest[0] ?? '', word);
    else if (first === 'set') add('@', ANY_TEXT);
    else if (first === 'read') {
      const listing = readPipeline(commands, index);
      for (const name of ['REPLY', ...rest]) add(name, listing ? `$(${listing})` : ANY_TEXT);
    } else for (const name of rest) add(name, ANY_TEXT);
  }
  return sources;
}

/** What `read` gets in `git ls-files | head | while read -r f`. Nothing when it may get it from elsewhere. */
function readPipeline(commands: readonly SimpleCommand[], end: number): string | undefined {
  if (commands.some(({ redirects }) => redirects.some(it => it.operator.includes('<')))) return;
  let start = end;
  while (start > 0 && commands[start - 1]!.endsWith === '|') start--;
  const before = commands.slice(start, end).map(({ words }) => words.join(' '));
  return before.length > 0 ? before.join(' | ') : undefined;
}

const ANY_TEXT = '$(cat)';

interface WordContext {
  sources: Sources;
  cwd: string;
  depth: number;
}

/** Known values have been put in already, so this is about what the text of the line doesn't tell. */
function mayBeOption(word: string, context: WordContext): boolean {
  if (context.depth > MAX_DEPTH) return true;
  const pieces = readWordPieces(word);
  const start = pieces.findIndex(({ text }) => text !== '');
  const isOption = pieces[start]?.text.startsWith('-') === true;
  return pieces.some((piece, index) => {
    // Without quotes, the shell makes several words of it.
    if (piece.quoted && index > start && !isOption) return false;
    return mayHoldOption(piece, context);
  });
}

const MAX_DEPTH = 5;

function mayHoldOption({ kind, text }: WordPiece, context: WordContext): boolean {
  const { sources, cwd, depth } = context;
  if (kind === 'substitution') {
    return readShellText(text).substitutions.some(({ line }) => !listsNames(line, cwd));
  }
  // A dash may be written as `\x2d`.
  if (kind === 'escapes') return /\\[xuU0-7c]/.test(text);
  if (kind !== 'expansion' || text.startsWith('$((')) return false;
  const [, sign = '', name = '', rest = ''] = /^\$\{?([!#]?)(\w+|[@*])(.*?)\}?$/s.exec(text) ?? [];
  if (sign === '#') return false;
  // These hold words of the line, and the other puts in some.
  if (/^(?:_|BASH_.*)$/.test(name) || /^\/.*-/s.test(rest)) return true;
  const deeper = { ...context, depth: depth + 1 };
  const [, instead = ''] = /^:?[-=+?](.*)$/s.exec(rest) ?? [];
  if (instead.startsWith('-') || mayBeOption(instead, deeper)) return true;
  const values = sources.get(/^(?:\d+|\*)$/.test(name) ? '@' : name) ?? [];
  // `${x#a}` may leave an option of a value that is none.
  const isCut = sign === '!' || (rest !== '' && instead === '');
  return values.some(
    value => (isCut && /-|\$|`/.test(value)) || (value !== '' && mayBeOption(value, deeper)),
  );
}

/** Whether a line in `$(…)` prints names, numbers or the like, and no text that others may have written. */
function listsNames(line: string, cwd: string): boolean {
  const programs = readStartedPrograms(line, cwd);
  return (
    programs.length > 0 &&
    !(NAMES_FILES.test(line) && hasNamesLikeOptions(cwd)) &&
    !programs.some(({ words }) => words.some(word => PRINTED_OPTION.test(word))) &&
    programs.every(({ words }, index) => {
      const program = words.join(' ');
      const isListing = LISTING.test(program) && !OWN_TEXT.test(program.replace(PLAIN_FORMAT, ''));
      return isListing || (index > 0 && FILTER.test(program));
    })
  );
}

/** As in `date '+%n--x'`, `basename a/--x` and `--dirty=' --x'`. */
const PRINTED_OPTION = /\/-|^[^-].*\s-|^\+.*%[nt]|^\+-|^--[^=]*=.*--/s;
/** With these a program prints what it is told. */
const OWN_TEXT = / -(?:\w*printf|-(?:dirty|format|label|pretty|prefix|rep|time-st))/;
const PLAIN_FORMAT =
  / --(?:format|pretty)[= ](?:format:)?(?:%[hH]|%\(\w+(?::short)?\)|\{\{\.\w+\}\})(?= |$)/g;
/** `git rev-parse` prints the options that it doesn't know. */
const LISTING =
  /^(?:git (?:branch|describe|diff(?:-tree)?(?= .*--name-only)|log(?= .*--(?:format|pretty)=(?:format:)?%[hH](?: |$))|ls-files|merge-base|rev-list|rev-parse(?= (?:(?:--(?:abbrev-ref|git-dir|quiet|short|show-\w+|symbolic-full-name|verify)|[^-\s]\S*)(?: |$))*$)|status|symbolic-ref|tag)|date(?!.* \+-)|(?:e?grep|rg)(?= .*-(?:\w*l|-files))|(?:basename|dirname|docker (?:compose )?ps|fd|find|hostname|id|ls|mktemp|nproc|pwd|realpath|seq(?= \d)|uname|wc|which|whoami)(?: |$))/;
const FILTER =
  /^(?:(?:head|tail)(?: -n?\s?\d+)?|sort(?: -\w+)*|uniq|wc -\w|e?grep (?:-\w+ )*\S+|xargs)$/;
const NAMES_FILES = /\b(?:diff|fd|find|grep|ls|ls-files|rg|status)\b/;

function mayFindOption(word: string, cwd: string): boolean {
  const [first] = readWordPieces(word);
  return (
    first?.kind === 'literal' &&
    !first.quoted &&
    /^[*?[]/.test(first.text) &&
    hasNamesLikeOptions(cwd)
  );
}

function hasNamesLikeOptions(folder: string): boolean {
  try {
    return readdirSync(folder).some(name => name.startsWith('-'));
  } catch {
    return true;
  }
}
