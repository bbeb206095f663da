import {
  closesFence,
  type FenceLine,
  isMathFence,
  readFenceLine,
} from '../../text/markdownBlocks.ts';
import { stringWidth } from '../../text/textWidth.ts';

/**
 * Follows an answer that grows inside of a long code block. Each frame would scan and draw the whole
 * block again, though only its end is new and seen: here it costs what has been added.
 */
export class OpenCodeFollower {
  private text = '';
  private fence: FenceLine | undefined;
  /** Behind the line that opens the block. */
  private start = 0;
  /** The last line, which may still grow. */
  private lastLine = 0;
  /** What is left out of drawings, for one width. */
  private hidden = { end: 0, rows: 0, width: 0 };

  /** The text up to the code of the open block that it ends in, else all of it. */
  leaveOutCode(text: string): string {
    return this.isInCode(text) ? text.slice(0, this.start) : text;
  }

  /** Leaves out the lines of the block above the last ones, and tells how many rows they take. */
  leaveOutUnseen(text: string, seenRows: number, width: number): { text: string; rows: number } {
    if (!this.isInCode(text)) return { text, rows: 0 };
    let end = text.length;
    for (let row = 0; row <= seenRows && end > this.start; row++) {
      end = text.lastIndexOf('\n', end - 1);
    }
    end++;
    if (end <= this.start) return { text, rows: 0 };
    if (width !== this.hidden.width || end < this.hidden.end) {
      this.hidden = { end: this.start, rows: 0, width };
    }
    const added = text.slice(this.hidden.end, end).split('\n').slice(0, -1);
    const room = Math.max(1, width);
    const rows = added.map(line => Math.max(1, Math.ceil(stringWidth(line) / room)));
    this.hidden.rows += rows.reduce((sum, count) => sum + count, 0);
    this.hidden.end = end;
    return { text: text.slice(0, this.start) + text.slice(end), rows: this.hidden.rows };
  }

  private isInCode(text: string): boolean {
    if (text.length < SHORTEST) return false;
    if (!this.fence || !text.startsWith(this.text)) {
      this.fence = undefined;
      this.lastLine = 0;
    }
    this.text = text;
    let isInMath = false;
    for (;;) {
      const end = text.indexOf('\n', this.lastLine);
      const line = text.slice(this.lastLine, end < 0 ? undefined : end);
      if (this.fence) {
        if (closesFence(this.fence, line)) this.fence = undefined;
      } else if (isMathFence(line)) {
        isInMath = !isInMath;
      } else if (!isInMath && end >= 0) {
        this.fence = readFenceLine(line);
        this.start = end + 1;
        this.hidden = { end: this.start, rows: 0, width: 0 };
      }
      if (end < 0) return this.fence !== undefined;
      this.lastLine = end + 1;
    }
  }
}

/** What is shorter is drawn in no time. */
const SHORTEST = 10_000;
