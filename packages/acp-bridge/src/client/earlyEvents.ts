/** Something that the agent has said unasked. */
export interface AgentNotification {
  method: string;
  params: Record<string, unknown>;
}

/**
 * What an agent says of a session before the session is known, such as its list of commands, which
 * comes right behind the answer that names the session. It becomes the session's first events.
 */
export class EarlyEvents {
  private readonly buffers = new Map<string, EarlyBuffer>();

  add(sessionId: string, notification: AgentNotification): void {
    const buffer = this.buffers.get(sessionId) ?? this.open(sessionId);
    if (buffer.notifications.length < MAX_NOTIFICATIONS) buffer.notifications.push(notification);
    // A long history takes its time.
    buffer.timer.refresh();
  }

  take(sessionId: string): AgentNotification[] {
    const buffer = this.buffers.get(sessionId);
    if (!buffer) return [];
    clearTimeout(buffer.timer);
    this.buffers.delete(sessionId);
    return buffer.notifications;
  }

  /** For a session that never came. */
  private open(sessionId: string): EarlyBuffer {
    const timer = setTimeout(() => this.buffers.delete(sessionId), KEEP_MS).unref();
    const buffer: EarlyBuffer = { notifications: [], timer };
    this.buffers.set(sessionId, buffer);
    return buffer;
  }
}

interface EarlyBuffer {
  notifications: AgentNotification[];
  timer: NodeJS.Timeout;
}

const MAX_NOTIFICATIONS = 256;
const KEEP_MS = 30_000;
