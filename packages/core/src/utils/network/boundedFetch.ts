/** A request whose whole answer is wanted: within a time, up to a size. */
import type { LookupFunction } from 'node:net';
import { normalizeError } from '../errors/errors.ts';
import { createDispatcherFetch, getOrCreateMcpDispatcher } from './dispatchers.ts';
import { loadHttpClient } from './httpClient.ts';
import { NetworkError } from './networkError.ts';
import type { ResolvedAddress } from './networkTarget.ts';
import { findProxy } from './proxy.ts';
import { ResponseSizeLimitError, readBodyStart, readBoundedBody } from './readBody.ts';

export interface BoundedFetchOptions {
  /** GET when nothing is said. */
  method?: string;
  headers?: Readonly<Record<string, string>>;
  body?: string | Uint8Array<ArrayBuffer>;
  /** For everything together, redirects included. Servers that hold back their answer may take minutes. */
  timeoutMs: number;
  maxBytes: number;
  /** The beginning of a longer answer will do. */
  isAnswerCut?: boolean;
  /** None when nothing is said: then the answer that leads elsewhere is the response. */
  maxRedirects?: number;
  /**
   * Connects to these alone, whatever the name of the host leads to by now. A proxy on the way finds its
   * own addresses.
   */
  addresses?: readonly ResolvedAddress[];
  signal?: AbortSignal | undefined;
}

export interface BoundedResponse {
  kind: 'response';
  ok: boolean;
  status: number;
  statusText: string;
  headers: Headers;
  body: Buffer;
}

export type BoundedFetchResult =
  BoundedResponse | { kind: 'aborted' | 'timeout' | 'too-large' | 'failed'; error: Error };

/** Never fails: what went wrong is the result. Its error names the host, and neither path nor query. */
export async function boundedFetch(
  address: string | URL,
  options: BoundedFetchOptions,
): Promise<BoundedFetchResult> {
  const { timeoutMs, signal } = options;
  // The time is the server's: a short one would be over before the client has been loaded.
  await loadHttpClient();
  const limit = AbortSignal.timeout(timeoutMs);
  try {
    return await send(address, options, signal ? AbortSignal.any([signal, limit]) : limit);
  } catch (cause) {
    const error = normalizeError(cause);
    if (signal?.aborted) return { kind: 'aborted', error };
    if (error instanceof ResponseSizeLimitError) return { kind: 'too-large', error };
    if (!limit.aborted) return { kind: 'failed', error };
    const message = `${new URL(address).host} did not answer within ${timeoutMs / 1000} seconds.`;
    return { kind: 'timeout', error: new NetworkError(message) };
  }
}

/** For callers to whom each failure is one. */
export function expectResponse(result: BoundedFetchResult): BoundedResponse {
  if (result.kind === 'response') return result;
  throw result.error;
}

async function send(
  address: string | URL,
  options: BoundedFetchOptions,
  signal: AbortSignal,
): Promise<BoundedResponse> {
  const { method = 'GET', headers, body = null, maxBytes, maxRedirects, addresses } = options;
  const isPinned = addresses !== undefined && findProxy(address) === undefined;
  const own = isPinned ? await createPinnedDispatcher(addresses) : undefined;
  const getDispatcher = async () => own ?? (await getOrCreateMcpDispatcher());
  const fetch = createDispatcherFetch(getDispatcher, maxRedirects);
  try {
    const response = await fetch(address, {
      method,
      ...(headers && { headers }),
      body,
      signal,
      redirect: maxRedirects === undefined ? 'manual' : 'follow',
    });
    const { ok, status, statusText, headers: received } = response;
    const read = options.isAnswerCut ? readBodyStart : readBoundedBody;
    const content = await read(response, maxBytes);
    return { kind: 'response', ok, status, statusText, headers: received, body: content };
  } finally {
    // Also ends what is still on its way.
    own?.destroy().catch(() => {});
  }
}

async function createPinnedDispatcher(addresses: readonly ResolvedAddress[]) {
  const { Agent } = await loadHttpClient();
  return new Agent({
    headersTimeout: 0,
    bodyTimeout: 0,
    connect: { lookup: answerWith(addresses) },
  });
}

/** A look-up of names that always gives the addresses which were judged. */
export function answerWith(addresses: readonly ResolvedAddress[]): LookupFunction {
  return (host, { all }, callback) => {
    const [first] = addresses;
    if (!first) callback(new Error(`The name ${host} can't be resolved.`), '');
    else if (all) callback(null, [...addresses]);
    else callback(null, first.address, first.family);
  };
}
