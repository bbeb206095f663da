/** The name of a stored file is its id, and says of which type it is. */
import { isUtf8 } from 'node:buffer';
import { isSupportedImageMimeType } from '@tarn-code/core/utils/files/imageTypes';

export const SESSION_ATTACHMENT_MAX_NAME_BYTES = 200;

/** Nothing for a name that could mean another file, or none, on some system. */
export function safeAttachmentName(given: string): string | undefined {
  // Backslashes count as separators too, so a path from Windows gives its last part on every
  // system. A path that ends in a separator gives an empty name, which is refused below.
  const name = given.replaceAll('\\', '/').split('/').at(-1)?.trim() ?? '';
  // The test for a dot at the end also refuses "." and "..". Length is counted in bytes of UTF-8,
  // not in characters.
  const isUsable =
    name !== '' &&
    !name.endsWith('.') &&
    !DEVICE_NAME.test(name) &&
    !FORBIDDEN.test(name) &&
    !HALF_CHARACTER.test(name) &&
    Buffer.byteLength(name) <= SESSION_ATTACHMENT_MAX_NAME_BYTES;
  return isUsable ? name : undefined;
}

/**
 * Windows reserves these names in either case and with any ending, so "con.txt" matches and
 * "console.txt" does not.
 */
const DEVICE_NAME = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i;
/**
 * Without the `u` flag the pattern sees single UTF-16 units: a first half with no second after it,
 * or a second with no first before it. Such halves all turn into the same replacement character in
 * UTF-8, so different names could mean one file.
 */
