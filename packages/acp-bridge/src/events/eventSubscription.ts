import type { EventRing, KeptEvent } from './eventRing.ts';
import { type DaemonEventEnvelope, EVENT_SCHEMA_VERSION, STREAM_FRAMES } from './eventTypes.ts';

export interface SubscriptionLimits {
  maxQueued: number;
  maxQueuedBytes: number;
}

/** What the subscriber has seen of this bus, and what it has missed. */
export interface ReplayStart {
  lastEventId: number;
  /** Why the first event that is left doesn't follow on the last one that was seen. */
  gap?: { reason: 'events_evicted' | 'epoch_changed'; earliestAvailableId: number };
}

/**
 * The events of a bus as one reader takes them, at its own pace. What it has missed is read from the
 * ring as it takes it, so a long replay fills no queue. From then on events wait in a queue with limits;
 * a reader that never comes is given up, and the others notice nothing.
 */
export class EventSubscription implements AsyncIterableIterator<DaemonEventEnvelope> {
  private queue: KeptEvent[] = [];
  private queuedBytes = 0;
  /** Frames about the stream itself; they come before the events that wait. */
  private readonly notices: DaemonEventEnvelope[] = [];
  private replayFrom: number | undefined;
  private lastGivenId: number | undefined;
  private waiting: ((result: IteratorResult<DaemonEventEnvelope>) => void)[] = [];
  private isWarned = false;
  /** No further event arrives; what waits is still given out. */
  private isSealed = false;
  private isOver = false;
  private readonly ring: EventRing;
  private readonly limits: SubscriptionLimits;
  private readonly onEnd: (subscription: EventSubscription) => void;

  constructor(
    ring: EventRing,
    limits: SubscriptionLimits,
    replay: ReplayStart | undefined,
    onEnd: (subscription: EventSubscription) => void,
  ) {
    this.ring = ring;
    this.limits = limits;
    this.onEnd = onEnd;
    if (!replay) return;
    this.replayFrom = (replay.gap?.earliestAvailableId ?? replay.lastEventId + 1) || 1;
    this.lastGivenId = replay.lastEventId;
    if (replay.gap) {
      const { reason, earliestAvailableId } = replay.gap;
      const lastDeliveredId = replay.lastEventId;
      this.notices.push(
        makeFrame(STREAM_FRAMES.stateResyncRequired, {
          reason,
          lastDeliveredId,
          earliestAvailableId,
        }),
      );
    }
  }

  [Symbol.asyncIterator](): this {
    return this;
  }

  next(): Promise<IteratorResult<DaemonEventEnvelope>> {
    const event = this.take();
    if (event) return Promise.resolve({ value: event, done: false });
    if (this.isSealed) this.end();
    if (this.isOver) return Promise.resolve({ value: undefined, done: true });
    return new Promise(resolve => this.waiting.push(resolve));
  }

  return(): Promise<IteratorResult<DaemonEventEnvelope>> {
    this.end();
    return Promise.resolve({ value: undefined, done: true });
  }

  /** Called by the bus for each event that it has just put into the ring. */
  offer(entry: KeptEvent): void {
    // Until the replay is over, the reader finds the event in the ring.
    if (this.isSealed || this.replayFrom !== undefined) return;
    // An event that is larger than the whole queue may wait in an empty one: no reader could take it otherwise.
    const { maxQueued, maxQueuedBytes } = this.limits;
    const fits =
      this.queue.length === 0 ||
      (this.queue.length < maxQueued && this.queuedBytes + entry.bytes <= maxQueuedBytes);
    if (!fits) {
      this.evict(entry.bytes);
      return;
    }
    this.queue.push(entry);
    this.queuedBytes += entry.bytes;
    this.wake();
    this.warnWhenSlow();
  }

  /** The bus has closed: the reader still gets what waits for it. */
  seal(): void {
    this.isSealed = true;
    this.wake();
    if (this.waiting.length > 0) this.end();
  }

  end(): void {
    if (this.isOver) return;
    this.isOver = true;
    this.isSealed = true;
    this.queue = [];
    this.notices.length = 0;
    this.replayFrom = undefined;
    this.onEnd(this);
    for (const resolve of this.waiting.splice(0)) resolve({ value: undefined, done: true });
  }

  private take(): DaemonEventEnvelope | undefined {
    return this.notices.shift() ?? this.takeReplayed() ?? this.takeQueued();
  }

  private takeReplayed(): DaemonEventEnvelope | undefined {
    if (this.replayFrom === undefined) return;
    const entry = this.ring.get(this.replayFrom);
    if (entry) {
      this.replayFrom++;
      this.lastGivenId = entry.event.id;
      return entry.event;
    }
    const oldest = this.ring.oldest?.event.id ?? 0;
    if (oldest > this.replayFrom) {
      // The session went on more quickly than its reader read, until the ring had lost the next event.
      this.evict(0);
      return this.notices.shift();
    }
    this.replayFrom = undefined;
    return makeFrame(STREAM_FRAMES.replayComplete, {});
  }

  private takeQueued(): DaemonEventEnvelope | undefined {
    const entry = this.queue.shift();
    if (!entry) return;
    this.queuedBytes -= entry.bytes;
    this.lastGivenId = entry.event.id;
    return entry.event;
  }

  private wake(): void {
    while (this.waiting.length > 0) {
      const event = this.take();
      if (!event) return;
      this.waiting.shift()?.({ value: event, done: false });
    }
  }

  private warnWhenSlow(): void {
    const { maxQueued, maxQueuedBytes } = this.limits;
    const isNearFrames = this.queue.length >= maxQueued * WARN_AT;
    const isNearBytes = this.queue.length > 1 && this.queuedBytes >= maxQueuedBytes * WARN_AT;
    if (this.isWarned || !(isNearFrames || isNearBytes)) return;
    this.isWarned = true;
    const threshold =
      isNearFrames && isNearBytes ? 'frames_and_bytes' : isNearFrames ? 'frames' : 'bytes';
    const lastEventId = this.queue.at(-1)?.event.id;
    const data = { ...this.fill(), lastEventId, threshold };
    this.notices.push(makeFrame(STREAM_FRAMES.slowClientWarning, data));
  }

  private evict(eventBytes: number): void {
    const data = {
      reason: 'queue_overflow',
      ...(this.lastGivenId !== undefined && { droppedAfter: this.lastGivenId }),
      ...this.fill(),
      ...(eventBytes > 0 && { eventBytes }),
    };
    this.queue = [];
    this.queuedBytes = 0;
    this.replayFrom = undefined;
    this.isSealed = true;
    this.notices.length = 0;
    this.notices.push(makeFrame(STREAM_FRAMES.clientEvicted, data));
    // A reader that never reads again must not hold its place.
    this.onEnd(this);
  }

  private fill() {
    return { queueSize: this.queue.length, queuedBytes: this.queuedBytes, ...this.limits };
  }
}

const WARN_AT = 0.75;

function makeFrame(type: string, data: unknown): DaemonEventEnvelope {
  return { v: EVENT_SCHEMA_VERSION, type, data, _meta: { serverTimestamp: Date.now() } };
}
