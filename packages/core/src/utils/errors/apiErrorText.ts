// What a user reads when a provider refuses a request.
import { getRetryAfterDelayMs } from '../../engine/retry/retryDelay.ts';
import { redactLogCredentials } from '../../log/logRedaction.ts';
import { formatDuration } from '../text/formatters.ts';
import { sanitizeLine, sanitizeTerminalText } from '../text/sanitizeText.ts';
import { getErrorMessage, getErrorStatus, truncateStringifiedErrorMessage } from './errors.ts';

/** One line with the provider's own sentence, the HTTP status and what to do about it. */
export function parseAndFormatApiError(error: unknown, authType?: string): string {
  const text = getErrorMessage(error);
  // Whole and without its causes.
  const ownText = error instanceof Error ? error.message : text;
  if (isAlreadyFormatted(ownText)) {
    return redactLogCredentials(sanitizeTerminalText(ownText)).trimEnd();
  }

  const body = findInnermostBody(ownText);
  const status = getErrorStatus(error) ?? getErrorStatus({ status: body?.code });
  const message = toReadableLine(body?.message ?? text, status);
  const shown = status ? `${message.replace(/\.$/, '')} (HTTP ${status})` : message;
  if (status === 429) {
    const pause = getRetryAfterDelayMs(error) ?? 0;
    const hint = getRateLimitMessage(authType);
    // Some quotas come back tomorrow only, and a script can plan with that.
    const wait = pause < 60_000 ? A_MOMENT : formatDuration(pause, { hideTrailingZeros: true });
    return `${API_ERROR_PREFIX}${shown}] ${hint.replace(A_MOMENT, wait)}`;
  }
  const advice = status ? ADVICE.get(status) : undefined;
  return `${API_ERROR_PREFIX}${shown}${advice ? `. ${advice}` : ''}]`;
}

/** Begins every text that says that a quota or credit is used up. */
export const QUOTA_EXHAUSTED_PREFIX = 'Quota exhausted: ';

export const API_ERROR_PREFIX = '[API Error: ';

/** Whether a text has been formatted here before, so that it is not wrapped twice. */
export function isAlreadyFormatted(text: string): boolean {
  const trimmed = text.trimEnd();
  if (trimmed.startsWith(QUOTA_EXHAUSTED_PREFIX)) return true;
  if (!trimmed.startsWith(API_ERROR_PREFIX)) return false;
  return (
    trimmed.endsWith(']') ||
    RATE_LIMIT_HINTS.some(hint => trimmed.includes(hint.replace(`Wait ${A_MOMENT}`, '')))
  );
}

export function getRateLimitMessage(authType?: string): string {
  if (authType === 'vururi') return VURURI_HINT;
  return authType === 'vertex-ai' ? VERTEX_HINT : DEFAULT_HINT;
}

const A_MOMENT = 'a moment';
const VURURI_HINT = 'Wait a moment and try again, or ask for a higher limit for your Vururi key.';
const VERTEX_HINT = 'Wait a moment and try again, or raise the quota of your cloud project.';
const DEFAULT_HINT = 'Wait a moment and try again, or switch to another model.';
const RATE_LIMIT_HINTS = [VURURI_HINT, VERTEX_HINT, DEFAULT_HINT];

const ADVICE = new Map([
  [401, 'Check your API key or sign in again.'],
  [403, 'Check that your account may use this model.'],
]);

interface ErrorBody {
  message: string;
  code?: unknown;
}

/** Gateways wrap the answer of the service behind them as text, sometimes more than once. */
function findInnermostBody(text: string): ErrorBody | undefined {
  let found: ErrorBody | undefined;
  for (let depth = 0; depth < MAX_WRAPPINGS; depth++) {
    const body = readBody(found?.message ?? text);
    if (!body) break;
    found = { message: body.message, code: body.code ?? found?.code };
  }
  return found;
}

const MAX_WRAPPINGS = 5;

function readBody(text: string): ErrorBody | undefined {
  const start = text.indexOf('{');
  if (start < 0) return undefined;
  let body: unknown;
  try {
    body = JSON.parse(text.slice(start, text.lastIndexOf('}') + 1));
  } catch {
    return undefined;
  }
  const { error, message, detail, code } = toRecord(body);
  const inner = toRecord(error);
  const sentence = [inner['message'], error, message, detail].find(isText);
  return sentence === undefined ? undefined : { message: sentence, code: inner['code'] ?? code };
}

function toReadableLine(message: string, status: number | undefined): string {
  // A proxy in between answers with a page; its title says what is wrong.
  const title = /<title>([^<]+)<\/title>/i.exec(message)?.[1];
  // The title of a login page says nothing of a failure.
  const page =
    title && !(status && status >= 400) ? `A web page came as the answer: ${title}` : title;
  const line = redactLogCredentials(sanitizeLine(page ?? message));
  const withoutStatus = status && line.startsWith(`${status} `) ? line.slice(4) : line;
  return truncateStringifiedErrorMessage(withoutStatus) || 'unknown error';
}

function toRecord(value: unknown): Record<string, unknown> {
  return typeof value === 'object' && value !== null ? { ...value } : {};
}

function isText(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '';
}
