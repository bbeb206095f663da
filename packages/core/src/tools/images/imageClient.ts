/** Asks an endpoint for a picture. Two forms of request and answer stand here, side by side. */
import { detectImageType, type ImageType } from '../../utils/files/imageTypes.ts';
import { isRecord } from '../../utils/json/isRecord.ts';
import { readMember } from '../../utils/json/members.ts';
import { boundedFetch, expectResponse } from '../../utils/network/boundedFetch.ts';
import { networkFetch } from '../../utils/network/dispatchers.ts';
import { isPrivateHost } from '../../utils/network/fetchGuard.ts';
import {
  type NetworkTarget,
  type ResolveHost,
  resolveNetworkTarget,
} from '../../utils/network/networkTarget.ts';
import { readBoundedBody } from '../../utils/network/readBody.ts';

/**
 * Base64 makes data a third larger, so a picture of 20 MiB takes about 26.7 MiB inside the JSON
 * and still fits under this limit.
 */
const MAX_ANSWER_BYTES = 30 * 1024 * 1024;
const MAX_PICTURE_BYTES = 20 * 1024 * 1024;
const TIMEOUT_MS = 180_000;

export interface ImageRequest {
  baseUrl: string;
  apiKey: string;
  model: string;
  prompt: string;
  signal: AbortSignal;
  resolve?: ResolveHost | undefined;
}

export interface GeneratedImage {
  bytes: Buffer;
  type: ImageType;
}

/**
 * Posts the prompt, finds the picture in the answer and either decodes it on the spot or downloads
 * it from the address found. The host and path of the base URL alone decide which form is spoken.
 * One deadline covers all steps together, so a slow first answer leaves less time for the
 * download.
 */
export async function generateImage(request: ImageRequest): Promise<GeneratedImage> {
  const limit = AbortSignal.timeout(TIMEOUT_MS);
  // The joined signal stops the work, but it cannot tell who stopped it. That is why `limit` is
  // kept apart for the catch below.
  const signal = AbortSignal.any([request.signal, limit]);
  try {
    const isMiniMax = isMiniMaxImageGenerationBaseUrl(request.baseUrl);
    const payload = await postRequest(
      isMiniMax ? toMiniMaxRequest(request) : toDefaultRequest(request),
      request,
      signal,
    );
    const url = findGeneratedImageUrl(payload);
    const found = isMiniMax
      ? findMiniMaxGeneratedImage(payload)
      : url && ({ kind: 'url', value: url } as const);
    // Some services report a failure with status 200.
    if (!found) throw new Error(formatImageGenerationError(200, payload));
    // The type can be stated without a look, as decodePngBase64Image throws for anything but a
    // PNG.
    if (found.kind === 'base64') {
      return { bytes: decodePngBase64Image(found.value), type: PNG };
    }
    const target = await validateResultUrl(found.value, signal, request.resolve);
    return await downloadImage(target, signal);
  } catch (error) {
    // The order matters: a stop by the caller goes on with its own reason, even when the time has
    // run out too. After that, any error past the deadline becomes the message about 180 seconds,
    // and the rest pass unchanged.
    request.signal.throwIfAborted();
    if (!limit.aborted) throw error;
    throw new Error(`The picture did not arrive within ${TIMEOUT_MS / 1_000} seconds.`);
  }
}

const PNG: ImageType = { mimeType: 'image/png', extension: 'png' };

interface WireRequest {
  url: string;
  body: object;
}

function toDefaultRequest({ baseUrl, model, prompt }: ImageRequest): WireRequest {
  const messages = [{ role: 'user', content: [{ text: prompt }] }];
  return { url: baseUrl, body: { model, input: { messages }, parameters: { n: 1 } } };
}

function toMiniMaxRequest({ baseUrl, model, prompt }: ImageRequest): WireRequest {
  // The path begins with a slash and so replaces that of the base: `/v1/` and
  // `/v1/image_generation` both lead to `/v1/image_generation` on the same host.
  const url = new URL(MINIMAX_PATH, baseUrl).href;
  return { url, body: { model, prompt, n: 1, response_format: 'url' } };
}

async function postRequest(
  { url, body }: WireRequest,
  { apiKey }: ImageRequest,
  signal: AbortSignal,
): Promise<unknown> {
  const response = await networkFetch(url, {
    method: 'POST',
    // The key must not follow to another place.
    redirect: 'error',
    headers: { authorization: `Bearer ${apiKey}`, 'content-type': 'application/json' },
    body: JSON.stringify(body),
    signal,
  });
  if (response.ok) return readJsonResponse(response, MAX_ANSWER_BYTES);
  // A refusal often has a body that is no JSON. It then counts as empty, so that the message still
  // tells the HTTP status instead of a parse error.
  const payload = await readJsonResponse(response, MAX_ANSWER_BYTES).catch(() => ({}));
  throw new Error(formatImageGenerationError(response.status, payload));
}

/** Only from the addresses that were judged. What is no picture is refused. */
export async function downloadImage(
  target: NetworkTarget,
  signal: AbortSignal,
): Promise<GeneratedImage> {
  const answer = await boundedFetch(target.url, {
    timeoutMs: TIMEOUT_MS,
    maxBytes: MAX_PICTURE_BYTES,
    addresses: target.addresses,
    signal,
  });
  const { ok, status, body } = expectResponse(answer);
  if (!ok) throw new Error(`The picture could not be loaded (HTTP ${status}).`);
  // The first bytes decide, not the content type that the server names.
  const type = detectImageType(body);
  if (!type) throw new Error('Image generation returned an address that leads to no picture.');
  return { bytes: body, type };
}

