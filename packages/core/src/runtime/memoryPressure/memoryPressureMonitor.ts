/*
 * Compares resident memory and used heap with their limits and runs cleanup steps when the larger
 * share reaches a configured ratio. Each check, from the timer or a caller, starts a cleanup,
 * queues it behind the running one, or skips it during the cooldown. Outcomes are counted; the
 * counts stretch the cooldown and decide when listeners are told. A generation number separates
 * cleanups begun before a session reset from later ones. Monitors are kept by session config, and
 * a derived config gets its own on first request.
 */
import { EventEmitter } from 'node:events';
import { getHeapStatistics } from 'node:v8';
import { keepInherited } from '../../config/sessionState.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import {
  CLEANUP_ACTIONS,
  CLEANUP_STEPS,
  type CleanupAction,
  type CleanupRecommendation,
  type CleanupStep,
  type CleanupTarget,
  type PressureLevel,
  recommendCleanup,
} from './memoryCleanup.ts';
import { MemoryDiagnosticsDumper, RuntimeSamples } from './memoryDiagnostics.ts';
import { findEffectiveMemoryLimit, formatMiB } from './memoryLimit.ts';
import {
  DEFAULT_MEMORY_PRESSURE_CONFIG,
  type MemoryPressureConfig,
  validateMemoryPressureConfig,
} from './memoryPressureConfig.ts';

/**
 * Both numbers are bytes, as `process.memoryUsage()` reports them.
 */
export interface MemoryUsage {
  rss: number;
  heapUsed: number;
}

interface MonitorEvents {
  'memory-cleanup-ineffective': [
    {
      rss: number;
      /**
       * Resident memory before minus after, so it is negative when the process grew during the
       * cleanup.
       */
      freedBytes: number;
      freedRatio: number;
      consecutiveIneffectiveCleanups: number;
      recommendation: CleanupRecommendation;
    },
  ];
  'memory-cleanup-failed': [
    {
      /**
       * Read after the failure, or 0 if that reading failed too.
       */
      rss: number;
      consecutiveFailures: number;
      recommendation: CleanupRecommendation;
      error: string;
    },
  ];
}

/** Frees memory of one session before the machine, or its container, ends the process. */
export class MemoryPressureMonitor extends EventEmitter<MonitorEvents> {
  readonly config: MemoryPressureConfig;
  readonly effectiveMemoryLimit: number;
  cleanupInProgress = false;
  activeCleanupAction: CleanupAction | 'none' = 'none';
  /**
   * At most one cleanup waits; a stronger one takes the place of a weaker one.
   */
  queuedCleanupRecommendation: CleanupRecommendation | undefined;
  lastCleanupAction: CleanupAction | 'none' = 'none';
  /**
   * Zero lies so far back that the first cleanup does not have to wait.
   */
  lastCleanupTime = 0;
  /** Tells a cleanup that began before the session was reset that it no longer counts. */
  cleanupGeneration = 0;
  consecutiveIneffectiveCleanups = 0;
  /**
   * Counted apart because it alone lengthens the cooldown. A milder cleanup that works does not
   * reset it.
   */
  consecutiveIneffectiveAggressiveCleanups = 0;
  consecutiveCleanupFailures = 0;
  readonly diagnosticsDumper = new MemoryDiagnosticsDumper();
  readonly runtimeSamples = new RuntimeSamples();

  private readonly coreConfig: CleanupTarget;
  private readonly heapSizeLimit = getHeapStatistics().heap_size_limit;
  private readonly addedSteps: Array<{ step: CleanupStep; run: () => void | Promise<void> }> = [];
  private timer: NodeJS.Timeout | undefined;

