import { previewDiagram } from '../diagrams/diagramPreview.ts';
import { element, type PageElement } from './pageNode.ts';

const DIAGRAM_WIDTH = 92;

/** Not every font gives all signs the same width, and the lines must meet. */
export function drawDiagram(source: string): PageElement {
  const { lines } = previewDiagram(source, DIAGRAM_WIDTH);
  // It stands in the middle of a terminal, and at the edge of a phone.
  const indents = lines.filter(line => line.trim()).map(line => line.search(/\S/));
  const text = lines.map(line => line.slice(Math.min(...indents))).join('\n');
  const pieces = text.split(/([^\x00-\x7f\u2500-\u257f])/u).filter(piece => piece !== '');
  return element(
    'pre.diagram',
    ...pieces.map(piece =>
      /^[\u2190-\u2bff]$/.test(piece) && !/[\u2500-\u257f]/.test(piece)
        ? element('span.cell', piece)
        : piece,
    ),
  );
}
