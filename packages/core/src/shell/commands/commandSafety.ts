/**
 * Says of a command line whether it only reads. The syntax tree shows how the line is built; our own
 * reader gives the words. Only what both see alike can be proven, so a line that one of them
 * misreads ends in a question to the user.
 */
import { readdirSync } from 'node:fs';
import type { Node } from 'web-tree-sitter';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { OutOfTimeError } from '../../utils/async/runInTime.ts';
import { reachesOtherComputer } from '../lines/networkPaths.ts';
import {
  fallbackGitConfigMakesCommandUnsafe,
  isProgramOfFolder,
  isReadByBash,
  isShellCommandReadOnly,
} from './commandSafetyFallback.ts';
import {
  groupIntoCommands,
  isEnvAssignmentToken,
  mayRunOn,
  readSimpleCommands,
  type SimpleCommand,
} from './commandSplitting.ts';
import { mayDisguiseKeys } from './disguisedKeys.ts';
import {
  choosesRepository,
  localGitConfigMakesCommandUnsafe,
  projectMakesCommandUnsafe,
} from './gitConfigRisks.ts';
import { isTooLongToJudge } from './longLines.ts';
import {
  collectDescendants,
  hasParserFailed,
  hasSubstitutions,
  parseShellCommand,
  SUBSTITUTIONS,
} from './shellAstParser.ts';
import { readShellText, scanShellTokens, stripQuoting } from './shellTokens.ts';
import {
  isPlainExpansion,
  type KnownVariables,
  readLineVariables,
  readShellWord,
  type VariableValue,
} from './shellWord.ts';
import {
  type CommandSafety,
  evaluateRedirect,
  evaluateSimpleCommand,
  mergeSafety,
} from './simpleCommandSafety.ts';
import { canSteerPrograms } from './steeringVariables.ts';

export type { CommandSafety };

export function isShellCommandReadOnlyAST(command: string): Promise<boolean> {
  return isShellCommandReadOnlyInternal(command);
}

export function isShellCommandReadOnlyASTInDirectory(
  command: string,
  directory: string,
): Promise<boolean> {
  return isShellCommandReadOnlyInternal(command, directory);
}

export function classifyShellCommandSafety(
  command: string,
  directory?: string,
): Promise<CommandSafety> {
  return classifyOrFallBack(command, directory);
}

async function isShellCommandReadOnlyInternal(
  command: string,
  directory?: string,
): Promise<boolean> {
  return (await classifyOrFallBack(command, directory)) === 'read-only';
}

async function classifyOrFallBack(command: string, directory?: string): Promise<CommandSafety> {
  if (typeof command !== 'string' || !command.trim()) return 'unknown';
  if (isTooLongToJudge(command)) return 'unknown';
  if (!isReadByBash(command)) return 'unknown';
  if (reachesOtherComputer(command, directory)) return 'unknown';
  if (directory !== undefined && isProgramOfFolder(command, directory)) return 'unknown';
  if (!hasParserFailed()) {
    try {
      return await classifyInternal(command, directory);
    } catch (error) {
      if (error instanceof OutOfTimeError) return 'unknown';
      debugLogger.warn('The syntax tree of a command failed, using the fallback:', error);
    }
  }
  const isSafe =
    isShellCommandReadOnly(command) &&
    !(directory !== undefined && fallbackGitConfigMakesCommandUnsafe(command, directory));
  return isSafe ? 'read-only' : 'unknown';
}

async function classifyInternal(command: string, directory?: string): Promise<CommandSafety> {
  const tree = await parseShellCommand(command);
  let verdict: CommandSafety;
  try {
    verdict = evaluateLine(tree.rootNode, command, directory);
  } finally {
    tree.delete();
  }
  if (verdict !== 'read-only') return verdict;

  // The shell joins such lines before it reads anything, the parser does not.
  const joined = command.replaceAll('\\\n', '');
  if (joined !== command && (await classifyInternal(joined, directory)) !== 'read-only') {
    return 'unknown';
  }
  const commands = listCommands(command);
  if (mayDisguiseKeys(commands, command, directory)) return 'unknown';
  if (directory === undefined) return choosesRepository(commands) ? 'unknown' : verdict;
  const isUnsafe =
    localGitConfigMakesCommandUnsafe(commands, directory) ||
    projectMakesCommandUnsafe(commands, directory);
  return isUnsafe ? 'unknown' : verdict;
}

