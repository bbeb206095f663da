import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { AgentRequestError } from '../errors/agentRequestError.ts';
import { BridgeTimeoutError } from '../errors/serveErrors.ts';

export const CHANNEL_LIVENESS_TIMEOUT_CODE = 'channel_liveness_timeout';
export const CHANNEL_LIVENESS_INVALID_CODE = 'channel_liveness_invalid';

export class ChannelLivenessFailure extends Error {
  override readonly name = 'ChannelLivenessFailure';
  readonly code: string;

  constructor(code: string) {
    super(
      code === CHANNEL_LIVENESS_TIMEOUT_CODE
        ? 'ACP channel failed consecutive liveness probes'
        : 'ACP channel returned an invalid liveness response',
    );
    this.code = code;
  }
}

export interface ChannelLivenessOptions {
  /** Fails with a `BridgeTimeoutError` when there is no answer in time. */
  ping: (timeoutMs: number) => Promise<unknown>;
  /** When anything was heard last, on the clock of `Date.now`. */
  getLastHeard: () => number;
  onFailure: (failure: ChannelLivenessFailure) => void;
  /** How long silence is no reason to ask, and how long each answer may take. */
  intervalMs?: number;
}

/** Asks an agent that says nothing whether it still lives. Costs nothing while it is talking. */
export class ChannelLivenessMonitor {
  private readonly options: ChannelLivenessOptions;
  private readonly intervalMs: number;
  private timer: NodeJS.Timeout | undefined;
  private misses = 0;
  private isStopped = false;

  constructor(options: ChannelLivenessOptions) {
    this.options = options;
    this.intervalMs = options.intervalMs ?? QUIET_MS;
    this.wait(this.intervalMs);
  }

  stop(): void {
    this.isStopped = true;
    clearTimeout(this.timer);
  }

  private wait(delayMs: number): void {
    if (this.isStopped) return;
    this.timer = setTimeout(() => void this.look(), delayMs).unref();
  }

  private async look(): Promise<void> {
    const quietMs = Date.now() - this.options.getLastHeard();
    // A clock that was set back counts as news.
    if (quietMs >= 0 && quietMs < this.intervalMs) return this.wait(this.intervalMs - quietMs);
    const askedAt = Date.now();
    const outcome = await this.ask(askedAt);
    if (this.isStopped || outcome === 'ended') return;
    if (outcome === 'invalid') return this.fail(CHANNEL_LIVENESS_INVALID_CODE);
    // After this process has slept, every answer is late.
    const wasAwake = Date.now() - askedAt < this.intervalMs * LATE_FACTOR;
    this.misses = outcome === 'silent' && wasAwake ? this.misses + 1 : 0;
    if (this.misses >= MAX_MISSES) return this.fail(CHANNEL_LIVENESS_TIMEOUT_CODE);
    this.wait(this.misses > 0 ? 0 : this.intervalMs);
  }

  private async ask(askedAt: number): Promise<'alive' | 'silent' | 'invalid' | 'ended'> {
    try {
      const answer = await this.options.ping(this.intervalMs);
      return isRecord(answer) && typeof answer['v'] === 'number' ? 'alive' : 'invalid';
    } catch (error) {
      // One that refuses lives, too.
      if (error instanceof AgentRequestError) return 'alive';
      if (!(error instanceof BridgeTimeoutError)) return 'ended';
      return this.options.getLastHeard() > askedAt ? 'alive' : 'silent';
    }
  }

  private fail(code: string): void {
    this.stop();
    this.options.onFailure(new ChannelLivenessFailure(code));
  }
}

const QUIET_MS = 30_000;
const MAX_MISSES = 4;
const LATE_FACTOR = 1.5;
