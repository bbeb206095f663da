/** How much one run may use. */
import { availableParallelism } from 'node:os';
import { createDebugLogger } from '../log/debugLogger.ts';

type Environment = Readonly<Record<string, string | undefined>>;

export const MAX_TOKENS_PER_WORKFLOW_ENV = 'TARN_CODE_MAX_TOKENS_PER_WORKFLOW';
const HARD_MAX_TOKENS_CEILING = 1_000_000_000;

const MAX_WORKFLOW_AGENTS_ENV = 'TARN_CODE_MAX_WORKFLOW_AGENTS';
const DEFAULT_MAX_AGENTS_PER_RUN = 200;
const HARD_MAX_AGENTS_PER_RUN_CEILING = 1_000;

const MAX_WORKFLOW_CONCURRENCY_ENV = 'TARN_CODE_MAX_WORKFLOW_CONCURRENCY';
const HARD_MAX_CONCURRENCY_CEILING = 64;

/**
 * The variable counts in seconds; resolveStallMs turns them into milliseconds.
 */
const MAX_WORKFLOW_STALL_MS_ENV = 'TARN_CODE_MAX_WORKFLOW_STALL_SECONDS';
const DEFAULT_STALL_MS = 10 * 60_000;

const MAX_WORKFLOW_SECONDS_ENV = 'TARN_CODE_MAX_WORKFLOW_SECONDS';
const DEFAULT_MAX_WALL_CLOCK_MS = 2 * 60 * 60_000;
/** Timers with a longer delay fire at once. */
export const MAX_TIMER_MS = 2_147_483_647;

/** Null when there is no cap. */
export function resolveMaxTokensPerWorkflow(env: Environment = process.env): number | null {
  const name = MAX_TOKENS_PER_WORKFLOW_ENV;
  return readBound(env, name, 'treating as unset (no cap)', HARD_MAX_TOKENS_CEILING) ?? null;
}

/**
 * Text that is no positive whole number gives 200, while 5000 is cut to 1000.
 */
export function resolveMaxAgentsPerRun(env: Environment = process.env): number {
  const fallback = DEFAULT_MAX_AGENTS_PER_RUN;
  const ceiling = HARD_MAX_AGENTS_PER_RUN_CEILING;
  return (
    readBound(env, MAX_WORKFLOW_AGENTS_ENV, `using default (${fallback})`, ceiling) ?? fallback
  );
}

export function resolveConcurrencyLimit(
  env: Environment = process.env,
  parallelism = availableParallelism(),
): number {
  const name = MAX_WORKFLOW_CONCURRENCY_ENV;
  // Without the variable, 4 processors give 2 agents at once, 12 give 10 and 64 give 16. The cap
  // of 16 holds for this default alone; the variable may go up to 64.
  return (
    readBound(env, name, 'using cpu-derived default', HARD_MAX_CONCURRENCY_CEILING) ??
    Math.max(2, Math.min(16, parallelism - 2))
  );
}

/** So long may an agent be silent; 0 means for ever. */
export function resolveStallMs(perCall: unknown, env: Environment = process.env): number {
  // A valid value of the call wins, 0 included. With -1 the variable decides.
  if (typeof perCall === 'number' && Number.isFinite(perCall) && perCall >= 0) return perCall;
  const text = env[MAX_WORKFLOW_STALL_MS_ENV]?.trim();
  // Zero has to be caught here: readPositiveInteger refuses it, and the default of ten minutes
  // would take its place.
  if (text === '0') return 0;
  const seconds = readPositiveInteger(text);
  return seconds ? seconds * 1000 : DEFAULT_STALL_MS;
}

export function resolveMaxWallClockMs(
  { maxWallClockMs }: { maxWallClockMs?: number | undefined } = {},
  env: Environment = process.env,
): number {
  // Zero, a negative number or NaN counts as not given and leaves the choice to the variable.
  if (maxWallClockMs && maxWallClockMs > 0) return Math.min(maxWallClockMs, MAX_TIMER_MS);
  // Fractions are allowed here, so "1.5" gives 1500 ms. A missing variable becomes NaN and a blank
  // one 0; both end in the default of two hours.
  const ms = Number(env[MAX_WORKFLOW_SECONDS_ENV]) * 1000;
  return Number.isFinite(ms) && ms > 0 ? Math.min(ms, MAX_TIMER_MS) : DEFAULT_MAX_WALL_CLOCK_MS;
}

/** Nothing when the variable says nothing that counts. */
function readBound(
  env: Environment,
  name: string,
  consequence: string,
  ceiling: number,
): number | undefined {
  const text = env[name];
  // A blank variable counts as not set, so it brings no warning.
  if (!text?.trim()) return undefined;
  const value = readPositiveInteger(text);
  if (!value) {
    logger.warn(`Invalid ${name}=${JSON.stringify(text)}, ${consequence}`);
    return undefined;
  }
  if (value <= ceiling) return value;
  logger.warn(`${name}=${value} exceeds hard ceiling (${ceiling}); clamping.`);
  return ceiling;
}

function readPositiveInteger(text = ''): number | undefined {
  // Number alone would also take "1e3" or "0x10", hence the test for digits. A number beyond the
  // safe integers counts as invalid and is not cut to the ceiling.
  const value = Number(text.trim());
  const isWhole = /^\d+$/.test(text.trim()) && Number.isSafeInteger(value);
  return isWhole && value > 0 ? value : undefined;
}

const logger = createDebugLogger('WORKFLOW');
