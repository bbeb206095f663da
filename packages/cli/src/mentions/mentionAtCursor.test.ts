/*
 * Checks where a mention begins and ends around the cursor, and when there is none.
 */
import { expect, test } from 'vitest';
import { findMentionAtCursor } from './mentionAtCursor.ts';

test('the mention at the cursor', () => {
  // The emoji is one column though it takes two UTF-16 units, so start is 7 and not 8.
  expect(findMentionAtCursor('😀 see @src/my\\ fi', 17)).toEqual({
    start: 7,
    end: 17,
    pattern: 'src/my fi',
  });
  expect(findMentionAtCursor('see @', 5)).toEqual({ start: 5, end: 5, pattern: '' });
  expect(findMentionAtCursor('see @abc def', 6)).toEqual({ start: 5, end: 8, pattern: 'a' });
  expect(findMentionAtCursor('a@b', 3)).toBeUndefined();
  expect(findMentionAtCursor('@a ', 3)).toBeUndefined();
});
