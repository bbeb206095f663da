/** Requests to the servers that have extensions. */
import { createWriteStream } from 'node:fs';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { createDispatcherFetch, getModelDispatcher } from '../../engine/transport/dispatchers.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { getResolvedProxyUrl } from '../../utils/network/proxy.ts';
import { redactUrlCredentials } from '../../utils/network/redactUrl.ts';

export interface DownloadOptions {
  accept?: string;
  /** The value of the authorization header. Only the server of the address gets it. */
  authorization?: string | undefined;
  /** For everything together. */
  timeoutMs?: number;
  signal?: AbortSignal | undefined;
}

const MAX_REDIRECTS = 5;
const MAX_PACKED_BYTES = 100 * 1024 * 1024;
const MAX_JSON_BYTES = 20 * 1024 * 1024;
const TIMEOUT_MS = 300_000;

export async function downloadFile(
  address: string,
  file: string,
  options: DownloadOptions = {},
): Promise<void> {
  await request(address, options, async (response, signal) => {
    if (!response.ok) throw new Error(`The server answered with status ${response.status}.`);
    await pipeline(readBody(response, MAX_PACKED_BYTES), createWriteStream(file), { signal });
  });
}

/** Nothing when there is no such document. */
export async function fetchJson(address: string, options: DownloadOptions = {}): Promise<unknown> {
  return request(address, { accept: 'application/json', ...options }, async response => {
    if (response.status === 404) return undefined;
    if (!response.ok) throw new Error(`The server answered with status ${response.status}.`);
    const chunks: Uint8Array[] = [];
    for await (const chunk of readBody(response, MAX_JSON_BYTES)) chunks.push(chunk);
    return JSON.parse(Buffer.concat(chunks).toString('utf8'));
  });
}

/** The limit of time covers the reading, too. */
async function request<Result>(
  address: string,
  { accept = '*/*', authorization, timeoutMs = TIMEOUT_MS, signal }: DownloadOptions,
  read: (response: Response, signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const limit = AbortSignal.timeout(timeoutMs);
  const either = signal ? AbortSignal.any([signal, limit]) : limit;
  const send = createDispatcherFetch(() => getModelDispatcher(getResolvedProxyUrl()));
  const first = new URL(address);
  try {
    let url = first;
    for (let redirects = 0; ; redirects++) {
      const headers: Record<string, string> = { accept, 'user-agent': 'tarn-code' };
      if (authorization && url.origin === first.origin) headers['authorization'] = authorization;
      const response = await send(url, { headers, redirect: 'manual', signal: either });
      const target = response.status >= 300 && response.status < 400;
      const location = target ? response.headers.get('location') : null;
      if (!location) return await read(response, either);
      await response.body?.cancel();
      if (redirects === MAX_REDIRECTS) throw new Error('There are too many redirects.');
      const next = new URL(location, url);
      if (next.protocol !== 'https:' && next.protocol !== url.protocol) {
        throw new Error('The server leads to an address that is not safe.');
      }
      url = next;
    }
  } catch (error) {
    signal?.throwIfAborted();
    const reason = limit.aborted ? `It took more than ${timeoutMs} ms.` : getErrorMessage(error);
    throw new Error(redactUrlCredentials(`Failed to download from ${address}: ${reason}`));
  }
}

async function* readBody(response: Response, maxBytes: number): AsyncGenerator<Uint8Array> {
  if (!response.body) return;
  let bytes = 0;
  for await (const chunk of Readable.fromWeb(
    response.body as import('node:stream/web').ReadableStream,
  )) {
    bytes += chunk.length;
    if (bytes > maxBytes) throw new Error(`It is larger than ${maxBytes} bytes.`);
    yield chunk;
  }
}
