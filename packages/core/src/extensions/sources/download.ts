/** Requests to the servers that have extensions. */
import { createWriteStream } from 'node:fs';
import { pipeline } from 'node:stream/promises';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { networkFetch } from '../../utils/network/dispatchers.ts';
import { readBodyChunks, readBoundedBody } from '../../utils/network/readBody.ts';
import { redactUrlCredentials } from '../../utils/network/redactUrl.ts';

export interface DownloadOptions {
  accept?: string;
  /** The value of the authorization header. Only the server of the address gets it. */
  authorization?: string | undefined;
  /** For everything together. */
  timeoutMs?: number;
  signal?: AbortSignal | undefined;
}

/**
 * These are 100 MiB for an archive and 20 MiB for a JSON document, handed to the readers of the
 * body as their limits.
 */
const MAX_PACKED_BYTES = 100 * 1024 * 1024;
const MAX_JSON_BYTES = 20 * 1024 * 1024;
const TIMEOUT_MS = 300_000;

export async function downloadFile(
  address: string,
  file: string,
  options: DownloadOptions = {},
): Promise<void> {
  // The status is checked before the file is opened, so an error page is never written as if it
  // were the archive.
  await request(address, options, async (response, signal) => {
    if (!response.ok) throw new Error(`The server answered with status ${response.status}.`);
    const chunks = readBodyChunks(response, MAX_PACKED_BYTES);
    await pipeline(chunks, createWriteStream(file), { signal });
  });
}

/** Nothing when there is no such document. */
export async function fetchJson(address: string, options: DownloadOptions = {}): Promise<unknown> {
  // The options come after the default, so a caller's own accept header wins.
  return request(address, { accept: 'application/json', ...options }, async response => {
    // Only 404 means that there is no document. Other failures throw, so a server in trouble is
    // not mistaken for an empty answer.
    if (response.status === 404) return undefined;
    if (!response.ok) throw new Error(`The server answered with status ${response.status}.`);
    return JSON.parse((await readBoundedBody(response, MAX_JSON_BYTES)).toString('utf8'));
  });
}

/** The limit of time covers the reading, too. */
async function request<Result>(
  address: string,
  { accept = '*/*', authorization, timeoutMs = TIMEOUT_MS, signal }: DownloadOptions,
  read: (response: Response, signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  // The clock starts before the request. The joined signal goes to both the fetch and the reader,
  // so either the caller or the limit can stop the transfer at any stage.
  const limit = AbortSignal.timeout(timeoutMs);
  const either = signal ? AbortSignal.any([signal, limit]) : limit;
  const headers = { accept, 'user-agent': 'tarn-code', ...(authorization && { authorization }) };
  try {
    // The await is needed: without it a failure while reading would leave the try block and miss
    // the message made below.
    return await read(await networkFetch(address, { headers, signal: either }), either);
  } catch (error) {
    // If the caller has stopped the request, his own reason is thrown unchanged and does not look
    // like a failed download.
    signal?.throwIfAborted();
    const reason = limit.aborted ? `It took more than ${timeoutMs} ms.` : getErrorMessage(error);
    // The whole message is cleaned and not just the address, since the reason may repeat the
    // address with its password.
    throw new Error(redactUrlCredentials(`Failed to download from ${address}: ${reason}`));
  }
}
