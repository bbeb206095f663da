import { type DaemonEventEnvelope, EVENT_SCHEMA_VERSION, STREAM_FRAMES } from './eventTypes.ts';
import { replayRecordId } from './sessionUpdateEvent.ts';

interface ReplaySegment {
  events: readonly DaemonEventEnvelope[];
  bytes: number;
  turnCount: number;
}

/** The finished turns of a session, oldest first, within a number of bytes. */
export class ReplayWindow {
  private segments: ReplaySegment[] = [];
  /** Dropping from the front of a long list would move all the rest each time. */
  private start = 0;
  private bytes = 0;
  private truncatedEvents = 0;
  private truncatedTurns = 0;
  /** From here a client that gets the window pages on: it holds all that is after, and nothing before. */
  private anchorRecordId: string | undefined;
  private readonly maxBytes: number;

  constructor(maxBytes: number) {
    this.maxBytes = maxBytes;
  }

  add(events: readonly DaemonEventEnvelope[], turnCount: number): void {
    if (events.length === 0) return;
    const bytes = events.reduce((sum, event) => sum + measure(event), 0);
    this.segments.push({ events, bytes, turnCount });
    this.bytes += bytes;
    this.enforceLimit();
  }

  /** Preceded by what is missing, if anything is. */
  list(): DaemonEventEnvelope[] {
    const events = this.live().flatMap(segment => segment.events);
    if (this.truncatedEvents === 0) return events;
    const marker = createTruncationMarker({
      truncatedEvents: this.truncatedEvents,
      retainedEvents: events.length,
      maxBytes: this.maxBytes,
      ...(this.truncatedTurns > 0 && { truncatedTurns: this.truncatedTurns }),
      ...(this.anchorRecordId !== undefined && { recordId: this.anchorRecordId }),
    });
    return [marker, ...events];
  }

  get isTruncated(): boolean {
    return this.truncatedEvents > 0;
  }

  clear(): void {
    this.segments = [];
    this.start = 0;
    this.bytes = 0;
    this.truncatedEvents = 0;
    this.truncatedTurns = 0;
    this.anchorRecordId = undefined;
  }

  private live(): readonly ReplaySegment[] {
    return this.segments.slice(this.start);
  }

  private enforceLimit(): void {
    let droppedRecordId: string | undefined;
    const before = this.start;
    // The newest stays, whatever its size.
    while (this.bytes > this.maxBytes && this.segments.length - this.start > 1) {
      const dropped = this.segments[this.start];
      if (!dropped) break;
      this.start++;
      this.bytes -= dropped.bytes;
      this.truncatedEvents += dropped.events.length;
      this.truncatedTurns += dropped.turnCount;
      droppedRecordId = findRecordId(dropped.events.toReversed()) ?? droppedRecordId;
    }
    if (this.start === before) return;
    this.anchorRecordId = this.findRetainedRecordId() ?? droppedRecordId ?? this.anchorRecordId;
    if (this.start > this.segments.length / 2) {
      this.segments = this.segments.slice(this.start);
      this.start = 0;
    }
  }

  private findRetainedRecordId(): string | undefined {
    for (const { events } of this.live()) {
      const recordId = findRecordId(events);
      if (recordId !== undefined) return recordId;
    }
    return undefined;
  }
}

/** Tells a client how much it doesn't see, and from where it can page back. */
export function createTruncationMarker(data: object): DaemonEventEnvelope {
  return {
    v: EVENT_SCHEMA_VERSION,
    type: STREAM_FRAMES.historyTruncated,
    data: { reason: 'replay_window_exceeded', ...data, fullTranscriptAvailable: true },
    _meta: { serverTimestamp: Date.now() },
  };
}

function findRecordId(events: readonly DaemonEventEnvelope[]): string | undefined {
  for (const event of events) {
    const recordId = replayRecordId(event);
    if (recordId !== undefined) return recordId;
  }
  return undefined;
}

/** All of them were written as JSON before. */
function measure(event: DaemonEventEnvelope): number {
  return Buffer.byteLength(JSON.stringify(event));
}
