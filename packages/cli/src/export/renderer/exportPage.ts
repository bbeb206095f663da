/** The script of an exported page: reads the data beside it, and draws it once. */

import type { PageNode } from '../../richText/pageNode.ts';
import type { ExportDocument } from '../document/documentTypes.ts';
import { drawPage } from './drawPage.ts';

interface Element {
  textContent: string | null;
  setAttribute(name: string, value: string): void;
  append(child: Element | string): void;
  replaceChildren(): void;
  scrollIntoView(): void;
}

declare const document: {
  getElementById(id: string): Element | null;
  createElement(tag: string): Element;
};
declare const location: { hash: string };
declare const setTimeout: (run: () => void, ms: number) => void;

/** Milliseconds at a time, so that a long session can be read while it is still being drawn. */
const SLICE = 30;

function* buildAll(page: Element, nodes: Iterable<PageNode>): Generator<void> {
  const late: LateChildren[] = [];
  yield* build(page, nodes, late);
  for (const { parent, children } of late) yield* build(parent, children, late);
}

interface LateChildren {
  parent: Element;
  children: Iterable<PageNode>;
}

function* build(parent: Element, nodes: Iterable<PageNode>, late: LateChildren[]): Generator<void> {
  for (const node of nodes) {
    if (typeof node === 'string') {
      parent.append(node);
      continue;
    }
    const child = document.createElement(node.tag);
    for (const [name, value] of Object.entries(node.attributes)) child.setAttribute(name, value);
    parent.append(child);
    yield* build(child, node.children, late);
    if (node.lateChildren) late.push({ parent: child, children: node.lateChildren });
    yield;
  }
}

function drawOn(work: Iterator<void>): void {
  const end = Date.now() + SLICE;
  while (Date.now() < end) {
    if (!work.next().done) continue;
    // What the address names was not there when the page was opened.
    if (location.hash) document.getElementById(location.hash.slice(1))?.scrollIntoView();
    return;
  }
  setTimeout(() => drawOn(work), 0);
}

const page = document.getElementById('page');
const data = document.getElementById('tarn-transcript')?.textContent;
if (page && data) {
  const session: ExportDocument = JSON.parse(data);
  page.replaceChildren();
  drawOn(buildAll(page, drawPage(session)));
}
