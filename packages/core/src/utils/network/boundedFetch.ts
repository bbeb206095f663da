/** For small documents of servers that the user need not trust. */

export interface BoundedFetchOptions {
  headers?: Readonly<Record<string, string>>;
  /** For everything together, redirects included. */
  timeoutMs: number;
  maxBytes: number;
  maxRedirects: number;
  signal?: AbortSignal;
}

export type BoundedFetchResult =
  | { kind: 'response'; status: number; headers: Headers; body: Uint8Array }
  | { kind: 'aborted' | 'timeout' | 'too-large' | 'too-many-redirects' | 'failed' };

/** Never fails: what went wrong is the result. */
export async function boundedFetch(
  address: string,
  options: BoundedFetchOptions,
): Promise<BoundedFetchResult> {
  const limit = AbortSignal.timeout(options.timeoutMs);
  const signal = options.signal ? AbortSignal.any([options.signal, limit]) : limit;
  try {
    return await follow(address, options, signal);
  } catch {
    if (options.signal?.aborted) return { kind: 'aborted' };
    return { kind: limit.aborted ? 'timeout' : 'failed' };
  }
}

async function follow(
  address: string,
  { headers: given = {}, maxBytes, maxRedirects }: BoundedFetchOptions,
  signal: AbortSignal,
): Promise<BoundedFetchResult> {
  let url = new URL(address);
  let headers = new Headers(given);
  for (let redirects = 0; ; redirects++) {
    const response = await fetch(url, { headers, signal, redirect: 'manual' });
    const target = REDIRECTS.includes(response.status) && response.headers.get('location');
    if (!target) return await readBody(response, maxBytes);
    await response.body?.cancel();
    if (redirects >= maxRedirects) return { kind: 'too-many-redirects' };
    const next = new URL(target, url);
    if (next.protocol !== 'http:' && next.protocol !== 'https:') return { kind: 'failed' };
    if (next.origin !== url.origin) headers = withoutCredentials(headers);
    url = next;
  }
}

const REDIRECTS = [301, 302, 303, 307, 308];

/** Keys travel under many names, so only what is known to be harmless goes to another server. */
function withoutCredentials(headers: Headers): Headers {
  return new Headers([...headers].filter(([name]) => HARMLESS_HEADERS.includes(name)));
}

const HARMLESS_HEADERS = ['accept', 'accept-language', 'user-agent'];

async function readBody(response: Response, maxBytes: number): Promise<BoundedFetchResult> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  const reader = response.body?.getReader();
  for (;;) {
    const { done, value } = (await reader?.read()) ?? { done: true };
    if (done || !value) break;
    size += value.byteLength;
    if (size > maxBytes) {
      await reader?.cancel();
      return { kind: 'too-large' };
    }
    chunks.push(value);
  }
  const { status, headers } = response;
  return { kind: 'response', status, headers, body: Buffer.concat(chunks) };
}
