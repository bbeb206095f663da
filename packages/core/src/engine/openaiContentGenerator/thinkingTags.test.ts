import { expect, test } from 'vitest';
import { canBeStandaloneThinkingTagPrefix, TaggedThinkingParser } from './thinkingTags.ts';

test('thinking is told from the answer, wherever the text is cut', () => {
  const text = '<think>\na < b\n</think>\n\nYes: a <b> c <THINKING >again</thinking> done <thin';
  const expected = ['(a < b\n)', 'Yes: a <b> c ', '(again)', 'done <thin'].join('');
  for (let size = 1; size <= text.length; size++) {
    const parser = new TaggedThinkingParser();
    let seen = '';
    let isThinking = false;
    const add = (fragment: string, final: boolean): void => {
      for (const part of parser.parse(fragment, final)) {
        if (Boolean(part.thought) !== isThinking) seen += isThinking ? ')' : '(';
        isThinking = Boolean(part.thought);
        seen += part.text;
      }
    };
    for (let at = 0; at < text.length; at += size) add(text.slice(at, at + size), false);
    add('', true);
    expect(seen, `cut into ${size}`).toBe(expected);
  }
});

test.each([
  ['', true],
  ['  <TH', true],
  ['</thinking', true],
  ['<think  > ', true],
  ['<think>x', false],
  ['<thinker', false],
  ['x<think', false],
])('%j may still become a tag: %s', (text, verdict) => {
  expect(canBeStandaloneThinkingTagPrefix(text)).toBe(verdict);
});
