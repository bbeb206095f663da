import { closesFence, type FenceLine, readFenceLine } from '../../text/markdownBlocks.ts';

/**
 * Cuts an answer where one paragraph can't change another. While it grows, only its last piece is read anew, so a long
 * answer costs no more for each word than a short one.
 */
export function splitMarkdown(text: string): string[] {
  // A link may be explained anywhere in the text.
  if (/^ {0,3}\[[^\]]{1,999}\]:/m.test(text)) return [text];
  const pieces: string[] = [];
  let start = 0;
  let fence: FenceLine | undefined;
  let isAfterBlank = false;
  for (let at = 0; at < text.length; ) {
    const end = text.indexOf('\n', at);
    const line = text.slice(at, end < 0 ? text.length : end);
    // What is indented, and the next point of a list, may still belong to what stands above.
    if (isAfterBlank && !fence && /^(?![-*+]|\d+[.)])\S/.test(line)) {
      pieces.push(text.slice(start, at));
      start = at;
    }
    if (fence) fence = closesFence(fence, line) ? undefined : fence;
    else fence = readFenceLine(line);
    isAfterBlank = !fence && line.trim() === '';
    at = end < 0 ? text.length : end + 1;
  }
  return [...pieces, text.slice(start)];
}
