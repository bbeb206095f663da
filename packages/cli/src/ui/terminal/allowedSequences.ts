/** What a hook may send to the terminal: a bell, a title, a notification, and nothing else. */
const BEL = '\x07';
const ESC = '\x1b';
/** The second half of the string terminator. */
const ST_CHAR = '\\';

/** Titles and notifications. Links, the clipboard and colours are not for others to change. */
const ALLOWED_OSC_CODES: ReadonlySet<number> = new Set([0, 1, 2, 9, 99, 777]);

/** The single sequences, or null when anything in the text is not allowed. */
export function parseAllowedTerminalSequences(input: string): string[] | null {
  const tokens: string[] = [];
  let at = 0;
  while (at < input.length) {
    if (input[at] === BEL) {
      tokens.push(BEL);
      at++;
      continue;
    }
    const sequence = input.startsWith(`${ESC}]`, at) ? parseOscSequence(input, at) : null;
    if (!sequence) return null;
    tokens.push(sequence.raw);
    at = sequence.end;
  }
  return tokens.length > 0 ? tokens : null;
}

/** The operating system command at `start`, and where it ends. */
export function parseOscSequence(
  input: string,
  start: number,
): { raw: string; end: number } | null {
  const digits = /^\d+/.exec(input.slice(start + 2))?.[0];
  if (digits === undefined || !ALLOWED_OSC_CODES.has(Number(digits))) return null;
  let at = start + 2 + digits.length;
  if (input[at] !== ';') return null;
  for (at++; at < input.length; at++) {
    const end = input[at] === BEL ? at + 1 : input[at] === ESC ? at + 2 : undefined;
    if (end === undefined) continue;
    if (input[at] === ESC && input[at + 1] !== ST_CHAR) return null;
    return { raw: input.slice(start, end), end };
  }
  return null;
}
