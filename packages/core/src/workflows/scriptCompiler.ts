/** Turns the text of a workflow script into what the sandbox runs. Nothing of it is executed here. */
import vm from 'node:vm';
import { isRecord } from '../utils/json/isRecord.ts';
import {
  parseWorkflowMetaLiteral,
  type WorkflowMeta,
  WorkflowMetaSyntaxError,
  type WorkflowPhaseMeta,
} from './metaLiteral.ts';

export const WORKFLOW_SCRIPT_FILENAME = 'workflow.js';

export interface CompiledWorkflow {
  /** An expression whose value is the function to call. */
  script: string;
  meta: WorkflowMeta | null;
}

/** Fails with the error of the metadata, or with that of the language. */
export function compileWorkflowScript(source: string): CompiledWorkflow {
  // Comes first, so faulty metadata is reported before any syntax error in the rest. The stripped
  // text isn't used here, as it has lost the metadata's lines.
  const { meta } = extractAndStripMeta(source);
  const bounds = findMetaBlockBounds(source);
  // The lines and columns of all that follows stay those of the author.
  const body = bounds
    ? source.slice(0, bounds.exportIdx) +
      source.slice(bounds.exportIdx, bounds.afterMeta).replaceAll(/[^\n\r\u2028\u2029]/g, ' ') +
      source.slice(bounds.afterMeta)
    : source;
  const script = wrapWorkflowBody(body);
  // Only compiles, to make a syntax error show up now; the result is dropped and the text is
  // passed on. The name and line that this puts at the head of the stack are what
  // `describeWorkflowCompileError` reads.
  new vm.Script(script, { filename: WORKFLOW_SCRIPT_FILENAME });
  return { script, meta };
}

export function extractAndStripMeta(source: string): {
  stripped: string;
  meta: WorkflowMeta | null;
} {
  const bounds = findMetaBlockBounds(source);
  if (!bounds) return { stripped: source, meta: null };
  const { exportIdx, startBrace, endBraceIncl, afterMeta } = bounds;
  const stripped = source.slice(0, exportIdx) + source.slice(afterMeta);
  try {
    const value = parseWorkflowMetaLiteral(source.slice(startBrace, endBraceIncl + 1));
    return { stripped, meta: validateMeta(value) };
  } catch (error) {
    // Only errors of the parser get the prefix. Those of `validateMeta` already name the field and
    // pass through as they are.
    if (!(error instanceof WorkflowMetaSyntaxError)) throw error;
    throw new Error(`invalid meta object literal: ${error.message}`);
  }
}

/** Also for what was stored: it gives only what it knows. */
export function validateMeta(value: unknown): WorkflowMeta {
  if (!isRecord(value)) throw new Error('meta must be an object.');
  const { phases } = value;
  if (phases !== undefined && !Array.isArray(phases)) {
    throw new Error('meta.phases must be a list.');
  }
  // Optional keys that are missing stay missing instead of being set to undefined. An empty list
  // of phases is kept.
  return {
    name: readMetaText(value, 'name', 'meta', true),
    description: readMetaText(value, 'description', 'meta', true),
    ...readOptionalText(value, 'whenToUse', 'meta'),
    ...(phases && { phases: phases.map(validatePhase) }),
  };
}

export class WorkflowScriptNotLaunchedError extends Error {
  readonly detail: string;

  constructor(detail: string) {
    super(
      `Workflow script is invalid and was not launched:\n${detail}\n\nWorkflow scripts must be plain JavaScript — the usual causes are TypeScript syntax (type annotations, interfaces, generics) and broken string quoting or escaping. Metadata must use literal values.`,
    );
    this.name = 'WorkflowScriptNotLaunchedError';
    this.detail = detail;
  }
}

/**
 * Takes apart the stack that V8 gives a syntax error: file and line, the source line, the carets,
 * then the message and the calls. Errors without such a head, like those about metadata, come back
 * as their plain message.
 */
export function describeWorkflowCompileError(error: unknown, authorLineCount: number): string {
  const { message, stack = '' } = error instanceof Error ? error : new Error(String(error));
  const lines = stack.split('\n');
  // The search begins at index 3, so a source line that itself starts with blanks and `at` isn't
  // taken for the first call.
  const end = lines.findIndex((line, index) => index >= 3 && /^\s+at\s/.test(line));
  const [header = '', source = '', caret = '', ...rest] = end < 0 ? lines : lines.slice(0, end);
  const [, wrapped] = /:(\d+)$/.exec(header) ?? [];
  // Takes off the line of the wrapper. Without a number in the header this is NaN, which fails
  // `line >= 1` below, where `line < 1` would let it through.
  const line = Number(wrapped) - 1;
  if (lines.length < 3 || !(line >= 1)) return message;
  if (line > authorLineCount) {
    return 'The script ends with unmatched or incomplete syntax. Check parentheses, brackets, braces, quotes, and template literals near the end.';
  }
  const texts = [`line ${line}`, clampSourceFrame(source, caret), ...rest];
  return texts.filter(text => text.trim()).join('\n');
}

/**
 * Cuts a long line to a window around the caret and moves the caret along with it. Without a caret
 * there is nothing to aim at, and the empty result is filtered out by the caller.
 */
