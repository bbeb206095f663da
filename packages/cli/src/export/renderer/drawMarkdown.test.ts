/*
 * Writes the drawn nodes as short strings of tags, link targets and text, to check that markup
 * inside a text stays text.
 */
import { expect, test } from 'vitest';
import { drawMarkdown } from './drawMarkdown.ts';
import type { PageNode } from './pageNode.ts';

const show = (nodes: Iterable<PageNode>): string =>
  [...nodes]
    .map(node => {
      if (typeof node === 'string') return node;
      const { href } = node.attributes;
      return `<${node.tag}${href === undefined ? '' : ` ${href}`}>${show(node.children)}</>`;
    })
    .join('');

// The last case nests 5,000 quotes, and expects the whole source back in one plain element.
test.each([
  ['[a](javascript:alert(1)) <b>c</b>', '<p><span>a</> <b>c</b></>'],
  ['![a](https://a.org/x.png)', '<p><a https://a.org/x.png>a</></>'],
  ['- [x] a &lt;', '<ul><li>☑ a <</></>'],
  [`${'> '.repeat(5_000)}a`, `<div>${'> '.repeat(5_000)}a</>`],
])('%#: no text becomes more than text', (text, expected) => {
  expect(show(drawMarkdown(text))).toBe(expected);
});
