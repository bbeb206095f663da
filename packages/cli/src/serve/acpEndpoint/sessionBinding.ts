import type { DaemonEventEnvelope } from '@tarn-code/acp-bridge/events/eventTypes';
import { type FrameLane, MAX_HELD_FRAMES } from './frameLane.ts';

interface WaitingReply {
  frame: object;
  /** The last event of the session when the reply was made. */
  anchor: number;
}

/** One session, as one client follows it. */
export class SessionBinding {
  readonly sessionId: string;
  readonly lane: FrameLane;
  /** Ends what only this client waits for. */
  private readonly life = new AbortController();
  private passedId = 0;
  private readonly waiting: WaitingReply[] = [];
  private readonly onOverflow: (reason: string) => void;
  /** False when the session has ended, or was closed: then it has to be opened again. */
  isFollowing = false;
  /** There while it is being opened again. */
  reopening: Promise<void> | undefined;

  constructor(sessionId: string, lane: FrameLane, onOverflow: (reason: string) => void) {
    this.sessionId = sessionId;
    this.lane = lane;
    this.onOverflow = onOverflow;
  }

  get signal(): AbortSignal {
    return this.life.signal;
  }

  /**
   * Hands on the events as quickly as the client takes them. What it doesn't take waits with the session,
   * within the limits that hold for each of its readers.
   */
  async follow(
    events: AsyncIterable<DaemonEventEnvelope>,
    lastEventId: number,
    translate: (event: DaemonEventEnvelope) => object | undefined,
  ): Promise<void> {
    this.isFollowing = true;
    this.passedId = lastEventId;
    try {
      for await (const event of events) {
        const frame = translate(event);
        const sent = frame && this.lane.send(frame);
        if (event.id !== undefined) this.pass(event.id);
        if (sent) await sent;
      }
    } finally {
      this.isFollowing = false;
      this.pass(Number.POSITIVE_INFINITY);
    }
  }

  /** Never overtakes what the session has told before. */
  reply(frame: object, anchor: number): void {
    const isNext = !this.isFollowing || (anchor <= this.passedId && this.waiting.length === 0);
    if (isNext) void this.lane.send(frame);
    else if (this.waiting.length < MAX_HELD_FRAMES) this.waiting.push({ frame, anchor });
    else this.onOverflow('ACP pre-attach frame limit');
  }

  end(): void {
    this.life.abort(new DOMException('The client has left the session.', 'AbortError'));
    this.waiting.length = 0;
  }

  private pass(eventId: number): void {
    this.passedId = eventId;
    while (this.waiting[0] && this.waiting[0].anchor <= eventId) {
      const { frame } = this.waiting.shift() as WaitingReply;
      void this.lane.send(frame);
    }
  }
}
