import type { IncomingMessage } from 'node:http';

export const MEGABYTE = 1024 * 1024;

export interface RequestOptions {
  method?: 'GET' | 'POST';
  headers?: Record<string, string>;
  body?: string;
  /** For the whole exchange, with the body of the answer. */
  timeoutMs: number;
}

export interface HttpAnswer {
  status: number;
  body: Buffer;
}

/** The answer did not come, or not whole, within the time. */
export class RequestTimeout extends Error {}

/** Sends a request and receives the whole answer, whatever its status. */
export async function sendRequest(address: string, options: RequestOptions): Promise<HttpAnswer> {
  return openRequest(address, options, async answer => {
    const pieces: Buffer[] = [];
    for await (const piece of readUpTo(MAX_ANSWER_BYTES, answer)) pieces.push(piece);
    return { status: answer.statusCode ?? 0, body: Buffer.concat(pieces) };
  });
}

/** The pieces of a body. Fails when it is longer: it would fill the memory or the disk of the phone. */
export async function* readUpTo(
  maxBytes: number,
  answer: AsyncIterable<Buffer>,
): AsyncGenerator<Buffer> {
  let size = 0;
  for await (const piece of answer) {
    size += piece.length;
    if (size > maxBytes) throw new Error(`The answer is larger than ${maxBytes / MEGABYTE} MB`);
    yield piece;
  }
}

/** A picture of the largest screen is far smaller. */
const MAX_ANSWER_BYTES = 64 * MEGABYTE;

/**
 * Sends a request on a connection of its own and hands the answer on as a stream. Redirects are not
 * followed: a secret in the headers must not go to another machine, and an action must not run twice.
 */
export async function openRequest<Result>(
  address: string,
  { method = 'GET', headers, body, timeoutMs }: RequestOptions,
  read: (answer: IncomingMessage) => Promise<Result>,
): Promise<Result> {
  // Loaded late: a server that only lists its tools answers sooner.
  const { request } = address.startsWith('https:')
    ? await import('node:https')
    : await import('node:http');
  const signal = AbortSignal.timeout(timeoutMs);
  try {
    const answer = await new Promise<IncomingMessage>((resolve, reject) => {
      const sent = request(address, { method, headers, agent: false, signal }, resolve);
      sent.on('error', reject);
      sent.end(body);
    });
    return await read(answer);
  } catch (error) {
    if (signal.aborted) throw new RequestTimeout(`No answer within ${timeoutMs / 1000} s`);
    throw error;
  }
}
