/** Shows "typing…" in a chat as long as a session works for it. Telegram forgets it after five seconds. */
export class TypingIndicator {
  /**
   * The sessions at work under each key. The indicator stays until the last of them stops, and a
   * session that starts twice counts once.
   */
  private readonly sessions = new Map<string, Set<string>>();
  private readonly intervals = new Map<string, NodeJS.Timeout>();
  private readonly show: (chatId: string) => void;

  constructor(show: (chatId: string) => void) {
    this.show = show;
  }

  start(chatId: string, sessionId: string = chatId): void {
    const sessions = this.sessions.get(chatId) ?? new Set();
    this.sessions.set(chatId, sessions.add(sessionId));
    if (this.intervals.has(chatId)) return;
    this.show(chatId);
    // Shown once right away, since the interval first fires after its full time. With unref the
    // timer doesn't keep the process alive.
    this.intervals.set(chatId, setInterval(() => this.show(chatId), RENEWAL_MS).unref());
  }

  stop(chatId: string, sessionId: string = chatId): void {
    const sessions = this.sessions.get(chatId);
    sessions?.delete(sessionId);
    // Others are still working here, so the interval goes on.
    if (sessions?.size) return;
    this.sessions.delete(chatId);
    clearInterval(this.intervals.get(chatId));
    this.intervals.delete(chatId);
  }

  stopAll(): void {
    for (const interval of this.intervals.values()) clearInterval(interval);
    this.intervals.clear();
    this.sessions.clear();
  }
}

/**
 * Less than Telegram's five seconds, so the indicator doesn't flicker.
 */
const RENEWAL_MS = 4_000;
