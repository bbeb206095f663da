/** The marks with which Unicode files may begin, and the encodings that they announce. */

export type MarkedEncoding = 'utf8' | 'utf16le' | 'utf16be' | 'utf32le' | 'utf32be';

export interface ByteOrderMark {
  encoding: MarkedEncoding;
  length: 2 | 3 | 4;
}

/**
 * Input shorter than a mark needs no check of its own: the missing bytes are undefined and equal
 * nothing.
 */
export function detectBOM(bytes: Uint8Array): ByteOrderMark | undefined {
  const startsWith = (encoding: MarkedEncoding) =>
    MARKS[encoding].every((byte, index) => bytes[index] === byte);
  // The mark of UTF-32 little-endian begins with that of UTF-16.
  if (startsWith('utf32le')) return { encoding: 'utf32le', length: 4 };
  if (startsWith('utf32be')) return { encoding: 'utf32be', length: 4 };
  if (startsWith('utf8')) return { encoding: 'utf8', length: 3 };
  if (startsWith('utf16le')) return { encoding: 'utf16le', length: 2 };
  if (startsWith('utf16be')) return { encoding: 'utf16be', length: 2 };
  return undefined;
}

export function bomEncodingToName(encoding: MarkedEncoding): string {
  return encoding.replace(/^utf/, 'utf-');
}

/**
 * The mark must come from detectBOM on the same bytes, since its length is cut off unchecked. The
 * cut is a view on the same memory, not a copy.
 */
export function decodeBOMBuffer(bytes: Uint8Array, { encoding, length }: ByteOrderMark): string {
  const text = Buffer.from(bytes.buffer, bytes.byteOffset + length, bytes.byteLength - length);
  switch (encoding) {
    case 'utf8':
      return text.toString('utf8');
    case 'utf16le':
      return text.toString('utf16le');
    case 'utf16be':
      return decodeUTF16BE(text);
    default:
      return decodeUTF32(text, encoding === 'utf32le');
  }
}

/** Bytes that don't fill a last character are dropped; what is no character becomes U+FFFD. */
export function decodeUTF32(bytes: Uint8Array, isLittleEndian: boolean): string {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const pieces: string[] = [];
  // Of 10 bytes, the characters at 0 and 4 are read and the last 2 bytes are dropped.
  for (let offset = 0; offset + 4 <= bytes.byteLength; offset += 4) {
    const point = view.getUint32(offset, isLittleEndian);
    // String.fromCodePoint throws above 0x10ffff, and the surrogates from 0xd800 to 0xdfff are no
    // characters by themselves.
    const isCharacter = point <= 0x10ffff && (point < 0xd800 || point > 0xdfff);
    pieces.push(isCharacter ? String.fromCodePoint(point) : '\ufffd');
  }
  return pieces.join('');
}

/** The name is read loosely: `UTF-16LE` and `utf16le` are the same. */
export function getBOMBytesForEncoding(encoding: string): Uint8Array | undefined {
  const name = encoding.toLowerCase().replace(/[^a-z0-9]/g, '');
  // Without a byte order in the name, little-endian is taken.
  const marked = name === 'utf16' ? 'utf16le' : name === 'utf32' ? 'utf32le' : name;
  // Each caller gets a fresh array, so it can't alter the table. Names without a mark, such as
  // `latin1`, give undefined.
  return isMarkedEncoding(marked) ? Uint8Array.from(MARKS[marked]) : undefined;
}

function decodeUTF16BE(bytes: Buffer): string {
  // swap16 throws on an odd length, so of 5 bytes only 4 are kept.
  const whole = bytes.subarray(0, bytes.length - (bytes.length % 2));
  // swap16 works in place; without the copy it would turn round the caller's bytes.
  return Buffer.from(whole).swap16().toString('utf16le');
}

function isMarkedEncoding(name: string): name is MarkedEncoding {
  // A plain `in` would also accept inherited names such as `constructor`.
  return Object.hasOwn(MARKS, name);
}

const MARKS: Readonly<Record<MarkedEncoding, readonly number[]>> = {
  utf8: [0xef, 0xbb, 0xbf],
  utf16le: [0xff, 0xfe],
  utf16be: [0xfe, 0xff],
  utf32le: [0xff, 0xfe, 0x00, 0x00],
  utf32be: [0x00, 0x00, 0xfe, 0xff],
};
