/*
 * Fetches the files of a release from the user's own source or, without one, from two fixed places
 * in turn. Small text files are read into memory and the archive is streamed to disk, each under
 * its own size limit. Nothing here judges the content: the digest is returned for the caller to
 * compare.
 */
import { createHash } from 'node:crypto';
import { open } from 'node:fs/promises';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { describeErrorCause, getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { networkFetch } from '@tarn-code/core/utils/network/dispatchers';
import { readBodyChunks, readBoundedBody } from '@tarn-code/core/utils/network/readBody';

const PRIMARY_BASE = 'https://download.lumeri.example/tarn-code/releases';
const GITHUB_BASE = 'https://github.example/tarn-code/tarn-code/releases/download';
/** Where the maker's releases lie, the nearer place first. */
export const RELEASE_BASES = [PRIMARY_BASE, GITHUB_BASE] as const;

const FETCH_TIMEOUT_MS = 15_000;
/**
 * At the full 300 MiB, ten minutes allow for about half a MiB per second.
 */
const ARCHIVE_TIMEOUT_MS = 10 * 60_000;
const DOWNLOAD_LIMIT_BYTES = 300 * 1024 * 1024;
const TEXT_LIMIT_BYTES = 64 * 1024;

/** Where the user wants releases to come from, or nothing. */
export function resolveUpdateBaseUrl(): string | undefined {
  // An empty value or one of blanks counts as not set, while an unusable one throws instead of
  // falling back to the built-in places.
  const value = process.env['TARN_UPDATE_BASE_URL']?.trim();
  if (!value) return undefined;
  // The raw text is checked because parsing hides things: a bare `#` at the end leaves `hash`
  // empty, and a blank in the path is encoded.
  const isPlain = /^https:\/\//i.test(value) && !/[?#\s]/.test(value) && URL.canParse(value);
  const url = isPlain ? new URL(value) : undefined;
  if (!url || url.username || url.password) {
    throw new Error(
      'TARN_UPDATE_BASE_URL must be an absolute HTTPS URL without credentials, query parameters, or a fragment.',
    );
  }
  return url.href.replace(/(?<!\/)\/+$/, '');
}

export type FetchOutcome = { response: Response } | { error: Error };

/** Never fails. */
export async function tryFetch(url: string, timeoutMs: number): Promise<FetchOutcome> {
  try {
    const response = await networkFetch(url, { signal: AbortSignal.timeout(timeoutMs) });
    if (response.ok) return { response };
    // The body of a refused answer is never read; cancelling it lets go of the connection.
    await response.body?.cancel();
    return { error: new Error(`HTTP ${response.status} ${response.statusText}`) };
  } catch (error) {
    // The message alone is "fetch failed".
    const message = describeErrorCause(Object(error).cause) ?? getErrorMessage(error);
    logger.debug(`Fetch failed for ${url}: ${message}`);
    return { error: new Error(message, { cause: error }) };
  }
}

/**
 * Leaving out `base` or passing undefined reads the environment here, so an unusable setting
 * throws before any request. With a named source there is one attempt, otherwise GitHub follows
 * when the first place fails.
 */
export async function downloadWithFallback(
  versionPath: string,
  filename: string,
  timeoutMs: number = FETCH_TIMEOUT_MS,
  base: string | undefined = resolveUpdateBaseUrl(),
): Promise<Response> {
  const fetchFrom = (from: string) => tryFetch(`${from}/${versionPath}/${filename}`, timeoutMs);
  const first = await fetchFrom(base ?? PRIMARY_BASE);
  if ('response' in first) return first.response;
  // A user who names a source wants no other one.
  if (base !== undefined) {
    throw new Error(
      `Failed to download ${filename} from TARN_UPDATE_BASE_URL: ${first.error.message}`,
    );
  }
  const second = await fetchFrom(GITHUB_BASE);
  if ('response' in second) return second.response;
  throw new Error(
    `Failed to download ${filename}: Kelvo (${first.error.message || 'unknown'}), GitHub (${second.error.message || 'unknown'})`,
  );
}

/** Which version a channel has reached. */
export async function fetchChannelVersion(channel: string, timeoutMs: number): Promise<string> {
  return (await downloadText(channel, 'VERSION', undefined, timeoutMs)).trim();
}

/** One of the small files. Nothing vouches for them yet, so the host may send anything. */
export async function downloadText(
  versionPath: string,
  filename: string,
  base?: string,
  timeoutMs?: number,
): Promise<string> {
  // An undefined `timeoutMs` or `base` triggers the defaults of `downloadWithFallback`.
  const response = await downloadWithFallback(versionPath, filename, timeoutMs, base);
  const tooLarge = () => new Error(`${filename} is too large`);
  return (await readBoundedBody(response, TEXT_LIMIT_BYTES, tooLarge)).toString('utf8');
}

/** Streams a file of the release to the disk and gives its SHA-256 digest. */
export async function downloadToFile(
  versionPath: string,
  filename: string,
  destination: string,
  base?: string,
  limit: number = DOWNLOAD_LIMIT_BYTES,
): Promise<string> {
  const response = await downloadWithFallback(versionPath, filename, ARCHIVE_TIMEOUT_MS, base);
  const { body, headers } = response;
  if (!body) throw new Error('Empty response body');
  // A missing header gives 0 and an unreadable one NaN. Neither is greater than the limit, so the
  // count during streaming decides.
  const contentLength = Number(headers.get('content-length') ?? 0);
  if (contentLength > limit) {
    await body.cancel();
    throw new Error(`Download too large: ${contentLength} bytes exceeds ${limit} limit`);
  }
  const hash = createHash('sha256');
  // `wx` fails if something already lies at the destination, so nothing is overwritten. Only the
  // owner may read or write the file.
  const file = await open(destination, 'wx', 0o600);
  try {
    const tooLarge = () => new Error(`Download exceeded ${limit} byte limit`);
    // The announced length may be absent or wrong, so the bytes that arrive are counted as well.
    for await (const chunk of readBodyChunks(response, limit, tooLarge)) {
      hash.update(chunk);
      // On an open handle `writeFile` continues at the current position, so the chunks follow one
      // another. Waiting for each keeps their order and stops them from piling up in memory.
      await file.writeFile(chunk);
    }
  } finally {
    // A failed download is closed but not deleted. `prepareRelease` puts the archive in the work
    // folder, which is removed after the update.
    await file.close();
  }
  return hash.digest('hex');
}

const logger = createDebugLogger('UPDATE');
