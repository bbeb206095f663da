import { isDeepStrictEqual } from 'node:util';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { type Node, type ParseError, parseTree, printParseErrorCode } from 'jsonc-parser';

/**
 * Changes single values in a text of JSON with comments. Whatever a person wrote around them stays:
 * comments, indentation, line ends, the order of keys and the spelling of every other value.
 */
export type JsonRecord = Record<string, unknown>;

export interface FormattingOptions {
  eol: '\r\n' | '\n';
  insertSpaces: boolean;
  /** Characters of one step of indentation. */
  tabSize: number;
  insertFinalNewline: boolean;
}

export interface EditOperation {
  path: string[];
  /** Undefined removes the key. */
  value: unknown;
}

export class JsoncParseError extends Error {
  override readonly name = 'JsoncParseError';
  readonly offset: number;
  /** The text is empty or ends too early, as after a crash; else somebody mistyped. */
  readonly isCutOff: boolean;

  constructor(message: string, offset: number, isCutOff: boolean) {
    super(message);
    this.offset = offset;
    this.isCutOff = isCutOff;
  }
}

/** Of a repeated key the last occurrence counts, as for every reader of JSON. */
export function parseJsoncObject(text: string): JsonRecord {
  const content = withoutByteOrderMark(text);
  const tooDeep = findTooDeepPlace(content);
  if (tooDeep !== undefined) {
    throw new JsoncParseError(`Nested too deeply at offset ${tooDeep}`, tooDeep, false);
  }
  const errors: ParseError[] = [];
  const root = parseTree(content, errors, PARSE_OPTIONS);
  const [error] = errors;
  if (error) {
    const code = printParseErrorCode(error.error);
    const message = `${code} at offset ${error.offset}`;
    throw new JsoncParseError(message, error.offset, isCutOffAt(content, error));
  }
  if (root?.type !== 'object') {
    throw new JsoncParseError(
      'JSONC document root is not a JSON object.',
      root?.offset ?? 0,
      !root,
    );
  }
  return objectOf(root);
}

/** The parser calls itself for each level, and so do all that read the result. A project may bring 5,000. */
function findTooDeepPlace(content: string): number | undefined {
  let depth = 0;
  for (const { 0: sign, index } of content.matchAll(/"(?:[^"\\\n]|\\.)*"|[[\]{}]/g)) {
    if (sign === '[' || sign === '{') depth++;
    else if (sign === ']' || sign === '}') depth--;
    if (depth > MAX_DEPTH) return index;
  }
  return undefined;
}

const MAX_DEPTH = 200;

/** After a crash a file may also hold nothing but zero bytes. */
function isCutOffAt(content: string, error: ParseError): boolean {
  const reachesEnd = content.slice(error.offset + error.length).trim() === '';
  const isOpen = ['UnexpectedEndOfString', 'UnexpectedEndOfComment'].includes(
    printParseErrorCode(error.error),
  );
  return (
    error.offset >= content.trimEnd().length || (isOpen && reachesEnd) || /^[\0\s]*$/.test(content)
  );
}

/**
 * The text with the updates applied. An object merges into the object at its place, any other value
 * replaces what is there, and a key without a value is removed. At `replacePath` the value replaces
 * an object, too. With `sync` the result holds exactly what the update says.
 */
export function updateJsoncContent(
  text: string,
  updates: JsonRecord,
  sync = false,
  replacePath?: readonly string[],
): string {
  const content = withoutByteOrderMark(text);
  const desired = sync
    ? withoutUndefined(updates)
    : applyUpdates(parseJsoncObject(content), updates, replacePath);
  const options = detectFormattingOptions(content);

  let edited = normalizeDuplicateProperties(content);
  for (const { path, value } of collectOperations(parseJsoncObject(edited), desired)) {
    edited =
      value === undefined
        ? removeMember(removeTrailingInlineComment(edited, path), path)
        : setMember(edited, path, value, options);
  }
  if (!isDeepStrictEqual(parseJsoncObject(edited), desired)) {
    throw new Error('Edited JSONC does not match the intended settings.');
  }
  return text.slice(0, text.length - content.length) + edited;
}

