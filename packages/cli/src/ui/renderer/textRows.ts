/** What the layout knows of the text in an element, for whoever reads it off the screen again. */

import type { TextRow } from '../markdown/wrapText.ts';
import type { DOMElement } from './elements.ts';

const knownRows = new WeakMap<DOMElement, readonly TextRow[]>();
const decorations = new WeakSet<DOMElement>();

/** For a box that holds these rows one below the other and nothing else. */
export function setTextRows(element: DOMElement | null, rows: readonly TextRow[]): void {
  if (element) knownRows.set(element, rows);
}

export function getTextRows(element: DOMElement): readonly TextRow[] | undefined {
  return knownRows.get(element);
}

/** The `ref` of a box whose text is only a sign of the interface: a copied selection leaves it out. */
export function markAsDecoration(element: DOMElement | null): void {
  if (element) decorations.add(element);
}

export function isDecoration(element: DOMElement): boolean {
  return decorations.has(element);
}
