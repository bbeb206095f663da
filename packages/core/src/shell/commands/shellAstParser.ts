import type { Language, Node, Parser, Tree } from 'web-tree-sitter';
import { shippedFilePath } from '../../runtime/shippedFiles.ts';
import { OutOfTimeError } from '../../utils/async/runInTime.ts';

interface LoadedParser {
  parser: Parser;
  grammar: Language;
  createParser: () => Parser;
}

let loaded: LoadedParser | undefined;
let loading: Promise<void> | undefined;
let hasFailed = false;

/** One attempt for the whole process: after a failure everybody uses the fallback. */
export async function initParser(): Promise<void> {
  if (loaded) return;
  if (hasFailed) {
    throw new Error('The shell parser failed to initialise; the regex-based fallback is in use.');
  }
  loading ??= loadParser();
  await loading;
}

export function hasParserFailed(): boolean {
  return hasFailed;
}

async function loadParser(): Promise<void> {
  let parser: Parser | undefined;
  try {
    const library = await import('web-tree-sitter');
    await library.Parser.init({ locateFile: () => shippedFilePath('web-tree-sitter.wasm') });
    const grammar = await library.Language.load(shippedFilePath('tree-sitter-bash.wasm'));
    const createParser = () => new library.Parser();
    parser = createParser();
    parser.setLanguage(grammar);
    loaded = { parser, grammar, createParser };
  } catch (error) {
    release(parser);
    hasFailed = true;
    throw error;
  } finally {
    loading = undefined;
  }
}

/**
 * The caller deletes the tree. Fails with `OutOfTimeError` for a text that the parser would be busy with for
 * minutes, such as thousands of open parentheses: nothing may run on the ground of a simpler look at that.
 */
export async function parseShellCommand(command: string): Promise<Tree> {
  await initParser();
  const current = loaded!;
  try {
    const end = performance.now() + MAX_PARSING_MS;
    const before = process.cpuUsage();
    // On a busy machine the process may have to wait for longer than that, and the text is a plain one.
    const isOver = () => performance.now() > end && getWorkMs(before) > MAX_PARSING_MS;
    const tree = current.parser.parse(command, null, { progressCallback: isOver });
    if (!tree && isOver()) throw new OutOfTimeError('The command could not be read in time.');
    if (!tree) throw new Error('The shell parser gave no tree.');
    return tree;
  } catch (error) {
    replaceParser(current);
    throw error;
  }
}

/** What people write takes milliseconds. Later, a single step of the parser can take many seconds. */
const MAX_PARSING_MS = 500;

function getWorkMs(before: NodeJS.CpuUsage): number {
  const { user, system } = process.cpuUsage(before);
  return (user + system) / 1_000;
}

/** After an error its memory can't be trusted. */
function replaceParser({ parser, grammar, createParser }: LoadedParser): void {
  let replacement: Parser | undefined;
  try {
    replacement = createParser();
    replacement.setLanguage(grammar);
    loaded = { parser: replacement, grammar, createParser };
  } catch {
    release(replacement);
    loaded = undefined;
    hasFailed = true;
  } finally {
    release(parser);
  }
}

function release(parser: Parser | undefined): void {
  try {
    parser?.delete();
  } catch {
    // Nothing depends on it any more.
  }
}

/** Depth first, in the order of the text, the node itself included. */
export function collectDescendants(
  node: Node,
  types: ReadonlySet<string>,
  outermostOnly = false,
): Node[] {
  const found = types.has(node.type) ? [node] : [];
  if (found.length > 0 && outermostOnly) return found;
  for (const child of node.children) {
    found.push(...collectDescendants(child, types, outermostOnly));
  }
  return found;
}

export const SUBSTITUTIONS: ReadonlySet<string> = new Set([
  'command_substitution',
  'process_substitution',
]);

/**
 * Whether the tree has each of these inside of the node. The grammar takes some for a remark or for an
 * operator: `echo ==$(ls)`. They are counted from `offset`.
 */
export function hasSubstitutions(
  node: Node,
  substitutions: ReadonlyArray<{ start: number }>,
  offset = 0,
): boolean {
  const known = collectDescendants(node, SUBSTITUTIONS).filter(({ id }) => id !== node.id);
  return substitutions.every(({ start }) =>
    known.some(it => it.startIndex < start + offset && start + offset < it.endIndex),
  );
}
