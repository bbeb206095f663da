// What a text needs before it is shown: no sequence that the terminal would obey, and no secret.
import {
  stripTerminalControlSequences,
  TERMINAL_SEQUENCES,
} from '@tarn-code/core/utils/text/sanitizeText';

/** Takes out what controls the terminal. Line breaks and tabs stay. */
export function stripUnsafeCharacters(text: string): string {
  return stripTerminalControlSequences(text).replace(UNSAFE_CHARACTERS, '');
}

const UNSAFE_CHARACTERS = /[\x00-\x08\x0b\x0c\x0e-\x1f\x80-\x9f]/g;

/**
 * Makes the terminal sequences in all texts of a value visible. What holds none comes back as the
 * very same object, and the caller's value is never changed.
 */
export function escapeAnsiCtrlCodes<T>(value: T): T;
export function escapeAnsiCtrlCodes(value: unknown): unknown {
  if (typeof value === 'string') return escapeText(value);
  if (typeof value !== 'object' || value === null || isInlineImage(value)) return value;
  if (Array.isArray(value)) {
    const escaped = value.map(element => escapeAnsiCtrlCodes(element));
    return escaped.some((element, index) => element !== value[index]) ? escaped : value;
  }
  const changed = Object.entries(value)
    .map(([key, field]) => ({ key, field, escaped: escapeAnsiCtrlCodes(field) }))
    .filter(({ field, escaped }) => escaped !== field);
  if (changed.length === 0) return value;
  return { ...value, ...Object.fromEntries(changed.map(({ key, escaped }) => [key, escaped])) };
}

function escapeText(text: string): string {
  return text.replace(TERMINAL_SEQUENCES, sequence =>
    // JSON leaves the 8-bit forms of the introducers as they are.
    JSON.stringify(sequence)
      .slice(1, -1)
      .replace(/[\x7f-\x9f]/g, escapeControlChar),
  );
}

/** Megabytes of base64 that are never shown as text. */
function isInlineImage(value: object): boolean {
  return (
    'data' in value &&
    typeof value.data === 'string' &&
    'mimeType' in value &&
    typeof value.mimeType === 'string' &&
    /^image\//i.test(value.mimeType)
  );
}

/** Masks secrets and shortens to `maxLength` units. */
export function sanitizeSensitiveText(text: string, maxLength = 200): string {
  const masked = SENSITIVE_PATTERNS.reduce(
    (result, [pattern, replacement]) => result.replace(pattern, replacement),
    text,
  );
  if (masked.length <= maxLength) return masked;
  return maxLength <= 3 ? masked.slice(0, maxLength) : `${masked.slice(0, maxLength - 3)}...`;
}

const MASK = '[redacted]';

const SENSITIVE_PATTERNS: ReadonlyArray<readonly [pattern: RegExp, replacement: string]> = [
  // Cut off at the end of a text, a key is still a key.
  [/-----BEGIN [A-Z ]*PRIVATE KEY-----[\s\S]*?(?:-----END [A-Z ]*PRIVATE KEY-----|$)/g, MASK],
  [/\b(bearer\s+)[\w.~+/=-]+/gi, `$1${MASK}`],
  [/\b([a-z][a-z\d+.-]{0,30}:\/\/)[^\s/?#@]+@/gi, `$1${MASK}@`],
  [
    /([=:](?<=(?:api[-_]?key|access[-_]?key|private[-_]?key|secret|token|password|passwd|passphrase|credentials?|authorization)[\w-]*["']?\s*[=:])\s*(?!\s))(?!(?:bearer\s+)?\[redacted\])(?:"(?:[^"\\]|\\.)*"?|'(?:[^'\\]|\\.)*'?|(?:basic\s+)?[^\s"',;&]+)/gi,
    `$1${MASK}`,
  ],
];

/** "\n" for a line feed, "\u001b" for an escape character. */
export function escapeControlChar(character: string): string {
  const code = (character.codePointAt(0) ?? 0).toString(16);
  return (
    SHORT_ESCAPES[character] ?? (code.length > 4 ? `\\u{${code}}` : `\\u${code.padStart(4, '0')}`)
  );
}

const SHORT_ESCAPES: Readonly<Record<string, string>> = {
  '\b': '\\b',
  '\t': '\\t',
  '\n': '\\n',
  '\f': '\\f',
  '\r': '\\r',
};