  constructor(
    coreConfig: CleanupTarget,
    config: MemoryPressureConfig = DEFAULT_MEMORY_PRESSURE_CONFIG,
    effectiveMemoryLimit: number = findEffectiveMemoryLimit(),
  ) {
    super();
    // Throws unless the ratios rise from soft to critical. `getPressureLevel` relies on that order
    // when it tests the highest first.
    validateMemoryPressureConfig(config);
    this.coreConfig = coreConfig;
    // A copy, so that later changes to the caller's object cannot get past the validation.
    this.config = { ...config };
    this.effectiveMemoryLimit = effectiveMemoryLimit;
    debugLogger.info(
      `Effective memory limit: ${formatMiB(effectiveMemoryLimit)} MiB, heap size limit: ${formatMiB(this.heapSizeLimit)} MiB`,
    );
    // The share of RSS is then 0 throughout, while the heap is still checked against its own
    // limit.
    if (effectiveMemoryLimit <= 0) {
      debugLogger.warn('Effective memory limit is not positive; RSS pressure checks are disabled');
    }
  }

  /** Looks at the memory now and then; keeps no process alive. */
  start(): void {
    // A second start keeps the running timer, so there is one interval at most.
    this.timer ??= setInterval(() => {
      this.performCheck().catch(error => debugLogger.error('Memory check failed:', error));
    }, CHECK_INTERVAL_MS).unref();
  }

  /**
   * Ends the timer alone: a cleanup under way goes on, and `start` may be called again.
   */
  stop(): void {
    clearInterval(this.timer);
    this.timer = undefined;
  }

  /** Lets the owner of some memory join a step; gives back the function that takes it out again. */
  addCleanup(step: CleanupStep, run: () => void | Promise<void>): () => void {
    // The new object serves as identity: if one function is added twice, each returned function
    // takes out its own entry.
    const added = { step, run };
    this.addedSteps.push(added);
    return () => {
      const index = this.addedSteps.indexOf(added);
      // When called again the index is -1, and `splice` would then remove the last entry, which
      // belongs to someone else.
      if (index >= 0) this.addedSteps.splice(index, 1);
    };
  }

  /** Looks once, and cleans up when it is time; ends when the cleanup has. */
  async performCheck(usage?: MemoryUsage): Promise<PressureLevel> {
    const level = this.getPressureLevel(usage);
    this.runtimeSamples.add();
    // Comes before any cleanup, so that the dump sees the memory as it was, and also when the
    // cleanup is then queued or skipped.
    if (level === 'critical') this.diagnosticsDumper.dump();
    if (level === 'normal') return level;
    const recommendation = this.recommendCleanup(level);
    // Asked before the cooldown, so a critical reading during a soft cleanup is remembered
    // although the cooldown has just begun.
    if (this.cleanupInProgress) {
      this.queueCleanup(recommendation);
    } else if (!this.isCoolingDown()) {
      await this.executeCleanup(recommendation);
    }
    return level;
  }

  /**
   * A reading that fails counts as normal, so no cleanup is started without numbers.
   */
  getPressureLevel(usage: MemoryUsage | undefined = readMemoryUsage()): PressureLevel {
    if (!usage) return 'normal';
    const ratio = Math.max(
      shareOf(usage.rss, this.effectiveMemoryLimit),
      shareOf(usage.heapUsed, this.heapSizeLimit),
    );
    if (ratio >= this.config.criticalRatio) return 'critical';
    if (ratio >= this.config.hardPressureRatio) return 'hard';
    return ratio >= this.config.softPressureRatio ? 'soft' : 'normal';
  }

  recommendCleanup(level: Exclude<PressureLevel, 'normal'>): CleanupRecommendation {
    return recommendCleanup(level, this.config.enableExplicitGC);
  }

  /** Aggressive cleanups that achieve nothing come ever more rarely. */
  getCleanupCooldownMs(action: CleanupAction | 'none'): number {
    const base = this.config.cleanupCooldownMs;
    const ineffective = this.consecutiveIneffectiveAggressiveCleanups;
    if (action !== 'aggressive' || ineffective < 3) return base;
    // With a base of 30 s, the third failure to free memory gives 60 s and the fourth 120 s. The
    // exponent stops at 6, so from the eighth on it stays at 1920 s.
    return base * 2 ** Math.min(ineffective - 2, 6);
  }

