/*
 * Ends a session's writing by closing its chat recorder and releasing a lease that is still
 * pending. `closeSessionWriter` first sets its flags on the config, then starts or joins one
 * shared run. That run waits for an activation under way, closes the recorder and, if there was no
 * activation, waits for the release. A failed step does not stop the next ones, and the failures
 * are thrown at the end.
 */
import type { SessionWriterLease } from '../../sessions/lock/sessionWriterLease.ts';
import {
  SessionWriterLostError,
  SessionWriterUnavailableError,
} from '../../sessions/lock/writerErrors.ts';
import { SessionWriterShutdownError } from '../../sessions/recording/chatRecordingService.ts';
import type { Config } from '../config.ts';
import { isDerivedConfig } from '../derivedConfig.ts';

/** Everybody who asks gets the same run, unless it failed: then the next call tries again. */
export async function closeSessionWriter(
  config: Config,
  { handoff = false }: { handoff?: boolean } = {},
): Promise<void> {
  if (isDerivedConfig(config)) throw new SessionWriterUnavailableError();
  const mayHandOver = config.sessionWriterTakeoverPolicy === 'certified';
  // Once granted, a handoff stays requested: a later call without it cannot take it back. Under
  // any policy but 'certified' the wish is ignored.
  config.sessionWriterHandoffRequested ||= handoff && mayHandOver;
  config.sessionWriterShutdownRequested = true;
  config.getChatRecordingService()?.beginClose({ handoff: config.sessionWriterHandoffRequested });
  // Started here so that the release need not wait for the activation or the recorder.
  startPendingSessionWriterRelease(config);

  if (!config.sessionWriterClosePromise) {
    const run = closeSessionWriterOnce(config);
    config.sessionWriterClosePromise = run;
    run.catch(() => {
      // Clears the promise only if it is still this run's, so a late failure cannot drop a newer
      // run.
      if (config.sessionWriterClosePromise === run) config.sessionWriterClosePromise = undefined;
    });
  }
  return config.sessionWriterClosePromise;
}

async function closeSessionWriterOnce(config: Config): Promise<void> {
  const failures: unknown[] = [];
  const attempt = async (step: () => Promise<unknown> | undefined) => {
    try {
      await step();
    } catch (error) {
      failures.push(error);
    }
  };
  const activation = config.sessionWriterActivationPromise;
  await attempt(async () => {
    try {
      await activation;
    } catch (error) {
      // Cut short by this very end.
      if (!(error instanceof SessionWriterShutdownError)) throw error;
    }
  });
  await attempt(() =>
    config.getChatRecordingService()?.close({ handoff: config.sessionWriterHandoffRequested }),
  );
  if (!activation) await attempt(() => releasePendingLease(config));
  // A single failure is thrown as it is, so callers can still test its class.
  if (failures.length === 1) throw failures[0];
  if (failures.length > 1) throw new AggregateError(failures, 'Session writer shutdown failed');
}

async function releasePendingLease(config: Config): Promise<void> {
  const lease = config.pendingSessionWriterLease;
  if (!lease) return;
  let isOver = false;
  try {
    await startPendingSessionWriterRelease(config, lease);
  } catch (error) {
    isOver = error instanceof SessionWriterLostError;
    throw error;
  } finally {
    // If the release failed or is not yet durable, the lease stays pending for the next close to
    // try again. A lost lease is over as well.
    isOver ||= lease.isReleased && !lease.isReleaseDurabilityPending;
    if (isOver && config.pendingSessionWriterLease === lease) {
      config.pendingSessionWriterLease = undefined;
    }
    // The attempt is forgotten even when it failed, or a retry would get the old rejected promise
    // back.
    if (config.pendingSessionWriterRelease?.lease === lease) {
      config.pendingSessionWriterRelease = undefined;
    }
  }
}

/** Lets go of a lease that no recorder has taken over. */
export function startPendingSessionWriterRelease(
  config: Config,
  lease: SessionWriterLease | undefined = config.pendingSessionWriterLease,
): Promise<void> | undefined {
  if (!lease) return undefined;
  const running = config.pendingSessionWriterRelease;
  if (running?.lease === lease) return running.promise;
  const promise = lease.release();
  // Some callers drop the promise, and a rejection would then be unhandled. Whoever awaits the
  // returned promise still gets the error.
  promise.catch(() => {});
  config.pendingSessionWriterRelease = { lease, promise };
  return promise;
}
