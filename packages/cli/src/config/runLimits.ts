/*
 * Turns the limits that flags and settings give into numbers, or throws an error that names the
 * value it refuses. For time, tool calls and subagent depth, a flag that is given wins and the
 * setting is not looked at. The resolvers pick the source, the validators hold the ranges, and
 * `named` joins the two by putting the source before a validator's message. Where a limit can be
 * switched off, -1 is let through before the range is checked.
 */
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { CliArgs } from './options/parseArguments.ts';
import type { Settings } from './settingsSchema/settingsSchema.ts';

/** -1 means no limit, here and wherever a limit says so. */
const UNLIMITED = -1;

export function resolveMaxWallTimeSeconds(
  argv: Pick<CliArgs, 'maxWallTime'>,
  settings: Settings,
): number {
  const { maxWallTime } = argv;
  if (maxWallTime !== undefined && maxWallTime !== null) {
    // The flag may come as a number too, so -1 becomes "-1" before it is parsed.
    return named('--max-wall-time', () => parseDurationSeconds(String(maxWallTime)));
  }
  const setting: unknown = settings.model?.maxWallTimeSeconds;
  // A setting of another type, such as the text "60", counts as not set and raises no error.
  if (typeof setting !== 'number') return UNLIMITED;
  return named('settings.json', () => validateMaxWallTimeSetting(setting));
}

export function resolveMaxToolCalls(
  argv: Pick<CliArgs, 'maxToolCalls'>,
  settings: Settings,
): number {
  const { maxToolCalls } = argv;
  if (maxToolCalls !== undefined && maxToolCalls !== null) {
    return named('--max-tool-calls', () => validateMaxToolCalls(maxToolCalls));
  }
  const setting: unknown = settings.model?.maxToolCalls;
  if (typeof setting !== 'number') return UNLIMITED;
  return named('settings.json', () => validateMaxToolCalls(setting));
}

/**
 * The range applies to the flag. A setting is handed on as it is, and undefined means that neither
 * was given.
 */
export function resolveMaxSubagentDepth(
  argv: Pick<CliArgs, 'maxSubagentDepth'>,
  settings: Settings,
): number | undefined {
  const { maxSubagentDepth: depth } = argv;
  if (depth === undefined || depth === null) return settings.model?.maxSubagentDepth;
  if (Number.isInteger(depth) && depth >= 1 && depth <= MAX_SUBAGENT_DEPTH) return depth;
  throw new Error(
    `--max-subagent-depth must be an integer between 1 and ${MAX_SUBAGENT_DEPTH}; got ${depth}.`,
  );
}

export function resolveGoalCheckpointTimeoutSeconds(settings: Settings): number | undefined {
  const setting: unknown = settings.model?.goalCheckpointTimeoutSeconds;
  // Only a missing setting is let pass: unlike with time and tool calls, the text "60" goes on to
  // the validator and is refused.
  if (setting === undefined) return undefined;
  return named('settings.json', () => validateGoalCheckpointTimeoutSeconds(setting));
}

/** Reads "90", "90s", "5m", "1h30m" or "1.5h"; -1 for no limit. */
export function parseDurationSeconds(text: string): number {
  const given = text.trim().toLowerCase();
  // Has to come before the pattern, which knows no sign.
  if (given === String(UNLIMITED)) return UNLIMITED;
  // A user who writes "1h30" means minutes, and would get seconds.
  const parts = DURATION.exec(/^[\d.]+$/.test(given) ? `${given}s` : given);
  // All parts of the pattern are optional, so it matches an empty text too, which is why that is
  // tested apart.
  if (!parts || given === '') {
    throw new Error(`"${text}" is not a duration. Write it like 90, 90s, 5m, 1h30m or 1.5h.`);
  }
  // A unit that was not written is undefined and becomes 0: "1h30m" gives 1 × 3600 + 30 × 60 + 0 =
  // 5400.
  const [, hours = 0, minutes = 0, seconds = 0] = parts;
  const total = Number(hours) * 3_600 + Number(minutes) * 60 + Number(seconds);
  if (total < MIN_WALL_TIME_SECONDS) {
    throw new Error(
      `"${text}" is below the ${MIN_WALL_TIME_SECONDS}s minimum. Use -1 for no limit.`,
    );
  }
  if (total > MAX_WALL_TIME_SECONDS) {
    throw new Error(`"${text}" ${EXCEEDS_WALL_TIME}`);
  }
  return total;
}

export function validateMaxWallTimeSetting(value: number): number {
  const name = 'model.maxWallTimeSeconds';
  if (value === UNLIMITED) return value;
  // NaN would slip through the comparisons below, since each of them is false for it.
  if (!Number.isFinite(value)) throw new Error(`${name} must be a finite number; got ${value}.`);
  // Comes before the check of the minimum, so that 0 gets the hint about -1, while 0.5 is told
  // about the minimum.
  if (value <= 0) {
    throw new Error(
      `${name} must be > 0 (or -1 for unlimited); got ${value}. Use -1 to disable, not 0.`,
    );
  }
  if (value < MIN_WALL_TIME_SECONDS) {
    throw new Error(
      `${name} ${value} is below the ${MIN_WALL_TIME_SECONDS}s minimum. Sub-second budgets fire before any model round-trip can complete.`,
    );
  }
  if (value > MAX_WALL_TIME_SECONDS) throw new Error(`${name} ${value} ${EXCEEDS_WALL_TIME}`);
  return value;
}

