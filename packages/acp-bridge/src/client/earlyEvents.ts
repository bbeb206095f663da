import type { EventInput } from '../events/eventBus.ts';

/**
 * What an agent says of a session before the session is known, such as its list of commands, which
 * comes right behind the answer that names the session. It becomes the session's first events.
 */
export class EarlyEvents {
  private readonly buffers = new Map<string, EarlyBuffer>();

  add(sessionId: string, frame: EventInput): void {
    const buffer = this.buffers.get(sessionId) ?? this.open(sessionId);
    if (buffer.frames.length < MAX_FRAMES) buffer.frames.push(frame);
  }

  take(sessionId: string): EventInput[] {
    const buffer = this.buffers.get(sessionId);
    if (!buffer) return [];
    clearTimeout(buffer.timer);
    this.buffers.delete(sessionId);
    return buffer.frames;
  }

  /** For a session that never came. */
  private open(sessionId: string): EarlyBuffer {
    const timer = setTimeout(() => this.buffers.delete(sessionId), KEEP_MS).unref();
    const buffer: EarlyBuffer = { frames: [], timer };
    this.buffers.set(sessionId, buffer);
    return buffer;
  }
}

interface EarlyBuffer {
  frames: EventInput[];
  timer: NodeJS.Timeout;
}

const MAX_FRAMES = 256;
const KEEP_MS = 30_000;
