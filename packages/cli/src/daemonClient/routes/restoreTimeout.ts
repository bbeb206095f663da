import type { DaemonRequests } from '../transport/requests.ts';
import {
  DEFAULT_SESSION_RESTORE_TIMEOUT_MS,
  MAX_TIMER_DELAY_MS,
  SESSION_RESTORE_TIMEOUT_HEADROOM_MS,
} from '../transport/timeouts.ts';

type RestoreClient = Pick<
  DaemonRequests,
  'hasExplicitFetchTimeout' | 'fetchTimeoutMs' | 'cachedSessionRestoreTimeoutMs'
>;

/** A long conversation may take minutes to come back; the daemon says how many it allows. 0 means no limit. */
export function resolveRestoreTimeoutMs(client: RestoreClient, requested?: number): number {
  const timeoutMs = requested ?? findUsualTimeout(client);
  if (!Number.isInteger(timeoutMs) || timeoutMs < 0) {
    throw new TypeError('RestoreSessionRequest.timeoutMs must be a non-negative integer');
  }
  return timeoutMs > MAX_TIMER_DELAY_MS ? 0 : timeoutMs;
}

function findUsualTimeout(client: RestoreClient): number {
  if (client.hasExplicitFetchTimeout) return Math.ceil(client.fetchTimeoutMs);
  const limit = client.cachedSessionRestoreTimeoutMs;
  return limit === undefined
    ? DEFAULT_SESSION_RESTORE_TIMEOUT_MS
    : limit + SESSION_RESTORE_TIMEOUT_HEADROOM_MS;
}
