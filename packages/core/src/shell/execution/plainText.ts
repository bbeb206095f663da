import { isAscii } from 'node:buffer';
import { TextDecoder } from 'node:util';
import { getCachedEncodingForBuffer } from '../../files/content/encodingDetection.ts';
import { stripTerminalControlSequences } from '../../utils/text/sanitizeText.ts';

/**
 * Turns the bytes of a command into plain text while they arrive. A character or a colour code that
 * is cut between two chunks is held back until the rest is there.
 */
export class PlainTextDecoder {
  private decoder: TextDecoder | undefined;
  private held = '';

  write(bytes: Buffer): string {
    // Plain English fits every character set: the first other character decides.
    if (!this.decoder && !isAscii(bytes)) this.decoder = createOutputDecoder(bytes);
    const decoded = this.decoder?.decode(bytes, { stream: true });
    const text = this.held + (decoded ?? bytes.toString('latin1'));
    const end = findIncompleteEnd(text);
    this.held = text.slice(end);
    return clean(text.slice(0, end));
  }

  end(): string {
    const text = this.held + (this.decoder?.decode() ?? '');
    this.held = '';
    return clean(text);
  }
}

/** The first bytes tell the character set: not everything speaks UTF-8, on Windows above all. */
export function createOutputDecoder(firstBytes: Uint8Array): TextDecoder {
  try {
    return new TextDecoder(
      isCutUtf8(firstBytes) ? 'utf-8' : getCachedEncodingForBuffer(firstBytes),
    );
  } catch {
    // A character set that this runtime doesn't know.
    return new TextDecoder();
  }
}

/** Whether there are tabs, and nothing moves the cursor: then no terminal is needed to read it. */
export function hasTabsInPlainLines(bytes: Buffer): boolean {
  return bytes.includes(9) && !CURSOR_MOVEMENT.test(bytes.toString('latin1'));
}

/** Anything but line ends, tabs, colours and the deletion of what is not there yet. */
const CURSOR_MOVEMENT = /\r(?!\n)|[\x00-\x08\x0b\x0c\x0e-\x1a\x1c-\x1f]|\x1b(?!\[[\d;:]*[mK])/;

function isCutUtf8(bytes: Uint8Array): boolean {
  try {
    new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: true });
    return true;
  } catch {
    return false;
  }
}

function clean(text: string): string {
  return stripTerminalControlSequences(text).replaceAll('\r\n', '\n');
}

/** Where a sequence or a line end begins that may go on in the next chunk. */
function findIncompleteEnd(text: string): number {
  const start = text.lastIndexOf('\x1b');
  if (start >= 0 && text.length - start < MAX_SEQUENCE_LENGTH) {
    if (INCOMPLETE_SEQUENCE.test(text.slice(start))) return start;
  }
  return text.endsWith('\r') ? text.length - 1 : text.length;
}

const INCOMPLETE_SEQUENCE = /^\x1b(?:\[[0-?]*[ -/]*|[\]PX^_][^\x07\n]*|[ -/]*)$/;
const MAX_SEQUENCE_LENGTH = 4_096;
