/*
 * Turns the source of a diagram into lines of text that fit a given width. The first word of the
 * header picks the renderer; flowcharts are drawn here, while the other known types become lists
 * or trees elsewhere. A flowchart is read into edges and lone nodes, built into a graph, laid out
 * as boxes with positions and then painted on a canvas. A step that finds no room or too much
 * content gives up, and the source is shown instead of the drawing.
 */
import { stringWidth, truncateToWidth } from '../text/textWidth.ts';
import {
  type Canvas,
  canvasToLines,
  createCanvas,
  drawHorizontalLine,
  drawVerticalLine,
  putText,
} from './canvas.ts';
import {
  buildFlowGraph,
  type FlowGraph,
  layoutHorizontal,
  layoutVertical,
  type PositionedNode,
} from './flowLayout.ts';
import {
  type FlowEdge,
  type FlowNode,
  MAX_EDGES,
  normalizeFlowNodeLabels,
  parseFlowEdges,
  parseNodeToken,
} from './flowParsing.ts';
import {
  renderGanttDiagram,
  renderIndentedTreeDiagram,
  renderJourneyDiagram,
  renderPieDiagram,
} from './listPreviews.ts';
import { type DiagramPreview, diagramLines, previewSourceFallback } from './sourcePreview.ts';

/** A diagram as text, drawn without any other program. */
export function previewDiagram(text: string, contentWidth: number): DiagramPreview {
  // This has to come first, or the opening `---` would be taken for the header.
  const source = text.replace(FRONT_MATTER, '');
  const header = diagramLines(source, NEVER).lines[0] ?? '';
  // Hyphens belong to the type, so `graph TD` gives `graph`, but `stateDiagram-v2` stays whole and
  // falls through to the source.
  const type = /^[\w-]+/.exec(header)?.[0] ?? 'unknown';
  switch (type.toLowerCase()) {
    case 'flowchart':
    case 'graph':
      return renderFlowchart(source, contentWidth, header);
    case 'pie':
      return renderPieDiagram(source, contentWidth);
    case 'gantt':
      return renderGanttDiagram(source, contentWidth);
    case 'journey':
      return renderJourneyDiagram(source, contentWidth);
    case 'mindmap':
      return renderIndentedTreeDiagram(
        source,
        contentWidth,
        /^mindmap$/i,
        'Mermaid mindmap',
        'mindmap',
      );
    default:
      return previewSourceFallback(source, contentWidth, type);
  }
}

/**
 * An empty negative lookahead fails at each position, so no line can match it as a start.
 */
const NEVER = /(?!)/;
/** Title and settings may stand above the diagram itself. */
const FRONT_MATTER = /^\s*---[ \t]*\n(?:(?!---).*\n)*---[ \t]*(?:\n|$)/;

function renderFlowchart(source: string, contentWidth: number, header: string): DiagramPreview {
  const { edges, loneNodes } = readFlow(source);
  // Exactly 300 edges are still drawn. readFlow stops reading soon after that, so beyond the limit
  // its result is incomplete and good for nothing but this check.
  if (edges.length > MAX_EDGES) return previewSourceFallback(source, contentWidth, 'flowchart');
  const graph = buildFlowGraph(edges, loneNodes);
  // The direction must be a word of its own after a space; a header without one is drawn
  // downwards.
  const isSideways = /\s(?:LR|RL)\b/i.test(header);
  const lines =
    graph.nodes.size > 0 && graph.nodes.size <= MAX_NODES
      ? ((isSideways ? drawSideways(graph, contentWidth) : undefined) ??
        drawDownwards(graph, contentWidth))
      : undefined;
  if (!lines) return previewSourceFallback(source, contentWidth, 'flowchart');
  return { title: 'Mermaid flowchart', lines };
}

/**
 * With 61 nodes no layout is tried at all.
 */
const MAX_NODES = 60;

function readFlow(source: string): { edges: FlowEdge[]; loneNodes: FlowNode[] } {
  const { lines } = diagramLines(source, FLOW_START, Number.POSITIVE_INFINITY);
  const edges: FlowEdge[] = [];
  const declared: FlowNode[] = [];
  // A semicolon ends a statement only before a blank or the end of the line, which keeps
  // `A[#quot;Hi#quot;]` in one piece.
  for (const statement of lines.flatMap(line => line.split(/;(?=\s|$)/))) {
    if (edges.length > MAX_EDGES) break;
    if (statement.trim() === '' || FLOW_SETTINGS.test(statement)) continue;
    // `A -. yes .-> B` becomes `A --  yes  --> B`, which the edge parser knows. Only one of the
    // two groups has matched, and the other is put in as nothing.
    const found = parseFlowEdges(statement.replace(STYLED_LABEL, '-- $1$2 -->'));
    edges.push(...found);
    // A statement that has an edge mark but gave no edge is dropped; read as a node, it would show
    // up as a box with a piece of syntax in it.
    const node = found.length === 0 && !EDGE_MARK.test(statement) && parseNodeToken(statement);
    if (node) declared.push(node);
  }
  // A node may be described in a line of its own, and only be named in the edges.
  const described = normalizeFlowNodeLabels([
    ...edges,
    ...declared.map(node => ({ from: node, to: node })),
  ]);
  // Normalizing keeps number and order, so the cut at edges.length separates real edges from the
  // pairs that carry a declared node twice. Nodes that also occur in edges are still among the
  // lone ones here, and buildFlowGraph skips them.
  return {
    edges: described.slice(0, edges.length),
    loneNodes: described.slice(edges.length).map(({ from }) => from),
  };
}

