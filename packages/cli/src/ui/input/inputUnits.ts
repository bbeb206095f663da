// Cuts the bytes of a terminal into what belongs together, wherever the reads cut them.
import {
  ESC,
  findControlSequenceEnd,
  findKeyInString,
  findStringEnd,
  isStringIntroducer,
} from './escapeSequences.ts';
import { X11_REPORT_LENGTH } from './mouseReports.ts';
import { PASTE_END, PASTE_START, partialMarkerTailLength } from './pasteBuffer.ts';

/**
 * `text` holds plain characters, `key` the escape sequence of one key, `paste` a part of what stands
 * between the markers. An `answer` is what the terminal sends by itself and nobody reads here.
 */
export type InputUnitKind =
  'text' | 'key' | 'mouse' | 'focus' | 'answer' | 'paste-start' | 'paste' | 'paste-end';

export interface InputUnit {
  kind: InputUnitKind;
  bytes: Buffer;
}

export class InputCutter {
  #isInPaste = false;
  #pending: Buffer = NOTHING;

  get isInPaste(): boolean {
    return this.#isInPaste;
  }

  /** The beginning of something whose end has not come yet. */
  get pending(): Buffer {
    return this.#pending;
  }

  takePending(): Buffer {
    const pending = this.#pending;
    this.#pending = NOTHING;
    return pending;
  }

  /** For a paste whose end marker got lost. */
  leavePaste(): void {
    this.#isInPaste = false;
  }

  cut(chunk: Buffer): InputUnit[] {
    const pending = this.takePending();
    const bytes = pending.length > 0 ? Buffer.concat([pending, chunk]) : chunk;
    const units: InputUnit[] = [];
    for (let at = 0; at < bytes.length; ) {
      const place = this.#isInPaste ? findPasteUnit(bytes, at) : findUnit(bytes, at);
      if (!place) {
        this.#pending = shortenAnswer(bytes.subarray(at));
        break;
      }
      if (place.kind === 'paste-start') this.#isInPaste = true;
      if (place.kind === 'paste-end') this.#isInPaste = false;
      units.push({ kind: place.kind, bytes: bytes.subarray(at, place.end) });
      at = place.end;
    }
    return units;
  }
}

const NOTHING = Buffer.alloc(0);

interface Place {
  kind: InputUnitKind;
  end: number;
}

function findPasteUnit(bytes: Buffer, start: number): Place | undefined {
  const marker = bytes.indexOf(PASTE_END, start);
  if (marker === start) return { kind: 'paste-end', end: start + PASTE_END.length };
  if (marker > start) return { kind: 'paste', end: marker };
  // In a paste there are no keys, so that even a single escape character may begin the marker.
  const end = bytes.length - partialMarkerTailLength(bytes.subarray(start), PASTE_END, 1);
  return end > start ? { kind: 'paste', end } : undefined;
}

/** Nothing when the unit is not complete. */
function findUnit(bytes: Buffer, start: number): Place | undefined {
  if (bytes[start] !== ESC) return findText(bytes, start);
  const next = bytes[start + 1];
  if (next === undefined) return undefined;
  if (next === ESC) return findKeyAfterEscape(bytes, start);
  if (beginsString(next)) {
    const end = findStringEnd(bytes, start);
    return end === undefined ? undefined : { kind: end === start + 2 ? 'key' : 'answer', end };
  }
  if (next === BRACKET) return findControlSequence(bytes, start);
  if (next === LETTER_O) {
    return bytes.length > start + 2 ? { kind: 'key', end: start + 3 } : undefined;
  }
  const end = start + 1 + characterLength(next);
  return end <= bytes.length ? { kind: 'key', end } : undefined;
}

function findText(bytes: Buffer, start: number): Place | undefined {
  const nextSequence = bytes.indexOf(ESC, start);
  if (nextSequence >= 0) return { kind: 'text', end: nextSequence };
  const end = bytes.length - partialCharacterLength(bytes);
  return end > start ? { kind: 'text', end } : undefined;
}

/** With Alt, some terminals put an escape character before the sequence of an arrow key. */
function findKeyAfterEscape(bytes: Buffer, start: number): Place | undefined {
  const introducer = bytes[start + 2];
  if (introducer === BRACKET || introducer === LETTER_O) {
    const key = findUnit(bytes, start + 1);
    if (!key || key.kind === 'key') return key;
  }
  return { kind: 'key', end: start + 1 };
}

