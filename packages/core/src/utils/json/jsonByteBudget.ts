/** Cuts a text so that it takes no more than so many bytes in JSON, without writing the JSON first. */

/** The two quotation marks. */
export const JSON_STRING_DELIMITER_BYTES = 2;

/** What the character at that place takes between the quotation marks. */
export function jsonPayloadBytesAt(text: string, index: number): number {
  const unit = text.charCodeAt(index);
  if (unit < 0x80) {
    if (unit === 0x22 || unit === 0x5c) return 2;
    if (unit >= 0x20) return 1;
    return SHORT_ESCAPES.has(unit) ? 2 : 6;
  }
  if (unit < 0x800) return 2;
  if (unit < 0xd800 || unit > 0xdfff) return 3;
  return isPairAt(text, index) ? 4 : 6;
}

const SHORT_ESCAPES: ReadonlySet<number> = new Set([8, 9, 10, 12, 13]);

/** Stops counting as soon as the sum is over the limit. */
export function jsonStringPayloadByteLength(
  text: string,
  stopAfterBytes = Number.POSITIVE_INFINITY,
): number {
  let bytes = 0;
  for (let index = 0; index < text.length && bytes <= stopAfterBytes; ) {
    bytes += jsonPayloadBytesAt(text, index);
    index += isPairAt(text, index) ? 2 : 1;
  }
  return bytes;
}

/** Where the longest beginning ends that fits. */
export function selectPrefix(text: string, budget: number): number {
  let end = 0;
  for (let left = budget; end < text.length; ) {
    left -= jsonPayloadBytesAt(text, end);
    if (left < 0) break;
    end += isPairAt(text, end) ? 2 : 1;
  }
  return end;
}

/** Where the longest ending starts that fits. */
export function selectSuffix(text: string, budget: number): number {
  let start = text.length;
  for (let left = budget; start > 0; ) {
    const index = start - (isPairAt(text, start - 2) ? 2 : 1);
    left -= jsonPayloadBytesAt(text, index);
    if (left < 0) break;
    start = index;
  }
  return start;
}

/** The end of a result mostly says more than its beginning. */
export function truncateJsonStringPayload(
  text: string,
  payloadBytes: number,
  budget: number,
  marker: string,
): string {
  if (payloadBytes <= budget) return text;
  const room = budget - jsonStringPayloadByteLength(marker);
  if (room < 0) return copy(text.slice(0, selectPrefix(text, budget)));
  const head = Math.floor(room * HEAD_SHARE);
  return copy(
    text.slice(0, selectPrefix(text, head)) + marker + text.slice(selectSuffix(text, room - head)),
  );
}

const HEAD_SHARE = 0.2;

export function projectJsonStringToByteBudget(
  text: string,
  jsonBytes: number,
  marker: string,
): string {
  const budget = Math.max(0, jsonBytes - JSON_STRING_DELIMITER_BYTES);
  const payloadBytes = jsonStringPayloadByteLength(text, budget);
  if (payloadBytes <= budget) return text;
  const fits = (it: string) => Buffer.byteLength(JSON.stringify(it)) <= jsonBytes;
  const cut = truncateJsonStringPayload(text, payloadBytes, budget, marker);
  if (fits(cut)) return cut;
  const mark = marker.slice(0, selectPrefix(marker, budget));
  return fits(mark) ? mark : '';
}

function isPairAt(text: string, index: number): boolean {
  const high = text.charCodeAt(index);
  const low = text.charCodeAt(index + 1);
  return high >= 0xd800 && high <= 0xdbff && low >= 0xdc00 && low <= 0xdfff;
}

/** A piece of a text keeps the whole text in memory. */
function copy(text: string): string {
  return Buffer.from(text, 'utf16le').toString('utf16le');
}
