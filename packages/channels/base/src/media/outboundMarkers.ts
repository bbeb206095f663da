import { findCodeRanges, isInCode } from '../text/codeRanges.ts';

/** A picture that the agent wants to show: `[IMAGE: /path/to/chart.png]` */
export interface MediaMarker {
  type: 'image';
  /** As the agent has written it. */
  path: string;
}

export interface MarkedText {
  /** Without the markers. */
  cleanedText: string;
  media: MediaMarker[];
}

/** Markers in code are code. */
export function parseOutboundMediaMarkers(text: string): MarkedText {
  const ranges = findCodeRanges(text);
  const media: MediaMarker[] = [];
  const cleanedText = text.replace(MARKER, (marker: string, given: string, index: number) => {
    const path = given.trim();
    if (!path || isInCode(ranges, index)) return marker;
    media.push({ type: 'image', path });
    return '';
  });
  return { cleanedText: cleanedText.replace(/\n{3,}/g, '\n\n').trim(), media };
}

/** No path is longer. Without that limit, a marker without end would be looked for in all of the text. */
const MARKER = /\[IMAGE:([^\]\n]{1,4096})\]/gi;
