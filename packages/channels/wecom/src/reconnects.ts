export interface ReconnectHost {
  reconnect: () => Promise<void>;
  onFailure: (error: unknown) => void;
}

/** When a new client takes the place of one that is lost. It never gives up. */
export class Reconnects {
  private readonly host: ReconnectHost;
  private kickReconnectAttempts = 0;
  private kickReconnectRetry: NodeJS.Timeout | undefined;
  private kickReconnectReset: NodeJS.Timeout | undefined;
  private isDisposed = false;

  constructor(host: ReconnectHost) {
    this.host = host;
  }

  /** Nobody has taken the bot. */
  startNow(): void {
    this.kickReconnectAttempts = 0;
    this.schedule(0);
  }

  /** Another program has it. After three tries that one is left alone, mostly. */
  scheduleAfterKick(): void {
    clearTimeout(this.kickReconnectReset);
    this.schedule(this.nextWaitMs());
  }

  /** However it came about. After a quiet time the next kick is a new story. */
  noteSuccess(): void {
    clearTimeout(this.kickReconnectRetry);
    clearTimeout(this.kickReconnectReset);
    this.kickReconnectReset = setTimeout(() => {
      this.kickReconnectAttempts = 0;
    }, KICK_RECONNECT_RESET_MS).unref();
  }

  dispose(): void {
    this.isDisposed = true;
    clearTimeout(this.kickReconnectRetry);
    clearTimeout(this.kickReconnectReset);
  }

  private schedule(waitMs: number): void {
    clearTimeout(this.kickReconnectRetry);
    if (this.isDisposed) return;
    this.kickReconnectRetry = setTimeout(() => void this.run(), waitMs).unref();
  }

  private async run(): Promise<void> {
    try {
      await this.host.reconnect();
    } catch (error) {
      if (this.isDisposed) return;
      this.host.onFailure(error);
      this.schedule(this.nextWaitMs());
    }
  }

  private nextWaitMs(): number {
    this.kickReconnectAttempts++;
    return this.kickReconnectAttempts <= QUICK_ATTEMPTS
      ? KICK_RECONNECT_RETRY_MS
      : KICK_RECONNECT_LONG_RETRY_MS;
  }
}

const QUICK_ATTEMPTS = 3;
const KICK_RECONNECT_RETRY_MS = 30_000;
const KICK_RECONNECT_LONG_RETRY_MS = 5 * 60_000;
const KICK_RECONNECT_RESET_MS = 10 * 60_000;
