/*
 * Holds one client of the kit and replaces it when its connection is lost. open() drops the old
 * client, builds a new one, attaches the handlers, connects and waits for authentication. Later a
 * kick, a long silence or a disconnect from which the kit does not recover in time leads back to
 * open() by way of Reconnects. disconnectClientOnly() clears the handlers and timers that these
 * paths share. Once disconnect() has set isClosed, open() creates no further client.
 */
import { createSocketAgent } from '@tarn-code/core/utils/network/openWebSocket';
import type { WSClient } from '@wecom/aibot-node-sdk';
import type { WebSocket } from 'ws';
import { createWeComLogger, formatSdkError, writeLine } from './clientLogging.ts';
import { DEFAULT_ADDRESS, KICK_EVENT, MESSAGE_EVENTS } from './platform.ts';
import { Reconnects } from './reconnects.ts';
import type { WeComConfig } from './weComConfig.ts';

export interface ConnectionHost {
  name: string;
  config: WeComConfig;
  onMessage: (frame: unknown) => void;
  reportProblem: (text?: string) => void;
}

/** Removes the handlers of a client again. */
type Detach = () => void;

/** Keeps a client of the platform's kit connected: where its own reconnects end, a new one takes over. */
export class WeComConnection {
  private readonly host: ConnectionHost;
  private readonly reconnects: Reconnects;
  private client: WSClient | undefined;
  private detachClientHandlers: Detach = () => {};
  /**
   * The reject of the open() that waits for authentication, so that replacing or closing the
   * client ends the wait.
   */
  private cancelAuthentication: (error: Error) => void = () => {};
  /** When anything came from the platform, heartbeats included. */
  private lastActivityAt = 0;
  private activityWatchdog: NodeJS.Timeout | undefined;
  private disconnectReconnectFallback: NodeJS.Timeout | undefined;
  private isClosed = false;

  constructor(host: ConnectionHost) {
    this.host = host;
    this.reconnects = new Reconnects({
      reconnect: () => this.open(),
      onFailure: error => {
        const text = formatSdkError(error);
        writeLine(host.name, `kick-reconnect failed: ${text}`);
        host.reportProblem(`There is no connection to WeCom: ${text}`);
      },
    });
  }

  /** Fails when the platform does not take the bot. */
  async open(): Promise<void> {
    this.disconnectClientOnly(new Error('WeCom connects anew.'));
    const { name, config } = this.host;
    const [{ WSClient: Client }, agent] = await Promise.all([
      import('@wecom/aibot-node-sdk'),
      createSocketAgent(new URL(config.wsUrl ?? DEFAULT_ADDRESS)),
    ]);
    // disconnect() may have run during the imports; a client made now would connect after the end.
    if (this.isClosed) throw new Error(CLOSED);
    const client = new Client({
      ...config,
      logger: createWeComLogger(name),
      maxReconnectAttempts: -1,
      maxAuthFailureAttempts: 0,
      wsOptions: {
        ...(agent && { agent }),
        // The ws library leaves it to this function to send the request: without end() the
        // handshake would never go out. The socket is at hand here before its first message.
        finishRequest: (request, socket) => {
          this.watchActivity(socket);
          request.end();
        },
      },
    });
    this.client = client;
    // Before connect(), so that no event is missed.
    const authenticated = this.attachHandlers(client);
    client.connect();
    await authenticated;
  }

  /** Ends it for good. */
  disconnect(): void {
    // A pending open() is rejected below. Reconnects is disposed by then, so it neither reports
    // that nor tries again.
    this.isClosed = true;
    this.reconnects.dispose();
    this.disconnectClientOnly(new Error(CLOSED));
  }

  /** The client that can send now. */
  getClient(): WSClient | undefined {
    return this.client?.isConnected ? this.client : undefined;
  }

  private disconnectClientOnly(error: Error): void {
    const { client } = this;
    this.client = undefined;
    // Without effect once authentication has settled, since a promise settles only once.
    this.cancelAuthentication(error);
    clearInterval(this.activityWatchdog);
    clearTimeout(this.disconnectReconnectFallback);
    // The handlers go first, or a "disconnected" event caused by the call below would start the
    // fallback for a client that was given up on purpose.
    this.detachClientHandlers();
    this.detachClientHandlers = () => {};
    try {
      client?.disconnect();
    } catch (thrown) {
      writeLine(this.host.name, `client.disconnect() threw: ${formatSdkError(thrown)}`);
    }
  }

