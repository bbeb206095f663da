import { createCodePainter } from '../../richText/codeColours.ts';
import { drawDiagram } from '../../richText/drawDiagram.ts';
import { drawMarkdown } from '../../richText/drawMarkdown.ts';
import { element, type PageNode } from '../../richText/pageNode.ts';

/** One for the whole page, since it counts what has got colours. */
export const drawCode = createCodePainter();

export function drawText(text: string): PageNode[] {
  return drawMarkdown(text, (code, language) =>
    language === 'mermaid' ? drawDiagram(code) : element('pre', ...drawCode(code, language)),
  );
}
