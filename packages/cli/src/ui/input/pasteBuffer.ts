import { StringDecoder } from 'node:string_decoder';

export const PASTE_START = Buffer.from('\x1b[200~');
export const PASTE_END = Buffer.from('\x1b[201~');

/**
 * How many bytes at the end of a chunk could be the beginning of a marker whose rest comes with the
 * next read. A single escape character is by default a key and no beginning.
 */
export function partialMarkerTailLength(chunk: Uint8Array, marker: Uint8Array, minLen = 2): number {
  const maxCheck = Math.min(chunk.length, marker.length - 1);
  for (let length = maxCheck; length >= minLen; length--) {
    const tail = chunk.subarray(chunk.length - length);
    if (tail.every((byte, index) => byte === marker[index])) return length;
  }
  return 0;
}

/** Collects a paste. The chunks are joined once: joining at each read takes the square of the time. */
export class PasteBuffer {
  readonly #decoder = new StringDecoder('utf8');
  #chunks: Uint8Array[] = [];

  append(chunk: Uint8Array): void {
    if (chunk.length > 0) this.#chunks.push(chunk);
  }

  /** The text so far, which is then forgotten. A character that is cut in two waits for its rest. */
  take(): string {
    const text = this.#decoder.write(Buffer.concat(this.#chunks));
    this.#chunks = [];
    return text;
  }

  takeLast(): string {
    return this.take() + this.#decoder.end();
  }
}
