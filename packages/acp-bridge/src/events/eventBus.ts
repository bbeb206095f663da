import { randomUUID } from 'node:crypto';
import { ServeError } from '../errors/serveErrors.ts';
import { EventRing } from './eventRing.ts';
import { EventSubscription, type ReplayStart } from './eventSubscription.ts';
import { type DaemonEventEnvelope, EVENT_SCHEMA_VERSION } from './eventTypes.ts';

/** What a publisher says; number, version and time come from the bus. */
export interface EventInput {
  type: string;
  data?: unknown;
  /** The JSON text of `data`, from a publisher that tells many sessions the same. */
  dataJson?: string | undefined;
  promptId?: string;
  originatorClientId?: string;
  _meta?: Record<string, unknown>;
}

export type SessionEvent = DaemonEventEnvelope & { id: number };

/** Keeps the longer history of a session, in a shorter form, for clients that join late. */
export interface CompactionEngine {
  ingest(event: SessionEvent, bytes: number): void;
  seedReplayEvents(events: readonly SessionEvent[]): void;
}

export interface EventBusOptions {
  maxQueuedBytes?: number;
  /** How many bytes of events the ring keeps for clients that come back. */
  replayBudgetBytes?: number;
  onCompactionError?: (error: unknown) => void;
}

export interface SubscribeOptions {
  /** The last event that the client has seen. Without it, it gets what is published from now on. */
  lastEventId?: number;
  /** The bus that `lastEventId` belongs to. */
  epoch?: string;
  maxQueued?: number;
  signal?: AbortSignal;
}

/** Numbers the events of a session, keeps the newest, and hands each to all who listen. */
export class EventBus {
  /** A session that is closed and opened again has another bus, whose numbers begin anew. */
  readonly epoch = randomUUID();
  private nextId = 1;
  private isClosed = false;
  private compactionDegraded = false;
  private readonly ring: EventRing;
  private readonly subscriptions = new Set<EventSubscription>();
  private readonly maxSubscribers: number;
  private readonly compactionEngine: CompactionEngine | undefined;
  private readonly options: EventBusOptions;

  constructor(
    ringSize = DEFAULT_RING_SIZE,
    maxSubscribers = DEFAULT_MAX_SUBSCRIBERS,
    compactionEngine?: CompactionEngine,
    options: EventBusOptions = {},
  ) {
    this.maxSubscribers = maxSubscribers;
    this.compactionEngine = compactionEngine;
    this.options = options;
    this.ring = new EventRing(
      ringSize,
      normalizeBytes(options.replayBudgetBytes, DEFAULT_REPLAY_BUDGET_BYTES),
    );
  }

  get lastEventId(): number {
    return this.nextId - 1;
  }

  get subscriberCount(): number {
    return this.subscriptions.size;
  }

  get isCompactionDegraded(): boolean {
    return this.compactionDegraded;
  }

  /** Nothing comes back when the bus is closed or the event can't be written as JSON. */
  publish(input: EventInput): SessionEvent | undefined {
    if (this.isClosed) return;
    const event = this.number(input);
    const json = keepJson(event, input.dataJson);
    if (json === undefined) return;
    this.nextId++;
    const bytes = Buffer.byteLength(json);
    const entry = { event, bytes };
    this.ring.add(entry);
    this.compact(engine => engine.ingest(event, bytes));
    for (const subscription of [...this.subscriptions]) subscription.offer(entry);
    return event;
  }

  /** Throws here and not at the first reading, so that a caller can still answer with an error. */
  subscribe(options: SubscribeOptions = {}): AsyncIterableIterator<DaemonEventEnvelope> {
    if (this.subscriptions.size >= this.maxSubscribers) {
      throw new SubscriberLimitError(this.maxSubscribers);
    }
    const { signal } = options;
    const limits = {
      maxQueued: options.maxQueued ?? DEFAULT_MAX_QUEUED,
      maxQueuedBytes: normalizeBytes(this.options.maxQueuedBytes, DEFAULT_MAX_QUEUED_BYTES),
    };
    const endBySignal = () => subscription.end();
    const subscription = new EventSubscription(
      this.ring,
      limits,
      this.findReplayStart(options),
      ended => {
        this.subscriptions.delete(ended);
        signal?.removeEventListener('abort', endBySignal);
      },
    );
    this.subscriptions.add(subscription);
    signal?.addEventListener('abort', endBySignal, { once: true });
    if (signal?.aborted) subscription.end();
    else if (this.isClosed) this.release(subscription);
    return subscription;
  }

