/** A key, or a whole pasted text. */
export interface KeypressEvent {
  /** "return", "up", "a". Empty for a paste and for characters that have no name, such as "ü". */
  name: string;
  ctrl: boolean;
  /** Alt, which some keyboards call Option. */
  meta: boolean;
  shift: boolean;
  paste: boolean;
  /** What the key writes or sent, or the pasted text. */
  sequence: string;
}

export type KeypressHandler = (key: KeypressEvent) => void;

export function createPasteEvent(text: string): KeypressEvent {
  const sequence = text.replace(TAGS, '$1');
  return { name: '', ctrl: false, meta: false, shift: false, paste: true, sequence };
}

/**
 * Letters that no screen shows, but models read: with them, a web page can put words into the mouth of a user
 * who copies from it. In flags such as that of Scotland they have a meaning.
 */
const TAGS = /(\u{1f3f4}[\u{e0030}-\u{e007a}]{1,6}\u{e007f})|[\u{e0000}-\u{e007f}]+/gu;
