/** Which parts of a Markdown text are code, where nothing but the text itself is meant. */
export type CodeFence = `\`\`\`${string}` | `~~~${string}`;

/** Offsets of its first character, and of the first one behind it. */
export type CodeRange = readonly [start: number, end: number];

export function findCodeRanges(text: string): CodeRange[] {
  const ranges = findFences(text);
  const addOutside = (pattern: RegExp) => {
    const found = [...text.matchAll(pattern)]
      .filter(({ index }) => !isInCode(ranges, index))
      .map(({ index, 0: code }): CodeRange => [index, index + code.length]);
    ranges.push(...found);
  };
  // `a` and ``a``.
  addOutside(/(?<!`)(`+)[^`\n]+\1(?!`)/g);
  addOutside(/^(?: {4}|\t).*$/gm);
  return ranges;
}

export function isInCode(ranges: readonly CodeRange[], index: number): boolean {
  return ranges.some(([start, end]) => index >= start && index < end);
}

/** The fence that is open behind a line. A longer one may hold shorter ones. For texts that are cut between lines. */
export function toggleCodeFenceState(
  line: string,
  open: CodeFence | undefined,
): CodeFence | undefined {
  let fence = open;
  for (const [token] of line.matchAll(FENCE)) {
    if (fence === undefined) fence = token as CodeFence;
    else if (token.startsWith(fence)) fence = undefined;
  }
  return fence;
}

function findFences(text: string): CodeRange[] {
  const ranges: CodeRange[] = [];
  let open: { token: string; start: number } | undefined;
  for (const { 0: token, index } of text.matchAll(FENCE)) {
    if (!open) open = { token, start: index };
    else if (token.startsWith(open.token)) {
      ranges.push([open.start, index + token.length]);
      open = undefined;
    }
  }
  if (open) ranges.push([open.start, text.length]);
  return ranges;
}

const FENCE = /`{3,}|~{3,}/g;