export function detectFormattingOptions(text: string): FormattingOptions {
  const firstKey = parseTree(text, [], PARSE_OPTIONS)?.children?.[0]?.offset;
  const lineStart = firstKey === undefined ? 0 : startOfLine(text, firstKey);
  const candidate = firstKey === undefined ? undefined : text.slice(lineStart, firstKey);
  const indentation = candidate !== undefined && /^[ \t]*$/.test(candidate) ? candidate : '  ';
  const hasTabs = indentation.startsWith('\t');
  return {
    eol: text.includes('\r\n') ? '\r\n' : '\n',
    insertSpaces: !hasTabs,
    tabSize: hasTabs ? 1 : indentation.length,
    insertFinalNewline: text.endsWith('\n'),
  };
}

/** What has to change, removals first at every level. */
export function collectOperations(
  current: JsonRecord,
  desired: JsonRecord,
  path: readonly string[] = [],
): EditOperation[] {
  const removals = Object.keys(current)
    .filter(key => !Object.hasOwn(desired, key))
    .map(key => ({ path: [...path, key], value: undefined }));
  const changes = Object.entries(desired).flatMap(([key, value]) => {
    const present = Object.hasOwn(current, key) ? current[key] : undefined;
    const keyPath = [...path, key];
    if (isRecord(present) && isRecord(value)) return collectOperations(present, value, keyPath);
    return isDeepStrictEqual(present, value) ? [] : [{ path: keyPath, value }];
  });
  return [...removals, ...changes];
}

/** Every key once per object: the last occurrence stays, with its comments. */
export function normalizeDuplicateProperties(text: string): string {
  let normalized = text;
  for (;;) {
    const root = parseTree(normalized, [], PARSE_OPTIONS);
    const earlier = root && findDuplicateProperty(root);
    if (!earlier) return normalized;
    normalized = removeProperty(withoutCommentAfter(normalized, earlier), earlier);
  }
}

/** The earlier member of the first repeated key. Objects inside lists are not searched. */
export function findDuplicateProperty(node: Node): Node | undefined {
  if (node.type !== 'object') return undefined;
  const known = new Map<unknown, Node>();
  for (const property of node.children ?? []) {
    const key = property.children?.[0]?.value;
    const earlier = known.get(key);
    if (earlier) return earlier;
    known.set(key, property);
  }
  for (const property of known.values()) {
    const value = property.children?.[1];
    const inner = value && findDuplicateProperty(value);
    if (inner) return inner;
  }
  return undefined;
}

/** Without the comment behind the value, on its line; blanks and comma stay. */
export function removeTrailingInlineComment(text: string, path: readonly string[]): string {
  const property = findProperty(text, path);
  return property ? withoutCommentAfter(text, property) : text;
}

const PARSE_OPTIONS = { allowTrailingComma: true };
const BYTE_ORDER_MARK = '\uFEFF';

function withoutByteOrderMark(text: string): string {
  return text.startsWith(BYTE_ORDER_MARK) ? text.slice(1) : text;
}

function plainValueOf(node: Node): unknown {
  if (node.type === 'object') return objectOf(node);
  return node.type === 'array' ? (node.children ?? []).map(plainValueOf) : node.value;
}

function objectOf(node: Node): JsonRecord {
  const record: JsonRecord = {};
  for (const { children: [key, value] = [] } of node.children ?? []) {
    // Assigned, this name would change the prototype instead of adding a key.
    if (key && value && key.value !== '__proto__') record[key.value] = plainValueOf(value);
  }
  return record;
}

