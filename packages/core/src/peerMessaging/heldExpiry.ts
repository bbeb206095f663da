import { createDebugLogger } from '../log/debugLogger.ts';

const MINUTE_MS = 60 * 1_000;

/** Null means never. */
const HELD_EXPIRY_VALUES = new Map<unknown, number | null>([
  ['15m', 15 * MINUTE_MS],
  ['1h', 60 * MINUTE_MS],
  ['24h', 24 * 60 * MINUTE_MS],
  ['never', null],
]);
export const DEFAULT_HELD_EXPIRY_MS = 60 * MINUTE_MS;

/** How long a held message waits for the user. */
export function parseHeldExpiry(value: unknown): number | null {
  if (value === undefined) return DEFAULT_HELD_EXPIRY_MS;
  const expiry = HELD_EXPIRY_VALUES.get(value);
  if (expiry !== undefined) return expiry;
  logger.warn(`unrecognized crossSessionHeldExpiry value (using the default): ${String(value)}`);
  return DEFAULT_HELD_EXPIRY_MS;
}

export interface HeldTimes {
  /** By the clock on the wall, and by one that nobody can set back. */
  heldAt: number;
  monotonicAt?: number | undefined;
}

export function getHeldAge({ heldAt, monotonicAt }: HeldTimes): number {
  const age = Date.now() - heldAt;
  return monotonicAt === undefined ? age : Math.max(age, performance.now() - monotonicAt);
}

const logger = createDebugLogger('PEER_MESSAGING');
