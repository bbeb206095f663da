/** Gets one page of the web, from exactly the servers that were judged. */
import { STATUS_CODES } from 'node:http';
import { filenameFromContentDisposition } from '../../files/content/downloadedContent.ts';
import { isLoopbackAddress } from '../../utils/network/addressRanges.ts';
import { boundedFetch, expectResponse } from '../../utils/network/boundedFetch.ts';
import { isPermittedRedirect } from '../../utils/network/fetchGuard.ts';
import {
  type NetworkTarget,
  type ResolveHost,
  resolveNetworkTarget,
} from '../../utils/network/networkTarget.ts';

export interface Redirect {
  originalUrl: string;
  redirectUrl: string;
  status: number;
}

/** What is told of a page beside its text. */
export interface FetchedEntry {
  finalUrl: string;
  status: number;
  statusText: string;
  contentType: string;
  /** What the server calls a file that it sends. */
  fileName?: string | undefined;
  byteLength: number;
}

export interface FetchedPage extends FetchedEntry {
  body: Buffer;
}

export type PageAnswer =
  { kind: 'page'; page: FetchedPage } | { kind: 'redirect'; redirect: Redirect };

export class PageError extends Error {
  override name = 'PageError';
}

const MAX_BODY_BYTES = 10 * 1024 * 1024;
const MAX_REDIRECTS = 5;
const TIMEOUT_MS = 30_000;

export interface PageRequestOptions {
  accept: string;
  signal: AbortSignal;
  resolve?: ResolveHost | undefined;
  /** Whether a rule of the user closes a place to which the page has moved. */
  isForbidden(url: string): boolean;
}

/** The page may be in a private network only when the first target was. */
export async function requestPage(
  first: NetworkTarget,
  options: PageRequestOptions,
): Promise<PageAnswer> {
  const limit = AbortSignal.timeout(TIMEOUT_MS);
  const signal = AbortSignal.any([options.signal, limit]);
  const policy = first.isPrivate ? 'any' : 'public';
  const originalUrl = first.url.href;
  let target = first;
  try {
    for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
      const answer = await requestOnce(target, options.accept, signal);
      if (answer.kind === 'page') return answer;
      const { status, location } = answer;
      const redirectUrl = new URL(location, target.url).href;
      if (!isPermittedRedirect(originalUrl, redirectUrl) || options.isForbidden(redirectUrl)) {
        return { kind: 'redirect', redirect: { originalUrl, redirectUrl, status } };
      }
      // Judged anew: the name may lead elsewhere by now.
      target = await resolveNetworkTarget(redirectUrl, policy, signal, options.resolve);
      if (leadsToThisMachine(target) && !leadsToThisMachine(first)) {
        throw new PageError('The page redirects to this machine.');
      }
    }
  } catch (error) {
    options.signal.throwIfAborted();
    if (!limit.aborted) throw error;
    throw new PageError(`The page did not arrive within ${TIMEOUT_MS / 1000} seconds.`);
  }
  throw new PageError(`The page redirects more than ${MAX_REDIRECTS} times.`);
}

/** A private network and this machine are two things: who allows the one has not allowed the other. */
function leadsToThisMachine({ addresses }: NetworkTarget): boolean {
  return addresses.some(({ address }) => isLoopbackAddress(address));
}

async function requestOnce(
  target: NetworkTarget,
  accept: string,
  signal: AbortSignal,
): Promise<
  { kind: 'page'; page: FetchedPage } | { kind: 'moved'; location: string; status: number }
> {
  const answer = await boundedFetch(target.url, {
    headers: { accept, 'user-agent': 'tarn-code' },
    timeoutMs: TIMEOUT_MS,
    maxBytes: MAX_BODY_BYTES,
    addresses: target.addresses,
    signal,
  });
  if (answer.kind === 'too-large') {
    throw new PageError(`The page is larger than ${MAX_BODY_BYTES / 1024 / 1024} MB.`);
  }
  const { status, statusText, headers, body } = expectResponse(answer);
  const location = status >= 300 && status < 400 ? headers.get('location') : null;
  if (location !== null) return { kind: 'moved', location, status };
  return {
    kind: 'page',
    page: {
      finalUrl: target.url.href,
      status,
      body,
      byteLength: body.length,
      // Both are any text that the server likes, and stand outside of what is marked as foreign.
      statusText: (statusText && STATUS_CODES[status]) ?? '',
      contentType: CONTENT_TYPE.exec(headers.get('content-type') ?? '')?.[0] ?? '',
      fileName: filenameFromContentDisposition(headers.get('content-disposition') ?? undefined),
    },
  };
}

const CONTENT_TYPE =
  /^\s*[\w.+-]{1,40}\/[\w.+-]{1,80}(?:\s*;\s*charset\s*=\s*["']?[\w.:-]{1,40}["']?)?/i;
