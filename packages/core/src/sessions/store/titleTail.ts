// A session's title is found in the last bytes of its transcript, by looking for the text of its
// record. Nothing is parsed: a list of sessions reads hundreds of files.
import type { TitleSource } from '../records/recordKinds.ts';
import { findInLastLines } from './transcriptEnds.ts';

/** Writers repeat the title so that it never leaves this window. */
export const LITE_READ_BUFFER_BYTES = 64 * 1024;

export interface SessionTitleInfo {
  title?: string;
  source?: TitleSource;
}

interface FieldMatch {
  keyStart: number;
  /** Of the value between its quotes, still escaped. */
  valueStart: number;
  valueEnd: number;
  next: number;
}

/** The buffer may serve for many files; its size is the size of the window. */
export function readSessionTitleInfoFromFileSync(
  path: string,
  buffer: Buffer = Buffer.allocUnsafe(LITE_READ_BUFFER_BYTES),
): SessionTitleInfo {
  const found = findInLastLines(path, buffer, '"subtype":"custom_title"', line => {
    const fields = extractLastJsonStringFields(line, 'customTitle', ['titleSource']);
    const title = fields['customTitle'];
    return title === undefined ? undefined : { title, source: fields['titleSource'] };
  });
  if (!found?.title) return {};
  const { title, source } = found;
  return source === 'auto' || source === 'manual' ? { title, source } : { title };
}

/** The value of the last field of that name, in a line that holds the given text. */
export function extractLastJsonStringField(
  text: string,
  key: string,
  requiredLineText?: string,
): string | undefined {
  const match = findLastField(text, key, requiredLineText);
  return match && decode(text, match);
}

/** The same, with other fields of that very line. */
export function extractLastJsonStringFields(
  text: string,
  primaryKey: string,
  otherKeys: readonly string[],
  requiredLineText?: string,
): Partial<Record<string, string>> {
  const match = findLastField(text, primaryKey, requiredLineText);
  if (!match) return {};
  const line = getLine(text, match.keyStart);
  const others = otherKeys.map(key => [key, extractLastJsonStringField(line, key)]);
  return { [primaryKey]: decode(text, match), ...Object.fromEntries(others) };
}

export function findNextJsonStringField(
  text: string,
  key: string,
  from: number,
): FieldMatch | undefined {
  const quotedKey = `"${key}"`;
  for (
    let keyStart = text.indexOf(quotedKey, from);
    keyStart >= 0;
    keyStart = text.indexOf(quotedKey, keyStart + 1)
  ) {
    OPENING.lastIndex = keyStart + quotedKey.length;
    if (!OPENING.test(text)) continue;
    const valueStart = OPENING.lastIndex;
    VALUE.lastIndex = valueStart;
    VALUE.test(text);
    const valueEnd = VALUE.lastIndex;
    // The window ends inside of a value.
    if (valueEnd >= text.length) return undefined;
    if (text[valueEnd] === '"') return { keyStart, valueStart, valueEnd, next: valueEnd + 1 };
  }
  return undefined;
}

const OPENING = /[ \t]*:[ \t]*"/y;
/** Up to a quote, a line end or the end of the text. */
const VALUE = /(?:[^"\\\r\n]+|\\[^\r\n])*/y;

function findLastField(
  text: string,
  key: string,
  requiredLineText: string | undefined,
): FieldMatch | undefined {
  let last: FieldMatch | undefined;
  let match = findNextJsonStringField(text, key, 0);
  while (match) {
    const isWanted =
      requiredLineText === undefined || getLine(text, match.keyStart).includes(requiredLineText);
    if (isWanted) last = match;
    match = findNextJsonStringField(text, key, match.next);
  }
  return last;
}

function getLine(text: string, index: number): string {
  const end = text.indexOf('\n', index);
  return text.slice(text.lastIndexOf('\n', index) + 1, end < 0 ? undefined : end);
}

function decode(text: string, { valueStart, valueEnd }: FieldMatch): string | undefined {
  try {
    return String(JSON.parse(text.slice(valueStart - 1, valueEnd + 1)));
  } catch {
    return undefined;
  }
}
