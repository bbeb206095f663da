import { isRecord } from '@tarn-code/core/utils/json/isRecord';

export const MAX_MARKDOWN_AST_NODES = 50_000;
export const MAX_MARKDOWN_AST_DEPTH = 20;

type Node = Record<string, unknown>;

/** Whether a browser can draw the text: it may be nested deeply, or hold any number of things. */
export function isMarkdownTreeWithinBudget(tree: readonly object[]): boolean {
  let count = 1;
  let isWithin = true;
  walkMarkdown(tree, (_node, depth) => {
    count++;
    isWithin &&= count <= MAX_MARKDOWN_AST_NODES && depth <= MAX_MARKDOWN_AST_DEPTH;
    return isWithin;
  });
  return isWithin;
}

/** In the order of the text. A visitor that answers false leaves out what is inside of a node. */
export function walkMarkdown(
  tree: readonly object[],
  visit: (node: Node, depth: number) => boolean | undefined,
): void {
  const waiting = tree.map(node => ({ node, depth: 1 })).reverse();
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    const { node, depth } = next;
    if (!isRecord(node) || visit(node, depth) === false) continue;
    const children = [node['header'], node['rows'], node['items'], node['tokens']]
      .flat(2)
      .filter(isRecord);
    for (const child of children.reverse()) waiting.push({ node: child, depth: depth + 1 });
  }
}
