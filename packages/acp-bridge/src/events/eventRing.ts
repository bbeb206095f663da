import type { DaemonEventEnvelope } from './eventTypes.ts';

export interface KeptEvent {
  event: DaemonEventEnvelope & { id: number };
  /** Of its JSON text. */
  bytes: number;
}

/** The newest events of a bus, within a number of events and of bytes. Their ids have no gaps. */
export class EventRing {
  private kept: KeptEvent[] = [];
  /** Where the oldest event stands in `kept`. Taking events off the front of a long list would move it each time. */
  private start = 0;
  private bytes = 0;
  private readonly maxEvents: number;
  private readonly maxBytes: number;

  constructor(maxEvents: number, maxBytes: number) {
    this.maxEvents = maxEvents;
    this.maxBytes = maxBytes;
  }

  get oldest(): KeptEvent | undefined {
    return this.kept[this.start];
  }

  get(id: number): KeptEvent | undefined {
    const oldest = this.oldest;
    return oldest && id >= oldest.event.id
      ? this.kept[this.start + id - oldest.event.id]
      : undefined;
  }

  add(entry: KeptEvent): void {
    this.kept.push(entry);
    this.bytes += entry.bytes;
    // The newest event stays, whatever its size: who comes back asks for it.
    while (this.size > 1 && (this.size > this.maxEvents || this.bytes > this.maxBytes)) {
      this.bytes -= this.oldest?.bytes ?? 0;
      this.start++;
    }
    if (this.start > this.size) {
      this.kept = this.kept.slice(this.start);
      this.start = 0;
    }
  }

  clear(): void {
    this.kept = [];
    this.start = 0;
    this.bytes = 0;
  }

  private get size(): number {
    return this.kept.length - this.start;
  }
}
