/** What may stand in an index, and how much. */

export function assembleIndex(lines: readonly string[]): string {
  const all = lines.join('\n');
  const kept = lines.slice(0, MAX_INDEX_LINES).join('\n');
  const lineEnd = kept.lastIndexOf('\n', MAX_INDEX_BYTES);
  const end = lineEnd > 0 ? lineEnd : MAX_INDEX_BYTES;
  const text = kept.length > MAX_INDEX_BYTES ? kept.slice(0, end) : kept;
  return text.length === all.length ? all : `${text}\n\n${TOO_LARGE}`;
}

/** Text of a memory must not look like anything but text: no link, no code, nothing hidden. */
export function sanitizeIndexField(text: string): string {
  const line = text
    .replace(CONTROLS, ' ')
    .replace(HIDDEN, '')
    .replaceAll('`', "'")
    .replaceAll('](', '] (')
    .replace(/\s+/g, ' ')
    .trim();
  return line.length > MAX_INDEX_FIELD_CHARS
    ? `${line.slice(0, MAX_INDEX_FIELD_CHARS - 1).trimEnd()}…`
    : line;
}

/** People and colleagues write there too, and what they write must be what they see. */
export function stripHidden(text: string): string {
  return text.replace(HIDDEN, '');
}

/** Nothing for a path that is too long: half of it would lead nowhere. */
export function encodeIndexPathTarget(relativePath: string): string | undefined {
  const characters = [...relativePath];
  if (characters.length > MAX_INDEX_FIELD_CHARS) return undefined;
  return characters.map(it => (PATH_TARGET_SAFE.test(it) ? it : encodeBytes(it))).join('');
}

export const MAX_INDEX_LINES = 200;
export const MAX_INDEX_BYTES = 12_000;
export const MAX_INDEX_FIELD_CHARS = 240;
const TOO_LARGE =
  '> WARNING: MEMORY.md is too large; only part of it was written. Keep index entries concise and move detail into topic files.';

const CONTROLS = /[\u0000-\u001f\u007f-\u009f]/g;
const HIDDEN = /[\u200b-\u200f\u202a-\u202e\u2066-\u2069\ufeff]/g;
const PATH_TARGET_SAFE = /^[\w./-]$/;

function encodeBytes(character: string): string {
  return [...Buffer.from(character, 'utf8')]
    .map(byte => `%${byte.toString(16).toUpperCase().padStart(2, '0')}`)
    .join('');
}
