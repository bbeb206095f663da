/** As much of protocol buffers as a stand-in needs: numbers and bytes, by the numbers of their fields. */
export type Fields = ReadonlyArray<readonly [field: number, value: bigint | Buffer]>;

/**
 * A tag is the field's number times 8, plus 2 for bytes, whose length then follows: bytes in field
 * 5 begin with 42.
 */
export function writeFields(fields: Fields): Buffer {
  return Buffer.concat(
    fields.flatMap(([field, value]) =>
      typeof value === 'bigint'
        ? [writeNumber(BigInt(field * 8)), writeNumber(value)]
        : [writeNumber(BigInt(field * 8 + 2)), writeNumber(BigInt(value.length)), value],
    ),
  );
}

export function readFields(data: Buffer): Fields {
  const fields: Array<[number, bigint | Buffer]> = [];
  for (let rest = data; rest.length > 0; ) {
    const tag = readNumber(rest);
    // Either the value itself or, for bytes, their length. Other wire types are not told apart
    // from numbers.
    const number = readNumber(tag.rest);
    const length = tag.value % 8n === 2n ? Number(number.value) : 0;
    const value = tag.value % 8n === 2n ? number.rest.subarray(0, length) : number.value;
    fields.push([Number(tag.value / 8n), value]);
    rest = number.rest.subarray(length);
  }
  return fields;
}

/**
 * Seven bits to a byte, lowest first, with 128 added while more follow: 300 becomes 172, 2.
 * Negative values are not provided for.
 */
function writeNumber(value: bigint): Buffer {
  if (value < 128n) return Buffer.of(Number(value));
  return Buffer.concat([Buffer.of(Number(value % 128n) + 128), writeNumber(value / 128n)]);
}

/**
 * The reverse: 172, 2 gives 2 * 128 + 44 = 300.
 */
function readNumber(data: Buffer): { value: bigint; rest: Buffer } {
  const [byte = 0] = data;
  if (byte < 128) return { value: BigInt(byte), rest: data.subarray(1) };
  const higher = readNumber(data.subarray(1));
  return { value: higher.value * 128n + BigInt(byte - 128), rest: higher.rest };
}
