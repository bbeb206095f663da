/*
 * Reads the lines of a flowchart into edges between nodes. parseFlowEdges takes a line with at
 * most one operator through the split functions, and longer chains or groups through one regular
 * expression; both ways end in parseNodeToken and createEdge. Nodes come out as each line
 * describes them, so normalizeFlowNodeLabels has to run over the whole diagram afterwards. What
 * cannot be read gives undefined or an empty list, never an error.
 */
import { stripMermaidPunctuation } from './sourcePreview.ts';

export interface FlowNode {
  id: string;
  /** May have several lines. */
  label: string;
  shape: 'rect' | 'round' | 'diamond';
}

export interface FlowEdge {
  from: FlowNode;
  to: FlowNode;
  label?: string;
}

export function parseNodeToken(token: string): FlowNode | undefined {
  const text = stripMermaidPunctuation(token)
    .replace(/^\|[^|]*\|/, '')
    .trim();
  // Reserved words are no nodes. For `subgraph` the beginning is enough, while `end` must be the
  // whole text, so `Endpoint` is still a name.
  if (text === '' || /^subgraph/i.test(text) || /^end$/i.test(text)) return undefined;
  const id = /^[\p{L}\p{N}_.$:-]+/u.exec(text)?.[0];
  // Text that starts with no usable id serves as id and label at once.
  if (id === undefined) return { id: text, label: normalizeLabel(text), shape: 'rect' };
  const rest = text.slice(id.length).trim();
  // At least one character must stand between the marks; `A[]` matches no form and is labelled
  // `A`.
  const form = FORMS.find(({ open, close }) => {
    return (
      rest.length > open.length + close.length && rest.startsWith(open) && rest.endsWith(close)
    );
  });
  const label = form ? rest.slice(form.open.length, -form.close.length) : id;
  return { id, label: normalizeLabel(label) || id, shape: form?.shape ?? 'rect' };
}

/**
 * Double marks come before single ones, or `((x))` would be found as `(` and keep a pair for
 * later.
 */
const FORMS = [
  { open: '[[', close: ']]', shape: 'rect' },
  { open: '[', close: ']', shape: 'rect' },
  { open: '((', close: '))', shape: 'round' },
  { open: '(', close: ')', shape: 'round' },
  { open: '{', close: '}', shape: 'diamond' },
  { open: '>', close: ']', shape: 'rect' },
] as const;