export function applyUpdates(
  current: JsonRecord,
  updates: JsonRecord,
  replacePath?: readonly string[],
): JsonRecord {
  const result = { ...current };
  for (const [key, value] of Object.entries(updates)) {
    const rest = replacePath?.[0] === key ? replacePath.slice(1) : undefined;
    const present = Object.hasOwn(result, key) ? result[key] : undefined;
    if (value === undefined) {
      delete result[key];
    } else if (!isRecord(value) || rest?.length === 0) {
      result[key] = isRecord(value) ? withoutUndefined(value) : value;
    } else if (isRecord(present)) {
      result[key] = applyUpdates(present, value, rest);
    } else {
      const added = withoutUndefined(value);
      // A removal below a section that isn't there must not create the section.
      const onlyRemoves = Object.keys(value).length > 0 && Object.keys(added).length === 0;
      if (!onlyRemoves) result[key] = added;
    }
  }
  return result;
}

function withoutUndefined(record: JsonRecord): JsonRecord {
  const kept = Object.entries(record).flatMap(([key, value]) => {
    if (value === undefined) return [];
    if (!isRecord(value)) return [[key, value] as const];
    const inner = withoutUndefined(value);
    const onlyRemoves = Object.keys(value).length > 0 && Object.keys(inner).length === 0;
    return onlyRemoves ? [] : [[key, inner] as const];
  });
  return Object.fromEntries(kept);
}

function findProperty(text: string, path: readonly string[]): Node | undefined {
  let node = parseTree(text, [], PARSE_OPTIONS);
  let property: Node | undefined;
  for (const key of path) {
    property = node?.children?.find(child => child.children?.[0]?.value === key);
    node = property?.children?.[1];
  }
  return property;
}

function endOf(node: Node): number {
  return node.offset + node.length;
}

function startOfLine(text: string, offset: number): number {
  return Math.max(text.lastIndexOf('\n', offset - 1), text.lastIndexOf('\r', offset - 1)) + 1;
}

function replaceRange(text: string, start: number, end: number, replacement: string): string {
  return text.slice(0, start) + replacement + text.slice(end);
}

function withoutCommentAfter(text: string, property: Node): string {
  const match = TRAILING_COMMENT.exec(text.slice(endOf(property)));
  if (!match) return text;
  const start = endOf(property) + (match[1]?.length ?? 0);
  return replaceRange(text, start, endOf(property) + match[0].length, '');
}
const TRAILING_COMMENT = /^([ \t]*(?:,[ \t]*)?)(?:\/\/[^\r\n]*|\/\*[\s\S]*?\*\/)/;

function removeMember(text: string, path: readonly string[]): string {
  const property = findProperty(text, path);
  return property ? removeProperty(text, property) : text;
}

function removeProperty(text: string, property: Node): string {
  const siblings = property.parent?.children ?? [];
  const previous = siblings[siblings.indexOf(property) - 1];
  const commaAfter = findComma(text, endOf(property));
  const commaBefore = previous && findComma(text, endOf(previous));

  // From back to front, so that the offsets before stay right.
  let edited = text;
  if (commaAfter !== undefined) edited = replaceRange(edited, commaAfter, commaAfter + 1, '');
  edited = replaceRange(edited, property.offset, endOf(property), '');
  edited = removeGap(edited, property.offset);
  if (commaAfter === undefined && commaBefore !== undefined) {
    edited = replaceRange(edited, commaBefore, commaBefore + 1, '');
  }
  return edited;
}

/** Takes the whole line away when nothing is left on it, else the blanks behind the gap. */
function removeGap(text: string, offset: number): string {
  const lineStart = startOfLine(text, offset);
  const after = /^[ \t]*(\r\n|\n|\r)?/.exec(text.slice(offset));
  const blanks = after?.[0].length ?? 0;
  if (text.slice(lineStart, offset).trim() === '' && after?.[1] !== undefined) {
    return replaceRange(text, lineStart, offset + blanks, '');
  }
  return replaceRange(text, offset, offset + blanks - (after?.[1]?.length ?? 0), '');
}

