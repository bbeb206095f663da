/*
 * Turns raw settings and environment variables into values the rest of the config can use without
 * checking them again. Each exported function stands alone and takes one setting; two of them ask
 * the environment first. They differ in how they treat bad input: some replace it quietly, the age
 * of recurring tasks is replaced with a message on stderr, and the span length and the session
 * turns end in a `FatalConfigError`. Lists share one helper that trims and removes repeats, and
 * the co-author switches share another.
 */
import { createDebugLogger } from '../log/debugLogger.ts';
import {
  DEFAULT_RECURRING_MAX_AGE_DAYS,
  normalizeRecurringMaxAge,
} from '../scheduling/boundTasks.ts';
import {
  DEFAULT_SENSITIVE_SPAN_ATTRIBUTE_MAX_LENGTH,
  isValidSensitiveSpanAttributeMaxLength,
  parseSensitiveSpanAttributeMaxLengthEnvValue,
  SENSITIVE_SPAN_ATTRIBUTE_MAX_LENGTH_LIMIT,
} from '../telemetry/sdk/sensitiveAttributeLength.ts';
import { FatalConfigError } from '../utils/errors/fatalErrors.ts';
import { writeStderrLineSafe } from '../utils/process/standardStreams.ts';

/** Whether commits and pull requests name the agent as a co-author. */
export interface GitCoAuthor {
  commit: boolean;
  pr: boolean;
}

/** Reads `general.gitCoAuthor`, which people write as one switch or as two. */
export function normalizeGitCoAuthor(value: unknown): GitCoAuthor {
  if (typeof value === 'boolean') return { commit: value, pr: value };
  // `typeof null` is also 'object', and reading a field of null would throw. With the empty object
  // both fields are undefined, which `readSwitch` takes as true.
  const fields: Partial<Record<keyof GitCoAuthor, unknown>> =
    typeof value === 'object' && value !== null ? value : {};
  return {
    commit: readSwitch('commit', fields.commit),
    pr: readSwitch('pr', fields.pr),
  };
}

export function normalizeConfigOutputFormat(
  value: string | undefined,
): 'text' | 'json' | 'stream-json' | undefined {
  // Missing and empty stay undefined, so a caller can tell "nothing chosen" from the fallback
  // 'text'. The comparison below is exact: 'JSON' becomes 'text'.
  if (!value) return undefined;
  return value === 'json' || value === 'stream-json' ? value : 'text';
}

export function normalizeModelFallbacks(models: readonly string[] | undefined): string[] {
  // The cut comes after cleaning, so blanks and repeats use up no place: ' a', 'a', '', 'b', 'c',
  // 'd' gives a, b, c.
  return distinctTexts(models).slice(0, MAX_MODEL_FALLBACKS);
}

export function normalizeDisabledToolList(value: unknown): string[] {
  return distinctTexts(value);
}

/** From the environment, else from the setting. */
export function resolveSensitiveSpanAttributeMaxLength(value: unknown): number {
  const variable = 'TARN_TELEMETRY_SENSITIVE_MAX_LENGTH';
  const ofEnvironment = parseSensitiveSpanAttributeMaxLengthEnvValue(
    variable,
    process.env[variable],
  );
  // A value from the environment wins before the setting is looked at; the setting is checked only
  // when there is none.
  if (ofEnvironment !== undefined) return ofEnvironment;
  if (value === undefined) return DEFAULT_SENSITIVE_SPAN_ATTRIBUTE_MAX_LENGTH;
  if (isValidSensitiveSpanAttributeMaxLength(value)) return value;
  throw new FatalConfigError(
    `Invalid telemetry.sensitiveSpanAttributeMaxLength: must be a positive integer no greater than ${SENSITIVE_SPAN_ATTRIBUTE_MAX_LENGTH_LIMIT}, got ${value}`,
  );
}

/** Days after which recurring tasks stop: from the environment, else from the setting. */
export function resolveCronRecurringMaxAgeDays(setting: unknown): number {
  const text = process.env[CRON_AGE_VARIABLE];
  // A blank variable counts as unset. `Number(' ')` would be 0, an accepted age that means no end
  // at all.
  const fromEnv = text !== undefined && text.trim() !== '';
  const days = fromEnv ? Number(text) : setting;
  // Zero passes on purpose of the range and comes back from `normalizeRecurringMaxAge` as
  // infinity. NaN, infinite and negative numbers go on to the message below.
  if (typeof days === 'number' && Number.isFinite(days) && days >= 0) {
    return normalizeRecurringMaxAge(days, DEFAULT_RECURRING_MAX_AGE_DAYS);
  }
  // An absent setting gets the default silently; any other unusable value, null included, is
  // reported first.
  if (days !== undefined) {
    const given = fromEnv ? `${CRON_AGE_VARIABLE}="${text}"` : `cronRecurringMaxAgeDays=${setting}`;
    writeStderrLineSafe(
      `${given} is invalid; recurring cron jobs will expire after the ${DEFAULT_RECURRING_MAX_AGE_DAYS}-day default.`,
    );
  }
  return DEFAULT_RECURRING_MAX_AGE_DAYS;
}

/** -1 means no limit. */
export function validateMaxSessionTurns(turns: number): number {
  // `isSafeInteger` also keeps out fractions, NaN and Infinity, which a bare comparison with 0
  // would not all do.
  if (turns === -1 || (Number.isSafeInteger(turns) && turns > 0)) return turns;
  throw new FatalConfigError(
    `The maximum of session turns must be a whole number above 0, or -1 for no limit; got ${turns}.`,
  );
}

/** The nearest depth that is allowed; nothing for what is no number. */
export function normalizeMaxSubagentDepth(depth: unknown): number | undefined {
  if (typeof depth !== 'number' || Number.isNaN(depth)) return undefined;
  // Cut to a whole number first, then moved into 1 to 5: 3.9 gives 3, 0.5 gives 0 and then 1, and
  // Infinity gives 5.
  return Math.min(MAX_SUBAGENT_DEPTH, Math.max(1, Math.trunc(depth)));
}

function readSwitch(field: keyof GitCoAuthor, value: unknown): boolean {
  // Only a missing switch is on by default. Null and other unexpected kinds are off, and of the
  // numbers only 1 is on.
  if (value === undefined) return true;
  if (typeof value === 'boolean') return value;
  if (typeof value === 'number') return value === 1;
  if (typeof value !== 'string') return false;
  const word = value.trim().toLowerCase();
  if (['true', 'yes', 'on', '1'].includes(word)) return true;
  // Known words for "off" pass silently; a word such as 'maybe' is also off, but leaves a warning
  // in the debug log.
  if (!['false', 'no', 'off', '0', 'disabled', ''].includes(word)) {
    debugLogger.warn(
      `Unrecognized string value for general.gitCoAuthor.${field}: ${JSON.stringify(value)}; treating as false. Accepted forms: true/yes/on/1, false/no/off/0/empty.`,
    );
  }
  return false;
}

/** Trimmed, without empty ones and repeats, in their first order. */
function distinctTexts(value: unknown): string[] {
  if (!Array.isArray(value)) return [];
  // Trimming has to come before the set, or ' a' and 'a' would count as two entries.
  const texts = value.filter(entry => typeof entry === 'string').map(entry => entry.trim());
  return [...new Set(texts)].filter(text => text !== '');
}

const MAX_MODEL_FALLBACKS = 3;
const MAX_SUBAGENT_DEPTH = 5;
const CRON_AGE_VARIABLE = 'TARN_CODE_CRON_MAX_AGE_DAYS';
const debugLogger = createDebugLogger('CONFIG');
