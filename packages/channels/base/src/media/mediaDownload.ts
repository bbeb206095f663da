/** What people send in chats: fetched from the addresses that their platforms name, and looked at. */
import { boundedFetch, expectResponse } from '@tarn-code/core/utils/network/boundedFetch';
import { resolveNetworkTarget } from '@tarn-code/core/utils/network/networkTarget';

export interface DownloadedMedia {
  data: Buffer;
  fileName?: string;
}

/**
 * Fetches a file by an address that came with a message. Whoever wrote that message must not reach the
 * network of this machine by it, so each step of the way has to be public and encrypted.
 */
export async function downloadMedia(
  address: string,
  { maxBytes = MAX_DOWNLOAD_BYTES, signal }: { maxBytes?: number; signal?: AbortSignal } = {},
): Promise<DownloadedMedia> {
  let url = address;
  for (let step = 0; step <= MAX_REDIRECTS; step++) {
    if (!URL.canParse(url) || new URL(url).protocol !== 'https:') {
      throw new Error('unsafe media URL (only https is allowed)');
    }
    const { addresses } = await resolveNetworkTarget(url, 'public', signal).catch(error => {
      throw new Error(`unsafe media URL (${error instanceof Error ? error.message : error})`);
    });
    const options = { timeoutMs: DOWNLOAD_TIMEOUT_MS, maxBytes, addresses, signal };
    const { ok, status, headers, body } = expectResponse(await boundedFetch(url, options));
    const next = headers.get('location');
    if (ok) {
      const fileName = parseContentDispositionFileName(headers);
      return { data: body, ...(fileName && { fileName }) };
    }
    if (status < 300 || status >= 400 || !next) {
      throw new Error(`${new URL(url).host} refused the file: status ${status}`);
    }
    url = new URL(next, url).href;
  }
  throw new Error('The address of a file leads from one server to the next.');
}

export function parseContentDispositionFileName(headers: Pick<Headers, 'get'>): string | undefined {
  const header = headers.get('content-disposition') ?? '';
  // filename*=UTF-8''r%C3%A9sum%C3%A9.pdf
  const encoded = /filename\*=UTF-8''([^;\s]+)/i.exec(header)?.[1];
  if (encoded === undefined) return /filename="?([^";]+)/i.exec(header)?.[1];
  try {
    return decodeURIComponent(encoded);
  } catch {
    return encoded;
  }
}

/** By its first bytes: the names and headers of chats are often wrong. */
export function detectImageMime(data: Buffer): string {
  const starts = (text: string, offset = 0) =>
    data.subarray(offset, offset + text.length).equals(Buffer.from(text, 'latin1'));
  if (starts('\x89PNG')) return 'image/png';
  if (starts('GIF')) return 'image/gif';
  if (starts('RIFF') && starts('WEBP', 8)) return 'image/webp';
  return starts('\xff\xd8\xff') ? 'image/jpeg' : 'application/octet-stream';
}

const MAX_REDIRECTS = 3;
const DOWNLOAD_TIMEOUT_MS = 60_000;
const MAX_DOWNLOAD_BYTES = 20 * 1024 * 1024;
