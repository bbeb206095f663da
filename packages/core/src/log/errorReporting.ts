/*
 * Turns a failure and its context into one indented JSON text and logs it at error level for the
 * active session. The context is first shrunk to its shape, unless the caller has done so, and
 * credentials are masked last, in the finished text, so that the message, the stack and the
 * context are all covered.
 */
import { getErrorMessage } from '../utils/errors/errors.ts';
import { safeJsonStringify } from '../utils/json/safeJson.ts';
import { cutText } from '../utils/text/formatters.ts';
import { createDebugLogger } from './debugLogger.ts';
import { redactLogCredentials } from './logRedaction.ts';

/** Puts a failure with the circumstances that explain it into the debug log, and nowhere else. */
export async function reportError(
  error: unknown,
  baseMessage: string,
  context?: unknown,
  type = 'general',
  { contextAlreadySummarized = false }: { contextAlreadySummarized?: boolean } = {},
): Promise<void> {
  const contextSummary = contextAlreadySummarized ? context : summarize(context);
  const report = {
    error: describeError(error),
    ...(context !== undefined && { contextSummary }),
  };
  logger.error(`${baseMessage} [${type}]`, redactLogCredentials(safeJsonStringify(report, 2)));
}

const logger = createDebugLogger('ERROR_REPORT');

/**
 * The message and stack of an Error are not enumerable, so plain JSON would leave them out.
 */
function describeError(error: unknown): { message: string; stack?: string } {
  if (error instanceof Error) return { message: error.message, stack: error.stack };
  if (typeof error === 'object' && error !== null && 'message' in error) {
    return { message: String(error.message) };
  }
  return { message: getErrorMessage(error) };
}

/** Shows the shape of a value: whole conversations and files come along as context. */
function summarize(value: unknown, depth = 0): unknown {
  if (typeof value === 'string') {
    return value.length > MAX_TEXT ? `${cutText(value, MAX_TEXT)}… (${value.length})` : value;
  }
  if (typeof value !== 'object' || value === null) return value;
  // Strings and other primitives have returned above, so only containers are cut here. The limit
  // also ends the walk through an object that contains itself.
  if (depth === MAX_DEPTH) return Array.isArray(value) ? `[${value.length} items]` : '{…}';
  if (Array.isArray(value)) {
    // The end of a list is kept: of 9 items the last 5 are shown, after '(4 earlier items)'.
    const shown = value.slice(-MAX_ITEMS).map(item => summarize(item, depth + 1));
    const left = value.length - shown.length;
    return left > 0 ? [`(${left} earlier items)`, ...shown] : shown;
  }
  const entries = Object.entries(value).slice(0, MAX_MEMBERS);
  return Object.fromEntries(entries.map(([key, member]) => [key, summarize(member, depth + 1)]));
}

const MAX_TEXT = 200;
const MAX_DEPTH = 5;
const MAX_ITEMS = 5;
const MAX_MEMBERS = 30;
