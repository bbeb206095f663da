export const DEFAULT_SESSION_RESTORE_TIMEOUT_MS = 120_000;
/** The longest time that a timer can wait. */
export const MAX_SESSION_RESTORE_TIMEOUT_MS = 2 ** 31 - 1;

export interface RestoreTimeoutOptions {
  sessionRestoreTimeoutMs?: number | undefined;
  initializeTimeoutMs?: number | undefined;
}

/** How long a stored session may take to come back. It never gets less than a new one. */
export function resolveSessionRestoreTimeoutMs({
  sessionRestoreTimeoutMs,
  initializeTimeoutMs,
}: RestoreTimeoutOptions): number {
  if (sessionRestoreTimeoutMs !== undefined) {
    assertValidTimeoutMs('sessionRestoreTimeoutMs', sessionRestoreTimeoutMs);
    return sessionRestoreTimeoutMs;
  }
  if (initializeTimeoutMs === undefined) return DEFAULT_SESSION_RESTORE_TIMEOUT_MS;
  assertValidTimeoutMs('initializeTimeoutMs', initializeTimeoutMs);
  return Math.max(initializeTimeoutMs, DEFAULT_SESSION_RESTORE_TIMEOUT_MS);
}

export function assertValidTimeoutMs(field: string, value: unknown): void {
  const isValid = Number.isInteger(value) && Number(value) > 0;
  if (isValid && Number(value) <= MAX_SESSION_RESTORE_TIMEOUT_MS) return;
  throw new TypeError(
    `Invalid ${field}: ${value}. Must be a positive integer no greater than ${MAX_SESSION_RESTORE_TIMEOUT_MS}.`,
  );
}
