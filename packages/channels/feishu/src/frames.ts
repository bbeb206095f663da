/** The frames of the long connection, in the binary form of protocol buffers. */
export interface Frame {
  /**
   * A bigint, because 64-bit numbers beyond 2^53 would lose digits as a number.
   */
  seqId: bigint;
  logId: bigint;
  service: number;
  method: number;
  headers: ReadonlyMap<string, string>;
  /**
   * After decoding this is a view of the received data and not a copy, so changing one changes the
   * other.
   */
  payload: Buffer;
}

export function encodeFrame({ seqId, logId, service, method, headers, payload }: Frame): Buffer {
  // Numbers are written even when they are 0. Each header becomes a small message of its own under
  // the same field number, with the name as field 1 and the value as field 2.
  return Buffer.concat([
    encodeNumber(Field.SEQ_ID, seqId),
    encodeNumber(Field.LOG_ID, logId),
    encodeNumber(Field.SERVICE, BigInt(service)),
    encodeNumber(Field.METHOD, BigInt(method)),
    ...[...headers].map(([key, value]) =>
      encodeBytes(
        Field.HEADERS,
        Buffer.concat([encodeBytes(1, Buffer.from(key)), encodeBytes(2, Buffer.from(value))]),
      ),
    ),
    encodeBytes(Field.PAYLOAD, payload),
  ]);
}

/** Fails for what is no frame. */
export function decodeFrame(data: Buffer): Frame {
  const headers = new Map<string, string>();
  const numbers = new Map<number, bigint>();
  let payload: Buffer = Buffer.alloc(0);
  for (const { field, value } of readFields(data)) {
    // Numbers are gathered by field, whatever the field is, and unknown ones are simply not read
    // below. If a field comes twice, the last one counts.
    if (typeof value === 'bigint') numbers.set(field, value);
    else if (field === Field.PAYLOAD) payload = value;
    else if (field === Field.HEADERS) {
      // String() reads the bytes of a Buffer as UTF-8. A header lacking its name or value gets an
      // empty text there.
      const texts = new Map([...readFields(value)].map(each => [each.field, String(each.value)]));
      headers.set(texts.get(1) ?? '', texts.get(2) ?? '');
    }
  }
  return {
    seqId: numbers.get(Field.SEQ_ID) ?? 0n,
    logId: numbers.get(Field.LOG_ID) ?? 0n,
    service: Number(numbers.get(Field.SERVICE) ?? 0n),
    method: Number(numbers.get(Field.METHOD) ?? 0n),
    headers,
    payload,
  };
}

const Field = { SEQ_ID: 1, LOG_ID: 2, SERVICE: 3, METHOD: 4, HEADERS: 5, PAYLOAD: 8 } as const;
/** How the value of a field is written: its own length stands in the data, or follows from the kind. */
const WireType = { VARINT: 0, FIXED_64: 1, BYTES: 2, FIXED_32: 5 } as const;

function* readFields(data: Buffer): Generator<{ field: number; value: bigint | Buffer }> {
  let position = 0;
  const readVarint = (): bigint => {
    let value = 0n;
    // Ten rounds, with shifts from 0 to 63, are enough for 64 bits. The limit keeps damaged data
    // from making the number grow on and on.
    for (let shift = 0n; shift < 70n; shift += 7n) {
      const byte = data.readUInt8(position++);
      // Each byte brings seven bits, the lowest first, and its top bit says that more follow. 0xAC
      // 0x02 gives 44 + 2 * 128 = 300.
      value |= BigInt(byte & 0x7f) << shift;
      if (byte < 0x80) return value;
    }
    throw new Error('A number in a frame has no end.');
  };
  const take = (length: number): Buffer => {
    // subarray() would quietly return a shorter piece, so the length must be checked here.
    if (position + length > data.length) throw new Error('A frame is cut off.');
    position += length;
    return data.subarray(position - length, position);
  };
  while (position < data.length) {
    // The lower three bits give the kind, the rest the field: 42 is field 5 (HEADERS) of kind 2
    // (BYTES).
    const tag = Number(readVarint());
    const field = tag >>> 3;
    switch (tag & 7) {
      case WireType.VARINT:
        yield { field, value: readVarint() };
        break;
      case WireType.BYTES:
        yield { field, value: take(Number(readVarint())) };
        break;
      case WireType.FIXED_64:
        // No field of a Frame has this kind. The bytes are stepped over so that the next tag is
        // read from the right place.
        take(8);
        break;
      case WireType.FIXED_32:
        take(4);
        break;
      default:
        // The length of such a value is unknown, so nothing after it could be read either.
        throw new Error('A frame has a field of an unknown kind.');
    }
  }
}

function encodeNumber(field: number, value: bigint): Buffer {
  // The kind VARINT is 0, so the shifted field number is already the whole tag.
  return Buffer.concat([encodeVarint(BigInt(field << 3)), encodeVarint(value)]);
}

function encodeBytes(field: number, value: Buffer): Buffer {
  const tag = BigInt((field << 3) | WireType.BYTES);
  return Buffer.concat([encodeVarint(tag), encodeVarint(BigInt(value.length)), value]);
}

function encodeVarint(value: bigint): Buffer {
  const bytes: number[] = [];
  let rest = value;
  // Takes seven bits at a time: 300 becomes 172 (44 with the top bit set) and then 2. The value
  // must not be negative, or the loop would end at once with a wrong byte.
  for (; rest >= 0x80n; rest >>= 7n) bytes.push(Number(rest & 0x7fn) | 0x80);
  return Buffer.from([...bytes, Number(rest)]);
}
