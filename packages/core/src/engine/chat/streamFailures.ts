/** What went wrong with a model's answer, told from errors of any shape. */

import type { ContextFileRow } from '../../memory/contextFiles/usageRows.ts';
import { SMALL_WINDOW } from '../../models/smallWindow.ts';
import { getErrorStatus, isAbortError } from '../../utils/errors/errors.ts';
import { parseJson } from '../../utils/json/parseJson.ts';
import { CompressionStatus } from '../compression/compressionStatus.ts';
import { getTransportCode } from '../retry/errorClassification.ts';

export interface StreamErrorClassification {
  kind: 'transport' | 'context_length' | 'payload_too_large' | 'aborted' | 'provider';
  /** Only with `transport`. */
  transportCode?: string;
}

/**
 * The order of the checks decides, since one error can fit several kinds: a status of 413 with a
 * text about the context length ends as `payload_too_large`. What fits nothing, even `undefined`,
 * is `provider`.
 */
export function classifyStreamError(error: unknown): StreamErrorClassification {
  if (isAbortError(error)) return { kind: 'aborted' };
  if (getRequestPayloadTooLargeInfo(error).isTooLarge) return { kind: 'payload_too_large' };
  if (getContextLengthExceededInfo(error).isExceeded) return { kind: 'context_length' };
  // A status means that the service did answer, so a broken connection in the cause no longer
  // makes the error a transport failure.
  const transportCode = getErrorStatus(error) === undefined ? getTransportCode(error) : undefined;
  return transportCode === undefined ? { kind: 'provider' } : { kind: 'transport', transportCode };
}

export interface ContextLengthInfo extends TokenCounts {
  isExceeded: boolean;
  /** Every text found in the error, one per line. */
  message: string;
}

/**
 * Both are missing when no known form fits. `actualTokens` alone is missing when the provider
 * names just its maximum.
 */
export interface TokenCounts {
  actualTokens?: number;
  limitTokens?: number;
}

export function getContextLengthExceededInfo(error: unknown): ContextLengthInfo {
  // The same text often turns up more than once, as in a message and in the body it quotes; the
  // set keeps the first. The texts stay apart for the patterns, so that a time-out in one doesn't
  // veto a match in another.
  const fragments = [...new Set(collectStrings(error, new Set()).filter(Boolean))];
  const message = fragments.join('\n');
  // "context deadline exceeded" and the like are time-outs.
  const isExceeded = fragments.some(
    text => matches(CONTEXT_LENGTH_PATTERNS, text) && !matches(TIMEOUT_PATTERNS, text),
  );
  // The figures are sought in the joined message, as they may stand in another text than the one
  // that matched. Without a match the spread of `false` adds no keys.
  return { isExceeded, message, ...(isExceeded && parseTokenCounts(message)) };
}

const CONTEXT_LENGTH_PATTERNS = [
  /context[ _]length[ _]exceeded/i,
  /maximum context length/i,
  /context window/i,
  // Of servers for models on one's own machine, and of some providers.
  /exceeds? (?:the )?(?:available )?context (?:size|limit)/i,
  /context length of only/i,
  /maximum prompt length/i,
  /exceeded model token limit/i,
  /range of input length should be/i,
  /(?:prompt|input) is too long/i,
  /exceeds .{0,100}maximum .{0,100}tokens/i,
];

const TIMEOUT_PATTERNS = [/timed out/i, /timeout/i, /deadline exceeded/i];

/** The figures that the provider names. */
export function parseTokenCounts(text: string): TokenCounts {
  // The order of the forms matters: "maximum context length is 32,768 tokens. However, you
  // requested 40,000 tokens" also fits the shorter form after it, which would lose the 40,000.
  for (const { pattern, actual, limit } of TOKEN_COUNT_FORMS) {
    const match = pattern.exec(text);
    if (!match) continue;
    return {
      ...(actual && { actualTokens: toInteger(match[actual]) }),
      limitTokens: toInteger(match[limit]),
    };
  }
  return {};
}

