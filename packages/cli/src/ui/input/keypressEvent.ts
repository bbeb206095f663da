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
  return { name: '', ctrl: false, meta: false, shift: false, paste: true, sequence: text };
}
