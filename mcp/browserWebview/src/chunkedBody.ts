const LINE_END = '\r\n';

/** Decodes an HTTP body in chunked transfer coding. One that was cut off gives what came before. */
export function dechunk(raw: Buffer): Buffer {
  const chunks: Buffer[] = [];
  let position = 0;
  for (;;) {
    const lineEnd = raw.indexOf(LINE_END, position);
    if (lineEnd < 0) break;
    // An extension may follow the size, as in "1a;name=value".
    const size = Number.parseInt(raw.toString('latin1', position, lineEnd), 16);
    if (!(size > 0)) break;
    const start = lineEnd + LINE_END.length;
    chunks.push(raw.subarray(start, start + size));
    position = start + size + LINE_END.length;
  }
  return Buffer.concat(chunks);
}