/** Those in substitutions, too, in the order in which they run. */
export function listCommands(line: string): SimpleCommand[] {
  const { tokens, substitutions } = readShellText(line);
  const commands = groupIntoCommands(tokens);
  return commands.flatMap((command, index) => {
    const end = commands[index + 1]?.start ?? Number.POSITIVE_INFINITY;
    const inner = substitutions.filter(({ start }) => command.start <= start && start < end);
    return [...inner.flatMap(it => listCommands(it.line)), command];
  });
}

/** The simple commands of a text by their positions, and which of them the tree has as well. */
interface LineReading {
  commands: readonly SimpleCommand[];
  variables?: KnownVariables;
  offset: number;
  seen: Set<SimpleCommand>;
}

function evaluateLine(root: Node, line: string, directory?: string): CommandSafety {
  const commands = readSimpleCommands(line);
  if (!commands || root.hasError || root.namedChildCount === 0 || line.includes('\0')) {
    return 'unknown';
  }
  if (!hasSubstitutions(root, readShellText(line).substitutions)) return 'unknown';
  const variables = readLineVariables(commands, describeFileNames(commands, directory));
  const reading: LineReading = { commands, variables, offset: 0, seen: new Set() };
  const verdict = mergeSafety(
    ...root.namedChildren.map(node => evaluateStatementSafety(node, reading)),
    evaluateHeredocs(line),
  );
  const unseen = commands.filter(command => !reading.seen.has(command));
  return mergeSafety(
    verdict,
    commands.some(steersOthers) || mayRunOn(line) ? 'unknown' : 'read-only',
    // Behind `}` stand redirections without a command.
    ...unseen.map(command =>
      command.words.length ? 'unknown' : evaluateSimpleCommand(command, variables),
    ),
  );
}

