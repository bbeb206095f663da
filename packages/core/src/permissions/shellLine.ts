import type { Node } from 'web-tree-sitter';
import { createDebugLogger } from '../log/debugLogger.ts';
import { hasShellSubstitution, isReadByBash } from '../shell/commands/commandSafetyFallback.ts';
import { groupIntoCommands, leaveOutPatterns } from '../shell/commands/commandSplitting.ts';
import {
  collectDescendants,
  hasSubstitutions,
  parseShellCommand,
  SUBSTITUTIONS,
} from '../shell/commands/shellAstParser.ts';
import { readShellText } from '../shell/commands/shellTokens.ts';
import { isPlainExpansion } from '../shell/commands/shellWord.ts';
import { canSteerPrograms, isHarmlessAssignment } from '../shell/commands/steeringVariables.ts';
import { OutOfTimeError } from '../utils/async/runInTime.ts';
import { getCommandPieces } from './commandForms.ts';
import { getVariable } from './commandPatterns.ts';

/** A command line as the rules for commands see it. */
export interface ShellLine {
  commands: ShellCommand[];
  /** False when the line may hold further commands: then no rule allows the line. */
  mayBeAllowed: boolean;
}

export interface ShellCommand {
  /** Without redirections. */
  text: string;
  /** With them, to judge the command by itself. */
  fullText: string;
  /** It sets a variable that chooses the programs which later commands run. */
  steersOthers: boolean;
  /** The line has a text or a file for it to read, as in `psql shop <<X`. */
  isFed: boolean;
}

export async function readShellLine(line: string): Promise<ShellLine> {
  const written = await readWrittenLine(line);
  // The shell joins such lines before it reads anything, the parser does not.
  const joined = line.replaceAll('\\\n', '');
  if (joined === line) return written;
  const { commands, mayBeAllowed } = await readWrittenLine(joined);
  return {
    commands: [...written.commands, ...commands],
    mayBeAllowed: written.mayBeAllowed && mayBeAllowed,
  };
}

async function readWrittenLine(line: string): Promise<ShellLine> {
  let tree: Awaited<ReturnType<typeof parseShellCommand>>;
  try {
    tree = await parseShellCommand(line);
  } catch (error) {
    log.warn('The syntax tree of a command failed, using its text:', error);
    const mayBeAllowed =
      !(error instanceof OutOfTimeError) &&
      !hasShellSubstitution(line) &&
      !line.includes('<<') &&
      isReadAlike(line);
    return { commands: readPieces(line), mayBeAllowed };
  }
  try {
    const root = tree.rootNode;
    if (root.hasError) {
      return { commands: readPieces(line), mayBeAllowed: false };
    }
    return {
      commands: collectDescendants(root, COMMANDS).flatMap(readCommand),
      mayBeAllowed: isReadAlike(line) && !missesCommand(root, line) && !mayRunData(root),
    };
  } finally {
    tree.delete();
  }
}

const COMMANDS: ReadonlySet<string> = new Set([
  'command',
  'declaration_command',
  'unset_command',
  'test_command',
  'variable_assignment',
  'for_statement',
  'redirected_statement',
]);

function readPieces(line: string): ShellCommand[] {
  const isFed = /[|<]/.test(line);
  return getCommandPieces(line).map(text => {
    const isAssignment = /^\w+\+?=/.test(text) && !/^(?:\w+\+?=\S*\s+)+[^\s=]+(?:\s|$)/.test(text);
    return { text, fullText: text, steersOthers: isAssignment && maySteerOthers(text), isFed };
  });
}

function readCommand(node: Node): ShellCommand[] {
  switch (node.type) {
    case 'redirected_statement':
      // Without a command it still empties a file.
      return node.childForFieldName('body') ? [] : [createShellCommand('', node.text)];
    case 'for_statement':
      return [describeVariable(node.childForFieldName('variable')?.text ?? '')];
    case 'variable_assignment':
      // The others belong to the command that they stand in front of.
      if (node.parent?.type === 'command' || node.parent?.type === 'declaration_command') return [];
      if (node.parent?.type === 'c_style_for_statement') {
        return [describeVariable(getVariable(node.text))];
      }
      return [createShellCommand(node.text, withRedirects(node), maySteerOthers(node.text))];
    case 'declaration_command': {
      const words = node.namedChildren.map(child => child.text).filter(it => !it.startsWith('-'));
      const assigns = node.namedChildren.every(child => child.type === 'variable_assignment');
      const fullText = withRedirects(node);
      // To pass a variable on is no more than to set it in front of each command.
      const judged = assigns ? fullText.replace(/^export\s+/, '') : fullText;
      const isPassedOn = /^export\b|\s-\w*x/.test(node.text);
      const steers = words.some(isPassedOn ? it => !isHarmlessAssignment(it) : maySteerOthers);
      return [createShellCommand(withoutRedirects(node), judged, steers)];
    }
    default:
      return [
        { ...createShellCommand(withoutRedirects(node), withRedirects(node)), isFed: isFed(node) },
      ];
  }
}

/** Other programs get to see a variable only if it was there before. */
function maySteerOthers(assignment: string): boolean {
  const name = getVariable(assignment);
  return canSteerPrograms(name) || (name in process.env && !isHarmlessAssignment(assignment));
}

function createShellCommand(text: string, fullText: string, steersOthers = false): ShellCommand {
  return { text, fullText, steersOthers, isFed: false };
}

function describeVariable(name: string): ShellCommand {
  return createShellCommand(`${name}=`, `${name}=`, maySteerOthers(name));
}

function withoutRedirects(node: Node): string {
  let text = node.text;
  for (const child of node.children.filter(isRedirect).reverse()) {
    const start = child.startIndex - node.startIndex;
    text = text.slice(0, start) + text.slice(start + child.text.length);
  }
  return text.trim();
}

