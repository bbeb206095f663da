/** Reads what a server sends, up to a limit: a broken one would fill memory or disk. */

export class ResponseSizeLimitError extends Error {
  override name = 'ResponseSizeLimitError';

  constructor(limit: number) {
    super(`Response exceeds the ${limit}-byte limit.`);
  }
}

type BodySource = Pick<Response, 'body' | 'headers'>;

/** The connection is closed when the reader stops before the end. */
export async function* readBodyChunks(
  { body, headers }: BodySource,
  limit: number,
  createError: () => Error = () => new ResponseSizeLimitError(limit),
): AsyncGenerator<Uint8Array, void, undefined> {
  if (!body) return;
  const reader = body.getReader();
  try {
    if (Number(headers.get('content-length')) > limit) throw createError();
    let size = 0;
    for (;;) {
      const { done, value } = await reader.read();
      if (done) return;
      size += value.byteLength;
      if (size > limit) throw createError();
      yield value;
    }
  } finally {
    reader.cancel().catch(() => {});
  }
}

export async function readBoundedBody(
  response: BodySource,
  limit: number,
  createError?: () => Error,
): Promise<Buffer> {
  const chunks: Uint8Array[] = [];
  for await (const chunk of readBodyChunks(response, limit, createError)) chunks.push(chunk);
  return Buffer.concat(chunks);
}

/** Gives up on what follows the limit, where the beginning is of use by itself. */
export async function readBodyStart(response: BodySource, limit: number): Promise<Buffer> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of readBodyChunks(response, Number.POSITIVE_INFINITY)) {
    chunks.push(chunk);
    size += chunk.byteLength;
    if (size >= limit) break;
  }
  return Buffer.concat(chunks).subarray(0, limit);
}