const FLOW_START = /^(?:flowchart|graph)\b/i;
/** `Click` and `Style` are names of nodes like any other. */
const FLOW_SETTINGS =
  /^\s*(?:(?:subgraph|end)(?:\s|$)|(?:style|classDef|class|click|linkStyle|direction)\s)/;
/** `A -. label .-> B` and `A == label ==> B` differ from `A -- label --> B` only in their lines. */
const STYLED_LABEL = /-\.(?!-)([^.|]{1,100})\.->|==(?!>)([^=|]{1,100})==>/g;
const EDGE_MARK = /--|==|-\./;

type DrawEdge = (canvas: Canvas, from: PositionedNode, to: PositionedNode) => void;
type DrawLabel = (canvas: Canvas, from: PositionedNode, to: PositionedNode, label: string) => void;

function drawSideways(graph: FlowGraph, contentWidth: number): string[] | undefined {
  const nodes = layoutHorizontal(graph, contentWidth);
  // Without room for the columns there are no nodes, and the undefined result makes
  // renderFlowchart try downwards.
  return nodes && draw(graph, nodes, contentWidth, drawHorizontalEdge, drawHorizontalLabel);
}

function drawDownwards(graph: FlowGraph, contentWidth: number): string[] | undefined {
  return draw(
    graph,
    layoutVertical(graph, contentWidth),
    contentWidth,
    drawVerticalEdge,
    drawVerticalLabel,
  );
}

/** Boxes stand over the edges, and the labels of the edges over everything. */
function draw(
  { outgoing }: FlowGraph,
  nodes: readonly PositionedNode[],
  contentWidth: number,
  drawEdge: DrawEdge,
  drawLabel: DrawLabel,
): string[] | undefined {
  // The canvas would cut off what stands beyond its width without a word, so a layout that is too
  // wide is refused here.
  if (nodes.some(({ x, width }) => x + width > contentWidth)) return undefined;
  // There must be at least one node, since Math.max of nothing is -Infinity; renderFlowchart has
  // checked that.
  const height = Math.max(...nodes.map(node => node.y + node.height));
  const canvas = createCanvas(contentWidth, height);
  const positions = new Map(nodes.map(position => [position.node.id, position]));
  const edges = [...outgoing.values()].flat().flatMap(({ from, to, label }) => {
    const ends = { from: positions.get(from.id), to: positions.get(to.id) };
    return ends.from && ends.to ? { from: ends.from, to: ends.to, label } : [];
  });
  // Both ends come from the same map, so an edge from a node to itself has the identical object
  // twice. It gets a sign beside its box further down, and its label is not shown.
  for (const { from, to } of edges) if (from !== to) drawEdge(canvas, from, to);
  for (const { lines, x, y } of nodes) {
    for (const [row, line] of lines.entries()) {
      // Beside the corners of a diamond an edge may pass.
      const blanks = line.length - line.trimStart().length;
      // Overwriting clears strokes that run through the box, including under the blanks around its
      // text.
      putText(canvas, x + blanks, y + row, line.trim(), true);
    }
  }
  for (const { from, to, label } of edges) {
    if (from === to) putText(canvas, from.x + from.width, from.centerY, '↩');
    else if (label) drawLabel(canvas, from, to, truncateToWidth(label, LABEL_WIDTH));
  }
  return canvasToLines(canvas);
}

/**
 * In terminal columns, not characters; longer labels are cut.
 */
const LABEL_WIDTH = 12;

export function drawHorizontalEdge(canvas: Canvas, from: PositionedNode, to: PositionedNode): void {
  const { isForward, start, end, middle } = horizontalRun(from, to);
  if (from.centerY === to.centerY) {
    drawHorizontalLine(canvas, start, end, from.centerY);
  } else {
    // A bent edge goes out to the middle of the gap, along it to the target's row, and on to the
    // target. The turns have no corner signs: where strokes cross, merging leaves `┼`.
    drawHorizontalLine(canvas, start, middle, from.centerY);
    drawVerticalLine(canvas, middle, from.centerY, to.centerY);
    drawHorizontalLine(canvas, middle, end, to.centerY);
  }
  // The arrow replaces the last cell of the line, and strokes drawn later cannot remove it.
  putText(canvas, end, to.centerY, isForward ? '▶' : '◀');
}