function findControlSequence(bytes: Buffer, start: number): Place | undefined {
  const end = findControlSequenceEnd(bytes, start);
  if (end === undefined) return undefined;
  const sequence = bytes.toString('latin1', start, end);
  if (/^\x1b\[<[\d;]+[Mm]$/.test(sequence)) return { kind: 'mouse', end };
  const longer = LONGER_SEQUENCES[sequence];
  if (longer) {
    const { kind, length } = longer;
    return bytes.length >= start + length ? { kind, end: start + length } : undefined;
  }
  if (sequence === '\x1b[I' || sequence === '\x1b[O') return { kind: 'focus', end };
  if (sequence === '\x1b[200~') return { kind: 'paste-start', end };
  // Private markers stand in answers only. An end marker without a beginning means nothing.
  if (/^\x1b\[[<-?]/.test(sequence) || sequence === '\x1b[201~') return { kind: 'answer', end };
  return { kind: 'key', end };
}

/** They go on behind what is elsewhere the last character. */
const LONGER_SEQUENCES: Readonly<Record<string, { kind: InputUnitKind; length: number }>> = {
  '\x1b[M': { kind: 'mouse', length: X11_REPORT_LENGTH },
  // Function keys of the Linux console: `ESC [ [ A`.
  '\x1b[[': { kind: 'key', length: 4 },
};

const BRACKET = '['.charCodeAt(0);
const LETTER_O = 'O'.charCodeAt(0);

/** By the first byte of a character in UTF-8. */
function characterLength(first: number): number {
  if (first >= 0xf0) return 4;
  if (first >= 0xe0) return 3;
  return first >= 0xc0 ? 2 : 1;
}

/** How many bytes at the end belong to a character whose rest comes later. */
function partialCharacterLength(bytes: Buffer): number {
  for (let length = 1; length <= Math.min(3, bytes.length); length++) {
    const byte = bytes[bytes.length - length]!;
    if (byte >= 0xc0) return characterLength(byte) > length ? length : 0;
    if (byte < 0x80) return 0;
  }
  return 0;
}

/** Whether the rest of an answer or of a mouse report is awaited: no key begins like this. */
export function isAnswerHead(bytes: Buffer): boolean {
  return isStringHead(bytes) || /^\x1b\[[<-?]/.test(bytes.toString('latin1', 0, 3));
}

/** Two bytes could also be a key with Alt. */
function isStringHead(bytes: Buffer): boolean {
  return bytes.length > 2 && beginsString(bytes[1]);
}

/** An SOS string is no answer to anything, but it can come. */
function beginsString(byte: number | undefined): boolean {
  return isStringIntroducer(byte) || byte === LETTER_X;
}

const LETTER_X = 'X'.charCodeAt(0);

/**
 * Of a long answer only the end matters, which a single escape character may have begun. Where a user may
 * have pressed keys, they are kept.
 */
function shortenAnswer(bytes: Buffer): Buffer {
  if (!isStringHead(bytes)) return bytes;
  const key = findKeyInString(bytes, 0);
  if (key !== undefined && bytes.length - key <= MAX_KEYS_AT_ONCE) {
    return Buffer.concat([bytes.subarray(0, Math.min(key, 3)), bytes.subarray(key)]);
  }
  const end = bytes.at(-1) === ESC ? bytes.length - 1 : bytes.length;
  // A control character would count as a key.
  return Buffer.concat([bytes.subarray(0, 2), FILLING, bytes.subarray(Math.max(end, 3))]);
}

const MAX_KEYS_AT_ONCE = 16;
const FILLING = Buffer.from(' ');

/** Cuts a string whose end does not come before the keys that were pressed instead. */
export function splitAtKey(pending: Buffer): [string: Buffer, keys: Buffer] {
  const key = isStringHead(pending) ? findKeyInString(pending, 0) : undefined;
  return [pending.subarray(0, key), key === undefined ? NOTHING : pending.subarray(key)];
}

export function isPasteStartHead(bytes: Buffer): boolean {
  return bytes.length > 2 && PASTE_START.subarray(0, bytes.length).equals(bytes);
}
