/*
 * Makes requests with the app's token and turns network failures, HTTP errors and the platform's
 * own codes into one form of answer. `call` does a single request and leaves judgement to its
 * caller; `send` builds on it, tries again while the failure may pass, and throws if the message
 * is not delivered. A refused token is dropped in `call`, so the next attempt asks for a token
 * afresh. Ids of delivered messages go into a bounded set that `hasSent` consults.
 */
import { randomUUID } from 'node:crypto';
import { delay } from '@tarn-code/core/utils/async/skippableDelay';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { boundedFetch } from '@tarn-code/core/utils/network/boundedFetch';
import type { FeishuConfig } from './feishuConfig.ts';
import { API_PATH, getIdKind, INVALID_TOKEN_CODES } from './platform.ts';
import { TenantToken, type TokenOptions } from './tenantToken.ts';

export interface CallOptions extends TokenOptions {
  body?: object;
  /** In place of a body. */
  upload?: Upload;
  timeoutMs?: number;
  maxBytes?: number;
}

export interface Upload {
  contentType: string;
  data: Uint8Array<ArrayBuffer>;
}

/**
 * `ok` needs both a successful HTTP status and the code 0 in the body, as a refusal can also come
 * with HTTP 200.
 */
export interface FeishuAnswer {
  ok: boolean;
  /** 0 when no answer came. */
  status: number;
  /** The member `data` of the answer. */
  data: unknown;
  /**
   * The unparsed body, for answers that are not JSON, such as files.
   */
  raw: Buffer;
  headers: Headers;
  /** For the log: "HTTP 400 {...}" */
  detail: string;
}

/** Calls of the platform, in the name of the app. */
export class FeishuApi {
  readonly token: TenantToken;
  /** The last messages of the bot. */
  private readonly sentIds = new Set<string>();
  private readonly origin: string;

  constructor(config: FeishuConfig, log: (text: string) => void) {
    this.origin = config.origin;
    this.token = new TenantToken(config, log);
  }

  /** Never fails. Nothing without a token. */
  async call(
    method: string,
    path: string,
    {
      body,
      upload,
      silent = false,
      timeoutMs = 15_000,
      maxBytes = MAX_ANSWER_BYTES,
    }: CallOptions = {},
  ): Promise<FeishuAnswer | undefined> {
    const token = await this.token.get({ silent });
    if (token === undefined) return undefined;
    const result = await boundedFetch(`${this.origin}${API_PATH}${path}`, {
      method,
      headers: {
        Authorization: `Bearer ${token}`,
        'Content-Type': upload?.contentType ?? 'application/json',
      },
      ...(upload && { body: upload.data }),
      ...(body && { body: JSON.stringify(body) }),
      timeoutMs,
      maxBytes,
    });
    // Status 0 stands for a request without a response, and `isPassing` counts it as worth another
    // try.
    if (result.kind !== 'response') {
      const detail = getErrorMessage(result.error);
      return { ...NO_ANSWER, detail };
    }
    const { headers, body: raw } = result;
    const isJson = /json/.test(headers.get('content-type') ?? '');
    const answer = isJson ? parseJson(raw.toString()) : undefined;
    // An answer without a code, such as a binary one, counts as code 0, so its HTTP status alone
    // decides.
    const code = readMember(answer, 'code') ?? 0;
    const isTokenRefused = result.status === 401 || INVALID_TOKEN_CODES.has(code);
    // A refused token can be reported by code under another status. With HTTP 400 and such a code,
    // callers and `detail` both see 401, and `send` tries again where a plain 400 would end it.
    const status = isTokenRefused ? 401 : result.status;
    if (isTokenRefused) this.token.drop();
    const detail = `HTTP ${status} ${isJson ? raw.toString().slice(0, 300) : ''}`.trim();
    const ok = result.ok && code === 0;
    // Some answers have no `data` member; then the whole parsed body is given.
    return { ok, status, data: readMember(answer, 'data') ?? answer, raw, headers, detail };
  }

  /**
   * Sends a message to a chat or a user, and gives its id. The platform takes each `uuid` once, so one that may
   * have arrived can be sent again.
   */
  async send(receiver: string, type: string, content: object): Promise<string> {
    const path = `/im/v1/messages?receive_id_type=${getIdKind(receiver)}`;
    const message = { receive_id: receiver, msg_type: type, content: JSON.stringify(content) };
    const body = { ...message, uuid: randomUUID() };
    // Has no end condition: each round returns, throws or waits. The last permitted attempt throws
    // before it would wait.
    for (let attempt = 1; ; attempt++) {
      const answer = await this.call('POST', path, { body });
      const id = answer?.ok ? readText(answer.data, 'message_id') : undefined;
      if (id) {
        this.noteSent(id);
        return id;
      }
      // The platform has accepted the request, so this is not tried again, though there is no id
      // by which the card could be changed later.
      if (answer?.ok) {
        throw new FeishuCardDeliveryError('Feishu card delivery returned no message id');
      }
      // A missing token gives no answer at all, which also counts as passing and is tried again.
      if (attempt === SEND_ATTEMPTS || !isPassing(answer)) {
        const detail = answer?.detail;
        const message = `Feishu card delivery failed: ${detail ?? 'no access token'}`;
        throw new FeishuCardDeliveryError(message, detail);
      }
      // Without a usable header the wait is the attempt number: 1 second, then 2. A header of 45
      // is cut to 30 seconds.
      const waitSeconds = Number(answer?.headers.get('x-ogw-ratelimit-reset')) || attempt;
      await delay(Math.min(waitSeconds, 30) * 1_000).promise;
    }
  }

  hasSent(messageId: string): boolean {
    return this.sentIds.has(messageId);
  }

  private noteSent(messageId: string): void {
    this.sentIds.add(messageId);
    // A set keeps the order of insertion, so its first entry is the oldest. The 1,001st id pushes
    // out the first, and `hasSent` then no longer knows that message.
    const [oldest = ''] = this.sentIds;
    if (this.sentIds.size > REMEMBERED_MESSAGES) this.sentIds.delete(oldest);
  }
}

/**
 * Thrown by `send` alone in this class's calls. `detail` is undefined when there was no token or
 * no message id; after a network failure it holds the error's text.
 */
export class FeishuCardDeliveryError extends Error {
  override readonly name = 'FeishuCardDeliveryError';
  /** "HTTP <status> <body>" of a refused request. */
  readonly detail: string | undefined;

  constructor(message: string, detail?: string) {
    super(message);
    this.detail = detail;
  }
}

/**
 * Other refusals, such as 400 or 403, would be the same on a repeat, so they fail at once. 401 is
 * included because `call` has dropped the token by then.
 */
function isPassing(answer: FeishuAnswer | undefined): boolean {
  const status = answer?.status ?? 0;
  return status === 0 || status === 401 || status === 429 || status >= 500;
}

const NO_ANSWER = {
  ok: false,
  status: 0,
  data: undefined,
  raw: Buffer.alloc(0),
  headers: new Headers(),
} as const;
const SEND_ATTEMPTS = 3;
const REMEMBERED_MESSAGES = 1_000;
/**
 * Used when a call gives no `maxBytes`: 4 MiB.
 */
const MAX_ANSWER_BYTES = 4 * 1024 * 1024;
