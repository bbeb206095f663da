/**
 * An answer comes in parts while the agent works. The platform takes only a few for each message, so after
 * some of them everything waits for the end.
 */
import type { OutputSegment } from '@tarn-code/channel-base/replies/outputSegment';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';

interface StreamState {
  segment: OutputSegment;
  buffer: string;
  timer: NodeJS.Timeout | undefined;
  /** One part after the other. */
  sending: Promise<void>;
  /** What went out first. Nothing as long as nothing did. */
  opening: string;
}

export interface StreamBufferOptions {
  send: (segment: OutputSegment, text: string) => Promise<void>;
  /** Whether there is still a place for the end of the answer behind this part. */
  mayFlush: (segment: OutputSegment, text: string) => boolean;
  log: (text: string) => void;
  idleMs?: number;
}

export class StreamBuffer {
  private readonly options: StreamBufferOptions;
  private readonly streams = new Map<string, StreamState>();

  constructor(options: StreamBufferOptions) {
    this.options = options;
  }

  add(segment: OutputSegment, text: string): void {
    const stream = this.streams.get(segment.segmentId) ?? this.open(segment);
    stream.buffer += text;
    if (stream.timer) stream.timer.refresh();
    else {
      const { idleMs = IDLE_FLUSH_MS } = this.options;
      stream.timer = setTimeout(() => this.flush(stream), idleMs).unref();
    }
  }

  /** The agent uses a tool now: what it has said before can be read meanwhile. */
  flushSession(sessionId: string): void {
    for (const stream of this.listOf(sessionId)) this.flush(stream);
  }

  /** Sends what has not gone out yet. That is the whole text when nothing was heard of the answer before. */
  async end(segment: OutputSegment, wholeText: string): Promise<void> {
    const stream = this.streams.get(segment.segmentId);
    if (stream) this.close(stream);
    await stream?.sending;
    const rest = stream?.opening ? describeRest(stream, wholeText) : wholeText;
    if (rest) await this.options.send(segment, rest);
  }

  /** The answer was stopped. */
  drop(sessionId: string): void {
    for (const stream of this.listOf(sessionId)) this.close(stream);
  }

  clear(): void {
    for (const stream of [...this.streams.values()]) this.close(stream);
  }

  private listOf(sessionId: string): StreamState[] {
    return [...this.streams.values()].filter(({ segment }) => segment.sessionId === sessionId);
  }

  private open(segment: OutputSegment): StreamState {
    const sending = Promise.resolve();
    const stream = { segment, buffer: '', timer: undefined, sending, opening: '' };
    this.streams.set(segment.segmentId, stream);
    return stream;
  }

  private close(stream: StreamState): void {
    clearTimeout(stream.timer);
    this.streams.delete(stream.segment.segmentId);
  }

  private flush(stream: StreamState): void {
    clearTimeout(stream.timer);
    stream.timer = undefined;
    const text = stream.buffer.trim();
    if (!text || !this.options.mayFlush(stream.segment, text)) return;
    stream.buffer = '';
    stream.opening ||= text;
    stream.sending = stream.sending
      .then(() => this.options.send(stream.segment, text))
      .catch(error => {
        this.options.log(`a part of an answer waits for its end: ${getErrorMessage(error)}`);
        stream.buffer = `${text}\n\n${stream.buffer}`;
      });
  }
}

/** The channel itself may have put a note before the answer, which no stream has brought. */
function describeRest({ opening, buffer }: StreamState, wholeText: string): string {
  const note = wholeText.slice(0, Math.max(0, wholeText.indexOf(opening)));
  return [note.trim(), buffer.trim()].filter(Boolean).join('\n\n');
}

const IDLE_FLUSH_MS = 3_000;
