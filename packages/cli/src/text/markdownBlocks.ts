// What opens and closes code and formulas in Markdown. The screen, the numbers beside the blocks and
// the copying of a block all have to agree on it.

export interface FenceLine {
  /** Blanks before the fence. */
  indent: number;
  /** The backticks or tildes. */
  marker: string;
  /** In lower case. */
  language?: string;
}

export function readFenceLine(line: string): FenceLine | undefined {
  const [, blanks = '', marker = '', info = ''] = FENCE_LINE.exec(line) ?? [];
  if (!marker) return undefined;
  const language = info.trim().split(/\s/, 1)[0]?.toLowerCase();
  return { indent: blanks.length, marker, ...(language && { language }) };
}

const FENCE_LINE = /^([ \t]*)(`{3,}(?!`)|~{3,}(?!~))([^`]*)$/;

/** The end of a block may be longer than its beginning, and may even name a language. */
export function closesFence(opening: FenceLine, line: string): boolean {
  return readFenceLine(line)?.marker.startsWith(opening.marker) ?? false;
}

/** Opens and closes a formula that stands by itself. */
export function isMathFence(line: string): boolean {
  return MATH_FENCE.test(line);
}

const MATH_FENCE = /^\s*\$\$\s*$/;