  /** History that was told before. Clients get it from the compaction engine, never from the ring. */
  seedReplayEvents(inputs: readonly EventInput[]): SessionEvent[] {
    if (this.isClosed || inputs.length === 0) return [];
    const events = inputs.map(input => {
      const event = this.number(input);
      this.nextId++;
      return event;
    });
    this.compact(engine => engine.seedReplayEvents(events));
    this.ring.clear();
    return events;
  }

  close(): void {
    this.isClosed = true;
    for (const subscription of [...this.subscriptions]) this.release(subscription);
  }

  private release(subscription: EventSubscription): void {
    this.subscriptions.delete(subscription);
    subscription.seal();
  }

  private number(input: EventInput): SessionEvent {
    const { type, data, promptId, originatorClientId, _meta } = input;
    const stamp = _meta?.['serverTimestamp'];
    const serverTimestamp =
      typeof stamp === 'number' && Number.isFinite(stamp) ? stamp : Date.now();
    // Made for every word of an answer: without spreads it takes a fifth of the time.
    const event: SessionEvent = {
      id: this.nextId,
      v: EVENT_SCHEMA_VERSION,
      type,
      _meta: _meta ? { ..._meta, serverTimestamp } : { serverTimestamp },
    };
    if (data !== undefined) event.data = data;
    if (promptId !== undefined) event.promptId = promptId;
    if (originatorClientId !== undefined) event.originatorClientId = originatorClientId;
    return event;
  }

  private findReplayStart({ lastEventId, epoch }: SubscribeOptions): ReplayStart | undefined {
    if (lastEventId === undefined) return;
    const earliestAvailableId = this.ring.oldest?.event.id ?? this.nextId;
    // Also without an epoch: an id that this bus has never given belongs to another one.
    if ((epoch !== undefined && epoch !== this.epoch) || lastEventId > this.lastEventId) {
      return { lastEventId, gap: { reason: 'epoch_changed', earliestAvailableId } };
    }
    if (lastEventId + 1 < earliestAvailableId) {
      return { lastEventId, gap: { reason: 'events_evicted', earliestAvailableId } };
    }
    return { lastEventId };
  }

  private compact(work: (engine: CompactionEngine) => void): void {
    if (!this.compactionEngine) return;
    try {
      work(this.compactionEngine);
    } catch (error) {
      this.compactionDegraded = true;
      this.options.onCompactionError?.(error);
    }
  }
}

/** The JSON text of an event, made once for all who send it on. */
export function getEventJson(event: DaemonEventEnvelope): string {
  return (event as WithJson)[JSON_TEXT] ?? JSON.stringify(event);
}

export class SubscriberLimitError extends ServeError {
  override readonly name = 'SubscriberLimitError';

  constructor(limit: number) {
    super(`This session already has ${limit} open event streams. Close one of them first.`, {
      status: 429,
      code: 'subscriber_limit',
      fields: { limit },
    });
  }
}

const DEFAULT_RING_SIZE = 8_000;
const DEFAULT_MAX_SUBSCRIBERS = 64;
// Eight thousand results of tools would be half a gigabyte.
const DEFAULT_REPLAY_BUDGET_BYTES = 8 * 1024 * 1024;
const DEFAULT_MAX_QUEUED_BYTES = 16 * 1024 * 1024;
export const DEFAULT_MAX_QUEUED = 2_000;

/** With the event itself, because a collection beside it would have to be cleaned up after thousands of them. */
const JSON_TEXT = Symbol('json');
type WithJson = DaemonEventEnvelope & { [JSON_TEXT]?: string };

function keepJson(event: SessionEvent, dataJson?: string): string | undefined {
  try {
    const value = dataJson === undefined ? JSON.stringify(event) : insertData(event, dataJson);
    // Copies of the event say something else.
    Object.defineProperty(event, JSON_TEXT, { value, enumerable: false });
    return value;
  } catch {
    return undefined;
  }
}

function insertData({ data: _data, ...event }: SessionEvent, dataJson: string): string {
  return `${JSON.stringify(event).slice(0, -1)},"data":${dataJson}}`;
}

function normalizeBytes(bytes: number | undefined, fallback: number): number {
  return bytes !== undefined && Number.isFinite(bytes) && bytes > 0 ? Math.floor(bytes) : fallback;
}
