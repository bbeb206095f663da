import { isDerivedConfig } from '../../config/derivedConfig.ts';
import { keepForSession } from '../../config/sessionState.ts';
import type { SessionWriterLease } from '../lock/sessionWriterLease.ts';
import { SessionWriterLostError, SessionWriterUnavailableError } from '../lock/writerErrors.ts';
import type { ChatRecordingService } from './chatRecordingService.ts';

/** What the right to write a transcript asks of a session. */
export interface WritingSession {
  sessionWriterTakeoverPolicy: 'certified' | undefined;
  getChatRecordingService(): ChatRecordingService | undefined;
}

/** The session is ending, so its recorder doesn't start any more. */
export class SessionWriterShutdownError extends Error {
  override name = 'SessionWriterShutdownError';

  constructor() {
    super('The session is closing.');
  }
}

export const writerOf = keepForSession<WriterState>(() => ({
  handoffRequested: false,
  shutdownRequested: false,
  activation: undefined,
  closing: undefined,
  pendingLease: undefined,
  pendingRelease: undefined,
}));

interface WriterState {
  handoffRequested: boolean;
  shutdownRequested: boolean;
  activation: Promise<ChatRecordingService | undefined> | undefined;
  closing: Promise<void> | undefined;
  /** Held for this session, but not by its recorder yet. */
  pendingLease: SessionWriterLease | undefined;
  pendingRelease: { lease: SessionWriterLease; promise: Promise<void> } | undefined;
}

/** Everybody who asks gets the same run, unless it failed: then the next call tries again. */
export async function closeSessionWriter(
  config: WritingSession,
  { handoff = false }: { handoff?: boolean } = {},
): Promise<void> {
  if (isDerivedConfig(config)) throw new SessionWriterUnavailableError();
  const writer = writerOf(config);
  const mayHandOver = config.sessionWriterTakeoverPolicy === 'certified';
  writer.handoffRequested ||= handoff && mayHandOver;
  writer.shutdownRequested = true;
  config.getChatRecordingService()?.beginClose({ handoff: writer.handoffRequested });
  startPendingSessionWriterRelease(config);

  if (!writer.closing) {
    const run = closeSessionWriterOnce(config);
    writer.closing = run;
    run.catch(() => {
      if (writer.closing === run) writer.closing = undefined;
    });
  }
  return writer.closing;
}

async function closeSessionWriterOnce(config: WritingSession): Promise<void> {
  const writer = writerOf(config);
  const failures: unknown[] = [];
  const attempt = async (step: () => Promise<unknown> | undefined) => {
    try {
      await step();
    } catch (error) {
      failures.push(error);
    }
  };
  const { activation } = writer;
  await attempt(async () => {
    try {
      await activation;
    } catch (error) {
      // It has failed for good, so a later attempt must not hear of it for ever.
      writer.activation = undefined;
      // Cut short by this very end.
      if (!(error instanceof SessionWriterShutdownError)) throw error;
    }
  });
  await attempt(() =>
    config.getChatRecordingService()?.close({ handoff: writer.handoffRequested }),
  );
  if (!activation) await attempt(() => releasePendingLease(config));
  if (failures.length === 1) throw failures[0];
  if (failures.length > 1) throw new AggregateError(failures, 'Session writer shutdown failed');
}

async function releasePendingLease(config: object): Promise<void> {
  const writer = writerOf(config);
  const lease = writer.pendingLease;
  if (!lease) return;
  let isOver = false;
  try {
    await startPendingSessionWriterRelease(config, lease);
  } catch (error) {
    isOver = error instanceof SessionWriterLostError;
    throw error;
  } finally {
    isOver ||= lease.isReleased && !lease.isReleaseDurabilityPending;
    if (isOver && writer.pendingLease === lease) {
      writer.pendingLease = undefined;
    }
    if (writer.pendingRelease?.lease === lease) {
      writer.pendingRelease = undefined;
    }
  }
}

/** Lets go of a lease that no recorder has taken over. */
export function startPendingSessionWriterRelease(
  config: object,
  lease: SessionWriterLease | undefined = writerOf(config).pendingLease,
): Promise<void> | undefined {
  const writer = writerOf(config);
  if (!lease) return undefined;
  const running = writer.pendingRelease;
  if (running?.lease === lease) return running.promise;
  const promise = lease.release();
  promise.catch(() => {});
  writer.pendingRelease = { lease, promise };
  return promise;
}
