/** Ends streamed answers that a provider has given up on without saying so. */
import { writeStderrLine } from '../../utils/process/standardStreams.ts';
import type { ContentGeneratorConfig } from './contentGeneratorConfig.ts';

export const DEFAULT_STREAM_IDLE_TIMEOUT_MS = 300_000;
export const DEFAULT_STREAM_MAX_LIFETIME_MS = 3_600_000;

export interface StreamLimits {
  /** How long nothing may arrive. 0 or less: as long as it likes. */
  idleMs: number;
  /** How long an answer may keep us waiting in all. 0 or less: as long as it likes. */
  maxLifetimeMs: number;
}

export function resolveStreamLimits(
  config: Pick<ContentGeneratorConfig, 'streamIdleTimeoutMs'>,
): StreamLimits {
  return {
    idleMs: resolveStreamGuardMs(
      config.streamIdleTimeoutMs,
      'generationConfig.streamIdleTimeoutMs',
      'TARN_STREAM_IDLE_TIMEOUT_MS',
      DEFAULT_STREAM_IDLE_TIMEOUT_MS,
    ),
    maxLifetimeMs: resolveStreamGuardMs(
      undefined,
      '',
      'TARN_STREAM_MAX_LIFETIME_MS',
      DEFAULT_STREAM_MAX_LIFETIME_MS,
    ),
  };
}

/** The configured value, the environment's, the default: the first that is usable. */
export function resolveStreamGuardMs(
  configured: unknown,
  configLabel: string,
  envName: string,
  defaultMs: number,
): number {
  if (typeof configured === 'number') {
    if (Number.isInteger(configured) && configured <= MAX_GUARD_MS) return configured;
    writeStderrLine(
      `[tarn-code] Ignoring out-of-range ${configLabel}=${configured} (expected an integer in (-∞, ${MAX_GUARD_MS}]); falling back to ${envName}/default.`,
    );
  }
  const written = process.env[envName] ?? '';
  const text = written.trim();
  if (text === '') return defaultMs;
  const value = Number(text);
  if (/^[0-9]+$/.test(text) && value <= MAX_GUARD_MS) return value;
  writeStderrLine(
    `[tarn-code] Ignoring invalid ${envName}="${written}" (expected an integer of milliseconds in [0, ${MAX_GUARD_MS}]); using default ${defaultMs}ms.`,
  );
  return defaultMs;
}

/** The longest time that a timer can count. */
const MAX_GUARD_MS = 2_147_483_647;

export class StreamInactivityTimeoutError extends Error {
  override name = 'StreamInactivityTimeoutError';
  readonly code = 'ETIMEDOUT';
  readonly idleMs: number;
  readonly chunksReceived: number;
  readonly streamLifetimeMs: number;

  constructor(idleMs: number, chunksReceived: number, streamLifetimeMs: number) {
    super(
      `No stream activity for ${idleMs}ms after ${chunksReceived} chunks (stream lifetime: ${streamLifetimeMs}ms). For provider-backed models, increase modelProviders[providerId][].generationConfig.streamIdleTimeoutMs; provider configuration takes precedence, so model.generationConfig is ignored for those models. For runtime models, increase model.generationConfig.streamIdleTimeoutMs. Built-in Tarn OAuth models cannot be overridden via settings. Use TARN_STREAM_IDLE_TIMEOUT_MS for them or whenever no explicit value is active. Set the active value to 0 to disable it.`,
    );
    this.idleMs = idleMs;
    this.chunksReceived = chunksReceived;
    this.streamLifetimeMs = streamLifetimeMs;
  }
}

export class StreamLifetimeExceededError extends Error {
  override name = 'StreamLifetimeExceededError';
  readonly code = 'ETIMEDOUT';
  readonly maxLifetimeMs: number;
  readonly chunksReceived: number;
  readonly streamLifetimeMs: number;

  constructor(maxLifetimeMs: number, chunksReceived: number, streamLifetimeMs: number) {
    super(
      `Stream exceeded its ${maxLifetimeMs}ms upstream-wait cap after ${chunksReceived} chunks without completing (wall clock: ${streamLifetimeMs}ms). Set TARN_STREAM_MAX_LIFETIME_MS to increase this cap (or 0 to disable it).`,
    );
    this.maxLifetimeMs = maxLifetimeMs;
    this.chunksReceived = chunksReceived;
    this.streamLifetimeMs = streamLifetimeMs;
  }
}

/**
 * Watches over one stream. Only waiting for the provider counts, not the time in which the reader
 * of the answer works: it may be showing a question to the user.
 */
export class StreamGuard {
  hasEndMark = false;
  private readonly limits: StreamLimits;
  private readonly stop: () => void;
  private readonly startedAt = performance.now();
  private waitedMs = 0;
  private chunksReceived = 0;
  private failure: Error | undefined;

  /** `stop` has to end the request, so that a pending read fails. */
  constructor(limits: StreamLimits, stop: () => void) {
    this.limits = limits;
    this.stop = stop;
  }

  chunkReceived(): void {
    this.chunksReceived++;
  }

  endMarkReceived(): void {
    this.hasEndMark = true;
  }

  /** Runs one read of the stream; it fails with the guard's error when it takes too long. */
  async wait<T>(read: () => Promise<T>): Promise<T> {
    const { idleMs, maxLifetimeMs } = this.limits;
    const remainingMs = maxLifetimeMs > 0 ? Math.max(0, maxLifetimeMs - this.waitedMs) : Infinity;
    const isIdleFirst = idleMs > 0 && idleMs <= remainingMs;
    const limitMs = isIdleFirst ? idleMs : remainingMs;
    const startedAt = performance.now();
    const timer = Number.isFinite(limitMs)
      ? setTimeout(() => this.expire(isIdleFirst), limitMs)
      : undefined;
    try {
      return await read();
    } catch (error) {
      throw this.failure ?? error;
    } finally {
      clearTimeout(timer);
      this.waitedMs += performance.now() - startedAt;
    }
  }

  private expire(isIdle: boolean): void {
    const { idleMs, maxLifetimeMs } = this.limits;
    const lifetimeMs = Math.round(performance.now() - this.startedAt);
    this.failure = isIdle
      ? new StreamInactivityTimeoutError(idleMs, this.chunksReceived, lifetimeMs)
      : new StreamLifetimeExceededError(maxLifetimeMs, this.chunksReceived, lifetimeMs);
    this.stop();
  }
}
