/** The script of an exported page: reads the data beside it, and draws it once. */
import type { ExportDocument } from '../document/documentTypes.ts';
import { drawPage, type PageNode } from './pageNodes.ts';

interface Element {
  textContent: string | null;
  setAttribute(name: string, value: string): void;
  append(...children: Array<Element | string>): void;
  replaceChildren(): void;
}

declare const document: {
  getElementById(id: string): Element;
  createElement(tag: string): Element;
};
declare const requestAnimationFrame: (run: () => void) => void;

const FIRST_PART = 50;
const PART = 500;

function toElement(node: PageNode): Element | string {
  if (typeof node === 'string') return node;
  const { tag, attributes, children } = node;
  const element = document.createElement(tag);
  for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, value);
  element.append(...children.map(toElement));
  return element;
}

const page = document.getElementById('page');
const data: ExportDocument = JSON.parse(
  document.getElementById('tarn-transcript').textContent ?? '',
);
page.replaceChildren();

/** A long session shows its beginning at once. */
function drawFrom(start: number, count: number): void {
  const { blocks } = data;
  const part = { ...data, blocks: blocks.slice(start, start + count) };
  const nodes = drawPage(part);
  const head = nodes.length - part.blocks.length;
  page.append(...(start === 0 ? nodes : nodes.slice(head)).map(toElement));
  if (start + count < blocks.length) {
    requestAnimationFrame(() => drawFrom(start + count, PART));
  }
}

drawFrom(0, FIRST_PART);
