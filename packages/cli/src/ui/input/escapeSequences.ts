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
 * end has not come. A control character ends it too: no answer holds one, but a user presses Enter.
 */
export function findStringEnd(bytes: Uint8Array, start: number): number | undefined {
  for (let at = start + 2; at < bytes.length; at++) {
    const byte = bytes[at]!;
    if (byte === BEL) return at + 1;
    if (byte === ESC) {
      if (at + 1 === bytes.length) return undefined;
      return bytes[at + 1] === BACKSLASH ? at + 2 : at;
    }
    if (byte < SPACE) return at;
  }
  return undefined;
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