/** The comma that follows, past blanks and comments. */
function findComma(text: string, offset: number): number | undefined {
  const trivia = TRIVIA.exec(text.slice(offset))?.[0].length ?? 0;
  return text[offset + trivia] === ',' ? offset + trivia : undefined;
}
const TRIVIA = /^(?:\s|\/\/[^\r\n]*|\/\*[\s\S]*?\*\/)*/;

function setMember(
  text: string,
  path: readonly string[],
  value: unknown,
  options: FormattingOptions,
): string {
  const parent = findObject(text, path.slice(0, -1));
  const key = path.at(-1);
  if (!parent || key === undefined) return text;

  const present = findProperty(text, path);
  const presentValue = present?.children?.[1];
  if (present && presentValue) {
    const written = stringify(value, indentationAt(text, present, path.length, options), options);
    return replaceRange(text, presentValue.offset, endOf(presentValue), written);
  }

  const last = parent.children?.at(-1);
  const indentation = last
    ? indentationAt(text, last, path.length, options)
    : stepOf(options).repeat(path.length);
  const member = `${JSON.stringify(key)}: ${stringify(value, indentation, options)}`;
  return last
    ? insertAfter(text, last, options.eol + indentation + member, path.length, options)
    : insertIntoEmpty(text, parent, options.eol + indentation + member, path.length, options);
}

function findObject(text: string, path: readonly string[]): Node | undefined {
  return path.length === 0
    ? parseTree(text, [], PARSE_OPTIONS)
    : findProperty(text, path)?.children?.[1];
}

/** A comment behind the last member stays on that member's line. */
function insertAfter(
  text: string,
  last: Node,
  insertion: string,
  depth: number,
  options: FormattingOptions,
): string {
  const comma = findComma(text, endOf(last));
  const from = comma === undefined ? endOf(last) : comma + 1;
  const comments = COMMENTS_ON_LINE.exec(text.slice(from))?.[0].length ?? 0;
  // A file with trailing commas keeps having them.
  if (comma !== undefined) return insertAt(text, from + comments, `${insertion},`, depth, options);
  const edited = insertAt(text, from + comments, insertion, depth, options);
  return replaceRange(edited, from, from, ',');
}
const COMMENTS_ON_LINE = /^(?:[ \t]*\/\*[^\r\n]*?\*\/)*(?:[ \t]*\/\/[^\r\n]*)?/;

function insertIntoEmpty(
  text: string,
  parent: Node,
  insertion: string,
  depth: number,
  options: FormattingOptions,
): string {
  const inside = text.slice(parent.offset + 1, endOf(parent) - 1);
  return insertAt(text, parent.offset + 1 + inside.trimEnd().length, insertion, depth, options);
}

/** A closing brace that would follow on the same line gets one of its own. */
function insertAt(
  text: string,
  position: number,
  insertion: string,
  depth: number,
  options: FormattingOptions,
): string {
  const blanksBeforeBrace = /^[ \t]*(?=\})/.exec(text.slice(position))?.[0].length;
  return blanksBeforeBrace === undefined
    ? replaceRange(text, position, position, insertion)
    : replaceRange(
        text,
        position,
        position + blanksBeforeBrace,
        insertion + options.eol + stepOf(options).repeat(depth - 1),
      );
}

/** That of the member's line when it begins the line, else what its depth asks for. */
function indentationAt(
  text: string,
  member: Node,
  depth: number,
  options: FormattingOptions,
): string {
  const before = text.slice(startOfLine(text, member.offset), member.offset);
  const beginsLine = before.trim() === '' && startOfLine(text, member.offset) > 0;
  return beginsLine ? before : stepOf(options).repeat(depth);
}

function stepOf(options: FormattingOptions): string {
  return (options.insertSpaces ? ' ' : '\t').repeat(options.tabSize);
}

function stringify(value: unknown, indentation: string, options: FormattingOptions): string {
  const json = JSON.stringify(value, null, stepOf(options));
  return json.replaceAll('\n', options.eol + indentation);
}
