import { type LeaseOptions, MAINTENANCE_SUFFIX } from '../lock/acquireLease.ts';
import { SessionWriterLease } from '../lock/sessionWriterLease.ts';
import {
  SessionTranscriptChangedError,
  SessionWriterUnavailableError,
} from '../lock/writerErrors.ts';
import { getSessionFilePath, isSessionFileName, type ProjectStore } from './sessionPaths.ts';

export type CallerLeaseOptions = Partial<
  Omit<LeaseOptions, 'runtimeBaseDir' | 'sessionId' | 'transcriptPath'>
>;

/** Makes the caller the only writer of the session. */
export function acquireWriterLease(
  store: ProjectStore,
  sessionId: string,
  options?: CallerLeaseOptions,
): Promise<SessionWriterLease> {
  return acquire(store, sessionId, '', options);
}

/** Keeps writers away while the files are changed, also when the transcript itself is damaged. */
export function acquireMaintenanceLease(
  store: ProjectStore,
  sessionId: string,
  options?: CallerLeaseOptions,
): Promise<SessionWriterLease> {
  return acquire(store, sessionId, MAINTENANCE_SUFFIX, options);
}

/**
 * For moving and deleting a session. One that is open elsewhere stays closed to it; one whose
 * transcript can't be proved to be unchanged does not.
 */
export async function acquireLifecycleLease(
  store: ProjectStore,
  sessionId: string,
  options?: CallerLeaseOptions,
): Promise<SessionWriterLease> {
  try {
    return await acquireWriterLease(store, sessionId, options);
  } catch (error) {
    const isInDoubt =
      error instanceof SessionWriterUnavailableError ||
      error instanceof SessionTranscriptChangedError;
    if (!isInDoubt) throw error;
    return acquireMaintenanceLease(store, sessionId, options);
  }
}

async function acquire(
  store: ProjectStore,
  sessionId: string,
  suffix: string,
  options: CallerLeaseOptions = {},
): Promise<SessionWriterLease> {
  if (!isSessionFileName(`${sessionId}.jsonl`)) throw new SessionWriterUnavailableError();
  return SessionWriterLease.acquire({
    ...options,
    sessionId,
    runtimeBaseDir: store.storage.getRuntimeBaseDir(),
    transcriptPath: `${getSessionFilePath(store.storage, sessionId)}${suffix}`,
  });
}
