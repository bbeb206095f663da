/** What the functions that run inside of the page use of it. */

export interface PageNode {
  /**
   * 3 marks a text node, which is how `findLetters` picks out what it measures.
   */
  nodeType: number;
  textContent: string;
}

export interface PageElement extends PageNode {
  tagName: string;
  id: string;
  classList: { contains(name: string): boolean };
  childNodes: Iterable<PageNode>;
  /**
   * Layout size in whole pixels, before any transform. `getBoundingClientRect` gives the upright
   * box around the turned element instead, and `getPositionAndSize` needs both.
   */
  offsetWidth: number;
  offsetHeight: number;
  /**
   * Grows beyond the element's own box when the content overflows, which `findOverflow` relies on.
   */
  scrollWidth: number;
  scrollHeight: number;
  getBoundingClientRect(): PageRectangle;
  querySelectorAll(selector: string): Iterable<PageElement>;
  getAttribute(name: string): string | null;
}

export interface PageRectangle {
  left: number;
  top: number;
  width: number;
  height: number;
}

export interface PageImage extends PageElement {
  currentSrc: string;
  src: string;
  alt: string;
  /**
   * Zero while the picture is not loaded or can't be decoded.
   */
  naturalWidth: number;
  naturalHeight: number;
}

/** Computed values, by the names that scripts use. */
export type PageStyle = Readonly<Record<string, string>>;

export interface PageWindow {
  getComputedStyle(element: PageElement, pseudoElement?: string): PageStyle;
  document: {
    body: PageElement;
    documentElement: PageElement;
    createElement(tag: 'canvas'): PageCanvas;
    createRange(): { selectNode(node: PageNode): void; getBoundingClientRect(): PageRectangle };
  };
}

interface PageCanvas {
  getContext(kind: '2d'): {
    fillStyle: string;
    fillRect(x: number, y: number, width: number, height: number): void;
    /**
     * Four numbers for each pixel: red, green, blue and alpha, from 0 to 255.
     */
    getImageData(x: number, y: number, width: number, height: number): { data: ArrayLike<number> };
  };
}
