/*
 * Checks the places where an answer is cut, and feeds one in character by character to see that
 * earlier cuts hold.
 */
import { expect, test } from 'vitest';
import { splitMarkdown } from './markdownPieces.ts';

test.each([
  ['one\n\ntwo\nthree\n\nfour', ['one\n\n', 'two\nthree\n\n', 'four']],
  ['- a\n\n- b\n\n  more of b\n\n1. c\n\nend', ['- a\n\n- b\n\n  more of b\n\n1. c\n\n', 'end']],
  ['```\na\n\nb\n```\n\nc', ['```\na\n\nb\n```\n\n', 'c']],
  ['```\nnot ended\n\nyet', ['```\nnot ended\n\nyet']],
  ['[a]\n\n[a]: https://a.org', ['[a]\n\n[a]: https://a.org']],
  ['', ['']],
])('%j', (text, pieces) => {
  expect(splitMarkdown(text)).toEqual(pieces);
});

test('while an answer grows, only its last piece changes', () => {
  const answer = 'First.\n\n- a\n\n- b\n\n```js\n\nx\n```\n\nSecond *one*.\n\n> said\n\nThird.\n';
  let last = [''];
  for (let end = 1; end <= answer.length; end++) {
    const pieces = splitMarkdown(answer.slice(0, end));
    // The last piece of the step before may still grow or be split, so it is left out on both
    // sides.
    expect(pieces.slice(0, last.length - 1)).toEqual(last.slice(0, -1));
    last = pieces;
  }
  // The list stays with "First.", as a list point makes no cut; the fence, "Second", the quote and
  // "Third." are the other four.
  expect(last).toHaveLength(5);
});
