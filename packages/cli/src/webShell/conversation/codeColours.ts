import type { PageElement, PageNode } from '../../richText/pageNode.ts';
import { Changes } from '../parts/changes.ts';

/** Colours and drawings of code are heavy, so they come when the first code has been shown without them. */
class CodeColours extends Changes {
  /** Draws the inside of a block of code. */
  draw: ((text: string, language: string) => PageNode[]) | undefined;
  drawDiagram: ((source: string) => PageElement) | undefined;
  private loading: Promise<void> | undefined;

  load(): void {
    this.loading ??= this.fetch().catch(() => {
      // The code can be read without. It is tried again with the next block.
      this.loading = undefined;
    });
  }

  private async fetch(): Promise<void> {
    const [{ createCodePainter }, { drawDiagram }] = await Promise.all([
      import('../../richText/codeColours.ts'),
      import('../../richText/drawDiagram.ts'),
    ]);
    this.draw = createCodePainter();
    this.drawDiagram = drawDiagram;
    this.announce();
  }
}

export const codeColours = new CodeColours();
