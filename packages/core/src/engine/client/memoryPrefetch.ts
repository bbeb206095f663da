import { createDebugLogger } from '../../log/debugLogger.ts';
import type { MemoryManager } from '../../memory/memoryManager.ts';
import { MemoryRecallDeliveryEvent } from '../../telemetry/events/memoryEvents.ts';
import { logMemoryRecallDelivery } from '../../telemetry/loggers.ts';
import type { TelemetryConfig } from '../../telemetry/telemetryConfig.ts';

/** The memories that bear on a prompt, ready to be read by the model. */
export interface RelevantMemoryResult {
  /** How they were chosen. */
  strategy: string;
  selectedDocs: ReadonlyArray<{ filePath: string; mtimeMs: number }>;
  /** Empty when there are none. */
  prompt: string;
}

/** One search for memories, under way or done. */
export interface MemoryPrefetchHandle {
  controller: AbortController;
  firedAt: number;
  settled: Promise<void>;
  settledAt?: number;
  consumed: boolean;
  /** A first choice, for when the better one is not there in time. */
  quickResult?: RelevantMemoryResult;
  result?: RelevantMemoryResult;
  /** Memories that the model has got already, ahead of the whole result. */
  fastDeliveredPaths: Set<string>;
  terminalLogged: boolean;
}

export type MemoryDeliveryPoint = 'first_request' | 'later_request' | 'discarded';

type MemorySource = Pick<MemoryManager, 'recallRelevantMemories' | 'noteDelivered'>;

interface RecallingSession extends TelemetryConfig {
  getMemoryManager(): MemorySource | undefined;
}

/**
 * Looks for memories while the turn goes on. They go with the first request if they are there in
 * time, else with a later one of the same prompt.
 */
export class MemoryPrefetch {
  private readonly config: RecallingSession;
  private pending: MemoryPrefetchHandle | undefined;

  constructor(config: RecallingSession) {
    this.config = config;
  }

  /** At most one search is pending; a new one replaces it. */
  start(query: string, recentToolNames: readonly string[]): void {
    this.cancel('superseded');
    const manager = this.config.getMemoryManager();
    if (!manager || !query.trim()) return;
    const controller = new AbortController();
    const { signal } = controller;
    const handle: MemoryPrefetchHandle = {
      controller,
      firedAt: Date.now(),
      settled: Promise.resolve(),
      consumed: false,
      fastDeliveredPaths: new Set(),
      terminalLogged: false,
    };
    const onQuickChoice = (result: RelevantMemoryResult) => {
      handle.quickResult = result;
    };
    const options = { recentToolNames, signal, onQuickChoice };
    handle.settled = Promise.resolve()
      .then(() => manager.recallRelevantMemories(query, options))
      .then(result => {
        handle.result = result;
      })
      .catch(error => {
        if (!signal.aborted) logger.warn('Recalling memories failed:', error);
      })
      .finally(() => {
        handle.settledAt = Date.now();
      });
    this.pending = handle;
  }

  /** The text for the next request, if there is one within the time. */
  async take(point: MemoryDeliveryPoint, waitMs: number): Promise<string | undefined> {
    const handle = this.pending;
    if (!handle) return undefined;
    if (handle.settledAt === undefined && waitMs > 0) await waitAtMost(handle.settled, waitMs);
    // It may have been cancelled meanwhile.
    if (this.pending !== handle) return undefined;
    if (handle.settledAt === undefined) return this.takeQuickResult(handle);
    handle.consumed = true;
    this.pending = undefined;
    const result = handle.result ?? NO_MEMORIES;
    this.logDelivery(handle, point, result);
    this.config.getMemoryManager()?.noteDelivered(result.selectedDocs);
    return handle.result?.prompt || undefined;
  }

  /** The search goes on, and a later request gets what it finds beside this. */
  private takeQuickResult(handle: MemoryPrefetchHandle): string | undefined {
    const { quickResult } = handle;
    if (!quickResult) return undefined;
    delete handle.quickResult;
    for (const { filePath } of quickResult.selectedDocs) handle.fastDeliveredPaths.add(filePath);
    this.config.getMemoryManager()?.noteDelivered(quickResult.selectedDocs);
    return quickResult.prompt || undefined;
  }

  /** Safe to call when nothing is pending. */
  cancel(discardReason: string): void {
    const handle = this.pending;
    if (!handle) return;
    if (handle.settledAt !== undefined && !handle.consumed) {
      logger.debug('Discarding settled but unconsumed memory prefetch.');
    }
    this.logDiscard(handle, discardReason);
    handle.controller.abort();
    this.pending = undefined;
  }

  private logDiscard(handle: MemoryPrefetchHandle, reason: string): void {
    const result = handle.result ?? NO_MEMORIES;
    const { selectedDocs } = result;
    const isKnown =
      selectedDocs.length > 0 &&
      selectedDocs.every(({ filePath }) => handle.fastDeliveredPaths.has(filePath));
    this.logDelivery(handle, 'discarded', result, isKnown ? 'already_delivered' : reason);
  }

  private logDelivery(
    handle: MemoryPrefetchHandle,
    point: MemoryDeliveryPoint,
    { strategy, selectedDocs }: RelevantMemoryResult,
    discardReason?: string,
  ): void {
    if (handle.terminalLogged) return;
    handle.terminalLogged = true;
    const event = new MemoryRecallDeliveryEvent({
      phase: 'refined',
      delivery_point: point,
      discard_reason: discardReason,
      strategy,
      docs_selected: selectedDocs.length,
      latency_ms: Date.now() - handle.firedAt,
    });
    logMemoryRecallDelivery(this.config, event);
  }
}

const NO_MEMORIES: RelevantMemoryResult = { strategy: 'none', selectedDocs: [], prompt: '' };

async function waitAtMost(work: Promise<void>, ms: number): Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  const timeout = new Promise<void>(resolve => {
    timer = setTimeout(resolve, ms);
  });
  await Promise.race([work, timeout]);
  clearTimeout(timer);
}

const logger = createDebugLogger('CLIENT');
