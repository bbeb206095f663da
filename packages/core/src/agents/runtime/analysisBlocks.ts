const TAG = /<(\/?)analysis\b[^>]*>/gi;

/**
 * Takes out what a model has thought aloud in `<analysis>` elements. A block without an end stays: it
 * may be the whole answer.
 */
export function stripClosedAnalysisBlocks(text: string): string {
  const tags = [...text.matchAll(TAG)].map(({ index, 0: tag, 1: slash }) => ({
    ...{ start: index, end: index + tag.length, isClosing: slash === '/' },
    isComplete: slash === '' && tag.endsWith('/>'),
  }));
  let kept = '';
  let position = 0;
  for (let place = 0; place < tags.length; place++) {
    const { start, end, isClosing, isComplete } = tags[place]!;
    if (isClosing) continue;
    const last = isComplete ? place : findClosing(tags, place);
    if (last === undefined) continue;
    kept += `${text.slice(position, start)} `;
    position = isComplete ? end : tags[last]!.end;
    place = last;
  }
  return kept + text.slice(position);
}

function findClosing(
  tags: ReadonlyArray<{ isClosing: boolean; isComplete: boolean }>,
  opening: number,
): number | undefined {
  let depth = 1;
  for (let place = opening + 1; place < tags.length; place++) {
    const { isClosing, isComplete } = tags[place]!;
    if (!isComplete) depth += isClosing ? -1 : 1;
    if (depth === 0) return place;
  }
  return undefined;
}