  /** Settles when the platform has taken the bot, or refused it. The kit may still succeed later. */
  private attachHandlers(client: WSClient): Promise<void> {
    const { onMessage, reportProblem } = this.host;
    return withTimeout(
      new Promise<void>((resolve, reject) => {
        this.cancelAuthentication = reject;
        // May run again when the kit reconnects by itself; resolve() then does nothing, but the
        // timers are set anew. If open() has timed out before, noteSuccess() also cancels the
        // retry already planned.
        const authenticated = () => {
          clearTimeout(this.disconnectReconnectFallback);
          this.reconnects.noteSuccess();
          this.startActivityWatchdog();
          resolve();
          reportProblem();
        };
        // Ends open() when it comes before authentication; later the reject has no effect.
        const failed = (error: unknown) => reject(new Error(formatSdkError(error)));
        const disconnected = (reason: unknown) =>
          this.scheduleDisconnectReconnectFallback(reason, client);
        const kicked = () => this.startKickReconnect();
        client.on('authenticated', authenticated);
        client.on('error', failed);
        client.on('disconnected', disconnected);
        client.on(KICK_EVENT, kicked);
        for (const event of MESSAGE_EVENTS) client.on(event, onMessage);
        // off() needs the very functions that on() got, hence the constants above.
        this.detachClientHandlers = () => {
          client.off('authenticated', authenticated);
          client.off('error', failed);
          client.off('disconnected', disconnected);
          client.off(KICK_EVENT, kicked);
          for (const event of MESSAGE_EVENTS) client.off(event, onMessage);
        };
      }),
      AUTHENTICATION_MS,
      'WeCom does not answer.',
    );
  }

  private watchActivity(socket: WebSocket): void {
    this.lastActivityAt = Date.now();
    socket.on('message', () => {
      this.lastActivityAt = Date.now();
    });
  }

  private startActivityWatchdog(): void {
    clearInterval(this.activityWatchdog);
    this.activityWatchdog = setInterval(() => {
      // Looked at once a minute, so a silence is noticed after 10 to 11 minutes.
      if (Date.now() - this.lastActivityAt < ACTIVITY_STALE_MS) return;
      const minutes = ACTIVITY_STALE_MS / 60_000;
      const text = `no SDK activity for ${minutes} minutes; reconnecting adapter.`;
      writeLine(this.host.name, text);
      // Stops itself, or it would call startNow() every minute while the new client is still on
      // its way. The next authentication starts it again.
      clearInterval(this.activityWatchdog);
      this.reconnects.startNow();
    }, ACTIVITY_WATCHDOG_INTERVAL_MS).unref();
  }

  /** The kit connects again by itself, in most cases. */
  private scheduleDisconnectReconnectFallback(reason: unknown, client: WSClient): void {
    clearTimeout(this.disconnectReconnectFallback);
    this.disconnectReconnectFallback = setTimeout(() => {
      // The timer was set for one client. If another has its place, there is nothing to rescue.
      if (this.client !== client) return;
      writeLine(
        this.host.name,
        `SDK reconnect did not recover after WebSocket ${formatSdkError(reason)}; reconnecting adapter.`,
      );
      this.reconnects.startNow();
    }, DISCONNECT_RECONNECT_FALLBACK_MS).unref();
  }

  /** Two programs that take the bot from each other at once would never end. */
  private startKickReconnect(): void {
    // Dropping the client first keeps the kit from taking the bot back at once;
    // scheduleAfterKick() waits at least 30 seconds.
    this.disconnectClientOnly(new Error(KICKED));
    this.host.reportProblem(KICKED);
    this.reconnects.scheduleAfterKick();
  }
}

/**
 * Whichever settles first decides. The timer is cleared in either case, so it does not keep the
 * process alive. A promise that fails after the limit is still handled by the race and causes no
 * unhandled rejection.
 */
async function withTimeout<Result>(
  promise: Promise<Result>,
  limitMs: number,
  message: string,
): Promise<Result> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error(message)), limitMs);
  });
  try {
    return await Promise.race([promise, late]);
  } finally {
    clearTimeout(timer);
  }
}

const CLOSED = 'WeCom channel disconnected.';
const KICKED = 'Another program uses the same bot. Only one may do so.';
const AUTHENTICATION_MS = 15_000;
const ACTIVITY_WATCHDOG_INTERVAL_MS = 60_000;
const ACTIVITY_STALE_MS = 10 * 60_000;
const DISCONNECT_RECONNECT_FALLBACK_MS = 60_000;