export function clampSourceFrame(sourceLine: string, caretLine: string): string {
  if (sourceLine.length <= COMPILE_ERROR_LINE_WIDTH) return `${sourceLine}\n${caretLine}`;
  const carets = /\^+/.exec(caretLine);
  if (!carets) return '';
  const width = COMPILE_ERROR_LINE_WIDTH;
  const start = Math.max(
    0,
    Math.min(carets.index - Math.floor(width / 2), sourceLine.length - width),
  );
  const end = start + width;
  const from = Math.max(carets.index, start);
  // A run of carets that goes on beyond the window is cut at its end.
  const to = Math.min(carets.index + carets[0].length, end);
  const before = start > 0 ? '…' : '';
  const after = end < sourceLine.length ? '…' : '';
  const indent = ' '.repeat(from - start + before.length);
  return `${before}${sourceLine.slice(start, end)}${after}\n${indent}${'^'.repeat(Math.max(0, to - from))}`;
}

const COMPILE_ERROR_LINE_WIDTH = 120;

/** The arguments of a run cross into the sandbox as text. */
export function validateArgs(value: unknown): void {
  checkArgs(value, 0, new Set());
}

const ARGS_MAX_DEPTH = 64;

/**
 * Walks the values depth first. `path` holds only the objects that enclose the current one, so the
 * same object may appear twice side by side, and only one that contains itself is refused.
 */
function checkArgs(value: unknown, depth: number, path: Set<object>): void {
  if (depth > ARGS_MAX_DEPTH) {
    throw new Error(`WorkflowSandbox: args exceeded max nesting depth of ${ARGS_MAX_DEPTH}`);
  }
  const fault =
    typeof value === 'function'
      ? 'functions are not allowed'
      : typeof value === 'bigint'
        ? 'BigInt is not allowed — pass as string'
        : typeof value === 'object' && value && path.has(value)
          ? 'circular reference detected'
          : undefined;
  if (fault) throw new Error(`WorkflowSandbox: args must be JSON-serializable (${fault}).`);
  if (typeof value !== 'object' || !value) return;
  path.add(value);
  for (const member of Object.values(value)) checkArgs(member, depth + 1, path);
  // Without this, a second mention of the same object elsewhere would pass for a circle.
  path.delete(value);
}

/**
 * Offsets into the source. `endBraceIncl` is the place of the closing brace itself, while
 * `afterMeta` is the first character that no longer belongs to the statement, its semicolon
 * included.
 */
interface MetaBlockBounds {
  exportIdx: number;
  startBrace: number;
  endBraceIncl: number;
  afterMeta: number;
}

/** The statement counts only where the script begins; comments may stand before it. */
function findMetaBlockBounds(source: string): MetaBlockBounds | undefined {
  const opening = META_OPENING.exec(source);
  if (!opening) return undefined;
  const [found, before = ''] = opening;
  // The pattern ends with the opening brace, so that is the last character found.
  const startBrace = found.length - 1;
  const endBraceIncl = findClosingBrace(source, startBrace);
  // Takes a semicolon only from the same line: ` ;` moves the end by 2, while blanks without a
  // semicolon move it by 0 and stay in the script.
  const [rest = ''] = /^[^\S\n\r]*;?/.exec(source.slice(endBraceIncl + 1)) ?? [];
  return {
    exportIdx: before.length,
    startBrace,
    endBraceIncl,
    afterMeta: endBraceIncl + 1 + (rest.endsWith(';') ? rest.length : 0),
  };
}

// Each comment can be read in one way only: otherwise many of them would take for ever.
const META_OPENING =
  /^((?:\s|\/\/[^\n\r\u2028\u2029]*(?=[\n\r\u2028\u2029]|$)|\/\*[^*]*(?:\*(?!\/)[^*]*)*\*\/)*)export\s+const\s+meta\s*=\s*\{/;

/** The last character when there is none: the parser then tells what is missing. */
function findClosingBrace(source: string, start: number): number {
  let depth = 0;
  // The pattern is shared and global, so it keeps its position between calls. It must start at the
  // opening brace, which brings the depth to 1; the brace that brings it back to 0 is the match.
  TOKENS.lastIndex = start;
  for (let match = TOKENS.exec(source); match; match = TOKENS.exec(source)) {
    if (match[0] === '{') depth++;
    else if (match[0] === '}' && --depth === 0) return match.index;
  }
  return source.length - 1;
}

/** Braces, and all in which a brace means nothing. */
const TOKENS =
  /[{}]|\/\/[^\n\r\u2028\u2029]*|\/\*[\s\S]*?(?:\*\/|$)|"(?:[^"\\\n]|\\[\s\S])*"?|'(?:[^'\\\n]|\\[\s\S])*'?|`(?:[^`\\]|\\[\s\S])*`?/g;

/** Exactly one line stands before the author's first. */
function wrapWorkflowBody(body: string): string {
  return `(async () => {\n${body}\n})`;
}

function validatePhase(value: unknown, index: number): WorkflowPhaseMeta {
  const place = `meta.phases[${index}]`;
  if (!isRecord(value)) throw new Error(`${place} must be an object.`);
  return {
    title: readMetaText(value, 'title', place, true),
    ...readOptionalText(value, 'detail', place),
    ...readOptionalText(value, 'model', place),
  };
}

function readMetaText(
  record: Record<string, unknown>,
  key: string,
  place: string,
  isNeeded: boolean,
): string {
  const value = record[key];
  // A needed text may not consist of blanks alone, but an optional one may be empty. The value is
  // returned as written, with its outer blanks.
  if (typeof value === 'string' && (value.trim() || !isNeeded)) return value;
  throw new Error(`${place}.${key} must be a string${isNeeded ? ' that is not empty' : ''}.`);
}

function readOptionalText<Key extends string>(
  record: Record<string, unknown>,
  key: Key,
  place: string,
): { [Name in Key]?: string } {
  // An empty object adds no key when it is spread. Only undefined counts as missing; null fails as
  // not being a string.
  if (record[key] === undefined) return {};
  return { [key]: readMetaText(record, key, place, false) } as { [Name in Key]?: string };
}
