// Text from models, tools, files and chats may hold sequences that move the cursor, rename the
// window or fill the clipboard, and characters that hide or turn round what a person is asked to
// approve. Every foreign text passes one of these functions before it reaches a screen or a log.
import { truncateCodePoints } from './formatters.ts';

/** Takes out terminal sequences and leaves everything else. */
export function stripTerminalControlSequences(text: string): string {
  return text.replace(TERMINAL_SEQUENCES, '');
}

/** Takes out control characters too, except line feeds and tabs. */
export function stripAnsiAndControl(text: string): string {
  return stripTerminalControlSequences(text).replace(CONTROL_CHARACTERS, '');
}

/** Also takes out what turns the reading direction round. Joiners in emoji and scripts stay. */
export function sanitizeTerminalText(text: string): string {
  return stripAnsiAndControl(text).replace(DIRECTION_OVERRIDES, '');
}

/** For screens that count columns: tabs become blanks. Line ends are line feeds, as above. */
export function sanitizeMultilineForDisplay(text: string): string {
  return sanitizeTerminalText(text).replaceAll('\t', '    ');
}

export function sanitizeLine(text: string): string {
  return stripTerminalControlSequences(text)
    .replace(DIRECTION_OVERRIDES, '')
    .replace(/[\s\x00-\x1f\x7f]+/g, ' ')
    .trim();
}

/** One line without anything invisible, at most `max` code points long. */
export function sanitizeLogText(text: string, max: number): string {
  return truncateCodePoints(sanitizeLine(text.replace(INVISIBLE_CHARACTERS, '')), max);
}

/** A comment that is never closed stays: dropping the rest of a file would lose instructions. */
export function stripHtmlComments(text: string): string {
  let result = '';
  let position = 0;
  for (;;) {
    const start = text.indexOf('<!--', position);
    const end = start < 0 ? -1 : text.indexOf('-->', start + 4);
    if (end < 0) return result + text.slice(position);
    result += text.slice(position, start);
    position = end + 3;
  }
}

/** Without byte-order mark and with line feeds only, so that front matter is found. */
export function normalizeContent(text: string): string {
  return text.replace(/^\uFEFF/, '').replace(/\r\n?/g, '\n');
}

const STRING_PAYLOAD = '[^\\x07\\x18\\x1a\\x1b\\x80-\\x9f]*';

/**
 * All sequences of a terminal in their 7-bit and 8-bit forms, cut-off ones included. For `replace`
 * and `matchAll`; `test` and `exec` would remember a position in it.
 */
export const TERMINAL_SEQUENCES = new RegExp(
  [
    // Strings (OSC, DCS, SOS, PM, APC) reach to their terminator. Without one, only the line is
    // dropped: a stray introducer must not hide the rest of a text from its reader.
    `(?:\\x1b[\\]PX^_]|[\\x9d\\x90\\x98\\x9e\\x9f])(?:${STRING_PAYLOAD}(?:\\x07|\\x1b\\\\|\\x9c)|${STRING_PAYLOAD.replace('[^', '[^\\n')})`,
    // CSI: parameters, intermediate characters, final character.
    '(?:\\x1b\\[|\\x9b)[0-?]*[ -/]*[@-~]?',
    // Short escape sequences and a lone ESC.
    '\\x1b[ -/]*[0-~]?',
    '[\\x80-\\x9f]',
  ].join('|'),
  'g',
);

const CONTROL_CHARACTERS = /[\x00-\x08\x0b-\x1f\x7f]/g;
const DIRECTION_OVERRIDES = /[\u202a-\u202e\u2066-\u2069]/g;
const INVISIBLE_CHARACTERS =
  /[\u00ad\u061c\u180e\u200b-\u200f\u202a-\u202e\u2060-\u206f\ufeff\u{e0000}-\u{e007f}]/gu;