function drawHorizontalLabel(
  canvas: Canvas,
  from: PositionedNode,
  to: PositionedNode,
  label: string,
): void {
  const { isForward, middle, end } = horizontalRun(from, to);
  const width = stringWidth(label);
  // Edges that part from one box have only their ends for themselves.
  const isBent = from.centerY !== to.centerY;
  // The label starts right of the bend but must leave the arrow's cell free. With the bend at 11,
  // the arrow at 14 and `yes` as label, min(12, 11) puts it in columns 11 to 13.
  const beside = isForward ? Math.min(middle + 1, end - width) : end + 1;
  const x = isBent ? beside : middle - Math.floor(width / 2);
  putText(canvas, Math.max(0, x), to.centerY, label, true);
}

/**
 * Gives edge and label the same geometry, so both must use it. The run covers the free cells
 * between two boxes: from a box at 1 with width 8 to one at 15 it starts at 9, ends at 14 and has
 * its middle at 11.
 */
function horizontalRun(from: PositionedNode, to: PositionedNode) {
  const isForward = to.rank > from.rank;
  const start = isForward ? from.x + from.width : from.x - 1;
  const end = isForward ? to.x - 1 : to.x + to.width;
  return { isForward, start, end, middle: Math.floor((start + end) / 2) };
}

function drawVerticalEdge(canvas: Canvas, from: PositionedNode, to: PositionedNode): void {
  // Neighbours in one layer are joined straight along their middle row. Boxes that stand between
  // them are painted over the line afterwards.
  if (from.rank === to.rank) {
    const isRight = to.x > from.x;
    const end = isRight ? to.x - 1 : to.x + to.width;
    drawHorizontalLine(canvas, isRight ? from.x + from.width : from.x - 1, end, to.centerY);
    putText(canvas, end, to.centerY, isRight ? '→' : '←');
    return;
  }
  const { isDown, fromX, toX, start, end, bend } = verticalRun(from, to);
  // What is drawn first stays: lines don't run over corners.
  if (toX < fromX) putText(canvas, toX, bend, isDown ? '┌' : '└');
  if (toX > fromX) putText(canvas, toX, bend, isDown ? '┐' : '┘');
  drawVerticalLine(canvas, fromX, start, bend);
  // Without a sideways part this would still draw one cell and turn the vertical stroke there into
  // `┼`.
  if (fromX !== toX) drawHorizontalLine(canvas, fromX, toX, bend);
  drawVerticalLine(canvas, toX, bend, end);
  putText(canvas, toX, end, isDown ? '▼' : '▲');
}

function drawVerticalLabel(
  canvas: Canvas,
  from: PositionedNode,
  to: PositionedNode,
  label: string,
): void {
  const width = stringWidth(label);
  const { isDown, fromX, toX, bend } = verticalRun(from, to);
  const middle = Math.floor((fromX + toX) / 2);
  // On a straight edge the label keeps one blank column from the line. Labels of edges leading up
  // go to the left, away from the edge down that may run two columns to the right.
  const beside = isDown ? toX + 2 : toX - 1 - width;
  const x = fromX === toX ? beside : middle - Math.floor(width / 2);
  // Edges within a layer have no bend, so their label lies on the line itself.
  const y = from.rank === to.rank ? from.centerY : bend;
  const canvasWidth = canvas[0]?.length ?? 0;
  // The label is moved back inside the canvas rather than cut at its border.
  putText(canvas, Math.max(0, Math.min(x, canvasWidth - width)), y, label, true);
}

/**
 * Edges turn right before their target, where no box stands. Those that lead back run beside the others,
 * which often join the same boxes.
 */
function verticalRun(from: PositionedNode, to: PositionedNode) {
  const isDown = to.rank > from.rank;
  // Without the shift, an edge and its way back between the same two boxes would cover each other.
  const shift = to.rank < from.rank ? -2 : 0;
  const fromX = from.centerX + shift;
  const straightX = to.centerX + shift;
  // The middle of an even width is one cell off.
  const toX = Math.abs(fromX - straightX) === 1 ? fromX : straightX;
  // Bend and arrow take the two rows next to the target, which VERTICAL_GAP keeps free. For a
  // target at row 5 below a box of height 3 at row 0, start and bend are row 3 and the arrow is in
  // row 4.
  const rows = isDown
    ? { start: from.y + from.height, bend: to.y - 2, end: to.y - 1 }
    : { start: from.y - 1, bend: to.y + to.height + 1, end: to.y + to.height };
  return { isDown, fromX, toX, ...rows };
}
