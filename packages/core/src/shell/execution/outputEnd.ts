import { PlainTextDecoder } from './plainText.ts';

/** The last screenfuls of what a command prints. Nothing is decoded before it is shown. */
export class OutputEnd {
  private readonly chunks: Buffer[] = [];
  private length = 0;
  private isCut = false;

  add(chunk: Buffer): void {
    this.chunks.push(chunk);
    this.length += chunk.length;
    for (let first = this.chunks[0]; first; first = this.chunks[0]) {
      if (this.length - first.length < SHOWN_BYTES) return;
      this.chunks.shift();
      this.length -= first.length;
      this.isCut = true;
    }
  }

  read(): string {
    const bytes = Buffer.concat(this.chunks);
    const start = Math.max(0, bytes.length - SHOWN_BYTES);
    const isCut = this.isCut || start > 0;
    // The end of one very long line is shown as it is.
    const first = isCut ? bytes.indexOf('\n', start) + 1 || start : 0;
    const text = new PlainTextDecoder().write(bytes.subarray(first));
    return text.replace(OVERWRITTEN, '').trimEnd();
  }
}

/** What a progress bar has written over. Looked for from line starts only: else long lines take minutes. */
const OVERWRITTEN = /(?<![^\n\r])[^\n\r]*\r(?=[^\n])/g;
const SHOWN_BYTES = 16_384;
