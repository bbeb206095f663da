/** The `@` references of context files: finding them, and putting the files in their places. */

import { dirname, resolve } from 'node:path';
import { Lexer, type Token } from 'marked';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { noteSteeringFile } from '../../permissions/autoMode/steeringFiles.ts';
import { isMarkdownTooCostly } from '../../utils/text/markdownCost.ts';

export interface ImportReference {
  start: number;
  _end: number;
  path: string;
}

export type TextRange = [start: number, end: number];

export function findImports(text: string): ImportReference[] {
  const imports: ImportReference[] = [];
  let position = 0;
  for (;;) {
    const start = text.indexOf('@', position);
    if (start < 0) return imports;
    position = start + 1;
    if (start > 0 && !/\s/.test(text.charAt(start - 1))) continue;
    const [path = ''] = /^\S*/.exec(text.slice(start + 1)) ?? [];
    const end = start + 1 + path.length;
    if (/^[./\p{L}]/u.test(path)) imports.push({ start, _end: end, path });
    position = end + 1;
  }
}

/** Where the text is code: an `@` in there is none of ours. */
export function findCodeRegions(text: string): TextRange[] {
  try {
    if (!isMarkdownTooCostly(text)) return findCodeTokens(text);
  } catch {
    // For `>>>>…` the parser calls itself until its room is used up.
  }
  return [[0, text.length]];
}

function findCodeTokens(text: string): TextRange[] {
  const regions: TextRange[] = [];
  let offset = 0;
  for (const token of new Lexer().lex(text)) {
    collectRegions(token, token.raw, offset, regions);
    offset += token.raw.length;
  }
  return regions;
}

/** A file whose text takes the place of a reference. */
export interface ImportedFile {
  /** What its own references are relative to. */
  filePath: string;
  content: string;
}

/** Reads the file that a reference names; nothing when it must not or can't be imported. */
export type ImportReader = (path: string, parent: string) => Promise<ImportedFile | undefined>;

export interface ImportOptions {
  /** `flat` leaves the references as they are and only gives the files. */
  format: 'tree' | 'flat';
  read: ImportReader;
}

export interface ExpandedText {
  content: string;
  /** The files behind the references, in their order; only with `flat`. */
  imported: ImportedFile[];
}

/** Follows the references of a file, and those of the files behind them. */
export async function expandImports(
  file: ImportedFile,
  options: ImportOptions,
  depth = 0,
): Promise<ExpandedText> {
  const references = findActiveImports(file.content);
  if (references.length === 0) return { content: file.content, imported: [] };
  if (depth >= MAX_IMPORT_DEPTH) {
    debugLogger.warn(`Imports of ${file.filePath} are nested too deeply and stay as they are.`);
    return { content: file.content, imported: [] };
  }
  const isTree = options.format === 'tree';
  const imported: ImportedFile[] = [];
  let content = '';
  let from = 0;
  // One after another: the order decides which of two equal imports is the first.
  for (const reference of references) {
    const found = await readReference(reference.path, file.filePath, options.read);
    if (!found) continue;
    const inner = await expandImports(found.file, options, depth + 1);
    noteSteeringFile(found.file.filePath);
    imported.push({ filePath: found.file.filePath, content: inner.content }, ...inner.imported);
    if (!isTree) continue;
    content += file.content.slice(from, reference.start) + inner.content.trim();
    from = reference._end - found.unused;
  }
  content += file.content.slice(from);
  return { content, imported: isTree ? [] : imported };
}

const MAX_IMPORT_DEPTH = 5;

/** The session waits until each was looked for, and a file of a megabyte has room for 300,000. */
const MAX_REFERENCES = 1_000;

function findActiveImports(text: string): ImportReference[] {
  const imports = findImports(text).slice(0, MAX_REFERENCES);
  if (imports.length === 0) return [];
  const inactive = findCodeRegions(text);
  // An import inside of a comment is not to be loaded either.
  for (const comment of text.matchAll(/<!--[\s\S]*?(-->|$)/g)) {
    if (comment[1]) inactive.push([comment.index, comment.index + comment[0].length]);
  }
  return imports.filter(({ start }) => !inactive.some(([from, to]) => start >= from && start < to));
}

/** In a sentence, the full stop or bracket behind a path doesn't belong to it. */
async function readReference(
  path: string,
  parent: string,
  read: ImportReader,
): Promise<{ file: ImportedFile; unused: number } | undefined> {
  const bare = path.replace(/(?<![.,;:!?)\]}'"])[.,;:!?)\]}'"]+$/, '');
  for (const candidate of new Set([path, bare])) {
    const file = candidate && (await read(resolve(dirname(parent), candidate), parent));
    if (file) return { file, unused: path.length - candidate.length };
  }
  debugLogger.warn(`The import @${path} in ${parent} stays as text: no file that may be imported.`);
  return undefined;
}

/** `source` is what stands in the file for the token, which may lack indentation. */
function collectRegions(token: Token, source: string, offset: number, regions: TextRange[]): void {
  if (token.type === 'code' || token.type === 'codespan') {
    regions.push([offset, offset + source.length]);
    return;
  }
  let searched = 0;
  for (const child of childrenOf(token)) {
    const found = locate(source, child.raw, searched);
    if (!found) {
      debugLogger.error(
        `Could not find child token in parent raw content. Aborting parsing for this branch. Child raw: "${child.raw}"`,
      );
      return;
    }
    const [start, end] = found;
    collectRegions(child, source.slice(start, end), offset + start, regions);
    searched = end;
  }
}

/** The lines of a list item or quote come without the indentation and marks they have in the file. */
function locate(source: string, raw: string, from: number): TextRange | undefined {
  const exact = source.indexOf(raw, from);
  if (exact >= 0) return [exact, exact + raw.length];
  const lines = raw.trim().split('\n');
  const pattern = lines.map(line => line.trim().replace(/[\\^$.*+?()[\]{}|]/g, '\\$&'));
  const search = new RegExp(pattern.join('[ \\t]*\\n[ \\t>]*'), 'g');
  search.lastIndex = from;
  const match = search.exec(source);
  return match ? [match.index, search.lastIndex] : undefined;
}

/** Lists keep their content in items, tables in cells. */
function childrenOf(token: Token): Token[] {
  if (token.type === 'list') return token['items'] ?? [];
  if (token.type === 'table') {
    const cells: Array<{ tokens: Token[] }> = [token['header'], ...token['rows']].flat();
    return cells.flatMap(cell => cell.tokens);
  }
  return ('tokens' in token && token.tokens) || [];
}

const debugLogger = createDebugLogger('CONTEXT_IMPORTS');
