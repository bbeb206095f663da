import type { OptimizedBuffer, TextRenderable } from '@opentui/core';
import type { TextProps } from '../../renderer/elements.ts';

/**
 * Has a text that is too long for its row drawn as the first toolkit draws it. This one would always leave
 * out the middle, and so the name of what is listed. To be given to the text as its `ref`.
 */
export function shortenText(
  wrap: TextProps['wrap'],
): ((text: TextRenderable) => () => void) | null {
  return SHORTENED[wrap ?? 'wrap'] ?? null;
}

/** `endShare` says how much of the room the end of the text gets. */
function keepEnd(endShare: number) {
  return (text: TextRenderable) => {
    Object.assign(text, {
      renderSelf: (buffer: OptimizedBuffer) => drawShortened(text, buffer, endShare),
    });
    return () => {
      Reflect.deleteProperty(text, 'renderSelf');
    };
  };
}

const SHORTENED: Partial<Record<NonNullable<TextProps['wrap']>, ReturnType<typeof keepEnd>>> = {
  truncate: keepEnd(0),
  'truncate-end': keepEnd(0),
  'truncate-middle': keepEnd(0.5),
  'truncate-start': keepEnd(1),
};

function drawShortened(text: TextRenderable, buffer: OptimizedBuffer, endShare: number): void {
  const { width, height, screenX, screenY, fg, bg, attributes } = text;
  const view = text['textBufferView'];
  const draw = (row: number, firstColumn: number, columns: number, x: number) => {
    if (columns <= 0) return;
    view.setViewport(firstColumn, row, columns, 1);
    buffer.drawTextBuffer(view, x, screenY + row);
  };
  for (const [row, columns] of text.lineInfo.lineWidthCols.slice(0, height).entries()) {
    // A list may have scrolled the row out of the screen, where the toolkit can't draw a character.
    if (screenY + row < 0 || screenX < 0 || width === 0) continue;
    if (columns <= width) {
      draw(row, 0, width, screenX);
      continue;
    }
    const end = Math.floor((width - 1) * endShare);
    const start = width - 1 - end;
    draw(row, 0, start, screenX);
    draw(row, columns - end, end, screenX + start + 1);
    buffer.drawText('…', screenX + start, screenY + row, fg, bg, attributes);
  }
  view.setViewport(0, 0, width, height);
}