export async function readJsonResponse(response: Response, limit: number): Promise<unknown> {
  const bytes = await readBoundedBody(response, limit);
  // An empty body is no parse error. In a good answer it leads to "Image generation failed.",
  // since no picture is found in it.
  if (bytes.length === 0) return {};
  try {
    return JSON.parse(bytes.toString('utf8'));
  } catch {
    throw new Error(`Image generation endpoint returned malformed JSON (HTTP ${response.status}).`);
  }
}

/**
 * Reads the code and the message from the top of the payload, or else from `base_resp`. The checks
 * run from rate limit over access to moderation, and the first that fits wins: status 500 with the
 * code `Throttling` is told as a rate limit.
 */
export function formatImageGenerationError(status: number, payload: unknown): string {
  const base = readMember(payload, 'base_resp');
  const code = readStringOrNumber(payload, 'code') ?? readStringOrNumber(base, 'status_code') ?? '';
  const message =
    readStringOrNumber(payload, 'message') ?? readStringOrNumber(base, 'status_msg') ?? '';
  // Both are strings by now, so a code of 0 stays as "0" and only missing parts drop out. The code
  // 7 without a message gives " (7)".
  const suffix = [code, message].filter(Boolean).join(': ');
  const details = suffix && ` (${suffix})`;
  if (status === 429 || /throttl|rate.?limit/i.test(`${code} ${message}`)) {
    return `Image generation rate limit reached${details}.`;
  }
  if (status === 401 || status === 403 || /access|permission/i.test(code)) {
    return `Image generation access denied${details}. Check the API key, endpoint, and model access.`;
  }
  if (/DataInspectionFailed/i.test(code)) {
    const blocked = 'The image generation endpoint blocked the prompt during content moderation';
    return message ? `${blocked}: ${message}` : `${blocked}.`;
  }
  // With a status such as 200 the number would only mislead, so it is left out.
  const http = status >= 200 && status <= 299 ? '' : ` with HTTP ${status}`;
  return `Image generation failed${http}${details}.`;
}

/**
 * Gives the first image that is not blank, trimmed. A payload of another shape gives undefined,
 * because readList turns whatever is no list into an empty one.
 */
export function findGeneratedImageUrl(payload: unknown): string | undefined {
  for (const choice of readList(readMember(payload, 'output'), 'choices')) {
    for (const part of readList(readMember(choice, 'message'), 'content')) {
      const image = readMember(part, 'image');
      if (typeof image === 'string' && image.trim()) return image.trim();
    }
  }
  return undefined;
}

export function isMiniMaxImageGenerationBaseUrl(baseUrl: string): boolean {
  if (!URL.canParse(baseUrl)) return false;
  // The host has to match as a whole, so `api.minimax.io.evil.example` does not count. Slashes at
  // the end are dropped first; the lookbehind lets a match start only at the first slash of a run,
  // which keeps long runs cheap.
  const { hostname, pathname } = new URL(baseUrl);
  return (
    ['api.minimax.io', 'api.minimaxi.com'].includes(hostname) &&
    ['/v1', MINIMAX_PATH].includes(pathname.replace(/(?<!\/)\/+$/, ''))
  );
}

const MINIMAX_PATH = '/v1/image_generation';

export function findMiniMaxGeneratedImage(
  payload: unknown,
): { kind: 'url' | 'base64'; value: string } | undefined {
  const entry = readList(readMember(payload, 'data'), 'image_urls').find(
    candidate => typeof candidate === 'string' && candidate.trim() !== '',
  );
  if (typeof entry !== 'string') return undefined;
  const value = entry.trim();
  return { kind: /^https:\/\//i.test(value) ? 'url' : 'base64', value };
}

export function decodePngBase64Image(text: string): Buffer {
  // Buffer.from skips characters that are no base64 instead of throwing, so the check of the
  // decoded bytes is what refuses bad data.
  const bytes = Buffer.from(text.replace(/^data:image\/png;base64,/i, '').trim(), 'base64');
  if (detectImageType(bytes)?.mimeType === PNG.mimeType) return bytes;
  throw new Error('Image generation response did not contain a valid PNG image.');
}

/** The address comes from outside, so it may lead only to a public server. */
export async function validateResultUrl(
  text: string,
  signal?: AbortSignal,
  resolve?: ResolveHost,
): Promise<NetworkTarget> {
  if (!URL.canParse(text)) throw new Error('Image generation returned an invalid image URL.');
  const { protocol, username, password } = new URL(text);
  if (protocol !== 'https:' || username || password || isPrivateHost(text)) {
    throw new Error(UNSAFE_URL);
  }
  try {
    return await resolveNetworkTarget(text, 'public', signal, resolve);
  } catch (cause) {
    // A stop during the lookup must stay a stop and not be told as a bad address.
    signal?.throwIfAborted();
    throw new Error(UNSAFE_URL, { cause });
  }
}

const UNSAFE_URL = 'Image generation returned an image URL that is not a safe public HTTPS URL.';

/**
 * Tries the keys in turn and gives the first usable value as a trimmed string. Blank strings, NaN
 * and infinite numbers are passed over, while 0 counts and gives "0".
 */
export function readStringOrNumber(value: unknown, ...keys: string[]): string | undefined {
  if (!isRecord(value)) return undefined;
  for (const key of keys) {
    const member = value[key];
    if (typeof member === 'number' && Number.isFinite(member)) return String(member);
    if (typeof member === 'string' && member.trim()) return member.trim();
  }
  return undefined;
}

function readList(value: unknown, name: string): unknown[] {
  const list = readMember(value, name);
  return Array.isArray(list) ? list : [];
}
