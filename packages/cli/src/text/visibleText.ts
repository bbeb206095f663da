import { escapeAnsiCtrlCodes, escapeControlChar } from './textSanitising.ts';

/**
 * For texts that somebody is asked to approve: what a terminal would obey or hide is written out.
 * Line feeds and tabs stay.
 */
export function makeVisible(text: string): string {
  return escapeAnsiCtrlCodes(text.replaceAll('\r\n', '\n')).replace(HIDDEN, escapeControlChar);
}

const HIDDEN =
  /[\u034f\x00-\x08\x0b-\x1f\x7f-\x9f\u00ad\u061c\u115f\u1160\u180e\u200b-\u200f\u2028-\u202e\u2060-\u206f\u3164\ufeff\uffa0\u{e0000}-\u{e007f}]/gu;