/** The first that fits counts. `actual` and `limit` name its groups. */
const TOKEN_COUNT_FORMS: ReadonlyArray<{ pattern: RegExp; actual?: number; limit: number }> = [
  { pattern: /(\d[\d,]{0,15})\s{0,5}tokens?\s{0,5}>\s*(\d[\d,]*)/i, actual: 1, limit: 2 },
  {
    pattern:
      /maximum context length is\s*(\d[\d,]*)\s*tokens?.{0,500}?(?:resulted in|requested|used)\s*(\d[\d,]*)\s*tokens?/is,
    actual: 2,
    limit: 1,
  },
  { pattern: /maximum context length is\s*(\d[\d,]*)\s*tokens?/i, limit: 1 },
  {
    pattern:
      /input\s+token\s+(?:count|length)\D{0,50}(\d[\d,]*).{0,50}?exceed.{0,50}?(?:maximum|limit)\D{0,100}(\d[\d,]*)/is,
    actual: 1,
    limit: 2,
  },
];

/**
 * Commas have to go first, because `parseInt` stops at them: "32,768" would become 32. An empty
 * text gives NaN.
 */
function toInteger(digits = ''): number {
  return Number.parseInt(digits.replaceAll(',', ''), 10);
}

/** All texts in a value, also those in JSON inside a text. Circles and failing getters do no harm. */
export function collectStrings(value: unknown, visited: Set<object>, depth = 0): string[] {
  if (depth > MAX_COLLECT_DEPTH || value === undefined || value === null) return [];
  // Each step down counts, also the one from a text into its JSON. Parsing makes new objects that
  // `visited` can't recognise, so there the depth is what sets a bound.
  const collect = (inner: unknown) => collectStrings(inner, visited, depth + 1);
  if (typeof value === 'string') return [value, ...collect(tryParseEmbeddedJson(value))];
  if (typeof value === 'number' || typeof value === 'boolean') return [String(value)];
  if (typeof value !== 'object' || visited.has(value)) return [];
  // Marked before its members are read, or a circle would come back here. An object that is
  // reachable by two ways gives its texts once.
  visited.add(value);
  // An error's `name`, `message` and `cause` are usually not enumerable, so `Object.values` would
  // miss them and they are read by key.
  const own = value instanceof Error ? ['name', 'message'].map(key => read(value, key)) : [];
  return [
    ...own.filter(text => typeof text === 'string').flatMap(collect),
    ...(value instanceof Error ? collect(read(value, 'cause')) : []),
    ...enumerableValues(value).flatMap(collect),
  ];
}

const MAX_COLLECT_DEPTH = 8;

