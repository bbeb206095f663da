/*
 * Holds the events of a turn in progress, in the order they came, within two limits. `add` extends
 * the newest entry or opens another, then checks the limits: `grow` is asked for more room first,
 * and only if that isn't enough do the oldest entries go. `list` turns entries back into events,
 * with a marker in front once something was dropped.
 */
import type { DaemonEventEnvelope } from './eventTypes.ts';
import { createTruncationMarker } from './replayWindow.ts';
import { joinTextChunks, type TextChunk } from './textChunks.ts';

export interface JournalLimits {
  maxEvents: number;
  maxBytes: number;
}

interface JournalEntry {
  first: DaemonEventEnvelope;
  last: DaemonEventEnvelope;
  /** Missing for an event that stands by itself. */
  message?: { key: string; texts: string[] };
  bytes: number;
  events: number;
}

/** The turn in progress, nearly as it was published: the words of one message are one entry. */
export class LiveJournal {
  private entries: JournalEntry[] = [];
  private bytes = 0;
  private truncatedEvents = 0;
  private totalEvents = 0;
  /**
   * Shared with the owner of `grow`, which may raise it in place, so every check reads it anew
   * instead of keeping a copy.
   */
  private readonly limits: JournalLimits;
  private readonly grow: () => boolean;

  /** `grow` raises the limits if the daemon has room for that. */
  constructor(limits: JournalLimits, grow: () => boolean) {
    this.limits = limits;
    this.grow = grow;
  }

  add(event: DaemonEventEnvelope, bytes: number, chunk: TextChunk | undefined): void {
    this.bytes += bytes;
    this.totalEvents++;
    const last = this.entries.at(-1);
    // Only the newest entry can go on; anything in between opens another one, which keeps the
    // order of arrival.
    if (chunk && last?.message?.key === chunk.key) {
      last.message.texts.push(chunk.text);
      last.last = event;
      last.bytes += bytes;
      last.events++;
    } else {
      const message = chunk && { key: chunk.key, texts: [chunk.text] };
      this.entries.push({
        first: event,
        last: event,
        bytes,
        events: 1,
        ...(message && { message }),
      });
    }
    this.enforceLimits();
  }

  list(recordId: string | undefined): DaemonEventEnvelope[] {
    const events = this.entries.map(({ first, last, message }) =>
      message && first !== last ? joinTextChunks(first, last, message.texts) : first,
    );
    if (this.truncatedEvents === 0) return events;
    const { maxBytes, maxEvents } = this.limits;
    const marker = createTruncationMarker({
      scope: 'live_journal',
      truncatedEvents: this.truncatedEvents,
      retainedEvents: this.totalEvents,
      maxBytes,
      maxEvents,
      ...(recordId !== undefined && { recordId }),
    });
    return [marker, ...events];
  }

  clear(): void {
    this.entries = [];
    this.bytes = 0;
    this.truncatedEvents = 0;
    this.totalEvents = 0;
  }

  private enforceLimits(): void {
    // Asked once per added event: if the raised limits still don't suffice, the oldest entries go
    // as well.
    if (!this.isOverLimit() || (this.grow() && !this.isOverLimit())) return;
    let dropped = 0;
    // The newest entry stays even if it alone exceeds `maxBytes`.
    while (this.entries.length - dropped > 1 && this.isOverLimit(dropped)) {
      const entry = this.entries[dropped++];
      this.bytes -= entry?.bytes ?? 0;
      this.totalEvents -= entry?.events ?? 0;
      this.truncatedEvents += entry?.events ?? 0;
    }
    this.entries.splice(0, dropped);
  }

  private isOverLimit(dropped = 0): boolean {
    const { maxEvents, maxBytes } = this.limits;
    // `maxEvents` is held against entries: 1,000 joined pieces count as one. `bytes` is already
    // reduced during the loop, but `entries` is cut only after it, hence the subtraction.
    return this.entries.length - dropped > maxEvents || this.bytes > maxBytes;
  }
}
