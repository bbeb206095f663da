/*
 * Feeds the same texts to the two thinking-tag parsers in pieces of each size, from one character
 * up to the whole text, and expects the same result however they are cut. Every size gets a new
 * parser, since a parser keeps its state and held text from call to call. A last empty call with
 * `final` set ends the input. The check for a possible tag beginning is tested by itself.
 */
import { expect, test } from 'vitest';
import type { Part } from '../content/contentTypes.ts';
import {
  canBeStandaloneThinkingTagPrefix,
  OpeningThoughtParser,
  TaggedThinkingParser,
} from './thinkingTags.ts';

test('thinking is told from the answer, wherever the text is cut', () => {
  const text = '<think>\na < b\n</think>\n\nYes: a <b> c <THINKING >again</thinking> done <thin';
  const expected = ['(a < b\n)', 'Yes: a <b> c ', '(again)', 'done <thin'].join('');
  for (let size = 1; size <= text.length; size++) {
    const parser = new TaggedThinkingParser();
    let seen = '';
    let isThinking = false;
    const add = (fragment: string, final: boolean): void => {
      for (const part of parser.parse(fragment, final)) {
        // A parenthesis is written only where the kind changes, so the number of parts that the
        // parser makes of one stretch doesn't show.
        if (Boolean(part.thought) !== isThinking) seen += isThinking ? ')' : '(';
        isThinking = Boolean(part.thought);
        seen += part.text;
      }
    };
    for (let at = 0; at < text.length; at += size) add(text.slice(at, at + size), false);
    // The closing `<thin` could still become a tag and is held until this call.
    add('', true);
    expect(seen, `cut into ${size}`).toBe(expected);
  }
});

test.each([
  ['\n<think>\nOdd </b>\n</think>\n\nUse <think> here', ['Odd </b>\n'], 'Use <think> here'],
  ['<thinker> is no tag </think>', [], '<thinker> is no tag </think>'],
  ['  <', [], '  <'],
  ['<think>Never done', ['Never done'], ''],
])('an answer may begin with a thought: %j', (text, thoughts, answer) => {
  for (let size = 1; size <= text.length; size++) {
    const parser = new OpeningThoughtParser();
    const parts: Part[] = [];
    for (let at = 0; at < text.length; at += size) {
      parts.push(...parser.parse(text.slice(at, at + size), false));
    }
    parts.push(...parser.parse('', true));
    const join = (isThought: boolean) =>
      parts
        .filter(part => Boolean(part.thought) === isThought)
        .map(part => part.text)
        .join('');
    expect(join(true).trimStart(), `cut into ${size}`).toBe(thoughts.join(''));
    expect(join(false), `cut into ${size}`).toBe(answer);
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
