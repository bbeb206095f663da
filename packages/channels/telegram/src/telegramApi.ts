/*
 * Sends requests to the Telegram Bot API and turns every outcome other than success into a
 * TelegramError. Calls post JSON and return the result member of the answer, while downloads
 * return the bytes of a file. An error tells whether the request surely had no effect and how long
 * Telegram wants the caller to wait, so that a caller can decide on a retry. Texts from outside
 * pass through hideToken before they enter a message.
 */
import { hasNeverConnected } from '@tarn-code/channel-base/connection/neverConnected';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { type BoundedFetchResult, boundedFetch } from '@tarn-code/core/utils/network/boundedFetch';
import { sanitizeLogText } from '@tarn-code/core/utils/text/sanitizeText';

export interface CallOptions {
  timeoutMs?: number;
  signal?: AbortSignal | undefined;
}

/**
 * Methods of the Bot API. The token is a part of every address, so errors name the method and never the
 * address.
 */
export class TelegramApi {
  private readonly token: string;

  constructor(token: string) {
    this.token = token;
  }

  async call(
    method: string,
    params: object = {},
    { timeoutMs = CALL_TIMEOUT_MS, signal }: CallOptions = {},
  ): Promise<unknown> {
    const result = await boundedFetch(`${ORIGIN}/bot${this.token}/${method}`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(params),
      timeoutMs,
      maxBytes: MAX_ANSWER_BYTES,
      signal,
    });
    // No answer came at all, so there is no status to report.
    if (result.kind !== 'response') throw this.explain(method, result);
    const answer = parseJson(result.body.toString());
    // The ok member of the answer decides here, not the HTTP status.
    if (readMember(answer, 'ok') === true) return readMember(answer, 'result');
    // Telegram counts in seconds: 3 becomes 3,000 ms. Without a number the member is left out, and
    // the error's default of 0 applies.
    const seconds = readMember(readMember(answer, 'parameters'), 'retry_after');
    const description = readText(answer, 'description') ?? `status ${result.status}`;
    throw new TelegramError(`Telegram refused ${method}: ${this.hideToken(description)}`, {
      status: result.status,
      isUndelivered: true,
      ...(typeof seconds === 'number' && { retryAfterMs: seconds * 1_000 }),
    });
  }

  /** The content of a file that `getFile` has found. */
  async download(filePath: string, signal?: AbortSignal): Promise<Buffer> {
    const result = await boundedFetch(`${ORIGIN}/file/bot${this.token}/${filePath}`, {
      timeoutMs: DOWNLOAD_TIMEOUT_MS,
      maxBytes: MAX_FILE_BYTES,
      signal,
    });
    if (result.kind !== 'response') throw this.explain('the download of a file', result);
    // Files come without the JSON wrapping of the other methods, so here the HTTP status decides.
    if (result.ok) return result.body;
    throw new TelegramError(`Telegram refused the download of a file: status ${result.status}`, {
      status: result.status,
      isUndelivered: true,
    });
  }

  private explain(
    method: string,
    { kind, error }: Exclude<BoundedFetchResult, { kind: 'response' }>,
  ): TelegramError {
    // Only a connection that never came about proves that nothing happened. After a timeout
    // Telegram may have done what was asked, and a repeated call could do it twice.
    const isUndelivered = hasNeverConnected(error);
    const reason = isUndelivered
      ? 'there is no connection to Telegram'
      : this.hideToken(error.message);
    const text = kind === 'aborted' ? 'it was cancelled' : reason;
    return new TelegramError(`Telegram did not answer ${method}: ${text}`, { isUndelivered });
  }

  private hideToken(text: string): string {
    // The token is replaced first: in a text that was already altered or shortened it might no
    // longer be found whole.
    return sanitizeLogText(text.replaceAll(this.token, '[token]'), 300);
  }
}

interface TelegramFailure {
  /** Absent when there was no answer. */
  status?: number;
  /** What was asked for has not happened. Without an answer that can't be told. */
  isUndelivered: boolean;
  /**
   * Absent when Telegram named no wait.
   */
  retryAfterMs?: number;
}

export class TelegramError extends Error {
  override readonly name = 'TelegramError';
  readonly status: number | undefined;
  readonly isUndelivered: boolean;
  /**
   * 0 when no wait was named, so it can be used without a check for undefined.
   */
  readonly retryAfterMs: number;

  constructor(message: string, { status, isUndelivered, retryAfterMs = 0 }: TelegramFailure) {
    super(message);
    this.status = status;
    this.isUndelivered = isUndelivered;
    this.retryAfterMs = retryAfterMs;
  }
}

const ORIGIN = 'https://api.telegram.org';
const CALL_TIMEOUT_MS = 30_000;
const DOWNLOAD_TIMEOUT_MS = 60_000;
const MAX_ANSWER_BYTES = 16 * 1024 * 1024;
/**
 * Exported, so that other modules can hold a file against the same limit before they ask for it.
 */
export const MAX_FILE_BYTES = 10 * 1024 * 1024;