/** What stands behind a pipeline belongs to its last command, behind a group to all in it. */
function withRedirects(node: Node): string {
  const redirects: string[] = [];
  for (let inner = node, outer = node.parent; outer; inner = outer, outer = outer.parent) {
    if (outer.type === 'redirected_statement' && !isRedirect(inner)) {
      redirects.push(...outer.namedChildren.flatMap(readFileRedirects));
    }
    const isList = outer.type === 'pipeline' || outer.type === 'list';
    const isInFront = isList && outer.lastNamedChild?.id !== inner.id;
    if (isInFront || SUBSTITUTIONS.has(outer.type)) break;
  }
  return [node.text, ...redirects].join(' ');
}

/** Behind a here-document, the grammar puts other redirections inside of its node. */
function readFileRedirects(node: Node): string[] {
  if (node.type === 'file_redirect') return [node.text];
  return node.type === 'heredoc_redirect' ? node.namedChildren.flatMap(readFileRedirects) : [];
}

/** By a redirection or a pipeline, also one around the loop or group in which it stands. */
function isFed(node: Node): boolean {
  for (let inner = node, outer = node.parent; outer; inner = outer, outer = outer.parent) {
    const { children } = outer;
    // Whoever calls it may hand it something.
    if (outer.type === 'function_definition') return true;
    if (!isRedirect(inner) && children.some(isInput)) return true;
    const before = children.slice(
      0,
      children.findIndex(({ id }) => id === inner.id),
    );
    if (outer.type === 'pipeline' && before.some(({ type }) => /^\|&?$/.test(type))) return true;
  }
  return node.children.some(isInput);
}

function isInput({ type, text }: Node): boolean {
  if (type !== 'file_redirect') return /^here(?:doc|string)_redirect$/.test(type);
  return /^\d*</.test(text) && !/^\d*<\s*\/dev\/null$/.test(text);
}

function isRedirect(node: Node): boolean {
  return node.type.endsWith('_redirect');
}

/** Our own reader has found a command where the tree has none. */
function missesCommand(root: Node, line: string): boolean {
  const { tokens, substitutions, isComplete } = readShellText(line);
  if (!isComplete) return true;
  if (!hasSubstitutions(root, substitutions)) return true;

  const nodes = collectDescendants(root, STATEMENTS);
  const starts = new Set(nodes.map(node => node.startIndex));
  const tests = nodes.filter(node => node.type === 'test_command');
  return groupIntoCommands(leaveOutPatterns(tokens)).some(
    ({ start, words }) =>
      !starts.has(start) &&
      // Sums are no commands.
      !/^(?:esac$|\(\()/.test(words[0] ?? 'esac') &&
      !tests.some(test => test.startIndex < start && start < test.endIndex),
  );
}

const STATEMENTS: ReadonlySet<string> = new Set([
  ...COMMANDS,
  'case_statement',
  'case_item',
  'function_definition',
  'c_style_for_statement',
]);

/**
 * Sums and some expansions evaluate the text that a variable holds, and run the substitutions in it.
 * That is a danger only where the line itself brings such text, mostly in a variable.
 */
function mayRunData(root: Node): boolean {
  const isPlainValue = ({ text }: Node) =>
    /^(?:\w+ *\+?= *)?(?:[\w./:@%+~-]*|\$\(\([\w\s+*/%<>=!&|^~?:()-]*\)\))$/.test(text);
  const assignsText = collectDescendants(root, ASSIGNMENTS).some(node =>
    node.type === 'for_statement'
      ? !node.childrenForFieldName('value').every(isPlainValue)
      : !isPlainValue(node),
  );
  // `bash` expands the word behind `>&` twice, so there even single quotes keep nothing back.
  const redirects = collectDescendants(root, FILE_REDIRECTS);
  if (redirects.some(({ text }) => /^(?=(.*?[<>]&))\1.*[$`]/s.test(text))) return true;
  return collectDescendants(root, EVALUATIONS).some(node => {
    const { type, text } = node;
    if (type === 'compound_statement' && !text.startsWith('((')) return false;
    // A number is the name of a folder, too: `((PATH=1))`.
    const changed = text.matchAll(
      /(?=[A-Za-z_])(?<![A-Za-z_]\d*)(\w+)\s*(?:[-+*/%&|^]|<<|>>)?=(?!=)/g,
    );
    if ([...changed].some(([, name = '']) => canSteerPrograms(name))) return true;
    // Quoted text is evaluated there as well.
    if (collectDescendants(node, QUOTED).some(it => HIDDEN_TEXT.test(it.text))) return true;
    if (type === 'compound_statement') return assignsText;
    if (type === 'c_style_for_statement' || type === 'subscript') return assignsText;
    return !isPlainExpansion(text) && (assignsText || /^\$\{\w+:?=/.test(text));
  });
}

const HIDDEN_TEXT = /\\|^\$?'.*[`$]/s;
const QUOTED: ReadonlySet<string> = new Set(['raw_string', 'ansi_c_string', 'string', 'word']);
const ASSIGNMENTS: ReadonlySet<string> = new Set(['variable_assignment', 'for_statement']);
const FILE_REDIRECTS: ReadonlySet<string> = new Set(['file_redirect']);
const EVALUATIONS: ReadonlySet<string> = new Set([
  'expansion',
  'simple_expansion',
  'arithmetic_expansion',
  'compound_statement',
  'c_style_for_statement',
  'subscript',
]);

/** Where another shell runs the line, quotes and variables mean something else. */
function isReadAlike(line: string): boolean {
  return isReadByBash(line) || !/['^%`$!(){}@#\n]|\\"|""/.test(line);
}

const log = createDebugLogger('PERMISSIONS');