  logCleanupResult(before: number, after: number, recommendation: CleanupRecommendation): void {
    const { action } = recommendation;
    const freedBytes = before - after;
    const freedRatio = shareOf(freedBytes, before);
    debugLogger.info(
      `Cleanup "${action}" completed; RSS delta ${freedBytes} bytes (${(freedRatio * 100).toFixed(1)}%)`,
    );
    // From 1000 to 990 bytes is a ratio of 0.01 and just counts. Growth gives a negative ratio and
    // counts as ineffective.
    if (freedRatio >= LEAST_EFFECT) {
      this.consecutiveIneffectiveCleanups = 0;
      if (action === 'aggressive') this.consecutiveIneffectiveAggressiveCleanups = 0;
      return;
    }
    const consecutiveIneffectiveCleanups = ++this.consecutiveIneffectiveCleanups;
    if (action === 'aggressive') this.consecutiveIneffectiveAggressiveCleanups++;
    if (!shouldEmitRepeatedDiagnostic(consecutiveIneffectiveCleanups)) return;
    debugLogger.warn(
      `Cleanup "${action}" has been ineffective ${consecutiveIneffectiveCleanups} times consecutively`,
    );
    this.emitSafely(() =>
      this.emit('memory-cleanup-ineffective', {
        rss: after,
        freedBytes,
        freedRatio,
        consecutiveIneffectiveCleanups,
        recommendation,
      }),
    );
  }

  recordCleanupFailure(recommendation: CleanupRecommendation, failure: unknown): void {
    const error = getErrorMessage(failure);
    let rss = 0;
    // The reading can throw as well, and the failure must still be counted and reported.
    try {
      rss = process.memoryUsage.rss();
    } catch (readError) {
      debugLogger.error(`Failed to read RSS after cleanup failure: ${getErrorMessage(readError)}`);
    }
    const consecutiveFailures = ++this.consecutiveCleanupFailures;
    debugLogger.error(
      `Cleanup "${recommendation.action}" failed: ${error}; consecutive failures: ${consecutiveFailures}`,
    );
    if (shouldEmitRepeatedDiagnostic(consecutiveFailures)) {
      this.emitSafely(() =>
        this.emit('memory-cleanup-failed', { rss, consecutiveFailures, recommendation, error }),
      );
    }
  }

  finishCleanupAndRunQueued(generation: number): void {
    // After a reset the flags and the queue may already belong to a newer cleanup, so an older one
    // must not touch them.
    if (generation !== this.cleanupGeneration) return;
    this.cleanupInProgress = false;
    this.activeCleanupAction = 'none';
    const queued = this.queuedCleanupRecommendation;
    // Emptied before the queued cleanup starts; otherwise that one would find itself here at its
    // end and run again. It starts without asking for the cooldown.
    this.queuedCleanupRecommendation = undefined;
    if (queued) void this.executeCleanup(queued);
  }

  /**
   * A running cleanup is not interrupted: its remaining steps still run, but its result is not
   * counted. The timer and the added steps stay.
   */
  resetForNewSession(): void {
    this.cleanupGeneration++;
    this.diagnosticsDumper.reset();
    this.runtimeSamples.reset();
    this.consecutiveIneffectiveCleanups = 0;
    this.consecutiveIneffectiveAggressiveCleanups = 0;
    this.consecutiveCleanupFailures = 0;
    this.cleanupInProgress = false;
    this.activeCleanupAction = 'none';
    this.queuedCleanupRecommendation = undefined;
    this.lastCleanupAction = 'none';
    this.lastCleanupTime = 0;
  }

  private isCoolingDown(): boolean {
    // Counted from the start of the last cleanup, not from its end.
    const waited = Date.now() - this.lastCleanupTime;
    return waited < this.getCleanupCooldownMs(this.lastCleanupAction);
  }

  private queueCleanup(recommendation: CleanupRecommendation): void {
    const queued = this.queuedCleanupRecommendation;
    if (!queued || strengthOf(recommendation) > strengthOf(queued)) {
      this.queuedCleanupRecommendation = recommendation;
    }
  }

