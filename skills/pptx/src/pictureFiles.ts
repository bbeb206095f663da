import { closeSync, openSync, readSync } from 'node:fs';
import { fileURLToPath } from 'node:url';

/** How files of the kinds begin that every presentation program shows. */
const BEGINNINGS = [
  Buffer.from([0x89, 0x50, 0x4e, 0x47]),
  Buffer.from([0xff, 0xd8, 0xff]),
  Buffer.from('GIF8'),
];

export type PictureSource = { path: string } | { data: string };

/** Where the presentation finds the picture at an address of the page, or why it can't. */
export function findPicture(address: string): PictureSource | { fault: string } {
  if (/^data:image\/(?:png|jpeg|gif);base64,/.test(address)) return { data: address.slice(5) };
  if (!address.startsWith('file:')) {
    return {
      fault: `The picture ${address.slice(0, 100)} can't be taken over. Save it as a PNG or JPEG file beside the page.`,
    };
  }
  const path = toPath(address);
  const beginning = readBeginning(path);
  if (!beginning) return { fault: `The picture ${path} is missing.` };
  if (BEGINNINGS.some(each => beginning.subarray(0, each.length).equals(each))) return { path };
  return { fault: `The picture ${path} can't be taken over. Save it as PNG or JPEG.` };
}

/** An address keeps blanks as `%20`; a path doesn't. */
export function toPath(address: string): string {
  return address.startsWith('file:') ? fileURLToPath(address) : address;
}

function readBeginning(path: string): Buffer | undefined {
  const beginning = Buffer.alloc(4);
  try {
    const file = openSync(path, 'r');
    try {
      readSync(file, beginning);
    } finally {
      closeSync(file);
    }
    return beginning;
  } catch {
    return undefined;
  }
}
