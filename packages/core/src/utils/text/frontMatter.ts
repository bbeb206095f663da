/** The header of Markdown files that people write for the agent: rules, styles, skills, commands. */
import { parse } from 'yaml';
import { getErrorMessage } from '../errors/errors.ts';
import { isRecord } from '../json/isRecord.ts';
import { warn } from '../warnings.ts';
import { isTooDeepYaml } from './yamlDepth.ts';

export interface SplitText {
  /** The text between the fences; absent when the file begins with something else. */
  frontMatter?: string;
  body: string;
}

/** Takes text with line feeds only, as `normalizeContent` gives it. */
export function splitFrontMatter(text: string): SplitText {
  const match = FRONT_MATTER.exec(text);
  if (!match) return { body: text };
  return { frontMatter: match[1] ?? '', body: text.slice(match[0].length) };
}

/** Reads whatever can be read: a broken line must not cost the file its other keys. */
export function parseFrontMatter(text: string): Record<string, unknown> {
  const plain = parsePlainTexts(text);
  if (plain) return plain;
  try {
    const value = parseYaml(text);
    if (isRecord(value)) return withoutNulls(value);
    const type = value === null ? 'null' : typeof value;
    warn(TAG, `Full YAML parser returned non-object (${type}), falling back to simple parser`);
  } catch (error) {
    const reason = getErrorMessage(error);
    warn(TAG, `Full YAML parser failed, falling back to simple parser: ${reason}`);
  }
  return withoutNulls(parseLines(text));
}

/** The parser takes four times as long for a header of signs when it is twice as long. */
const MAX_YAML_LENGTH = 30_000;

/** Fails when the text is no YAML, or too long for a header. Dates stay text. */
export function parseYaml(text: string): unknown {
  if (text.length > MAX_YAML_LENGTH) throw new Error(`It has ${text.length} characters.`);
  if (isTooDeepYaml(text)) throw new Error('It is nested too deeply.');
  return parse(text, { schema: 'core', logLevel: 'error' });
}

const FRONT_MATTER = /^---[ \t]*\n(?:([\s\S]*?)\n)??---[ \t]*(?:\n|$)/;

const TAG = 'FRONTMATTER';

/**
 * Most headers are lines of a key and a few words, or a list of them. Reading hundreds of them as YAML
 * would be felt at the start. Nothing for whatever could mean more than its letters.
 */
function parsePlainTexts(text: string): Record<string, string | string[]> | undefined {
  const entries: Array<[string, string | string[]]> = [];
  /** The list that is being read, and how far its items are indented. */
  let items: string[] | undefined;
  let indent: string | undefined;
  for (const line of text.trimEnd().split('\n')) {
    const [, itemIndent, item] = items ? (/^( +)- (.*)$/.exec(line) ?? []) : [];
    if (items && itemIndent && item && itemIndent === (indent ??= itemIndent)) {
      const value = readPlainText(item);
      if (value === undefined) return undefined;
      items.push(value);
      continue;
    }
    const [, key, rest = ''] = /^([a-zA-Z][\w-]*):(| .*)$/.exec(line) ?? [];
    // A key without anything is no empty list.
    if (!key || items?.length === 0) return undefined;
    items = undefined;
    if (rest.trim() === '') {
      items = [];
      indent = undefined;
      entries.push([key, items]);
      continue;
    }
    const list = /^ +\[([\w-]+(?:, [\w-]+)*)\] *$/.exec(rest)?.[1]?.split(', ');
    const value = list ? list.map(readPlainText) : readPlainText(rest.trimStart());
    if (!isRead(value)) return undefined;
    entries.push([key, value]);
  }
  return items?.length === 0 ? undefined : Object.fromEntries(entries);
}

function readPlainText(text: string): string | undefined {
  const quoted = /^(?:"([^"\\]*)"|'([^']*)') *$/.exec(text);
  if (quoted) return quoted[1] ?? quoted[2];
  const value = /^([a-zA-Z<](?:\S*[^\s:])?(?: [^\s#](?:\S*[^\s:])?)*) *$/.exec(text)?.[1];
  return value && !/^(?:true|false|null)$/i.test(value) && !/(?:^| ):(?: |$)/.test(value)
    ? value
    : undefined;
}

function isRead(value: string | undefined | Array<string | undefined>): value is string | string[] {
  return Array.isArray(value) ? !value.includes(undefined) : value !== undefined;
}

function parseLines(text: string): Record<string, unknown> {
  const entries = text.split('\n').flatMap(line => {
    const match = /^([\w-]+):(?=\s|$)(.*)/.exec(line);
    return match?.[1] ? [[match[1], readScalar((match[2] ?? '').trim())] as const] : [];
  });
  return Object.fromEntries(entries);
}

function readScalar(text: string): unknown {
  if (text === 'true') return true;
  if (text === 'false') return false;
  if (text === 'null') return null;
  if (text.length >= 2 && text.startsWith('"') && text.endsWith('"')) {
    return text.slice(1, -1).replace(/\\(["\\])/g, '$1');
  }
  return text !== '' && Number.isFinite(Number(text)) ? Number(text) : text;
}

function withoutNulls(mapping: Record<string, unknown>): Record<string, unknown> {
  return Object.fromEntries(
    Object.entries(mapping)
      .filter(([, value]) => value !== null && value !== undefined)
      .map(([key, value]) => [key, clean(value)]),
  );
}

/** Dates and data that a tag asks for become text. */
function clean(value: unknown): unknown {
  if (Array.isArray(value)) return value.filter(each => each !== null).map(clean);
  if (value instanceof Date) return Number.isNaN(value.getTime()) ? '' : value.toISOString();
  if (value instanceof Uint8Array) return Buffer.from(value).toString('utf8');
  return isRecord(value) ? withoutNulls(value) : value;
}
