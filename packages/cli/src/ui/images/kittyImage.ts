// The graphics protocol of kitty: the picture is sent once, under a number, and appears wherever cells
// with that number as their colour are drawn. The interface lays them out like text.
import { randomInt } from 'node:crypto';

export interface KittyPlaceholder {
  /** Carries the picture's number. */
  color: string;
  imageId: number;
  /** One text for each row. */
  lines: readonly string[];
}

export interface KittyImage {
  /** What has to be written to the terminal before the placeholder is seen. */
  sequence: string;
  placeholder: KittyPlaceholder;
}

export function createKittyImage(
  png: Buffer,
  { widthCells, rows }: { widthCells: number; rows: number },
): KittyImage {
  const imageId = takeImageId();
  const placeholder = buildKittyPlaceholder(imageId, widthCells, rows);
  // Transmit and show a PNG through placeholders. Without `q=2` the terminal would answer into our input.
  const keys = `a=T,U=1,f=100,i=${imageId},c=${widthCells},r=${rows},q=2`;
  return { sequence: encodeKittyImageCommand(png, keys), placeholder };
}

/** Cuts a picture into pieces that the terminal takes. */
export function encodeKittyImageCommand(png: Buffer, firstChunkKeys: string): string {
  const data = png.toString('base64');
  const pieces = data.match(/.{1,4096}/g) ?? [''];
  return pieces
    .map((piece, index) => {
      const more = `m=${index < pieces.length - 1 ? 1 : 0}`;
      return `\x1b_G${index === 0 ? `${firstChunkKeys},${more}` : more};${piece}\x1b\\`;
    })
    .join('');
}

export function buildKittyPlaceholder(
  imageId: number,
  widthCells: number,
  rows: number,
): KittyPlaceholder {
  const marks = DIACRITICS.slice(0, widthCells);
  return {
    color: `#${imageId.toString(16).padStart(6, '0')}`,
    imageId,
    lines: DIACRITICS.slice(0, rows).map(row =>
      marks.map(column => PLACEHOLDER + row + column).join(''),
    ),
  };
}

/** Other programs number their pictures in the same terminal, most of them from 1. */
function takeImageId(): number {
  nextImageId = nextImageId >= HIGHEST_IMAGE_ID ? 1 : nextImageId + 1;
  return nextImageId;
}

/** A colour has 24 bits. */
const HIGHEST_IMAGE_ID = 0xffffff;
let nextImageId = randomInt(0x10000, HIGHEST_IMAGE_ID);

const PLACEHOLDER = '\u{10eeee}';

/** The protocol's numbers for rows and columns, from 0. */
const DIACRITICS = Array.from(
  '\u0305\u030d\u030e\u0310\u0312\u033d\u033e\u033f\u0346\u034a\u034b\u034c\u0350\u0351\u0352\u0357\u035b' +
    '\u0363\u0364\u0365\u0366\u0367\u0368\u0369\u036a\u036b\u036c\u036d\u036e\u036f\u0483\u0484\u0485\u0486\u0487' +
    '\u0592\u0593\u0594\u0595\u0597\u0598\u0599\u059c\u059d\u059e\u059f\u05a0\u05a1\u05a8\u05a9\u05ab\u05ac\u05af\u05c4' +
    '\u0610\u0611\u0612\u0613\u0614\u0615\u0616\u0617\u0657\u0658\u0659\u065a\u065b\u065d\u065e' +
    '\u06d6\u06d7\u06d8\u06d9\u06da\u06db\u06dc\u06df\u06e0\u06e1\u06e2\u06e4\u06e7\u06e8\u06eb\u06ec' +
    '\u0730\u0732\u0733\u0735\u0736\u073a\u073d\u073f\u0740\u0741\u0743\u0745\u0747\u0749\u074a' +
    '\u07eb\u07ec\u07ed\u07ee\u07ef\u07f0\u07f1\u07f3\u0816\u0817\u0818\u0819\u081b\u081c\u081d\u081e\u081f\u0820' +
    '\u0821\u0822\u0823\u0825\u0826\u0827\u0829\u082a\u082b\u082c\u082d\u0951\u0953\u0954',
);
