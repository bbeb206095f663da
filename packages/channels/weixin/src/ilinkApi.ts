/*
 * Makes the JSON calls of the iLink bot API. Each goes through `post`, which adds the headers and
 * the protocol version, and turns an HTTP failure into a `WeixinApiError`. An answer with HTTP 200
 * can still be a refusal, so most calls pass it on to `failWhenRefused` before they use it.
 * Sending a message and asking for an upload place are repeated after passing failures; a poll and
 * the typing calls get one attempt. No state is kept here: the caller holds the access and the
 * cursor, and hands them in.
 */
import { randomBytes } from 'node:crypto';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { boundedFetch, expectResponse } from '@tarn-code/core/utils/network/boundedFetch';
import { ILINK_PROTOCOL_VERSION, UPLOAD_IMAGE } from './platform.ts';
import { retryWithBackoff, WeixinApiError } from './retry.ts';

/** Where the bot of an account is reached, and what proves that it is ours. */
export interface BotAccess {
  baseUrl: string;
  token: string;
}

interface PostOptions {
  timeoutMs?: number;
  signal?: AbortSignal | undefined;
}

/**
 * Gives the parsed body as it came: a refusal inside an HTTP 200 answer is left for the caller to
 * find. `path` is joined to `baseUrl` without a separator, so the base has to come without a slash
 * at its end and the path with one at its start.
 */
export async function post(
  { baseUrl, token }: BotAccess,
  path: string,
  body: object,
  { timeoutMs = POLL_MS, signal }: PostOptions = {},
): Promise<unknown> {
  const response = expectResponse(
    await boundedFetch(baseUrl + path, {
      method: 'POST',
      headers: buildHeaders(token),
      body: JSON.stringify({ ...body, base_info: { channel_version: ILINK_PROTOCOL_VERSION } }),
      timeoutMs,
      maxBytes: 16 * 1024 * 1024,
      signal,
    }),
  );
  // Parsed before the status is looked at, since a failed answer may carry codes too, and
  // `isRetryableError` decides by them.
  const answer = parseJson(response.body.toString('utf8'));
  if (response.ok) return answer;
  const { ret, errcode, errmsg } = readOutcome(answer);
  // Without an `errmsg` the message ends after the status, as in "WeChat API error (HTTP 502)".
  // The codes still travel in the fields of the error.
  const details = errmsg ? `, ret=${ret}, errcode=${errcode}): ${errmsg}` : ')';
  const message = `WeChat API error (HTTP ${response.status}${details}`;
  throw new WeixinApiError(message, response.status, ret, errcode);
}

function buildHeaders(token: string): Record<string, string> {
  return {
    'Content-Type': 'application/json',
    'X-WECHAT-UIN': Buffer.from(`${randomBytes(4).readUInt32BE()}`).toString('base64'),
    'iLink-App-Id': 'bot',
    'iLink-App-ClientVersion': `${buildClientVersion(ILINK_PROTOCOL_VERSION)}`,
    AuthorizationType: 'ilink_bot_token',
    Authorization: `Bearer ${token}`,
  };
}

/** One byte for each number of the version. */
function buildClientVersion(version: string): number {
  // "1.0.0" gives (1 * 256 + 0) * 256 + 0 = 65536. A part above 255 would run into its neighbour,
  // and one that is no number would make the whole NaN.
  return version.split('.').reduce((sum, part) => sum * 256 + Number(part), 0);
}

export interface Updates {
  messages: unknown[];
  /** For the next poll. */
  cursor: string;
}

/** Waits for messages. That none have come in time is no failure. */
export async function getUpdates(
  access: BotAccess,
  cursor: string,
  signal: AbortSignal,
): Promise<Updates> {
  // This timer ends a quiet poll after 40 seconds. The request itself may take twice as long, so
  // that the timer comes first and `limit.aborted` can tell a quiet end from a broken connection.
  const limit = AbortSignal.timeout(POLL_MS);
  try {
    const answer = await post(
      access,
      '/ilink/bot/getupdates',
      { get_updates_buf: cursor },
      { timeoutMs: POLL_MS * 2, signal: AbortSignal.any([signal, limit]) },
    );
    failWhenRefused('getupdates', answer);
    const messages = readMember(answer, 'msgs');
    return {
      messages: Array.isArray(messages) ? messages : [],
      cursor: readText(answer, 'get_updates_buf') ?? cursor,
    };
  } catch (error) {
    // Looks at the signals and not at the error. The cursor goes back unchanged, so the next poll
    // asks from the same place.
    if (limit.aborted || signal.aborted) return { messages: [], cursor };
    throw error;
  }
}

