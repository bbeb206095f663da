/** What the page shows, as plain data: no text can become anything but text. */
export type PageNode = string | PageElement;

export interface PageElement {
  tag: string;
  attributes: Record<string, string>;
  /** Made when they are drawn, so that a long session can be drawn piece by piece. */
  children: Iterable<PageNode>;
  /** More children, which come when all else has been drawn. */
  lateChildren?: Iterable<PageNode>;
}

/** With `.name` behind the tag, as in `details.tool`. */
export function element(selector: string, ...children: PageNode[]): PageElement {
  return lazyElement(selector, children);
}

export function lazyElement(selector: string, children: Iterable<PageNode>): PageElement {
  const [tag = '', ...classes] = selector.split('.');
  return { tag, attributes: classes.length > 0 ? { class: classes.join(' ') } : {}, children };
}

/** A line that opens what it stands for. */
export function fold(
  selector: string,
  title: PageNode[],
  content: Iterable<PageNode>,
): PageElement {
  return lazyElement(`details.${selector}`, startWith(element('summary', ...title), content));
}

function* startWith(first: PageNode, rest: Iterable<PageNode>): Generator<PageNode> {
  yield first;
  yield* rest;
}
