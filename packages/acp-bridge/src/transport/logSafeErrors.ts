/** Errors as the agent gets them. Paths and texts of this process are not its business. */
import { inspect } from 'node:util';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readText } from '@tarn-code/core/utils/json/members';
import { ResponseError } from 'vscode-jsonrpc/node';
import { AcpRequestError } from '../errors/acpRequestError.ts';

/**
 * Gets the very object that `toJson` returns, so its size can be accounted for before it is sent.
 * It may throw; the answer goes out regardless.
 */
export type ReservePreparedResponse = (error: object) => void;

/** Whatever the operation throws is replaced by what the agent may know. */
export async function withLogSafeAcpError<Result>(
  operation: () => Result | Promise<Result>,
  reservePreparedResponse?: ReservePreparedResponse,
): Promise<Result> {
  try {
    // The `await` is needed: without it a rejected promise would leave the function past the
    // `catch`.
    return await operation();
  } catch (error) {
    throw toLogSafeError(error, reservePreparedResponse);
  }
}

/**
 * An `AcpRequestError` keeps its code and a few members of its data, but its message is replaced
 * by the fixed text for the code. Everything else becomes an internal error with its message,
 * shortened, as `details`. A thrown value without a message in text form, such as a plain string,
 * gets no data.
 */
function toLogSafeError(
  error: unknown,
  reservePreparedResponse: ReservePreparedResponse | undefined,
): LogSafeAcpRequestError {
  if (error instanceof AcpRequestError) {
    // A code that is NaN or infinite has no form in JSON, where it would become `null`.
    const code = Number.isFinite(error.code) ? error.code : INTERNAL_ERROR;
    const message = logSafeRequestErrorMessage(code);
    const data = logSafeRequestErrorData(error.data);
    return new LogSafeAcpRequestError(code, message, data, reservePreparedResponse);
  }
  const details = logSafeAcpErrorDetails(error);
  return new LogSafeAcpRequestError(
    INTERNAL_ERROR,
    logSafeRequestErrorMessage(INTERNAL_ERROR),
    details === undefined ? undefined : { details },
    reservePreparedResponse,
  );
}

/**
 * The one kind of error that `withLogSafeAcpError` throws. The library turns it into the answer
 * through `toJson`, which also hides the content from logs and tells the callback.
 */
export class LogSafeAcpRequestError extends ResponseError<unknown> {
  override readonly name = 'LogSafeAcpRequestError';
  /** Told of the answer right before it is sent. */
  readonly reservePreparedResponse: ReservePreparedResponse | undefined;

  constructor(
    code: number,
    message: string,
    data?: unknown,
    reservePreparedResponse?: ReservePreparedResponse,
  ) {
    super(code, message, data);
    // The library makes each error one of its own class.
    Object.setPrototypeOf(this, new.target.prototype);
    this.reservePreparedResponse = reservePreparedResponse;
  }

  override toJson(): ReturnType<ResponseError<unknown>['toJson']> {
    const error = super.toJson();
    // Taken from the finished answer, so that what is printed has the code that is sent.
    const printed = { code: error.code, payloadOmitted: true };
    // Defined this way the property is not enumerable and doesn't show up among the members of the
    // answer. It only changes what `inspect`, and with it `console.log`, prints.
    Object.defineProperty(error, inspect.custom, { value: () => printed });
    try {
      this.reservePreparedResponse?.(error);
    } catch {
      // The agent must get its answer even when there is no room for more.
    }
    return error;
  }
}

/**
 * Codes outside the table share one general text, so an error's own wording is not needed for
 * them.
 */
export function logSafeRequestErrorMessage(code: number): string {
  return MESSAGES.get(code) ?? 'ACP client request failed';
}

/**
 * Must stand above `MESSAGES`, which reads it while the module loads.
 */
const INTERNAL_ERROR = -32603;

const MESSAGES: ReadonlyMap<number, string> = new Map([
  [-32700, 'Parse error'],
  [-32600, 'Invalid request'],
  [-32601, 'Method not found'],
  [-32602, 'Invalid params'],
  [INTERNAL_ERROR, 'Internal error'],
  [-32000, 'Authentication required'],
  [-32002, 'Resource not found'],
]);

/**
 * Picks members by name instead of removing some, so a new member of the data stays here until it
 * is added. Without an `errorKind` in text form even a valid status or hint is dropped.
 */
export function logSafeRequestErrorData(data: unknown): object | undefined {
  if (!isRecord(data) || typeof data['errorKind'] !== 'string') return undefined;
  const { errorKind, status, hint } = data;
  return {
    errorKind: errorKind.slice(0, MAX_LOG_SAFE_ACP_ERROR_KIND_CHARS),
    ...(Number.isFinite(status) && { status }),
    ...(typeof hint === 'string' && { hint: cut(hint, MAX_LOG_SAFE_ACP_ERROR_HINT_CHARS) }),
  };
}

export function logSafeAcpErrorDetails(error: unknown): string | undefined {
  const message = readText(error, 'message');
  return message === undefined ? undefined : cut(message, MAX_LOG_SAFE_ACP_ERROR_DETAILS_CHARS);
}

/** One line about a queue that was too small; nothing for other failures. */
export function safeTransportFailureDetail(error: unknown): string | undefined {
  // Goes by the code and not by the class, so a plain object with the same members is described
  // too.
  if (!isRecord(error) || error['code'] !== 'ndjson_queue_limit_exceeded') return undefined;
  const { budget } = error;
  // Blanks, colons and line breaks are refused, as they would break up the line that is put
  // together below.
  const isName = typeof budget === 'string' && /^[\w.-]{1,64}$/.test(budget);
  const [required, available, cap] = ['requiredBytes', 'availableBytes', 'maxQueuedBytes'].map(
    name => {
      const value = error[name];
      // Fractions are rounded down and negative sizes become 0: 1.5 gives 1 and -3 gives 0. A
      // question mark means that there was no usable number.
      return typeof value === 'number' && Number.isFinite(value)
        ? Math.max(0, Math.floor(value))
        : '?';
    },
  );
  return `${isName ? budget : 'unknown'}:required=${required}:available=${available}:cap=${cap}`;
}

/**
 * The ellipsis comes on top, so a cut text has one character more than `length`.
 */
function cut(text: string, length: number): string {
  return text.length > length ? `${text.slice(0, length)}…` : text;
}

const MAX_LOG_SAFE_ACP_ERROR_DETAILS_CHARS = 500;
const MAX_LOG_SAFE_ACP_ERROR_KIND_CHARS = 64;
const MAX_LOG_SAFE_ACP_ERROR_HINT_CHARS = 500;
