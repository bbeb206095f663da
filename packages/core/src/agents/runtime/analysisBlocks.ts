const TAG = /<(\/?)analysis\b[^<>]*>/gi;

/**
 * Takes out what a model has thought aloud in `<analysis>` elements. A block without an end stays: it
 * may be the whole answer.
 */
export function stripClosedAnalysisBlocks(text: string): string {
  let kept = '';
  let position = 0;
  for (const { start, end } of findBlocks(text)) {
    // One within another is gone already.
    if (start < position) continue;
    kept += `${text.slice(position, start)} `;
    position = end;
  }
  return kept + text.slice(position);
}

/** From the first tag to the last one of each closed block, in the order of their beginnings. */
function findBlocks(text: string): Array<{ start: number; end: number }> {
  const blocks: Array<{ start: number; end: number }> = [];
  const open: number[] = [];
  // What stands behind the last bracket is no tag, and would be searched again and again.
  for (const { index, 0: tag, 1: slash } of text
    .slice(0, text.lastIndexOf('>') + 1)
    .matchAll(TAG)) {
    const end = index + tag.length;
    if (slash !== '') {
      const start = open.pop();
      if (start !== undefined) blocks.push({ start, end });
    } else if (tag.endsWith('/>')) blocks.push({ start: index, end });
    else open.push(index);
  }
  return blocks.sort((a, b) => a.start - b.start);
}
