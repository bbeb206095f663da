/** A chat in which the agent works. Each time it begins anew it is another record. */
interface TypingChat {
  sessions: Set<string>;
  isShown: boolean;
  isRenewing: boolean;
  timer?: NodeJS.Timeout;
}

/**
 * Shows "typing…" as long as a session works for a chat. Requests settle in any order, so each looks whether
 * its chat is still the same before it does more.
 */
export class TypingIndicator {
  private readonly chats = new Map<string, TypingChat>();
  private isEnded = false;
  /** Gives whether the platform has taken it. Never fails. */
  private readonly setTyping: (chatId: string, isOn: boolean) => Promise<boolean>;

  constructor(setTyping: (chatId: string, isOn: boolean) => Promise<boolean>) {
    this.setTyping = setTyping;
  }

  start(chatId: string, sessionId: string): void {
    const known = this.chats.get(chatId);
    if (known) return void known.sessions.add(sessionId);
    const chat = { sessions: new Set([sessionId]), isShown: false, isRenewing: false };
    this.chats.set(chatId, chat);
    void this.show(chatId, chat);
  }

  stop(chatId: string, sessionId: string): void {
    const chat = this.chats.get(chatId);
    if (!chat?.sessions.delete(sessionId) || chat.sessions.size > 0) return;
    this.chats.delete(chatId);
    clearInterval(chat.timer);
    if (chat.isShown) void this.setTyping(chatId, false);
  }

  /** Leaves the platform alone: what it shows ends by itself. */
  stopAll(): void {
    for (const chat of this.chats.values()) {
      clearInterval(chat.timer);
      chat.sessions.clear();
    }
    this.chats.clear();
    this.isEnded = true;
  }

  private async show(chatId: string, chat: TypingChat): Promise<void> {
    chat.isShown = await this.setTyping(chatId, true);
    if (this.isEnded || !chat.isShown) return;
    if (chat.sessions.size === 0) {
      // The work has ended meanwhile, and nothing new has begun.
      if (!this.chats.has(chatId)) await this.setTyping(chatId, false);
      return;
    }
    chat.timer = setInterval(() => void this.renew(chatId, chat), RENEWAL_MS).unref();
  }

  private async renew(chatId: string, chat: TypingChat): Promise<void> {
    if (chat.isRenewing) return;
    chat.isRenewing = true;
    await this.setTyping(chatId, true);
    chat.isRenewing = false;
    if (!this.isEnded && !this.chats.has(chatId)) await this.setTyping(chatId, false);
  }
}

const RENEWAL_MS = 5_000;
