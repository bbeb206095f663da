// Where the sequences end that a terminal sends. Shared by everybody who reads raw input.

export const ESC = 0x1b;
export const BEL = 0x07;

/** What begins the strings that terminals answer with: DCS, OSC, PM, APC. */
export function isStringIntroducer(byte: number | undefined): boolean {
  return byte !== undefined && STRING_INTRODUCERS.has(byte);
}

const STRING_INTRODUCERS: ReadonlySet<number> = new Set([...'P]^_'].map(it => it.charCodeAt(0)));

/**
 * The index behind the string that begins at `start` with ESC and its introducer; nothing while its
 * end has not come. Whatever stands in it is no key.
 */
export function findStringEnd(bytes: Uint8Array, start: number): number | undefined {
  for (let at = start + 2; at < bytes.length; at++) {
    const byte = bytes[at]!;
    if (byte === BEL) return at + 1;
    if (byte === ESC) {
      if (at + 1 === bytes.length) return undefined;
      if (bytes[at + 1] === BACKSLASH) return at + 2;
      return findKeyInString(bytes.subarray(0, at), start) ?? at;
    }
  }
  return undefined;
}

/**
 * The index of the first control character in a string without an end. A user may have pressed Alt+_ and
 * then Enter.
 */
export function findKeyInString(bytes: Uint8Array, start: number): number | undefined {
  const index = bytes.subarray(start + 2).findIndex(byte => byte < SPACE && byte !== ESC);
  return index < 0 ? undefined : start + 2 + index;
}

/**
 * The index behind the control sequence that begins at `start` with `ESC [`; nothing while its end
 * has not come. A character that can't belong to it ends it and stays outside.
 */
export function findControlSequenceEnd(bytes: Uint8Array, start: number): number | undefined {
  for (let at = start + 2; at < bytes.length; at++) {
    const byte = bytes[at]!;
    if (byte >= FIRST_FINAL && byte <= LAST_FINAL) return at + 1;
    if (byte < SPACE || byte > LAST_FINAL) return at;
  }
  return undefined;
}

const BACKSLASH = 0x5c;
const SPACE = 0x20;
const FIRST_FINAL = 0x40;
const LAST_FINAL = 0x7e;
