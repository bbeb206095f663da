/*
 * Edits a real text buffer next to a placeholder, lets keepPlaceholdersWhole mend the outcome, and
 * compares text and cursor as one string in which `|` marks the cursor.
 */
import { expect, test } from 'vitest';
import { TextBufferStore } from '../textBuffer/useTextBuffer.ts';
import { keepPlaceholdersWhole } from './wholePlaceholders.ts';

const PASTE = '[Pasted #1]';

// After either key in the second and third row the buffer holds the same `[Pasted #1]`. Only the
// cursor tells which bracket went: at 1 it was the placeholder's, so the rest goes too; at 0 it
// was the loose one.
test.each<[string, string, (buffer: TextBufferStore) => void, string]>([
  ['a word before the cursor', `😀 ${PASTE}| x`, buffer => buffer.delete('word_left'), '😀 | x'],
  ['the first character', `[|${PASTE}`, buffer => buffer.delete('right'), '[|'],
  ['its equal beside it', `[|${PASTE}`, buffer => buffer.delete('left'), `|${PASTE}`],
  ['more than the placeholder', `a ${PASTE}| b`, buffer => buffer.delete('line_start'), '| b'],
  ['from its middle on', `a ${PASTE} b|`, buffer => buffer.replaceRange(0, 5, 0, 15, ''), 'a |'],
  ['nothing, to the left', `a ${PASTE}| b`, buffer => buffer.move('left'), `a |${PASTE} b`],
  ['nothing, to the right', `a |${PASTE} b`, buffer => buffer.move('word_right'), `a ${PASTE}| b`],
])('deleting %s', (_, start, edit, expected) => {
  const buffer = new TextBufferStore({ viewportWidth: 80, viewportHeight: 9 });
  // Offsets count code points: 😀 is one, though two in a string index.
  buffer.setText(start.replace('|', ''), Array.from(start).indexOf('|'));
  const { text, cursorOffset } = buffer;
  edit(buffer);
  keepPlaceholdersWhole(buffer, { text, cursorOffset }, [PASTE]);
  const characters = Array.from(buffer.text);
  expect(characters.toSpliced(buffer.cursorOffset, 0, '|').join('')).toBe(expected);
});
