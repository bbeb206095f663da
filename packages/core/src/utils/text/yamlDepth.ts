import { type CST, Parser } from 'yaml';

/**
 * Whether the text must not be read as YAML. For each step inwards its reader calls itself, and when the room for
 * that ends in a bad moment, the whole process is lost: a header with 6,000 brackets was enough.
 */
export function isTooDeepYaml(text: string): boolean {
  if ((text.match(STEP_INWARDS)?.length ?? 0) < MAX_DEPTH) return false;
  // The first half of the reader only cuts the text into pieces, and keeps count by itself.
  const open: Array<{ token: CST.Token | null | undefined; depth: number }> = [];
  for (const token of new Parser().parse(text)) open.push({ token, depth: 0 });
  for (let next = open.pop(); next; next = open.pop()) {
    const { token, depth } = next;
    if (depth >= MAX_DEPTH) return true;
    if (token?.type === 'document') open.push({ token: token.value, depth });
    if (!token || !('items' in token)) continue;
    for (const { key, value } of token.items) {
      open.push({ token: key, depth: depth + 1 }, { token: value, depth: depth + 1 });
    }
  }
  return false;
}

/** Each needs one of these, and few texts have so many. */
const STEP_INWARDS = /[[{]|[-?:](?=\s|$)/g;
const MAX_DEPTH = 100;