function normalizeLabel(label: string): string {
  // Quotes are stripped before `#quot;` is resolved, so the quotes that belong to the text
  // survive: `#quot;Hi#quot;` ends as `"Hi"`.
  return (
    label
      .trim()
      // Further shapes are written with a second pair of marks: `[(Database)]`, `([Start])`.
      .replace(/^(?:\((.*)\)|\[(.*)\]|\{(.*)\}|[/\\](.*)[/\\])$/s, '$1$2$3$4')
      .replace(/^["'`]+|["'`]+$/g, '')
      .replace(/<br ?\/?>|\\n/gi, '\n')
      .replaceAll('#quot;', '"')
      .split('\n')
      .map(line => line.trim())
      .join('\n')
      .trim()
  );
}

export function parseFlowEdge(line: string): FlowEdge | undefined {
  // The plain split comes last because it would take `A -- yes` for the node before the arrow.
  const parts = splitLabelled(line) ?? splitPiped(line) ?? splitPlain(line);
  if (!parts) return undefined;
  const from = parseNodeToken(parts.from);
  const to = parseNodeToken(parts.to);
  return from && to ? createEdge(from, to, parts.label) : undefined;
}

interface EdgeParts {
  from: string;
  to: string;
  label?: string;
}

/** `from -- label --> to` */
function splitLabelled(line: string): EdgeParts | undefined {
  const start = line.indexOf('--', 1);
  // Starting 3 further on leaves room for a label and passes over a plain `-->`. In `A -- yes -->
  // B` start is 2 and end is 9, with ` yes ` between them.
  const end = start < 0 ? -1 : line.indexOf('-->', start + 3);
  if (end < 0 || end + 3 >= line.length) return undefined;
  return { from: line.slice(0, start), label: line.slice(start + 2, end), to: line.slice(end + 3) };
}

/** `from -->|label| to` */
function splitPiped(line: string): EdgeParts | undefined {
  const [, from, label, to] = /^([^|]+?)-->\s*\|([^|]*)\|(.+)$/.exec(line) ?? [];
  return from !== undefined && to !== undefined ? { from, to, label } : undefined;
}

function splitPlain(line: string): EdgeParts | undefined {
  const lower = line.toLowerCase();
  // The leftmost operator wins, whatever its place in the list. The search starts at 1, since
  // something must stand before it.
  const found = OPERATORS.map(operator => ({ operator, index: lower.indexOf(operator, 1) }))
    .filter(({ index }) => index > 0)
    .sort((a, b) => a.index - b.index)[0];
  if (!found) return undefined;
  const { operator, index } = found;
  return { from: line.slice(0, index), to: line.slice(index + operator.length) };
}

const OPERATORS = ['-->', '---', '==>', '-.->', '--x', '--o'];

/** The edges of one line, which may go on from node to node: `A --> B --> C`. */
export function parseFlowEdges(line: string): FlowEdge[] {
  const operators = [...line.matchAll(EDGE_OPERATOR)];
  // `A & B --> C` means two edges.
  if (operators.length < 2 && !line.includes(' & ')) {
    const edge = parseFlowEdge(line);
    return edge ? [edge] : [];
  }
  const starts = [0, ...operators.map(it => it.index + it[0].length)];
  // The pieces between operators, one more than there are operators; the last runs to the end of
  // the line.
  const groups = starts.map((start, index) =>
    line.slice(start, operators[index]?.index).split(' & ').map(parseNodeToken),
  );
  if (groups.some(group => group.includes(undefined))) return [];
  const edges: FlowEdge[] = [];
  for (const [index, operator] of operators.entries()) {
    for (const from of groups[index] ?? []) {
      // Neighbouring groups are combined in full. The stop comes at 301 edges, one above the
      // limit, so that renderFlowchart can tell too many from just enough.
      for (const to of groups[index + 1] ?? []) {
        // Long groups multiply: a few kilobytes can mean millions of edges.
        if (edges.length > MAX_EDGES) return edges;
        // The label is in the first group for `-- label -->` and in the second for `-->|label|`.
        if (from && to) edges.push(createEdge(from, to, operator[1] ?? operator[2]));
      }
    }
  }
  return edges;
}

/** Nobody could follow more, and thousands would keep the screen busy for minutes. */
export const MAX_EDGES = 300;

/**
 * The order matters: `--x` before a blank is tried before a label can begin there, and
 * `-->|label|` before the bare arrow, which would leave the label to the next node.
 */
const EDGE_OPERATOR =
  /--[xo](?=\s)|--(?![->])([^->|][^-|]*)-->|-->\s*\|([^|]*)\||-->|---|==>|-\.->|--[xo]/gi;

function createEdge(from: FlowNode, to: FlowNode, label = ''): FlowEdge {
  const text = stripMermaidPunctuation(label);
  // An empty label adds no property at all.
  return { from, to, ...(text && { label: text }) };
}

/** A node is described once and named often: all edges get the same description of it. */
export function normalizeFlowNodeLabels(edges: readonly FlowEdge[]): FlowEdge[] {
  const nodes = new Map<string, FlowNode>();
  for (const node of edges.flatMap(({ from, to }) => [from, to])) {
    // A label equal to the id and the shape `rect` count as not described yet. So `A --> B`
    // followed by `B{Ok?}` makes B a diamond with the label `Ok?`, and of two real descriptions
    // the first stays.
    const known = nodes.get(node.id) ?? { ...node, label: node.id, shape: 'rect' };
    nodes.set(node.id, {
      id: node.id,
      label: known.label === node.id ? node.label : known.label,
      shape: known.shape === 'rect' ? node.shape : known.shape,
    });
  }
  // One edge comes out for each that went in, in the same order; readFlow cuts the list by
  // position.
  return edges.map(edge => ({
    ...edge,
    from: nodes.get(edge.from.id) ?? edge.from,
    to: nodes.get(edge.to.id) ?? edge.to,
  }));
}