export function tryParseEmbeddedJson(text: string): unknown {
  const trimmed = text.trim();
  const whole = /^[{[]/.test(trimmed) ? parseJson(trimmed) : undefined;
  if (whole !== undefined) return whole;
  // For JSON with words around it: 'one {"b":["two",3]}' is cut from the first opening brace to
  // the last closing one. An array is recognised just when the text starts with it.
  const start = trimmed.indexOf('{');
  const end = trimmed.lastIndexOf('}');
  return start >= 0 && end > start ? parseJson(trimmed.slice(start, end + 1)) : undefined;
}

export function enumerableValues(value: object): unknown[] {
  try {
    return Object.values(value);
  } catch {
    // `Object.values` runs the getters, and one that throws loses the whole list.
    return readableValues(value);
  }
}

/** One getter that fails must not hide the other members. */
function readableValues(value: object): unknown[] {
  try {
    // Descriptors give the stored values without running a getter. Accessors are left out here,
    // even those that would work.
    return Object.values(Object.getOwnPropertyDescriptors(value))
      .filter(descriptor => descriptor.enumerable && 'value' in descriptor)
      .map(descriptor => descriptor.value);
  } catch {
    return [];
  }
}

export interface PayloadSizeInfo {
  isTooLarge: boolean;
  message: string;
  status?: number;
}

export function getRequestPayloadTooLargeInfo(error: unknown): PayloadSizeInfo {
  if (typeof error !== 'object' || error === null) {
    // A bare text is handed back but not judged, even if it reads "Payload too large".
    return { isTooLarge: false, message: typeof error === 'string' ? error : '' };
  }
  const message = read(error, 'message');
  // The patterns see this outermost text alone, whereas the status may come from a cause.
  const text = typeof message === 'string' ? message : toText(error);
  const status = findStatus(error);
  return {
    isTooLarge: status === 413 || matches(PAYLOAD_TOO_LARGE_PATTERNS, text),
    message: text,
    ...(status !== undefined && { status }),
  };
}

const PAYLOAD_TOO_LARGE_PATTERNS = [
  /entity too large/i,
  /payload too large/i,
  /request body .{0,100}too large/i,
];

/** The first HTTP status in a chain of causes. */
export function findStatus(error: unknown): number | undefined {
  let link = error;
  // Looks at the error and up to five causes below it; the bound also ends a chain that leads back
  // to itself. The outermost status wins, so a 502 hides a 413 in its cause.
  for (let depth = 0; depth <= MAX_CAUSE_DEPTH; depth++) {
    if (typeof link !== 'object' || link === null) return undefined;
    const status = getErrorStatus(link);
    if (status !== undefined) return status;
    link = read(link, 'cause');
  }
  return undefined;
}

const MAX_CAUSE_DEPTH = 5;

/** Says why a prompt is not sent that is still too large after compression. */
export function getHardRescueFailureMessage(
  effectivePromptTokens: number,
  hardLimit: number,
  compression: { compressionStatus: number; newTokenCount: number },
  estimatedTokensAfter: number,
  largestContextFile?: ContextFileRow,
): string {
  const { compressionStatus, newTokenCount } = compression;
  const isCompressed = compressionStatus === CompressionStatus.COMPRESSED;
  // The new count holds only if the compression took place; otherwise the prompt is as large as
  // before. The larger of that and the estimate is named: 600 and 550 give 600.
  const tokens = Math.max(
    isCompressed ? newTokenCount : effectivePromptTokens,
    estimatedTokensAfter,
  );
  const names = Object.entries(CompressionStatus);
  // A status without a name is shown as its number, such as 99.
  const name = names.find(([, status]) => status === compressionStatus)?.[0] ?? compressionStatus;
  return `Context is too large to send safely after automatic compression. Estimated prompt tokens: ${tokens}; hard limit: ${hardLimit}; compression status: ${name}. ${adviseAgainstExcess(hardLimit, largestContextFile)}`;
}

function adviseAgainstExcess(hardLimit: number, file: ContextFileRow | undefined): string {
  // Comes before the advice on small windows, since shortening such a file helps there too. With a
  // limit of 80,000 a file must have more than 40,000 tokens; exactly half is not enough.
  if (file && file.tokens > hardLimit / 2) {
    return `About ${file.tokens} tokens of every request are the text of ${file.path}. Shorten that file, and let it name others that are read when they are needed.`;
  }
  if (hardLimit < SMALL_WINDOW) return SMALL_WINDOW_ADVICE;
  return 'Start a new session or reduce the resumed history before continuing.';
}

const SMALL_WINDOW_ADVICE =
  'The window of this model is too small for its instructions, the tools and what they read, and a new session would not help. Choose another model, or let its server offer a larger window and set contextWindowSize for it.';

/**
 * The patterns are shared between calls and must stay without the `g` flag, with which `test`
 * would remember a position and skip matches the next time.
 */
function matches(patterns: readonly RegExp[], text: string): boolean {
  return patterns.some(pattern => pattern.test(text));
}

/**
 * Getters and proxies can throw. A member that can't be read counts as missing, so that examining
 * an error doesn't raise another.
 */
function read(value: object, key: string): unknown {
  try {
    return Reflect.get(value, key);
  } catch {
    return undefined;
  }
}

function toText(value: unknown): string {
  try {
    // Throws for an object without a prototype or with a failing `toString`.
    return String(value);
  } catch {
    return '';
  }
}
