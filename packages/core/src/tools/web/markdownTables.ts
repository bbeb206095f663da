import type TurndownService from 'turndown';

/** Without these rules each cell of a table becomes a paragraph, and its column is lost. */
export function addTableRules(service: TurndownService): void {
  service.addRule('cells', {
    filter: node => CELLS.has(node.nodeName) && isOfData(node),
    replacement: content => ` ${content.trim().replace(/\s+/g, ' ').replaceAll('|', '\\|')} |`,
  });
  service.addRule('rows', {
    filter: node => node.nodeName === 'TR' && isOfData(node),
    replacement: (content, node) => {
      const line = `|${content}`;
      const isFirst = findTable(node)?.querySelector('tr') === node;
      const count = [...node.childNodes].filter(child => CELLS.has(child.nodeName)).length;
      return isFirst ? `${line}\n|${' --- |'.repeat(count)}\n` : `${line}\n`;
    },
  });
  service.addRule('parts of tables', {
    filter: node => PARTS.has(node.nodeName) && isOfData(node),
    replacement: content => content,
  });
}

/** An empty cell has its column, too. */
export function replaceBlank(node: Node): string {
  if (CELLS.has(node.nodeName) && isOfData(node)) return ' |';
  return 'isBlock' in node && node.isBlock ? '\n\n' : '';
}

const CELLS: ReadonlySet<string> = new Set(['TD', 'TH']);
const PARTS: ReadonlySet<string> = new Set(['THEAD', 'TBODY', 'TFOOT']);

/** Old pages are laid out by tables, and what stands in there doesn't fit into a line. */
function isOfData(node: Node): boolean {
  const table = findTable(node);
  if (!table) return false;
  const known = dataTables.get(table);
  if (known !== undefined) return known;
  const isData = table.querySelector('table, pre, h1, h2, h3, blockquote, form') === null;
  dataTables.set(table, isData);
  return isData;
}

const dataTables = new WeakMap<Element, boolean>();

function findTable(node: Node): Element | undefined {
  let parent = node.parentNode;
  while (parent && parent.nodeName !== 'TABLE') parent = parent.parentNode;
  return parent && 'querySelector' in parent ? (parent as Element) : undefined;
}
