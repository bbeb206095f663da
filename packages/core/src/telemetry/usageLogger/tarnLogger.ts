import { release } from 'node:os';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { registerCleanup } from '../../runtime/exitCleanup.ts';
import { networkFetch } from '../../utils/network/dispatchers.ts';
import type { StartSessionEvent } from '../events/startSessionEvent.ts';
import { SERVICE_NAME } from '../sdk/telemetryConstants.ts';
import type { TelemetryConfig } from '../telemetryConfig.ts';
import { generateUserId, readSourceInfo } from './installationId.ts';
import { createStartSessionUsageEvent, type UsageEvent } from './usageEvents.ts';
import { UsageQueueWithMethods } from './usageMethods.ts';

const MAX_EVENTS = 1_000;
const MAX_RETRY_EVENTS = 100;
const RUN_APP_ID = 'tarn-cli';

const FLUSH_AFTER_MS = 60_000;
const FLUSH_AFTER_EVENTS = 100;
const SEND_LIMIT_MS = 5_000;
const EXIT_LIMIT_MS = 2_000;

const debugLogger = createDebugLogger('TARN_LOGGER');

/** Tells the usage service what the program is used for, if the user has set one up. */
export class TarnLogger extends UsageQueueWithMethods {
  protected readonly config: TelemetryConfig;
  private readonly userId: string;
  private sessionId: string;
  private sourceInfo: string;

  /** Oldest first. */
  private events: UsageEvent[] = [];
  private eventsSinceFlush = 0;
  private timer: NodeJS.Timeout | undefined;
  private lastSend = Promise.resolve();
  private isSending = false;
  private readonly exit = new AbortController();
  /** Sessions that end with the process report that then, after an earlier flush of the exit. */
  private isExitFlushDue = false;

  /** The one logger of the process; none without an endpoint, or when the user has refused. */
  static getInstance(config: TelemetryConfig): TarnLogger | undefined {
    const { usageEndpoint, usageStatistics } = config.getTelemetrySettings();
    if (!usageEndpoint || usageStatistics === false) return undefined;
    instance ??= new TarnLogger(config);
    return instance;
  }

  constructor(config: TelemetryConfig) {
    super();
    this.config = config;
    this.userId = generateUserId();
    this.sessionId = config.getSessionId();
    this.sourceInfo = readSourceInfo();
  }

  /** Events of the session before go out under its own id first. */
  async logStartSessionEvent(event: StartSessionEvent): Promise<void> {
    if (this.events.length > 0 || this.isSending) {
      await this.flushToRum();
      this.events = [];
    }
    this.sessionId = event.session_id;
    this.sourceInfo = readSourceInfo();
    this.enqueueLogEvent(createStartSessionUsageEvent(event));
    void this.flushToRum();
  }

  enqueueLogEvent(event: UsageEvent): void {
    if (!this.isExitFlushDue) registerCleanup(() => this.flushAtExit());
    this.isExitFlushDue = true;
    this.events.push(event);
    this.eventsSinceFlush += 1;
    if (this.events.length <= MAX_EVENTS) return;
    this.events.shift();
    debugLogger.debug(
      `TarnLogger: Dropped old event to prevent memory leak (queue size: ${this.events.length})`,
    );
  }

  /** Sends what is queued, after a send that is under way. Never fails. */
  flushToRum(): Promise<void> {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.eventsSinceFlush = 0;
    this.lastSend = this.lastSend.then(() => this.sendQueuedEvents());
    return this.lastSend;
  }

  /** Counts new events only: those that a failed send put back must not start the next one. */
  protected flushIfNeeded(): void {
    if (this.eventsSinceFlush >= FLUSH_AFTER_EVENTS && !this.isSending) void this.flushToRum();
    else this.timer ??= setTimeout(() => void this.flushToRum(), FLUSH_AFTER_MS).unref();
  }

  private async sendQueuedEvents(): Promise<void> {
    if (this.events.length === 0) return;
    const events = this.events;
    this.events = [];
    this.isSending = true;
    try {
      await this.post(JSON.stringify(this.createRumPayload(events)));
    } catch (error) {
      debugLogger.debug('TarnLogger: Could not send usage events:', error);
      this.requeueFailedEvents(events);
    } finally {
      this.isSending = false;
    }
  }

  private async post(body: string): Promise<void> {
    const response = await networkFetch(this.config.getTelemetrySettings().usageEndpoint ?? '', {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body,
      signal: AbortSignal.any([AbortSignal.timeout(SEND_LIMIT_MS), this.exit.signal]),
    });
    await response.body?.cancel();
    if (!response.ok) throw new Error(`The usage service answered with status ${response.status}.`);
  }

  /** Puts the newest events back, in front of those that were queued meanwhile. */
  private requeueFailedEvents(eventsToSend: UsageEvent[]): void {
    const kept = eventsToSend.slice(-MAX_RETRY_EVENTS);
    const dropped = eventsToSend.length - kept.length;
    if (dropped > 0) {
      debugLogger.warn(
        `TarnLogger: Dropping ${dropped} events due to retry queue limit. Total events: ${eventsToSend.length}, keeping: ${kept.length}`,
      );
    }
    const count = Math.min(kept.length, MAX_EVENTS - this.events.length);
    if (count === 0) return;
    this.events.unshift(...kept.slice(-count));
    debugLogger.debug(
      `TarnLogger: Re-queued ${count} events for retry (queue size: ${this.events.length})`,
    );
  }

  private createRumPayload(events: UsageEvent[]) {
    const { config } = this;
    const version = config.getCliVersion() || 'unknown';
    const sessionId = this.sessionId || config.getSessionId();
    const authType = config.getAuthType();
    return {
      app: {
        id: RUN_APP_ID,
        env: process.env['DEBUG'] ? 'dev' : 'prod',
        version,
        type: 'cli',
        channel: this.sourceInfo || undefined,
      },
      user: { id: this.userId },
      session: { id: sessionId },
      view: { id: sessionId, name: 'tarn-code-cli' },
      os: getOsMetadata(),
      events,
      properties: {
        auth_type: authType,
        model: config.getModel(),
        base_url:
          authType === 'openai' ? stripUrl(config.getContentGeneratorConfig()?.baseUrl) : '',
        channel: config.getChannel?.() || undefined,
      },
      _v: `${SERVICE_NAME}@${version}`,
    };
  }

  /** The last events get one try; the exit waits no longer for it. */
  private async flushAtExit(): Promise<void> {
    this.isExitFlushDue = false;
    const timer = setTimeout(() => this.exit.abort(), EXIT_LIMIT_MS);
    await this.flushToRum();
    clearTimeout(timer);
  }
}

let instance: TarnLogger | undefined;

function getOsMetadata(): { platform: string; release: string } {
  return { platform: process.platform, release: release() };
}

/** Without user, password and query, any of which may be a key. */
function stripUrl(url = ''): string {
  if (!URL.canParse(url)) return '';
  const { protocol, host, pathname } = new URL(url);
  return `${protocol}//${host}${pathname}`;
}
