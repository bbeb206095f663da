/** The little of a browser that the report needs. */
export interface Element {
  textContent: string | null;
  className: string;
  title: string;
  onclick: (() => void) | null;
  style: { setProperty(name: string, value: string): void };
  append(...children: Array<Element | string>): void;
  click(): void;
}

declare const document: { createElement(tag: string): Element };

/** Whatever stands in the data is text and never markup. */
export function create(tag: string, className = '', ...children: Array<Element | string>): Element {
  const element = document.createElement(tag);
  element.className = className;
  element.append(...children);
  return element;
}

/** How much of a chart an element takes, from 0 to 1. */
export function setShare(element: Element, share: number): Element {
  element.style.setProperty('--share', share.toFixed(3));
  return element;
}
