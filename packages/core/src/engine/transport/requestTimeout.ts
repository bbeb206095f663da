import { MAX_TIMEOUT_MS } from '../retry/retryDelay.ts';

/** How long the clients of providers wait. They take 0, and what no timer can count, as "at once". */
export function resolveRequestTimeout(configured: number | undefined): number {
  if (configured === undefined || !(configured >= 0)) return DEFAULT_TIMEOUT_MS;
  return configured === 0 ? MAX_TIMEOUT_MS : Math.min(Math.ceil(configured), MAX_TIMEOUT_MS);
}

const DEFAULT_TIMEOUT_MS = 600_000;

/** Nothing of an answer came in time. Another connection may reach a server that works. */
export class RequestTimeoutError extends Error {
  override name = 'RequestTimeoutError';
  readonly code = 'ETIMEDOUT';

  constructor(timeoutMs: number) {
    super(
      `The provider did not answer within ${timeoutMs} ms. Increase generationConfig.timeout of the model to wait longer.`,
    );
  }
}
