/*
 * Turns body, headers and query of a request into checked values. Bad input ends in one of two
 * ways: a client name or queue size throws a RequestError, which is answered with 400, while a
 * cursor or epoch is logged and then counts as not given. Rejected values that are logged pass
 * through safeLogValue first.
 */
import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import type { Request } from 'express';

/** A request that can't be understood. Thrown, it becomes the answer. */
export class RequestError extends ServeError {
  override readonly name = 'RequestError';

  /**
   * The `fields` join the body of the answer, but describeFailure lets them replace neither
   * `error` nor `code`.
   */
  constructor(message: string, code = 'invalid_request', fields: Record<string, unknown> = {}) {
    super(message, { status: 400, code, fields });
  }
}

export type ParsedBody = Readonly<Record<string, unknown>>;

/** The members of the body, and no others: a name like `constructor` finds nothing. */
export function safeBody({ body }: Pick<Request, 'body'>): ParsedBody {
  // Without a prototype, `toString` is undefined here unless the caller has sent it.
  const parsed: Record<string, unknown> = Object.create(null);
  if (!isRecord(body)) return parsed;
  for (const [name, value] of Object.entries(body)) {
    if (!PROTOTYPE_POLLUTION_KEYS.has(name)) parsed[name] = value;
  }
  return parsed;
}

/** A client's own name for itself. */
export function parseClientIdHeader({ headers }: Pick<Request, 'headers'>): string | undefined {
  const id = headers['x-tarn-client-id'];
  if (id === undefined || id === '') return undefined;
  // Node joins a repeated header with a comma and a space, which isClientId refuses.
  if (typeof id === 'string' && isClientId(id)) return id;
  throw new RequestError(
    '`X-Tarn-Client-Id` must be a non-empty token of 128 characters or fewer',
    'invalid_client_id',
  );
}

/**
 * createKeyExtractor asks this too, but there a bad name just counts as none.
 */
export function isClientId(id: string): boolean {
  return /^[A-Za-z0-9._:@-]{1,128}$/.test(id);
}

export function parseMaxQueuedQuery(
  given: unknown,
  log: (line: string) => void,
): number | undefined {
  if (given === undefined) return undefined;
  const reject = (reason: string, message: string) => {
    log(`rejected ?maxQueued ${safeLogValue(String(given))} (${reason})`);
    return new RequestError(message, 'invalid_max_queued');
  };
  // Refuses signs, `1e3`, the empty string, and the array that a repeated parameter may give.
  if (typeof given !== 'string' || !/^\d+$/.test(given)) {
    throw reject('not a decimal integer', '`maxQueued` must be a decimal integer');
  }
  const count = Number(given);
  const range = `[${MIN_QUEUED}, ${MAX_QUEUED}]`;
  // Both ends belong to the range: 16 and 4096 pass, 15 throws. Digits too many for a number
  // become Infinity, which is outside too.
  if (count >= MIN_QUEUED && count <= MAX_QUEUED) return count;
  throw reject(`outside ${range}`, `\`maxQueued\` must be in ${range}`);
}

/** A bad cursor counts as none: the client then gets what is new, and an answer all the same. */
export function parseLastEventId(
  given: unknown,
  log: (line: string) => void,
  prefix = '',
): number | undefined {
  if (typeof given !== 'string' || given === '') return undefined;
  // Number would round `9007199254740993` to `9007199254740992`, another event, so such a cursor
  // is refused.
  const reason = !/^\d+$/.test(given)
    ? 'not a decimal integer'
    : Number.isSafeInteger(Number(given))
      ? undefined
      : 'above the largest safe integer';
  if (reason === undefined) return Number(given);
  log(`${prefix}rejected Last-Event-ID ${safeLogValue(given)} (${reason})`);
  return undefined;
}

export function parseEventEpochHeader(
  given: unknown,
  log: (line: string) => void,
  prefix = '',
): string | undefined {
  if (typeof given !== 'string' || given === '') return undefined;
  if (/^[A-Za-z0-9_-]{1,64}$/.test(given)) return given;
  log(`${prefix}rejected X-Tarn-Event-Epoch ${safeLogValue(given)} (expected [A-Za-z0-9_-]{1,64})`);
  return undefined;
}

function safeLogValue(value: string): string {
  // Cut before it is quoted, so that the closing quote stays however long the value is.
  return JSON.stringify(sanitizeLine(value).slice(0, 80));
}

const PROTOTYPE_POLLUTION_KEYS: ReadonlySet<string> = new Set([
  '__proto__',
  'constructor',
  'prototype',
]);
const MIN_QUEUED = 16;
const MAX_QUEUED = 4_096;
