import { escapeAnsiCtrlCodes } from '../../../text/textSanitising.ts';
import type { TextBuffer } from '../../textBuffer/useTextBuffer.ts';

/** Writes dictated words at the cursor, apart from those around them. Gives the text that results. */
export function insertTranscript(
  buffer: Pick<TextBuffer, 'text' | 'cursorOffset' | 'insert'>,
  transcript: string,
): string | undefined {
  const words = escapeAnsiCtrlCodes(transcript).trim();
  if (!words) return undefined;
  const { text, cursorOffset } = buffer;
  const characters = [...text];
  const before = characters.slice(0, cursorOffset).join('');
  const after = characters.slice(cursorOffset).join('');
  const segment = `${/\S$/.test(before) ? ' ' : ''}${words}${/^[\p{L}\p{N}]/u.test(after) ? ' ' : ''}`;
  buffer.insert(segment);
  return before + segment + after;
}
