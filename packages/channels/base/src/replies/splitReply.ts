/** Cuts a long answer into messages, for platforms that take only so much in each. */
import { type CodeFence, toggleCodeFenceState } from '../text/codeRanges.ts';

export interface SplitLimit {
  limit: number;
  /** What counts against the limit. Characters unless given. */
  measure?: (text: string) => number;
}

/**
 * Cuts between lines, inside of a line only when that is too long by itself, and never inside of a character.
 * A block of code that is cut is closed, and opened again in the next part.
 */
export function splitReply(text: string, { limit, measure = countUnits }: SplitLimit): string[] {
  const whole = text.trim();
  if (measure(whole) <= limit) return whole ? [whole] : [];
  const parts: string[] = [];
  let part: string | undefined;
  let fence: Fence | undefined;
  for (const line of whole.split('\n')) {
    const next = passLine(line, fence);
    const joined = part === undefined ? line : `${part}\n${line}`;
    if (measure(joined + closing(next)) <= limit) {
      part = joined;
    } else {
      if (part !== undefined) parts.push(part + closing(fence));
      const frame = measure(opening(fence) + closing(next ?? fence));
      const pieces = cutLine(line, Math.max(limit - frame, limit / 2), measure);
      const last = pieces.pop() ?? '';
      for (const piece of pieces) parts.push(opening(fence) + piece + closing(fence));
      part = opening(fence) + last;
    }
    fence = next;
  }
  if (part !== undefined) parts.push(part + closing(fence));
  return parts.filter(each => each.trim());
}

interface Fence {
  token: CodeFence;
  /** The line that began the block, with the name of its language. */
  line: string;
}

function passLine(line: string, fence: Fence | undefined): Fence | undefined {
  const token = toggleCodeFenceState(line, fence?.token);
  if (token === undefined || token === fence?.token) return token && fence;
  return { token, line: /^\s*(?:`{3,}|~{3,})[\w+#.-]{0,30}\s*$/.test(line) ? line.trim() : token };
}

function opening(fence: Fence | undefined): string {
  return fence ? `${fence.line}\n` : '';
}

function closing(fence: Fence | undefined): string {
  return fence ? `\n${fence.token}` : '';
}

/** Behind a word where one ends in the second half of a piece. */
function cutLine(line: string, limit: number, measure: (text: string) => number): string[] {
  if (measure(line) <= limit) return [line];
  const pieces: string[] = [];
  let piece = '';
  let size = 0;
  for (const character of line) {
    const width = measure(character);
    if (size + width > limit && piece) {
      const wordEnd = piece.lastIndexOf(' ') + 1;
      const end = wordEnd > piece.length / 2 ? wordEnd : piece.length;
      pieces.push(piece.slice(0, end).trimEnd());
      piece = piece.slice(end);
      size = measure(piece);
    }
    piece += character;
    size += width;
  }
  return [...pieces, piece];
}

function countUnits(text: string): number {
  return text.length;
}