/** The same record in each attempt: by its `client_id` the platform knows one that it has already. */
export async function sendMessage(access: BotAccess, msg: object): Promise<void> {
  await retryWithBackoff(async () => {
    const answer = await post(access, '/ilink/bot/sendmessage', { msg }, { timeoutMs: CALL_MS });
    // Inside the repeated action, so that a passing `errcode` in an HTTP 200 answer leads to
    // another attempt as well.
    failWhenRefused('sendMessage', answer);
  });
}

export interface Upload {
  to: string;
  fileKey: string;
  rawSize: number;
  rawMd5: string;
  encryptedSize: number;
  /** In hex. */
  aesKey: string;
}

/** The address for a picture, or the parameter that names it. */
export function getUploadUrl(access: BotAccess, upload: Upload): Promise<string> {
  const body = {
    filekey: upload.fileKey,
    media_type: UPLOAD_IMAGE,
    to_user_id: upload.to,
    rawsize: upload.rawSize,
    rawfilemd5: upload.rawMd5,
    filesize: upload.encryptedSize,
    no_need_thumb: true,
    aeskey: upload.aesKey,
  };
  return retryWithBackoff(async () => {
    const answer = await post(access, '/ilink/bot/getuploadurl', body, { timeoutMs: CALL_MS });
    failWhenRefused('getuploadurl', answer, describeOutcome(answer));
    // With `||` an empty address gives way to the parameter too. `uploadPicture` tells the two
    // apart by the "https:" at the start.
    const found = readText(answer, 'upload_full_url') || readText(answer, 'upload_param');
    if (found) return found;
    // Status 200 without codes counts as final for `isRetryableError`, so this is thrown at once
    // and not tried again.
    throw new WeixinApiError(`getuploadurl returned no URL: ${describeOutcome(answer)}`, 200);
  });
}

export async function getTypingTicket(
  access: BotAccess,
  userId: string,
  contextToken: string | undefined,
): Promise<string | undefined> {
  const body = { ilink_user_id: userId, context_token: contextToken };
  const answer = await post(access, '/ilink/bot/getconfig', body, { timeoutMs: CALL_MS });
  // A refusal is not thrown here: an answer without a ticket gives undefined, and the caller then
  // shows no indicator.
  return readText(answer, 'typing_ticket');
}

export async function sendTyping(
  access: BotAccess,
  typing: { ilink_user_id: string; typing_ticket: string; status: number },
): Promise<void> {
  const answer = await post(access, '/ilink/bot/sendtyping', typing, { timeoutMs: CALL_MS });
  failWhenRefused('sendtyping', answer);
}

/** The API refuses with a status of 200. */
function failWhenRefused(call: string, answer: unknown, description?: string): void {
  const { ret, errcode, errmsg = '' } = readOutcome(answer);
  // A code that is missing and one that is 0 both mean success.
  if (!ret && !errcode) return;
  const details = description ?? `ret=${ret ?? NONE} errcode=${errcode ?? NONE} ${errmsg}`.trim();
  throw new WeixinApiError(`${call} failed: ${details}`, 200, ret, errcode);
}

function describeOutcome(answer: unknown): string {
  const { ret = NONE, errcode = NONE, errmsg = NONE } = readOutcome(answer);
  return `ret=${ret} errcode=${errcode} errmsg=${errmsg}`;
}

function readOutcome(answer: unknown) {
  const [ret, errcode] = ['ret', 'errcode'].map(name => {
    const value = readMember(answer, name);
    // A code that comes as a string counts as missing.
    return typeof value === 'number' ? value : undefined;
  });
  return { ret, errcode, errmsg: readText(answer, 'errmsg') };
}

const NONE = '(none)';
const POLL_MS = 40_000;
const CALL_MS = 15_000;
