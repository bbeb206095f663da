import {
  type DaemonEventEnvelope,
  EVENT_SCHEMA_VERSION,
  SESSION_EVENTS,
  STREAM_FRAMES,
} from '@tarn-code/acp-bridge/events/eventTypes';
import { readMember } from '@tarn-code/core/utils/json/members';
import type { RestoredDaemonSession } from '../answers/sessions.ts';
import { DaemonHttpError, isSessionLevelNotFound } from '../daemonClientErrors.ts';
import { waitFor } from '../stream/abortSignals.ts';
import { delayBeforeRetry, isPassingFailure } from '../stream/reconnecting.ts';
import type { SubscribeEventsOptions } from '../transport/restSseTransport.ts';

export interface SessionEventOptions
  extends Pick<SubscribeEventsOptions, 'lastEventId' | 'maxQueued' | 'snapshot' | 'signal'> {
  /** Goes on behind the last event that this client has seen. False begins with what happens from now on. */
  resume?: boolean | undefined;
  /** Told when the connection is lost and when it is back. */
  onConnection?: ((isConnected: boolean) => void) | undefined;
}

/** Up to where the events of a session were seen. */
export interface EventCursor {
  lastSeenEventId: number | undefined;
  lastSeenEpoch: string | undefined;
}

export interface SubscriptionHost {
  cursor: EventCursor;
  subscribe(options: SubscribeEventsOptions): AsyncIterable<DaemonEventEnvelope>;
  /** Opens the session again in a daemon that doesn't have it any more. */
  restore(): Promise<RestoredDaemonSession>;
  /** Called for each event before the reader gets it. */
  receive(event: DaemonEventEnvelope): DaemonEventEnvelope | Promise<DaemonEventEnvelope>;
  /** Events may be missing. */
  noteGap(): void;
  noteConnectionLost(): void;
  noteConnectionBack(): void;
  onEnd(): void;
}

/**
 * The events of a session for as long as it lives. Lost connections are made again, and what happened in between
 * is told, each event once. Where that can't be, a `state_resync_required` says that the caller has to load the
 * session again.
 */
export async function* iterateEvents(
  host: SubscriptionHost,
  options: SessionEventOptions,
): AsyncGenerator<DaemonEventEnvelope, void> {
  try {
    yield* readOn(host, options);
  } finally {
    host.onEnd();
  }
}

async function* readOn(
  host: SubscriptionHost,
  { signal, onConnection, ...options }: SessionEventOptions,
): AsyncGenerator<DaemonEventEnvelope, void> {
  const place = new ReadingPlace(host.cursor);
  let failures = 0;
  let sseConnectReason = 'subscribe';
  const onEpoch = (epoch: string) => {
    place.enterStream(epoch);
    host.noteConnectionBack();
    onConnection?.(true);
  };
  for (;;) {
    let failure: unknown;
    let isEvicted = false;
    const { lastSeenEventId: lastEventId, lastSeenEpoch: epoch } = host.cursor;
    const connection = { lastEventId, epoch, onEpoch, signal, sseConnectReason };
    try {
      for await (const event of host.subscribe({ ...options, ...connection })) {
        failures = 0;
        isEvicted = event.type === STREAM_FRAMES.clientEvicted;
        if (isEvicted) break;
        const notice = place.findGapBefore(event);
        if (notice) yield notice;
        if (event.type === STREAM_FRAMES.stateResyncRequired) host.noteGap();
        const given = host.receive(event);
        // Nearly all are there at once, and waiting costs more than reading them.
        const received = given instanceof Promise ? await given : given;
        place.pass(event);
        yield received;
        if (event.type === SESSION_EVENTS.closed) return;
      }
    } catch (error) {
      if (signal?.aborted || !isPassingFailure(error)) throw error;
      failure = error;
    }
    place.leaveStream();
    sseConnectReason = isEvicted ? 'evicted' : 'reconnect';
    if (isEvicted) continue;
    host.noteConnectionLost();
    onConnection?.(false);
    const notice = isSessionLevelNotFound(failure) && (await restore(host));
    if (notice) {
      place.forgetGap();
      host.noteGap();
      yield notice;
      if (notice.type === SESSION_EVENTS.closed) return;
      continue;
    }
    await waitFor(delayBeforeRetry(failures++, failure), signal);
  }
}

/** Up to where the reader is, and whether something behind that may be missing. */
class ReadingPlace {
  private readonly cursor: EventCursor;
  private mayHaveMissed = false;

  constructor(cursor: EventCursor) {
    this.cursor = cursor;
  }

  enterStream(epoch: string): void {
    const { cursor } = this;
    if (cursor.lastSeenEpoch !== undefined && cursor.lastSeenEpoch !== epoch) {
      // Its numbers begin anew, so the old one says nothing, however large it is.
      cursor.lastSeenEventId = undefined;
      this.mayHaveMissed = true;
    }
    cursor.lastSeenEpoch = epoch;
  }

  /** What the reader has to hear first. The daemon itself tells of the gaps that it knows. */
  findGapBefore({ type }: DaemonEventEnvelope): DaemonEventEnvelope | undefined {
    const { mayHaveMissed } = this;
    this.mayHaveMissed = false;
    return mayHaveMissed && type !== STREAM_FRAMES.stateResyncRequired
      ? createResyncNotice('connection_lost', this.cursor.lastSeenEventId)
      : undefined;
  }

  pass({ id, type, data }: DaemonEventEnvelope): void {
    if (id !== undefined) this.cursor.lastSeenEventId = id;
    if (type !== STREAM_FRAMES.stateResyncRequired) return;
    const earliest = readMember(data, 'earliestAvailableId');
    this.cursor.lastSeenEventId = typeof earliest === 'number' ? earliest - 1 : undefined;
  }

  /** Without a place to go on from, the daemon will tell only what is new. */
  leaveStream(): void {
    if (this.cursor.lastSeenEventId === undefined) this.mayHaveMissed = true;
  }

  forgetGap(): void {
    this.mayHaveMissed = false;
  }
}

/** Gives what to tell the reader; nothing, when it may work the next time. */
async function restore(host: SubscriptionHost): Promise<DaemonEventEnvelope | undefined> {
  const { cursor } = host;
  const { lastSeenEventId } = cursor;
  try {
    const { lastEventId = 0, eventEpoch } = await host.restore();
    cursor.lastSeenEventId = lastEventId;
    cursor.lastSeenEpoch = eventEpoch;
    return createResyncNotice('session_restored', lastSeenEventId, lastEventId + 1);
  } catch (error) {
    if (error instanceof DaemonHttpError && error.status === 404) {
      return createFrame(SESSION_EVENTS.closed, { reason: 'session_not_found' });
    }
    if (isPassingFailure(error)) return undefined;
    throw error;
  }
}

function createResyncNotice(
  reason: string,
  lastDeliveredId = 0,
  earliestAvailableId = lastDeliveredId + 1,
): DaemonEventEnvelope {
  const data = { reason, lastDeliveredId, earliestAvailableId };
  return createFrame(STREAM_FRAMES.stateResyncRequired, data);
}

/** As the daemon writes them, for what only the client can know. */
function createFrame(type: string, data: object): DaemonEventEnvelope {
  return { v: EVENT_SCHEMA_VERSION, type, data, _meta: { serverTimestamp: Date.now() } };
}
