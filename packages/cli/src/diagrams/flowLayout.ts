/*
 * Turns parsed edges into boxes with positions, still without drawing anything. buildFlowGraph
 * collects nodes and roots, computeRanks gives each node its layer, and createLayers sorts each
 * layer by where the parents stand. The two layouts then place the same layers either below each
 * other or side by side, with boxNode supplying the text of each box. Edges are expected with
 * normalized nodes, because the graph keeps the description it met last.
 */
import { padAligned } from '../text/padAligned.ts';
import { stringWidth } from '../text/textWidth.ts';
import type { FlowEdge, FlowNode } from './flowParsing.ts';
import { fitLine } from './sourcePreview.ts';

const HORIZONTAL_GAP = 4;
/**
 * Edges need both rows, one for the bend and one for the arrow.
 */
const VERTICAL_GAP = 2;

/**
 * `outgoing` has no entry for a node without outgoing edges, whereas `incomingCount` has one for
 * each node, if only 0.
 */
export interface FlowGraph {
  nodes: ReadonlyMap<string, FlowNode>;
  outgoing: ReadonlyMap<string, readonly FlowEdge[]>;
  /** How many edges end at each node. */
  incomingCount: ReadonlyMap<string, number>;
  /**
   * Ranks are counted from these. The list is empty only when there are no nodes.
   */
  roots: readonly FlowNode[];
}

export interface PositionedNode {
  node: FlowNode;
  /** Its box. */
  lines: readonly string[];
  x: number;
  y: number;
  width: number;
  height: number;
  centerX: number;
  centerY: number;
  rank: number;
}

/** `loneNodes` have no edge. */
export function buildFlowGraph(
  edges: readonly FlowEdge[],
  loneNodes: readonly FlowNode[] = [],
): FlowGraph {
  const nodes = new Map<string, FlowNode>();
  const outgoing = new Map<string, FlowEdge[]>();
  const incomingCount = new Map<string, number>();
  for (const edge of edges) {
    const { from, to } = edge;
    // Setting a known id again replaces the node but keeps its place, so the order stays that of
    // first mention.
    nodes.set(from.id, from).set(to.id, to);
    outgoing.set(from.id, [...(outgoing.get(from.id) ?? []), edge]);
    incomingCount.set(to.id, (incomingCount.get(to.id) ?? 0) + 1);
    // A node that so far only sends edges needs its 0, or the search for roots below would miss
    // it.
    if (!incomingCount.has(from.id)) incomingCount.set(from.id, 0);
  }
  const roots = [...nodes.values()].filter(({ id }) => incomingCount.get(id) === 0);
  // In a circle nothing comes first, so what was written first does.
  if (roots.length === 0 && edges[0]) roots.push(edges[0].from);
  for (const node of loneNodes) {
    // A declared node that also has edges is in the graph already and must not become a root.
    if (nodes.has(node.id)) continue;
    nodes.set(node.id, node);
    incomingCount.set(node.id, 0);
    roots.push(node);
  }
  return { nodes, outgoing, incomingCount, roots };
}

/** How many edges away from the nearest root each node is. */
export function computeRanks({ nodes, outgoing, roots }: FlowGraph): Map<string, number> {
  // The map is result and queue in one. It is filled in order of distance, so the first rank a
  // node gets is its smallest: with `A --> B`, `B --> C` and `A --> C`, C gets 1 from A before B
  // is visited.
  const ranks = new Map(roots.map(({ id }) => [id, 0]));
  // What is added while the loop runs is visited too.
  for (const [id, rank] of ranks) {
    for (const { to } of outgoing.get(id) ?? []) {
      if (!ranks.has(to.id)) ranks.set(to.id, rank + 1);
    }
  }
  // A circle that no root leads to is never visited; its nodes join the first layer.
  for (const id of nodes.keys()) if (!ranks.has(id)) ranks.set(id, 0);
  return ranks;
}

/** Nodes stand in the order of their parents, so that few edges cross. */
export function parentOrder(
  node: FlowNode,
  rank: number,
  ranks: ReadonlyMap<string, number>,
  incoming: ReadonlyMap<string, readonly FlowEdge[]>,
  order: ReadonlyMap<string, number>,
): number {
  // Parents in the same or a later layer have no place yet that could count, so edges leading back
  // are left out.
  const places = (incoming.get(node.id) ?? []).flatMap(({ from }) =>
    (ranks.get(from.id) ?? 0) < rank ? (order.get(from.id) ?? []) : [],
  );
  // Nodes without such parents go to the end of their layer.
  if (places.length === 0) return Number.POSITIVE_INFINITY;
  // Parents at places 0 and 3 give 1.5, between children that hang on just one of them.
  return places.reduce((sum, place) => sum + place, 0) / places.length;
}