const HALF_CHARACTER = /[\uD800-\uDBFF](?![\uDC00-\uDFFF])|(?<![\uD800-\uDBFF])[\uDC00-\uDFFF]/;
const FORBIDDEN = /[<>:"|?*\x00-\x1f\x7f]/;

export function isValidAttachmentId(id: string): boolean {
  // An id is valid only if cleaning leaves it as it is. "../session-a/x.txt" would become "x.txt"
  // and is therefore refused, which keeps ids from leading out of the directory they are joined
  // to.
  return safeAttachmentName(id) === id;
}

/** "report (2).pdf" for the second report. */
export function deduplicatedName(name: string, count: number): string {
  return count === 0 ? name : insertBeforeEnding(name, ` (${count})`);
}

/** The name under which a file of that type is kept: `image/png` called "shot" becomes "shot.png". */
export function nameForType(name: string, mimeType: string): string {
  // The table knows only `image/jpeg`. Without this alias, "shot" sent as `image/jpg` would get no
  // ending.
  const type = mimeType === 'image/jpg' ? 'image/jpeg' : mimeType;
  const ending = ENDINGS_BY_TYPE.get(type);
  // A type that is not in the table adds nothing, and neither does one that the ending already
  // gives: "photo.JPEG" stays as it is.
  if (ending === undefined || typeOfAttachment(name) === type) return name;
  // The 1 is for the dot. With "png" the name keeps up to 200 - 3 - 1 = 196 bytes.
  const room = SESSION_ATTACHMENT_MAX_NAME_BYTES - Buffer.byteLength(ending) - 1;
  return `${cutToBytes(name, room)}.${ending}`;
}

export function typeOfAttachment(name: string): string {
  return TYPES_BY_ENDING.get(splitName(name).ending.slice(1).toLowerCase()) ?? BINARY_TYPE;
}

/** "image" is what models can see; all others are files. */
export function kindOfAttachment(mimeType: string): 'image' | 'resource' {
  return isSupportedImageMimeType(mimeType) ? 'image' : 'resource';
}

export function isTextMimeType(mimeType: string): boolean {
  // SVG counts as text here through its `+xml`, although its type starts with `image/`.
  return /^text\/|\+(?:json|xml)$/.test(mimeType) || TEXT_TYPES.has(mimeType);
}

/** Whether the model reads the content as text. */
export function isTextAttachment(bytes: Buffer, mimeType: string): boolean {
  if (isTextMimeType(mimeType)) return true;
  // Has to come after the test for text types, or SVG would be refused as an image.
  if (/^(?:image|audio|video|font)\/|^application\/pdf$/.test(mimeType)) return false;
  // A zero byte is valid UTF-8, so it is looked for separately. Empty content passes both tests
  // and is text.
  return !bytes.includes(0) && isUtf8(bytes);
}

/**
 * The inserted text is kept whole, the ending comes next, and the stem gets what is left. For
 * "report.pdf" and " (2)" there are 196 bytes of room, 4 of them go to ".pdf", and the stem may
 * have 192.
 */
function insertBeforeEnding(name: string, text: string): string {
  const { stem, ending } = splitName(name);
  const room = SESSION_ATTACHMENT_MAX_NAME_BYTES - Buffer.byteLength(text);
  // Cutting can leave a dot or a space at the end, and such a name would not be a valid id.
  const keptEnding = cutToBytes(ending, room - 1).replace(/(?<![. ])[. ]+$/, '');
  return cutToBytes(stem, room - Buffer.byteLength(keptEnding)) + text + keptEnding;
}

function splitName(name: string): { stem: string; ending: string } {
  // A dot in first place starts no ending, so ".bashrc" is all stem. Of several dots the last one
  // counts, and the ending includes it.
  const dot = name.lastIndexOf('.');
  return dot > 0
    ? { stem: name.slice(0, dot), ending: name.slice(dot) }
    : { stem: name, ending: '' };
}

/** Never half a character. */
function cutToBytes(text: string, maxBytes: number): string {
  let kept = '';
  let bytes = 0;
  // The loop goes by code points, so a surrogate pair is kept or dropped as one. It stops at the
  // first that does not fit, so the result is always a beginning of the text.
  for (const character of text) {
    bytes += Buffer.byteLength(character);
    if (bytes > maxBytes) break;
    kept += character;
  }
  return kept;
}

const BINARY_TYPE = 'application/octet-stream';

/** The first ending is given to files that have none of theirs. */
const TYPES: ReadonlyArray<readonly [mimeType: string, ...endings: string[]]> = [
  ['image/png', 'png'],
  ['image/jpeg', 'jpg', 'jpeg'],
  ['image/gif', 'gif'],
  ['image/webp', 'webp'],
  ['image/bmp', 'bmp'],
  ['image/svg+xml', 'svg'],
  ['image/heic', 'heic'],
  ['image/tiff', 'tif', 'tiff'],
  ['text/plain', 'txt', 'text', 'log'],
  ['text/markdown', 'md', 'markdown'],
  ['text/html', 'html', 'htm'],
  ['text/css', 'css'],
  ['text/csv', 'csv'],
  ['text/javascript', 'js', 'mjs', 'cjs'],
  ['application/typescript', 'ts', 'tsx', 'mts'],
  ['application/json', 'json'],
  ['application/xml', 'xml'],
  ['application/yaml', 'yaml', 'yml'],
  ['application/toml', 'toml'],
  ['application/pdf', 'pdf'],
  ['application/zip', 'zip'],
  ['application/vnd.openxmlformats-officedocument.wordprocessingml.document', 'docx'],
  ['application/vnd.openxmlformats-officedocument.spreadsheetml.sheet', 'xlsx'],
  ['application/vnd.openxmlformats-officedocument.presentationml.presentation', 'pptx'],
  ['audio/mpeg', 'mp3'],
  ['audio/wav', 'wav'],
  ['audio/mp4', 'm4a'],
  ['audio/ogg', 'ogg'],
  ['video/mp4', 'mp4'],
  ['video/webm', 'webm'],
  ['video/quicktime', 'mov'],
];

/**
 * Takes only the first ending of each row: `image/jpeg` gives "jpg", never "jpeg".
 */
const ENDINGS_BY_TYPE = new Map(TYPES.map(([mimeType, ending]) => [mimeType, ending]));
/**
 * Endings in the table have to be in lower case and without a dot, because `typeOfAttachment`
 * looks them up in that form.
 */
const TYPES_BY_ENDING = new Map(
  TYPES.flatMap(([mimeType, ...endings]) => endings.map(ending => [ending, mimeType] as const)),
);

const TEXT_TYPES: ReadonlySet<string> = new Set(
  ['json', 'xml', 'javascript', 'typescript', 'yaml', 'x-yaml', 'toml'].map(
    name => `application/${name}`,
  ),
);