export function validateMaxToolCalls(value: number): number {
  if (value === UNLIMITED) return value;
  if (!Number.isFinite(value)) {
    throw new Error(`maxToolCalls must be a finite number; got ${value}.`);
  }
  if (!Number.isInteger(value)) {
    throw new Error(`maxToolCalls must be an integer (or -1 for unlimited); got ${value}.`);
  }
  // 0 passes, and so does the ceiling of 1000000 itself.
  if (value < 0) {
    throw new Error(
      `maxToolCalls must be >= 0 (or -1 for unlimited); got ${value}. Use -1 to disable, not a negative number.`,
    );
  }
  if (value > MAX_TOOL_CALLS) {
    throw new Error(
      `maxToolCalls ${value} exceeds the supported ceiling (${MAX_TOOL_CALLS}). Likely a typo — use a smaller value or -1 for unlimited.`,
    );
  }
  return value;
}

/**
 * Takes any type, so a value that is not a number is refused here. Unlike for tool calls, 0 is
 * refused as well.
 */
export function validateGoalTokenBudget(value: unknown): number {
  const name = 'model.goalTokenBudget';
  if (value === UNLIMITED) return UNLIMITED;
  if (typeof value !== 'number' || !Number.isFinite(value)) {
    throw new Error(`${name} must be a finite number; got ${value}.`);
  }
  if (!Number.isInteger(value)) {
    throw new Error(`${name} must be an integer (or -1 for unlimited); got ${value}.`);
  }
  if (value <= 0) {
    throw new Error(
      `${name} must be > 0 (or -1 for unlimited); got ${value}. Use -1 to disable, not 0.`,
    );
  }
  if (value > MAX_GOAL_TOKENS) {
    throw new Error(
      `${name} ${value} exceeds the supported ceiling (${MAX_GOAL_TOKENS}). Use a smaller value or -1 for unlimited.`,
    );
  }
  return value;
}

export function validateGoalCheckpointTimeoutSeconds(value: unknown): number {
  const name = 'model.goalCheckpointTimeoutSeconds';
  if (typeof value !== 'number' || !Number.isFinite(value)) {
    throw new Error(`${name} must be a finite number; got ${value}.`);
  }
  if (!Number.isInteger(value)) {
    throw new Error(`${name} must be an integer number of seconds; got ${value}.`);
  }
  // There is no "unlimited" here: -1 fails like any other value below 1.
  if (value < 1) {
    throw new Error(`${name} must be at least 1; got ${value}. Unset it to use the default.`);
  }
  if (value > MAX_GOAL_CHECKPOINT_SECONDS) {
    throw new Error(
      `${name} ${value} exceeds the supported ceiling (${MAX_GOAL_CHECKPOINT_SECONDS}s, the default stream lifetime cap, past which the stream guard rather than this setting ends the call). This ceiling is fixed; raising TARN_STREAM_MAX_LIFETIME_MS does not lift it.`,
    );
  }
  return value;
}

/** Says where a refused value came from. */
function named<T>(source: string, resolve: () => T): T {
  try {
    return resolve();
  } catch (error) {
    // Only the message is carried over, not the class of the first error.
    throw new Error(`${source}: ${getErrorMessage(error)}`);
  }
}

/**
 * The group for the decimals does not capture. Each number thus yields one group, and hours,
 * minutes and seconds stay groups 1 to 3.
 */
const NUMBER = '(\\d+(?:\\.\\d+)?)';
/**
 * Units come in this order and once at most, so "30m1h" is refused.
 */
const DURATION = new RegExp(`^(?:${NUMBER}h)?(?:${NUMBER}m)?(?:${NUMBER}s)?$`);

const MIN_WALL_TIME_SECONDS = 1;
/** The longest delay that a timer takes: beyond it, it fires at once. */
const MAX_TIMEOUT_MS = 2_147_483_647;
/**
 * Rounded down to 2147483, which is 2147483000 ms and still fits a timer; one second more would
 * not.
 */
const MAX_WALL_TIME_SECONDS = Math.floor(MAX_TIMEOUT_MS / 1_000);
/**
 * Built while the module loads, so the constants it uses must stand above it.
 */
const EXCEEDS_WALL_TIME = `exceeds the maximum supported wall-clock budget (${MAX_WALL_TIME_SECONDS}s ≈ 24 days).`;
const MAX_TOOL_CALLS = 1_000_000;
const MAX_SUBAGENT_DEPTH = 5;
const MAX_GOAL_TOKENS = 1_000_000_000;
const MAX_GOAL_CHECKPOINT_SECONDS = 3_600;
