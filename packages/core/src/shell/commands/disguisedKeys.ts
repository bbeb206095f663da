import { maySearchTellKey } from '../../secrets/usedKeys.ts';
import {
  isEnvAssignmentToken,
  readSimpleCommands,
  type SimpleCommand,
  STRUCTURE_WORDS,
} from './commandSplitting.ts';
import {
  GIT_SETTINGS,
  KEY_FILE,
  readCall,
  readKeyAccess,
  showsPasswordInWords,
} from './keyAccess.ts';
import { readWordPieces, type ShellToken, scanShellTokens } from './shellTokens.ts';

/**
 * The user's keys are taken out of what tools print, and found there only as a whole. So a line that can
 * reach one must print it in one of a few plain forms, such as `env | sort`: no loop, no substitution and no
 * condition has part in it. What other commands of the line do is free.
 */
export function mayDisguiseKeys(
  commands: readonly SimpleCommand[],
  line: string,
  directory?: string,
): boolean {
  if (showsPasswordInWords(commands, directory)) return true;
  const { hasKey, hasKeyIn } = readKeyAccess(commands, directory);
  const tokens = scanShellTokens(line) ?? [];
  if (tokens.some(({ kind, text, expands }) => kind === 'heredoc' && expands && hasKeyIn(text))) {
    return true;
  }
  const reaching = commands.filter(hasKey).length;
  if (reaching === 0) return false;
  const outermost = readSimpleCommands(line) ?? [];
  if (isNested(tokens) || outermost.filter(hasKey).length < reaching) return true;
  return splitPipelines(outermost).some(
    pipeline => pipeline.some(hasKey) && !isPlainPipeline(pipeline),
  );
}

/** The pieces of a line that may show a file in another form than whole lines, as they stand there. */
export function findAlteringPieces(line: string): string[] {
  const tokens = scanShellTokens(line);
  if (!tokens || isNested(tokens)) return [line];
  return splitPipelines(readSimpleCommands(line) ?? [])
    .filter(pipeline => pipeline.length > 0 && !isPlainPipeline(pipeline))
    .map(pipeline => line.slice(pipeline[0]!.start, pipeline.at(-1)!.end));
}

/** Whether anything in a line can get hold of a key, in whatever form. */
export function mayReachKeys(line: string, directory: string): boolean {
  const commands = readSimpleCommands(line) ?? [];
  const { hasKey, hasKeyIn } = readKeyAccess(commands, directory);
  const documents = (scanShellTokens(line) ?? []).filter(
    ({ kind, expands }) => kind === 'heredoc' && expands,
  );
  return (
    // `${!name}` is the variable that another one names.
    line.includes('${!') || commands.some(hasKey) || documents.some(({ text }) => hasKeyIn(text))
  );
}

function isNested(tokens: readonly ShellToken[]): boolean {
  return tokens.some(({ kind, text }) =>
    kind === 'control' ? /[()]/.test(text) : kind === 'word' && STRUCTURE_WORDS.has(text),
  );
}

function splitPipelines(commands: readonly SimpleCommand[]): SimpleCommand[][] {
  const pipelines: SimpleCommand[][] = [[]];
  for (const command of commands) {
    pipelines.at(-1)!.push(command);
    if (!/^\|&?$/.test(command.endsWith)) pipelines.push([]);
  }
  return pipelines;
}

function isPlainPipeline(pipeline: readonly SimpleCommand[]): boolean {
  if (!pipeline.every(isPlainlyWritten) || sortsAmongOthers(pipeline)) return false;
  const [source = '', ...filters] = pipeline.map(describeCall);
  if (!SOURCES.some(pattern => pattern.test(source)) && !keepsLines(source)) return false;
  // Behind the names of the variables there is no key any more.
  const end = filters.findIndex(filter => !keepsLines(filter));
  if (end < 0) return true;
  if (/^(?:cat|env|printenv)$/.test(source) && ONLY_NAMES.test(filters[end]!)) return true;
  return filters.slice(end).every(filter => keepsLines(filter) || KEEPS_WORDS.test(filter));
}

/**
 * `printf '%s\n' m $KEY | sort` tells on which side of a letter the key begins. Among lines of one source, their
 * names decide.
 */
function sortsAmongOthers(pipeline: readonly SimpleCommand[]): boolean {
  const calls = pipeline.map(readCall);
  const isMixed = ({ name, args }: (typeof calls)[number]) =>
    /^(?:echo|printf)$/.test(name) ||
    (/^(?:cat|printenv|sort)$/.test(name) && args.filter(word => !/^-./.test(word)).length > 1);
  return calls.some(({ name }) => name === 'sort') && calls.some(isMixed);
}

