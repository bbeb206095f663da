/*
 * Checks that markup, unsupported links and oversized input come out as plain text in the drawn
 * nodes. The oversized cases must fall back to one `div` with the source unchanged, except for
 * deep indentation inside a fence, which is harmless and stays code.
 */
import { expect, test } from 'vitest';
import { drawMarkdown } from './drawMarkdown.ts';
import { element, type PageNode } from './pageNode.ts';

/**
 * Elements close with `</>`, so a literal `</b>` in an expected value is text that was never
 * turned into an element.
 */
const show = (nodes: Iterable<PageNode>): string =>
  [...nodes]
    .map(node => {
      if (typeof node === 'string') return node;
      const { href } = node.attributes;
      return `<${node.tag}${href === undefined ? '' : ` ${href}`}>${show(node.children)}</>`;
    })
    .join('');

/** A parser would take minutes for it. */
const DEEP_LIST = Array.from({ length: 2_000 }, (_, depth) => `${'  '.repeat(depth)}- a`).join(
  '\n',
);
/** Of these few letters it would make millions of cells. */
const WIDE_TABLE = `|${'a|'.repeat(4_000)}\n|${'-|'.repeat(4_000)}\n${'|\n'.repeat(4_000)}`;

test.each([
  ['[a](javascript:alert(1)) <b>c</b>', '<p><span>a</> <b>c</b></>'],
  ['![a](https://a.org/x.png)', '<p><a https://a.org/x.png>a</></>'],
  ['- [x] a &lt;', '<ul><li>☑ a <</></>'],
  [DEEP_LIST, `<div>${DEEP_LIST}</>`],
  [WIDE_TABLE, `<div>${WIDE_TABLE}</>`],
  [`\`\`\`\n${' '.repeat(200)}- a\n\`\`\``, `<pre>${' '.repeat(200)}- a</>`],
  [`${'> '.repeat(5_000)}a`, `<div>${'> '.repeat(5_000)}a</>`],
])('%#: no text becomes more than text', (text, expected) => {
  expect(show(drawMarkdown(text, code => element('pre', code)))).toBe(expected);
});