  /** Never fails: a failure is counted and reported. */
  private async executeCleanup(recommendation: CleanupRecommendation): Promise<void> {
    // Taken before the first wait, to be compared once the steps are done.
    const generation = this.cleanupGeneration;
    this.cleanupInProgress = true;
    this.activeCleanupAction = recommendation.action;
    this.lastCleanupAction = recommendation.action;
    this.lastCleanupTime = Date.now();
    const before = process.memoryUsage.rss();
    try {
      for (const step of recommendation.steps) await this.runStep(step);
      if (generation !== this.cleanupGeneration) return;
      // Reaching the end breaks the streak of failures, even if hardly any memory was freed.
      this.consecutiveCleanupFailures = 0;
      this.logCleanupResult(before, process.memoryUsage.rss(), recommendation);
    } catch (error) {
      if (generation === this.cleanupGeneration) this.recordCleanupFailure(recommendation, error);
    } finally {
      // Also reached by the early return above, where the generation check makes it do nothing.
      this.finishCleanupAndRunQueued(generation);
    }
  }

  private async runStep(step: CleanupStep): Promise<void> {
    // The built-in part of a step goes first. If any part throws, the rest of the cleanup is
    // skipped.
    CLEANUP_STEPS[step](this.coreConfig);
    // `filter` makes a new list, so an entry taken out during a wait does not shift the loop.
    for (const added of this.addedSteps.filter(it => it.step === step)) await added.run();
  }

  /** A listener's failure is not the monitor's. */
  private emitSafely(emit: () => void): void {
    try {
      emit();
    } catch (error) {
      debugLogger.error('A listener for memory events failed:', error);
    }
  }
}

/** A lasting trouble is worth a line now and then, not each time. */
export function shouldEmitRepeatedDiagnostic(count: number): boolean {
  // True for 1, 3, 10, 20, 30 and so on.
  return count === 1 || count === 3 || (count > 0 && count % 10 === 0);
}

function readMemoryUsage(): MemoryUsage | undefined {
  try {
    return process.memoryUsage();
  } catch {
    return undefined;
  }
}

/**
 * A whole of zero or less gives 0, which avoids a division by zero and means no pressure.
 */
function shareOf(part: number, whole: number): number {
  return whole > 0 ? part / whole : 0;
}

/**
 * The order of `CLEANUP_ACTIONS` is the ranking, weakest first, so reordering it changes which
 * cleanup wins the queue.
 */
function strengthOf({ action }: CleanupRecommendation): number {
  return CLEANUP_ACTIONS.indexOf(action);
}

const CHECK_INTERVAL_MS = 30_000;
/**
 * One percent of the resident memory before the cleanup.
 */
const LEAST_EFFECT = 0.01;
const debugLogger = createDebugLogger('MEMORY_PRESSURE');

export interface MonitoredConfig extends CleanupTarget {
  memoryPressureConfig: MemoryPressureConfig | undefined;
}

/** Without settings for it, a session has no monitor. */
export function createMemoryPressureMonitor(config: MonitoredConfig): void {
  if (!config.memoryPressureConfig) return;
  const monitor = new MemoryPressureMonitor(config, config.memoryPressureConfig);
  monitors.set(config, { monitor });
}

/** A derived config gets one of its own, with settings of its own, when it first asks. */
export function getMemoryPressureMonitor(
  config: MonitoredConfig,
): MemoryPressureMonitor | undefined {
  const { monitor } = monitors.get(config);
  // An inherited monitor is not handed out, as it would clean up for the config it was made with.
  if (!monitor || monitors.isOwn(config)) return monitor;
  if (!config.memoryPressureConfig) {
    throw new Error('Inherited memory pressure monitor is missing config');
  }
  // The copy keeps later changes to these settings away from the config they came from.
  config.memoryPressureConfig = { ...config.memoryPressureConfig };
  createMemoryPressureMonitor(config);
  return monitors.get(config).monitor;
}

const monitors = keepInherited<{ monitor?: MemoryPressureMonitor }>({});