function isPlainlyWritten({ words, redirects }: SimpleCommand): boolean {
  return (
    words.length > 0 &&
    !isEnvAssignmentToken(words[0]!) &&
    redirects.every(({ operator, target = '' }) =>
      operator === '>&' ? /^\d$/.test(target) : operator.includes('>') && target === '/dev/null',
    ) &&
    words
      .flatMap(readWordPieces)
      .every(({ kind, text }) => kind === 'literal' || /^\$(?:\w+|\{\w+\})$/.test(text))
  );
}

/** Without the names of files. */
function describeCall(command: SimpleCommand): string {
  const { name, args } = readCall(command);
  const first = args.findIndex(word => !word.startsWith('-'));
  const isFile = (word: string, index: number) =>
    KEY_FILE.test(word) ||
    GIT_SETTINGS.test(word) ||
    (TAKES_ONLY_FILES.test(name) && !/^[-+\d]/.test(word)) ||
    // Behind the pattern or the script.
    (/^(?:[ef]?grep|rg|sed)$/.test(name) && index > first && !word.startsWith('-'));
  return [name, ...args.filter((word, index) => !isFile(word, index))].join(' ');
}

const TAKES_ONLY_FILES = /^(?:cat|head|nl|sort|tail|wc)$/;

/** Commands that print keys as a whole. A NUL stands for a variable. */
const SOURCES: readonly RegExp[] = [
  /^env$/,
  /^printenv(?: [\w\0]+)*$/,
  /^echo(?: -n)?(?: [^-\\][^\\]*)?$/s,
  /^printf (?:[\w =:,.-]|%s|\\n)+ [^\\]*$/s,
  /^git(?: --no-pager| -C [^ ]+)* remote (?:-v|--verbose|get-url(?: --all| --push)? [\w./-]+)$/,
  /^git(?: --no-pager| -C [^ ]+)* config(?: -[lz]+| --(?:get|get-all|global|list|local|name-only|null|show-origin|show-scope|system))*(?: [\w-]+(?:\.[\w/-]+)+)?$/,
  /^git rev-parse(?: --[\w-]+)+$/,
  /^git(?: --no-pager)? (?:diff|log|range-diff|show|stash show)(?: (?:-[pu]|-U?\d+|--(?:cached|no-color|no-merges|oneline|patch|reverse|staged|stat)?|[^-\s\0][^\s\0]*))*$/,
  /^(?:go env|npm config (?:get|list))(?: [\w@:/.-]+)*$/,
  // A width would cut through them.
  /^ps(?! .*(?:col|wid|:))(?: [\w=%,+-]+)*$/,
];

function keepsLines(call: string): boolean {
  if (KEEPS_LINES.test(call)) return true;
  const [, pattern] = GREP.exec(call) ?? [];
  // Each line found would tell a little more of a key: `env | grep TOKEN=ab`.
  const pieces = pattern?.replace(/\\[bs]/g, ' ').split(/[^\w-]+/);
  return pieces !== undefined && !pieces.some(it => it && maySearchTellKey(it));
}

const KEEPS_LINES =
  /^(?:cat(?: -[bns]+)?|uniq|wc -l|nl|sed -n \d+(?:,\d+)?p|sort(?: -[fhnru]+| -[hnr]*k ?\d+)*|(?:head|tail)(?: -\d+| -n ?[+-]?\d+)?)$/;
const GREP = new RegExp(
  // With `-r` and `-E`, `rg` shows other text than it has found.
  `^(?:[ef]?grep(?: -[EFHIchilnqrsvw]+| -[ABC] ?\\d+)*|rg(?: -[FHIcilnqsvw]+| -[ABC] ?\\d+)*|pgrep(?: -[afilx]+)*) (?!-)((?:(?! -)(?:${[
    '[\\w ^=()|$:;/"\'<>,@#&!%~`}+-]',
    // Classes, and a letter that may be missing, would match a key that no piece is a part of.
    '\\.[*?]?',
    '\\{(?![\\d,])',
    '\\\\[.()|[\\]$*^/sb-]',
  ].join('|')}))+)$`,
);
const KEEPS_WORDS =
  /^(?:column -t|cut -f ?\d(?:,\d)*|cut -d *-f ?\d(?:,\d)*|awk \{ ?print \$\d+(?:, ?\$\d+)* ?\})$/;
const ONLY_NAMES = /^(?:cut -d ?= -f ?1|awk -F ?= \{ ?print \$1 ?\}|sed s\/=\.\*\/\/)$/;
