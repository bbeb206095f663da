// Operating system commands: what a terminal does beside drawing characters, such as naming its
// window or opening a link.
import { stripTerminalControlSequences } from '@tarn-code/core/utils/text/sanitizeText';
import { detectTerminal } from './detectTerminal.ts';

/** One command of the given parts, ended in the way that the terminal understands. */
export function osc(...parts: ReadonlyArray<string | number>): string {
  const endsWithSt = detectTerminal() === 'kitty' && process.env['STY'] === undefined;
  return buildOsc(parts, endsWithSt ? ST : BEL);
}

/**
 * A text that opens an address on a click. Other addresses than those of pages and mails could start
 * programs, so their text stays plain.
 */
export function hyperlink(label: string, url: string): string {
  const text = sanitizeOscPayload(stripTerminalControlSequences(label));
  const target = encodeAddress(sanitizeOscPayload(url));
  if (!SAFE_ADDRESS.test(target)) return text;
  // The toolkit would count each character of a link that ends with ST as a cell.
  return `${buildOsc([8, '', target], BEL)}${text}${buildOsc([8, '', ''], BEL)}`;
}

/** Terminals need not open an address with other characters than those of ASCII. */
function encodeAddress(url: string): string {
  return /^[\x20-\x7e]*$/.test(url) || !URL.canParse(url) ? url : new URL(url).href;
}

const SAFE_ADDRESS = /^(?:https?:\/\/|mailto:)\S+$/i;

const BEL = '\x07';
const ST = '\x1b\\';

function buildOsc(parts: ReadonlyArray<string | number>, terminator: string): string {
  const payload = parts.map(part => (typeof part === 'number' ? part : sanitizeOscPayload(part)));
  return `\x1b]${payload.join(';')}${terminator}`;
}

/** Without the characters that would end the command and begin another one. */
export function sanitizeOscPayload(text: string): string {
  return text.replace(/[\x00-\x1f\x7f-\x9f]/g, '');
}
