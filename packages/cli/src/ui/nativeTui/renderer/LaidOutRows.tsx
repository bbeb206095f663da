/** @jsxImportSource @opentui/react */
import type { BoxRenderable, OptimizedBuffer } from '@opentui/core';
import { type ReactNode, useMemo } from 'react';
import { getCachedStringWidth } from '../../../text/textWidth.ts';
import { toBackground, toColor } from './colors.ts';
import { toolkit } from './loadToolkit.ts';
import { LINK_SHIFT, readStyledRuns } from './styledRuns.ts';

/** An answer can have thousands of rows. Of these the toolkit gets the ones that are seen. */
export function LaidOutRows({ rows }: { rows: readonly string[] }): ReactNode {
  // Measures all rows, not just the seen ones, so the width of the box stays the same while it is
  // scrolled. It is done again when `rows` is another array.
  const width = useMemo(
    () => rows.reduce((most, row) => Math.max(most, measureRow(row)), 0),
    [rows],
  );
  const draw = useMemo(
    () =>
      function (this: BoxRenderable, buffer: OptimizedBuffer) {
        // A `function` and not an arrow, because the position is read from the box as `this`.
        const { screenX, screenY } = this;
        // Above the screen `screenY` is negative: at -30 in a buffer of 20 rows, rows 30 to 49 are
        // drawn.
        const first = Math.max(0, -screenY);
        const end = Math.min(rows.length, buffer.height - screenY);
        for (let row = first; row < end; row++) {
          drawRow(buffer, rows[row] ?? '', screenX, screenY + row);
        }
      },
    [rows],
  );
  return <box width={width} height={rows.length} flexShrink={0} renderAfter={draw} />;
}

function drawRow(buffer: OptimizedBuffer, row: string, x: number, y: number): void {
  let column = x;
  for (const { text, fg, bg, attributes, url } of readStyledRuns(row)) {
    // The number of the link shares one value with the attributes, in the bits above them.
    const style = url ? attributes | (toolkit.allocateLink(url) << LINK_SHIFT) : attributes;
    buffer.drawText(text, column, y, toColor(fg), toBackground(bg), style);
    column += getCachedStringWidth(text);
  }
}

function measureRow(row: string): number {
  return readStyledRuns(row).reduce((sum, { text }) => sum + getCachedStringWidth(text), 0);
}
