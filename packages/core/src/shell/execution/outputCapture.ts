import type { OutputOverflow, OutputSize, ShellExecutionResult } from './executionTypes.ts';
import { appendOutputCaptureLimitNotice } from './outputText.ts';
import { PlainTextDecoder } from './plainText.ts';
import { coverKeysInBytes } from './rawKeys.ts';

export type OutputSource = 'stdout' | 'stderr';

/** Keeps the beginning of what a command prints, counts the rest, and notices binary output. */
export class OutputCapture implements OutputSize {
  totalBytes = 0;
  totalLines = 0;
  isText = true;
  readonly maxBytes: number;
  private bytes = Buffer.alloc(0);
  private length = 0;
  /** The last bytes of those that are not kept. */
  private lateBytes = Buffer.alloc(0);
  private sniffed = 0;
  private isFull = false;
  /** How much was there when keys were last looked for, and whether there were any. */
  private searched = { length: 0, hasKeys: false };
  /** Who wrote what: the bytes of both sources lie in the order in which they came. */
  private readonly pieces: { source: OutputSource; length: number }[] = [];

  constructor(maxBytes: number) {
    this.maxBytes = maxBytes;
  }

  /** Gives true for the chunk with which the output turns out to be binary. */
  add(chunk: Buffer, source: OutputSource = 'stdout'): boolean {
    this.totalBytes += chunk.length;
    this.totalLines += countLineFeeds(chunk);
    const room = this.isFull ? 0 : this.maxBytes - this.length;
    this.keep(chunk.subarray(0, room), source);
    if (chunk.length > room) {
      if (!this.isFull) this.giveUpCutWord();
      this.isFull = true;
      this.keepEnd(chunk.subarray(room));
    }
    if (!this.isText || this.sniffed >= SNIFFED_BYTES) return false;
    const sample = chunk.subarray(0, SNIFFED_BYTES - this.sniffed);
    this.sniffed += sample.length;
    this.isText = !sample.includes(0);
    return !this.isText;
  }

  get wasExceeded(): boolean {
    return this.totalBytes > this.maxBytes;
  }

  /** Nothing when everything was kept. Programs say at the end what came of them. */
  private describeOverflow(beginning: string): OutputOverflow | undefined {
    if (!this.wasExceeded) return undefined;
    const kept = this.getRaw().subarray(
      Math.max(0, this.length + this.lateBytes.length - END_BYTES),
    );
    const bytes = Buffer.concat([kept, this.lateBytes]);
    coverKeysInBytes(bytes);
    const decoder = new PlainTextDecoder();
    // The first line may begin in the middle.
    const start = bytes.indexOf(10) + 1 || countWordBytes(bytes);
    const end = (decoder.write(bytes.subarray(start)) + decoder.end()).trimEnd();
    return { beginning, end, keptBytes: this.length, totalBytes: this.totalBytes };
  }

  /** What a result says of the output, whose text has been made of it. */
  describe(text: string): Pick<ShellExecutionResult, 'rawOutput' | 'output' | 'overflow'> {
    const { wasExceeded, totalBytes, maxBytes } = this;
    const overflow = this.describeOverflow(text);
    return {
      rawOutput: this.getRaw(),
      output: appendOutputCaptureLimitNotice(text, wasExceeded, totalBytes, maxBytes),
      ...(overflow && { overflow }),
    };
  }

  getRaw(): Buffer {
    return this.bytes.subarray(0, this.length);
  }

  /** Whether there was a key among bytes that may make another text of it. */
  coverKeys(): boolean {
    const { length, searched } = this;
    if (searched.length !== length) {
      const hasKeys = coverKeysInBytes(this.getRaw()) || searched.hasKeys;
      this.searched = { length, hasKeys };
    }
    return this.searched.hasKeys;
  }

  /** All plain text of one source. */
  getText(source: OutputSource = 'stdout'): string {
    this.coverKeys();
    const decoder = new PlainTextDecoder();
    const texts = [...this.readPieces()]
      .filter(piece => piece.source === source)
      .map(piece => decoder.write(piece.bytes));
    return texts.join('') + decoder.end();
  }

  /**
   * The plain text of both in the order in which it came. The decoders go on exactly where it ends,
   * be it inside a character.
   */
  getTextSoFar(): { text: string; decoders: Record<OutputSource, PlainTextDecoder> } {
    this.coverKeys();
    const decoders = { stdout: new PlainTextDecoder(), stderr: new PlainTextDecoder() };
    const texts = [...this.readPieces()].map(it => decoders[it.source].write(it.bytes));
    return { text: texts.join(''), decoders };
  }

  private *readPieces(): Generator<{ source: OutputSource; bytes: Buffer }> {
    let start = 0;
    for (const { source, length } of this.pieces) {
      const end = start + length;
      // In slices, because each step of the decoding makes a text of the same size.
      for (; start < end; start += SLICE_BYTES) {
        yield { source, bytes: this.bytes.subarray(start, Math.min(start + SLICE_BYTES, end)) };
      }
      start = end;
    }
  }

  /** It counts as late output instead: of a key in two pieces, neither would be found and hidden. */
  private giveUpCutWord(): void {
    const last = this.pieces.at(-1);
    if (!last) return;
    const start = this.length - Math.min(last.length, MAX_WORD_BYTES);
    const count = countWordBytes(this.getRaw().subarray(start).toReversed());
    this.keepEnd(this.getRaw().subarray(this.length - count));
    this.length -= count;
    last.length -= count;
  }

  private keepEnd(chunk: Buffer): void {
    const last = chunk.subarray(-END_BYTES);
    this.lateBytes = Buffer.concat([this.lateBytes, last]).subarray(-END_BYTES);
  }

  private keep(chunk: Buffer, source: OutputSource): void {
    if (chunk.length === 0) return;
    const needed = this.length + chunk.length;
    if (needed > this.bytes.length) {
      // Memory without a write costs nothing, and copies of copies would.
      const size = needed > SMALL_OUTPUT_BYTES ? this.maxBytes : SMALL_OUTPUT_BYTES;
      const larger = Buffer.allocUnsafeSlow(Math.min(size, this.maxBytes));
      this.bytes.copy(larger, 0, 0, this.length);
      this.bytes = larger;
    }
    chunk.copy(this.bytes, this.length);
    this.length = needed;
    const last = this.pieces.at(-1);
    if (last?.source === source) last.length += chunk.length;
    else this.pieces.push({ source, length: chunk.length });
  }
}

/** How many bytes stand before the first blank. No key is longer than the most that it gives. */
function countWordBytes(bytes: Uint8Array): number {
  const length = bytes.subarray(0, MAX_WORD_BYTES).findIndex(byte => byte <= BLANK);
  return length < 0 ? Math.min(bytes.length, MAX_WORD_BYTES) : length;
}

const BLANK = 0x20;
const MAX_WORD_BYTES = 4_096;

function countLineFeeds(chunk: Buffer): number {
  let count = 0;
  for (let at = chunk.indexOf(10); at >= 0; at = chunk.indexOf(10, at + 1)) count++;
  return count;
}

const SNIFFED_BYTES = 4_096;
const SMALL_OUTPUT_BYTES = 65_536;
const SLICE_BYTES = 262_144;
const END_BYTES = 32_768;
