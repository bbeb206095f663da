import { type ComponentChild, type FunctionComponent, h } from 'preact';
import type { PageNode } from '../../richText/pageNode.ts';

/** What an answer is made of, as elements. No text in it can become anything but text. */
export function drawNodes(nodes: Iterable<PageNode>, Code?: CodeComponent): ComponentChild[] {
  return Array.from(nodes, node => {
    if (typeof node === 'string') return node;
    const { tag, attributes, children } = node;
    if (tag === CODE_TAG && Code) {
      return <Code text={[...children].join('')} language={attributes['lang'] ?? ''} />;
    }
    return h(tag, attributes, ...drawNodes(children, Code));
  });
}

type CodeComponent = FunctionComponent<{ text: string; language: string }>;

/** No element of a page, but the place of a block of code. */
export const CODE_TAG = 'code-block';