function createLayers(graph: FlowGraph): FlowNode[][] {
  const ranks = computeRanks(graph);
  const incoming = new Map<string, FlowEdge[]>();
  for (const edge of [...graph.outgoing.values()].flat()) {
    incoming.set(edge.to.id, [...(incoming.get(edge.to.id) ?? []), edge]);
  }
  const layers: FlowNode[][] = [];
  for (const node of graph.nodes.values()) {
    const rank = ranks.get(node.id) ?? 0;
    // Ranks have no gaps, since a node of rank 2 got it from one of rank 1. So each layer ends up
    // with at least one node.
    layers[rank] = [...(layers[rank] ?? []), node];
  }
  const order = new Map<string, number>();
  // Layers must be handled from the first on, because the places stored in `order` for one are the
  // keys for the next. Equal keys keep the order of the source, as the sort is stable.
  return layers.map((layer, rank) => {
    const keys = new Map(
      layer.map(node => [node, parentOrder(node, rank, ranks, incoming, order)]),
    );
    const sorted = layer.toSorted((a, b) => compare(keys.get(a) ?? 0, keys.get(b) ?? 0));
    for (const [index, { id }] of sorted.entries()) order.set(id, index);
    return sorted;
  });
}

/** Two infinite keys have no difference that a sort could use. */
function compare(a: number, b: number): number {
  return a === b ? 0 : a < b ? -1 : 1;
}

export function boxNode({ label, shape }: FlowNode, widthLimit: number): string[] {
  // Borders and blanks take 4 columns, the rest is for text, and at least 3 columns of it remain
  // however small the limit is.
  const texts = label.split('\n').map(line => fitLine(line, Math.max(3, widthLimit - 4)));
  const innerWidth = Math.max(4, ...texts.map(stringWidth));
  const fill = '─'.repeat(innerWidth + 2);
  const { top, side, bottom } = BOXES[shape];
  // Each entry of BOXES is a pair of left and right ends, and join puts the middle between them.
  return [
    top.join(fill),
    ...texts.map(text => {
      return side.join(` ${padAligned(text, stringWidth(text), innerWidth, 'center')} `);
    }),
    bottom.join(fill),
  ];
}

/**
 * The blanks outside a diamond are part of its width but are not painted.
 */
const BOXES = {
  rect: { top: ['┌', '┐'], side: ['│', '│'], bottom: ['└', '┘'] },
  round: { top: ['╭', '╮'], side: ['│', '│'], bottom: ['╰', '╯'] },
  diamond: { top: [' ╱', '╲ '], side: [' ◇', '◇ '], bottom: [' ╲', '╱ '] },
} as const;

/** Layers below each other. They may be wider than the content. */
export function layoutVertical(graph: FlowGraph, contentWidth: number): PositionedNode[] {
  // Carried from layer to layer, so the callback has to run in order.
  let y = 0;
  return createLayers(graph).flatMap((layer, rank) => {
    const gaps = (layer.length - 1) * HORIZONTAL_GAP;
    // 8 is the width of the smallest box. For two nodes in 40 columns the share is 18; for many
    // nodes the minimum wins and the row may outgrow the content.
    const share = Math.max(8, Math.floor((contentWidth - gaps) / layer.length));
    const boxes = layer.map(node => ({ node, lines: boxNode(node, Math.min(28, share)) }));
    const widths = boxes.map(({ lines }) => stringWidth(lines[0] ?? ''));
    const total = widths.reduce((sum, width) => sum + width, gaps);
    let x = Math.max(0, Math.floor((contentWidth - total) / 2));
    const placed = boxes.map(({ node, lines }, index) => {
      const width = widths[index] ?? 0;
      const height = lines.length;
      const centerX = x + Math.floor(width / 2);
      const centerY = y + Math.floor(height / 2);
      const position = { node, lines, x, y, width, height, centerX, centerY, rank };
      x += width + HORIZONTAL_GAP;
      return position;
    });
    // The tallest box decides where the next layer starts.
    y += Math.max(...placed.map(({ height }) => height)) + VERTICAL_GAP;
    return placed;
  });
}

/** Layers side by side; nothing when there is no room for them. */
export function layoutHorizontal(
  graph: FlowGraph,
  contentWidth: number,
): PositionedNode[] | undefined {
  const layers = createLayers(graph);
  const gaps = (layers.length - 1) * HORIZONTAL_GAP;
  const share = Math.floor((contentWidth - gaps) / layers.length);
  // Columns are 10 to 24 wide. In 24 columns two layers get 10 each and fit exactly; in 23 the
  // share is 9, the minimum still asks for 24 in total, and the layout is refused.
  const columnWidth = Math.min(24, Math.max(10, share));
  const total = layers.length * columnWidth + gaps;
  if (layers.length === 0 || total > contentWidth) return undefined;
  const start = Math.max(0, Math.floor((contentWidth - total) / 2));
  return layers.flatMap((layer, rank) => {
    const columnStart = start + rank * (columnWidth + HORIZONTAL_GAP);
    // Each column starts again at the top.
    let y = 0;
    return layer.map(node => {
      const lines = boxNode(node, columnWidth);
      const width = stringWidth(lines[0] ?? '');
      const height = lines.length;
      const x = columnStart + Math.floor((columnWidth - width) / 2);
      const centerX = columnStart + Math.floor(columnWidth / 2);
      const centerY = y + Math.floor(height / 2);
      const position = { node, lines, x, y, width, height, centerX, centerY, rank };
      y += height + VERTICAL_GAP;
      return position;
    });
  });
}