/** `sort *.txt` writes where a file is called `-o.txt`. Nothing when the folder is not known. */
export function describeFileNames(
  commands: readonly SimpleCommand[],
  directory: string | undefined,
): VariableValue | undefined {
  const hasPattern = commands.some(({ words }) => words.some(word => /^[*?[]/.test(word)));
  const mayMove = commands.some(({ words }) =>
    words.some(it => /^(?:cd|pushd|popd)$/.test(stripQuoting(it))),
  );
  if (directory === undefined || !hasPattern || mayMove) return undefined;
  try {
    const mayBeOption = readdirSync(directory).some(name => name.startsWith('-'));
    return { mayBeOption, mayBeSeveral: true, mayBeDevice: false };
  } catch {
    return undefined;
  }
}

/** `PATH=bin` and `http_proxy=x` change what the commands behind them do, `n=5` does not. */
function steersOthers(
  { words, redirects }: SimpleCommand,
  _: number,
  all: readonly unknown[],
): boolean {
  if (redirects.some(({ variable }) => variable)) return true;
  if (all.length < 2 || !words.every(isEnvAssignmentToken)) return false;
  return words.some(word => {
    const name = /^\w*/.exec(word)?.[0] ?? '';
    // What is in the environment already reaches other programs.
    return name in process.env || SHELL_VARIABLES.test(name) || canSteerPrograms(name);
  });
}

const SHELL_VARIABLES =
  /^(?:_|BASH\w*|CDPATH|COMP_\w+|DIRSTACK|ENV|E?UID|EXECIGNORE|FCEDIT|FIGNORE|FUNCNEST|GLOBIGNORE|HIST\w*|HOME|IFS|INPUTRC|LANG|LC_\w+|MAIL\w*|OLDPWD|OPT\w+|PATH|POSIXLY_CORRECT|PROMPT_\w+|PS\d|PWD|SHELL\w*|SHLVL|TIMEFORMAT|TMPDIR|TMOUT|\w*(?:PROXY|proxy))$/;

function evaluateStatementSafety(node: Node, reading: LineReading): CommandSafety {
  if (node.type === 'comment') return 'read-only';
  if (node.type === 'redirected_statement') {
    const statements = node.namedChildren.filter(child => !child.type.endsWith('_redirect'));
    return mergeSafety(
      ...statements.map(child => evaluateStatementSafety(child, reading)),
      evaluateRedirectionSafety(node, reading),
    );
  }
  if (node.type === 'test_command' && node.text.startsWith('[[')) {
    return evaluateConditional(node, reading);
  }
  if (node.type === 'for_statement') return evaluateLoop(node, reading);
  if (node.type === 'case_statement') return evaluateCase(node, reading);
  if (SIMPLE_STATEMENTS.has(node.type)) {
    const command = reading.commands.find(
      ({ start }) => start + reading.offset === node.startIndex,
    );
    if (!command) return 'unknown';
    reading.seen.add(command);
    return mergeSafety(
      evaluateSimpleCommand(command, reading.variables, { judgesSubstitutions: true }),
      evaluateRedirectionSafety(node, reading),
      evaluateSubstitutions(node, reading),
    );
  }
  const children = node.namedChildren.map(child => evaluateStatementSafety(child, reading));
  const isContainer = STATEMENT_CONTAINERS.has(node.type) && children.length > 0;
  return mergeSafety(isContainer ? 'read-only' : 'unknown', ...children);
}

const SIMPLE_STATEMENTS: ReadonlySet<string> = new Set([
  'command',
  'test_command',
  'variable_assignment',
  'variable_assignments',
]);

const STATEMENT_CONTAINERS: ReadonlySet<string> = new Set([
  'list',
  'pipeline',
  'compound_statement',
  'subshell',
  'negated_command',
  'if_statement',
  'elif_clause',
  'else_clause',
  'while_statement',
  'do_group',
]);

/** Variables in capitals may choose what the commands inside do, as `PATH` does. */
function evaluateLoop(node: Node, reading: LineReading): CommandSafety {
  const head = reading.commands.find(({ start }) => start + reading.offset === node.startIndex);
  const [keyword, variable = '', ...values] = head?.words ?? [];
  const body = node.childForFieldName('body');
  if (!head || !body || keyword !== 'for' || !/^[a-z]\w*$/.test(variable)) return 'unknown';
  if (variable in process.env) return 'unknown';
  reading.seen.add(head);
  const isPlain =
    head.redirects.length === 0 &&
    !values.some(word => readShellWord(word, reading.variables).isUnsafe);
  return mergeSafety(
    isPlain && !canSteerPrograms(variable) && !SHELL_VARIABLES.test(variable)
      ? 'read-only'
      : 'unknown',
    ...node.childrenForFieldName('value').map(value => evaluateSubstitutions(value, reading)),
    evaluateStatementSafety(body, reading),
  );
}

/** For our own reader, `case x in a)` and each further pattern look like commands. */
function evaluateCase(node: Node, reading: LineReading): CommandSafety {
  const statements = node.namedChildren
    .filter(child => child.type === 'case_item')
    .flatMap(item => {
      const patterns = item.childrenForFieldName('value').map(({ id }) => id);
      return item.namedChildren.filter(
        ({ id, type }) => !patterns.includes(id) && type !== 'comment',
      );
    });
  const isInside = (position: number, { startIndex, endIndex }: Node) =>
    startIndex <= position && position < endIndex;
  const heads = reading.commands.filter(({ start }) => {
    const position = start + reading.offset;
    return isInside(position, node) && !statements.some(it => isInside(position, it));
  });
  for (const head of heads) reading.seen.add(head);
  const isPlain = heads.every(
    ({ words, redirects }) =>
      redirects.length === 0 &&
      words.every((word, index) => {
        const { isUnsafe, runsCommands } = readShellWord(word, reading.variables);
        const isSubject = index === 1 && words[0] === 'case';
        return !isUnsafe && (isSubject || !runsCommands);
      }),
  );
  const subject = node.childForFieldName('value');
  return mergeSafety(
    isPlain && subject ? 'read-only' : 'unknown',
    ...(subject ? [evaluateSubstitutions(subject, reading)] : []),
    ...statements.map(child => evaluateStatementSafety(child, reading)),
  );
}

/**
 * `[[` evaluates what it compares as a number, and the name behind `-v`: a substitution in there
 * runs, also when it was quoted or came out of a variable.
 */
function evaluateConditional(node: Node, reading: LineReading): CommandSafety {
  const pieces = reading.commands.filter(command => {
    const start = command.start + reading.offset;
    return start >= node.startIndex && start < node.endIndex;
  });
  for (const piece of pieces) reading.seen.add(piece);
  // Of `[[ a ]] esac && ls`, our own reader would take `esac` for a word of the condition.
  const isClosed = pieces.at(-1)?.words.at(-1) === ']]';
  // Without a blank it is a command of that name: `[[a > f ]]` writes.
  const [, inner = '`'] = /^\[\[[ \t](.*)[ \t]\]\]$/s.exec(node.text) ?? [];
  // What runs in there is judged by itself.
  const rest = inner.replace(/\$\([\w ./=-]+\)/g, '$x');
  const isPlain =
    isClosed && !/[`[\]();\\\n]/.test(rest) && !/-(?:eq|ne|lt|le|gt|ge|v|R)\b/.test(inner);
  return mergeSafety(isPlain ? 'read-only' : 'unknown', evaluateSubstitutions(node, reading));
}

/** Behind a here-document the grammar puts files and whole pipelines inside of its node. */
function evaluateRedirectionSafety(node: Node, reading: LineReading): CommandSafety {
  const verdicts: CommandSafety[] = [];
  for (const redirect of node.namedChildren.filter(child => child.type.endsWith('_redirect'))) {
    verdicts.push(evaluateSubstitutions(redirect, reading));
    if (redirect.type === 'file_redirect') verdicts.push(evaluateFileRedirect(redirect, reading));
    if (redirect.type !== 'heredoc_redirect') continue;
    verdicts.push(evaluateRedirectionSafety(redirect, reading));
    for (const child of redirect.namedChildren) {
      const isStatement = SIMPLE_STATEMENTS.has(child.type) || STATEMENT_CONTAINERS.has(child.type);
      if (isStatement) verdicts.push(evaluateStatementSafety(child, reading));
    }
  }
  return mergeSafety(...verdicts);
}

function evaluateFileRedirect(redirect: Node, { variables }: LineReading): CommandSafety {
  const operator = redirect.children.find(child => child.type !== 'file_descriptor')?.text;
  if (!operator) return 'unknown';
  // These close a descriptor.
  if (operator === '>&-' || operator === '<&-') return 'read-only';
  return evaluateRedirect(operator, redirect.childForFieldName('destination')?.text, variables);
}

/** What stands in a substitution must only read, like the command around it. */
function evaluateSubstitutions(node: Node, { variables }: LineReading): CommandSafety {
  const verdicts = collectDescendants(node, EXPANSIONS, true).map((found): CommandSafety => {
    if (SUBSTITUTIONS.has(found.type)) return evaluateSubstitution(found, variables);
    return isPlainExpansion(found.text.trimStart(), variables) ? 'read-only' : 'unknown';
  });
  return mergeSafety('read-only', ...verdicts);
}

function evaluateSubstitution(node: Node, outside?: KnownVariables): CommandSafety {
  // The grammar counts a blank in front as part of it.
  const written = node.text.trimStart();
  const offset = node.startIndex + node.text.length - written.length + 2;
  const text = written.slice(2, -1);
  const commands = readSimpleCommands(text) ?? [];
  const variables = readLineVariables(commands, undefined, outside);
  const reading: LineReading = { commands, variables, offset, seen: new Set() };
  const verdict = mergeSafety(
    ...node.namedChildren.map(child => evaluateStatementSafety(child, reading)),
  );
  const isPlain =
    /^[$<]\(/.test(written) &&
    commands.length > 0 &&
    commands.every(command => reading.seen.has(command)) &&
    !commands.some(steersOthers) &&
    !/<<|\\'/.test(text) &&
    collectDescendants(node, READ_IN_TWO_WAYS).length === 0 &&
    !mayRunOn(text) &&
    hasSubstitutions(node, readShellText(text).substitutions, offset);
  return mergeSafety(isPlain ? 'read-only' : 'unknown', verdict);
}

/** The `bash` of macOS ends a substitution at the first `)`, also when it belongs to one of these. */
const READ_IN_TWO_WAYS: ReadonlySet<string> = new Set(['case_statement', 'comment']);
const EXPANSIONS: ReadonlySet<string> = new Set([
  ...SUBSTITUTIONS,
  'expansion',
  'simple_expansion',
  'arithmetic_expansion',
]);

function evaluateHeredocs(line: string): CommandSafety {
  const texts = (scanShellTokens(line) ?? []).filter(token => token.kind === 'heredoc');
  const mayRun = texts.some(({ text, expands }) => expands && /`|\$[({[]/.test(text));
  return mayRun ? 'unknown' : 'read-only';
}

const debugLogger = createDebugLogger('SHELL');
