/** Texts of artifacts are shown by browsers and other clients, so they may hold no markup. */

export const ARTIFACT_TITLE_MAX_LENGTH = 200;
export const ARTIFACT_WORKSPACE_PATH_MAX_LENGTH = 500;
export const ARTIFACT_DESCRIPTION_MAX_LENGTH = 1_000;

/** Gives the message for the model when the value doesn't pass; the same holds for the others. */
export function validateString(
  value: string | undefined,
  field: string,
  maxLength: number,
  required: boolean,
): string | undefined {
  // Blank text counts as missing, and blanks around the text don't count against the limit.
  const text = value?.trim() ?? '';
  if (!text) return required ? `Missing or empty "${field}"` : undefined;
  if (text.length > maxLength) return `"${field}" exceeds ${maxLength} characters`;
  // A description may have several lines, so tabs and line breaks are let through for that field
  // only.
  if (hasControlCharacter(text, field === 'description')) {
    return `"${field}" contains control characters`;
  }
  if (DISPLAY_FIELDS.has(field) && hasUnsafeDisplayPayload(text)) {
    return `"${field}" contains unsafe markup`;
  }
  return undefined;
}

/**
 * The general check runs first, so an overlong id gets the message about its length. After that a
 * separator or `..` is refused anywhere, as in `a..b`, but a colon only in a bare drive such as
 * `C:`, so `a:b` passes.
 */
export function validateManagedId(value: string | undefined): string | undefined {
  const fault = validateString(value, 'managedId', MANAGED_ID_MAX_LENGTH, true);
  if (fault) return fault;
  // Absolute paths of every platform have a separator, but for a drive alone.
  const isPath = /[/\\]|\.\.|^[a-z]:$/i.test(value?.trim() ?? '');
  return isPath ? '"managedId" must be an opaque managed resource id' : undefined;
}

export function validateMetadata(metadata: unknown): string | undefined {
  if (metadata === undefined) return undefined;
  if (typeof metadata !== 'object' || metadata === null || Array.isArray(metadata)) {
    return '"metadata" must be an object';
  }
  for (const [key, value] of Object.entries(metadata)) {
    // The key is judged before its value, and the first entry with a fault ends the check.
    const fault = findKeyFault(key) ?? findValueFault(value);
    if (fault) return `"metadata" ${fault}`;
  }
  // Comes after the loop on purpose: the values are primitive by now, so `JSON.stringify` meets no
  // cycle or bigint that would make it throw. Bytes are counted, not characters, so `é` takes two.
  const size = Buffer.byteLength(JSON.stringify(metadata));
  return size > METADATA_MAX_BYTES
    ? `"metadata" must be ${METADATA_MAX_BYTES} bytes or fewer`
    : undefined;
}

/** Also counts characters that are invisible or turn the direction of writing. */
export function hasControlCharacter(text: string, allowsLineWhitespace = false): boolean {
  const tested = allowsLineWhitespace ? text.replace(/[\t\n\r]/g, '') : text;
  return /[\0-\x1f\x7f\u200b-\u200f\u2028-\u202e\u2066-\u2069\ufeff]/.test(tested);
}

/** Browsers read entities, and skip blanks inside the name of a scheme. */
export function hasUnsafeDisplayPayload(text: string): boolean {
  const decoded = decodeEntities(text);
  // A bracket counts only before a letter, a slash with a letter, `!` or `?`. An event handler
  // needs three letters after `on`, so `onload = 1` is refused and `only = 1` is not.
  if (/<(?:\/?[a-z]|[!?])/i.test(decoded) || /\bon[a-z]{3,}\s*=/i.test(decoded)) return true;
  // Blanks are dropped for this test alone. The one for handlers needs them, as `\b` would find no
  // start of a word in `imgonload=`.
  return /javascript:|vbscript:|data:text\/html/i.test(decoded.replace(/[\s\0-\x1f]/g, ''));
}

function findKeyFault(key: string): string | undefined {
  if (key === '') return 'keys must not be empty';
  if (key.length > METADATA_KEY_MAX_LENGTH) {
    return `keys must be ${METADATA_KEY_MAX_LENGTH} characters or fewer`;
  }
  return isUnsafe(key) ? 'keys contain unsafe content' : undefined;
}

function findValueFault(value: unknown): string | undefined {
  if (typeof value === 'string') {
    return isUnsafe(value) ? 'string values contain unsafe content' : undefined;
  }
  if (typeof value === 'number') {
    return Number.isFinite(value) ? undefined : 'numbers must be finite';
  }
  return value === null || typeof value === 'boolean' ? undefined : 'values must be primitive';
}

function isUnsafe(text: string): boolean {
  return hasControlCharacter(text) || hasUnsafeDisplayPayload(text);
}

function decodeEntities(text: string): string {
  // The semicolon is optional, since browsers also read many entities without it. Both `&#106;`
  // and `&#x6a;` become `j`.
  return text.replace(/&(?:#(\d+)|#x([\da-f]+)|([a-z]+));?/gi, (entity, decimal, hex, name) => {
    if (name) return NAMED_ENTITIES[String(name).toLowerCase()] ?? entity;
    const point = decimal ? Number.parseInt(decimal, 10) : Number.parseInt(hex, 16);
    // `String.fromCodePoint` throws above 0x10ffff, so such an entity is left as it was written.
    return point <= 0x10ffff ? String.fromCodePoint(point) : entity;
  });
}

const NAMED_ENTITIES: Readonly<Record<string, string>> = {
  lt: '<',
  gt: '>',
  colon: ':',
  sol: '/',
  equals: '=',
  tab: '\t',
  newline: '\n',
};
/**
 * Fields outside this set are not searched for markup by `validateString`.
 */
const DISPLAY_FIELDS: ReadonlySet<string> = new Set(['title', 'description']);
const MANAGED_ID_MAX_LENGTH = 200;
const METADATA_KEY_MAX_LENGTH = 120;
const METADATA_MAX_BYTES = 4_096;
