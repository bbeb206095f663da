import { common, createLowlight } from 'lowlight';
import { element, type PageNode } from './pageNode.ts';

const highlighter = createLowlight(common);

/** `room` is how much text of a whole page gets colours: each is an element, and a browser can't hold any number. */
export function createCodePainter(
  room = 1_000_000,
): (text: string, language: string) => PageNode[] {
  return (text, language) => {
    if (!highlighter.registered(language) || text.length > room) return [text];
    room -= text.length;
    return highlighter.highlight(language, text).children.flatMap(fromHast);
  };
}

interface HastNode {
  type: string;
  value?: string;
  properties?: { className?: unknown };
  children?: readonly unknown[];
}

function fromHast(given: unknown): PageNode[] {
  const { type, value = '', properties, children = [] } = given as HastNode;
  if (type === 'text') return [value];
  const { className } = properties ?? {};
  const classes = Array.isArray(className) ? className : [];
  return [element(['span', ...classes].join('.'), ...children.flatMap(fromHast))];
}
