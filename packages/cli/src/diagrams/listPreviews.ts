/*
 * Turns Mermaid pie, gantt, journey and indentation-based sources into plain text rows for a
 * terminal. Each renderer filters the source down to its content lines, rewrites them as labels or
 * bullets and hands them to `createPreview`, which cuts and fits them. When nothing is left to
 * list, the source itself is shown with a warning. Two limits apply in turn: one on the content
 * lines used, then a smaller one on the rows drawn.
 */
import { sanitizeTerminalText } from '@tarn-code/core/utils/text/sanitizeText';
import {
  BUDGET_WARNING,
  type DiagramPreview,
  diagramLines,
  fitLine,
  GENERIC_PREVIEW_LIMIT,
  isContent,
  normalizeLine,
  previewSourceFallback,
  RENDERED_LINE_LIMIT,
  stripMermaidPunctuation,
} from './sourcePreview.ts';

export function renderPieDiagram(source: string, contentWidth: number): DiagramPreview {
  // Only a bare `pie` or `pie showData` is dropped here; `pie title Pets` stays in `lines`, where
  // the search for the title finds it.
  const { lines, truncated } = diagramLines(source, /^pie(?:\s+showData)?$/i);
  const titleLine = lines.find(line => /^(?:pie\s+(?:showData\s+)?)?title\b/i.test(line));
  const slices = lines.flatMap(line => {
    // The greedy name runs to the last colon: `"a: b" : 3` gives the label `a: b` and the value
    // `3`. A line that doesn't match leaves the name empty and adds no slice.
    const [, name = '', value] = /^(.+):\s*([\d.]+)$/.exec(line) ?? [];
    const label = stripMermaidPunctuation(name);
    return label ? `${label}: ${value}` : [];
  });
  if (slices.length === 0) {
    return previewSourceFallback(
      source,
      contentWidth,
      'pie',
      'Pie preview found no previewable slices; showing source instead.',
    );
  }
  const title = titleLine?.replace(/^pie\s+(?:showData\s+)?/i, '');
  const shown = [...(title ? [stripMermaidPunctuation(title), ''] : []), ...slices];
  return createPreview('Mermaid pie chart', shown, contentWidth, truncated);
}

export function renderGanttDiagram(source: string, contentWidth: number): DiagramPreview {
  const { lines, truncated } = diagramLines(source, /^gantt$/i);
  const tasks = lines.filter(line => !GANTT_SETTINGS.test(line)).flatMap(toListLines);
  if (tasks.length > 0) {
    return createPreview('Mermaid gantt chart', tasks, contentWidth, truncated);
  }
  return previewSourceFallback(
    source,
    contentWidth,
    'gantt',
    'Gantt preview found no previewable tasks; showing source instead.',
  );
}

const GANTT_SETTINGS = /^(?:dateFormat|axisFormat|tickInterval|weekday|excludes|todayMarker)\b/i;

export function renderJourneyDiagram(source: string, contentWidth: number): DiagramPreview {
  const { lines, truncated } = diagramLines(source, /^journey$/i);
  const steps = lines.flatMap(toListLines);
  if (steps.length > 0) {
    return createPreview('Mermaid journey diagram', steps, contentWidth, truncated);
  }
  return previewSourceFallback(
    source,
    contentWidth,
    'journey',
    'Journey preview found no previewable steps; showing source instead.',
  );
}

function toListLines(line: string): string[] {
  const [, keyword, text = ''] = /^(title|section)\s+(.+)/i.exec(line) ?? [];
  if (keyword?.toLowerCase() === 'title') return [`Title: ${stripMermaidPunctuation(text)}`];
  // One source line becomes two rows here, and the blank one counts towards the limit in
  // `createPreview` too.
  if (keyword) return ['', `Section: ${stripMermaidPunctuation(text)}`];
  return [`• ${stripMermaidPunctuation(line)}`];
}

/** For diagrams whose indentation is their structure. */
export function renderIndentedTreeDiagram(
  source: string,
  contentWidth: number,
  startPattern: RegExp,
  title: string,
  diagramType: string,
): DiagramPreview {
  // Only the check uses the normalized line; the kept one needs its leading spaces, from which the
  // depth is computed.
  const kept = source
    .split(/\r?\n/)
    .filter(line => isContent(normalizeLine(line), startPattern))
    .map(line => sanitizeTerminalText(line));
  const lines = kept.slice(0, GENERIC_PREVIEW_LIMIT).map(line => {
    // Two spaces make a level and an odd one is ignored: five give depth 2.
    const depth = Math.floor((line.length - line.trimStart().length) / 2);
    return `${'  '.repeat(depth)}• ${line.trim()}`;
  });
  if (lines.length > 0) {
    return createPreview(title, lines, contentWidth, kept.length > GENERIC_PREVIEW_LIMIT);
  }
  return previewSourceFallback(
    source,
    contentWidth,
    diagramType,
    `${title} preview found no previewable nodes; showing source instead.`,
  );
}

function createPreview(
  title: string,
  lines: readonly string[],
  contentWidth: number,
  isSourceCut: boolean,
): DiagramPreview {
  // 40 source lines with 21 sections among them make 61 rows, which is a cut although the source
  // was read whole.
  const isCut = isSourceCut || lines.length > RENDERED_LINE_LIMIT;
  return {
    title,
    lines: lines.slice(0, RENDERED_LINE_LIMIT).map(line => fitLine(line, contentWidth)),
    ...(isCut && { warning: BUDGET_WARNING }),
  };
}
