import type { FrameBudget } from './preAttachBudget.ts';

/** Where frames leave: a socket, or a stream over HTTP. */
export interface FrameSink {
  /** Whether the client's side has taken it. Completes no sooner than the next one may come. */
  send: (text: string) => Promise<boolean>;
  close: (reason?: string) => void;
}

/** "closed": nobody is there to take it any more. "failed": too much waits already. */
export type DeliveryOutcome = 'delivered' | 'closed' | 'failed';

interface HeldFrame {
  text: string;
  release: () => void;
  settle: (outcome: DeliveryOutcome) => void;
}

/**
 * Frames on their way to a client, in the order in which they were given. They wait while there is no sink
 * or a slow one. What a sink has not taken when it closes goes to the next one.
 */
export class FrameLane {
  private readonly held: HeldFrame[] = [];
  private readonly budget: FrameBudget;
  private readonly onOverflow: (reason: string) => void;
  private sink: FrameSink | undefined;
  private isSending = false;
  private isClosed = false;

  constructor(budget: FrameBudget, onOverflow: (reason: string) => void) {
    this.budget = budget;
    this.onOverflow = onOverflow;
  }

  get isAttached(): boolean {
    return this.sink !== undefined;
  }

  send(frame: object): Promise<DeliveryOutcome> {
    if (this.isClosed) return Promise.resolve('closed');
    const text = JSON.stringify(frame);
    const release =
      this.held.length < MAX_HELD_FRAMES ? this.budget.reserve(Buffer.byteLength(text)) : undefined;
    if (!release) {
      this.onOverflow(
        this.held.length < MAX_HELD_FRAMES
          ? 'ACP pre-attach connection budget'
          : 'ACP pre-attach frame limit',
      );
      return Promise.resolve('failed');
    }
    const outcome = new Promise<DeliveryOutcome>(settle =>
      this.held.push({ text, release, settle }),
    );
    void this.flush();
    return outcome;
  }

  /** In place of the one before, which ends. */
  attach(sink: FrameSink): void {
    const { sink: before } = this;
    this.sink = sink;
    before?.close('Another stream has taken its place.');
    void this.flush();
  }

  detach(sink: FrameSink): void {
    if (this.sink === sink) this.sink = undefined;
  }

  close(reason?: string): void {
    if (this.isClosed) return;
    this.isClosed = true;
    for (const { release, settle } of this.held.splice(0)) {
      release();
      settle('closed');
    }
    this.sink?.close(reason);
    this.sink = undefined;
  }

  private async flush(): Promise<void> {
    if (this.isSending) return;
    this.isSending = true;
    for (;;) {
      const { sink } = this;
      const [frame] = this.held;
      if (!sink || !frame) break;
      const isTaken = await sink.send(frame.text);
      if (this.isClosed) break;
      if (isTaken) {
        this.held.shift();
        frame.release();
        frame.settle('delivered');
      } else this.detach(sink);
    }
    this.isSending = false;
  }
}

export const MAX_HELD_FRAMES = 256;
