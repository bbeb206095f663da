// Pictures go to the terminal beside the frames of the toolkit, which would remove their sequences.
import type { KittyImage } from './kittyImage.ts';

interface Writable {
  write(text: string): unknown;
}

/** Sends a picture that the terminal does not have yet. Call it between two frames: from an effect. */
export function transmitImage({ sequence, placeholder }: KittyImage, stdout: Writable): void {
  if (transmitted.has(placeholder.imageId)) return;
  transmitted.set(placeholder.imageId, sequence);
  stdout.write(sequence);
  if (transmitted.size <= MAX_REMEMBERED) return;
  const [oldest] = transmitted.keys();
  if (oldest !== undefined) transmitted.delete(oldest);
}

/** A terminal whose screen was cleared has forgotten its pictures. */
export function retransmitImages(stdout: Writable): void {
  for (const sequence of transmitted.values()) stdout.write(sequence);
}

const transmitted = new Map<number, string>();
/** Each may have megabytes. */
const MAX_REMEMBERED = 20;
