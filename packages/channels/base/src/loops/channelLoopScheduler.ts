/*
 * Fires loops from the store through the runner of their channel and writes back what became of
 * them. `start` first settles runs that an earlier process left open, then ticks at once and at
 * each interval. A tick picks the due loops and passes them to `fireLoop`, which marks the loop as
 * running, awaits the runner and saves a patch made from the outcome or the error. Whether a loop
 * is due follows from its stored times, so a patch that leaves `lastFiredAt` alone leaves it due.
 */
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import { truncateCodePoints } from '@tarn-code/core/utils/text/formatters';
import { sanitizeLogText } from '@tarn-code/core/utils/text/sanitizeText';
import type { ChannelLoopStore, LoopPatch } from './channelLoopStore.ts';
import { getNextFireTime } from './loopController.ts';
import type { ChannelLoop } from './loopRecord.ts';

/** What became of one run. "busy" has not run, and is due again. */
export type LoopOutcome = { kind: 'done'; text: string } | { kind: 'busy' } | { kind: 'forbidden' };

export interface LoopSchedulerOptions {
  store: Pick<ChannelLoopStore, 'list' | 'find' | 'update'>;
  /** Only the loops of channels that run here fire. */
  runners: ReadonlyMap<string, { runLoop: (loop: ChannelLoop) => Promise<LoopOutcome> }>;
  now?: () => Date;
}

/** Wakes once a minute and runs the loops that are due. */
export class ChannelLoopScheduler {
  private readonly options: LoopSchedulerOptions;
  /**
   * Ids of loops whose run hasn't ended in this process. An id goes in before the run begins and
   * comes out when it settles, so that a long run isn't started again by the next tick.
   * `runningSince` in the store tells the same to a later process.
   */
  private readonly inFlight = new Set<string>();
  private timer: NodeJS.Timeout | undefined;

  constructor(options: LoopSchedulerOptions) {
    this.options = options;
  }

  async start(): Promise<void> {
    if (this.timer) return;
    const tick = () =>
      this.runTick().catch(error => log(`interval tick failed: ${getErrorMessage(error)}`));
    // The timer is set before the first await, so a second `start` returns at once. It is
    // unreferenced and doesn't keep the process alive by itself.
    this.timer = setInterval(tick, INTERVAL_MS).unref();
    // This has to end before the first tick, which could otherwise find an interrupted loop due
    // and run it again.
    await this.reconcileStartupState().catch(error =>
      log(`initial tick failed: ${getErrorMessage(error)}`),
    );
    // `stop` may have been called during the wait.
    if (this.timer) await tick();
  }

  stop(): void {
    clearInterval(this.timer);
    this.timer = undefined;
  }

  /** Starts what is due, and doesn't wait for it. */
  async runTick(): Promise<void> {
    const now = this.getNow();
    const due = this.options.store
      .list()
      .filter(
        loop =>
          loop.enabled &&
          this.options.runners.has(loop.channelName) &&
          !this.inFlight.has(loop.id) &&
          isDue(loop, now),
      );
    // With two running and five due, one is begun. The other four keep their stored times and are
    // due again at the next tick.
    for (const loop of due.slice(0, MAX_CONCURRENT_LOOP_FIRES - this.inFlight.size)) {
      this.inFlight.add(loop.id);
      this.fireLoop(loop, now)
        .catch(error => log(`unhandled error for loop ${loop.id}: ${getErrorMessage(error)}`))
        .finally(() => this.inFlight.delete(loop.id));
    }
  }

  /** What an earlier process was at when it was killed. Half-done work isn't run again: that could harm. */
  private async reconcileStartupState(): Promise<void> {
    for (const { id, runningSince, recurring } of this.options.store.list()) {
      if (runningSince === undefined) continue;
      // Taking `runningSince` as the last firing moves the next one past the interrupted time. The
      // count of consecutive failures stays, so an interruption doesn't bring a loop nearer to
      // being switched off.
      await this.update(id, {
        runningSince: undefined,
        lastFiredAt: runningSince,
        lastStatus: 'error',
        lastError: 'It was interrupted.',
        ...(!recurring && { enabled: false }),
      });
    }
  }

  private async fireLoop({ id }: ChannelLoop, now: Date): Promise<void> {
    // It may have been cancelled since the list was read.
    const loop = this.options.store.find(id);
    const runner = this.options.runners.get(loop?.channelName ?? '');
    if (!loop?.enabled || !runner) return;
    // Saved before the runner is called, so that a killed process leaves a trace for
    // `reconcileStartupState`.
    await this.update(id, { runningSince: now.toISOString() });
    let patch: LoopPatch;
    try {
      patch = this.describeOutcome(loop, now, await runner.runLoop(loop));
    } catch (error) {
      patch = this.describeFailure(loop, now, getErrorMessage(error));
    }
    const lastFinishedAt = this.getNow().toISOString();
    // The outcome and the end of the run go into one write. The patch names only the fields it
    // changes, so a recurring loop that was cancelled during its run stays cancelled.
    await this.update(id, { ...patch, lastFinishedAt, runningSince: undefined });
  }

  private describeOutcome(loop: ChannelLoop, now: Date, outcome: LoopOutcome): LoopPatch {
    switch (outcome.kind) {
      case 'busy':
        // Without a new `lastFiredAt` the loop stays due, and the next tick tries again.
        return {};
      case 'forbidden':
        log(`loop ${loop.id} is switched off: who made it may not talk to the agent any more.`);
        return { enabled: false };
      case 'done':
        return {
          lastFiredAt: now.toISOString(),
          lastStatus: 'ok',
          lastError: undefined,
          lastResultPreview: truncateCodePoints(outcome.text, TEXT_LIMIT),
          consecutiveFailures: 0,
          runCount: (loop.runCount ?? 0) + 1,
          // Else it would run for ever.
          ...(!loop.recurring && { enabled: false }),
        };
    }
  }

  private describeFailure(loop: ChannelLoop, now: Date, message: string): LoopPatch {
    const consecutiveFailures = loop.consecutiveFailures + 1;
    // A loop with four failures behind it reaches 5 here and is switched off. One that isn't
    // recurring is switched off by its first failure.
    const isHopeless = consecutiveFailures >= MAX_CONSECUTIVE_FAILURES;
    if (isHopeless) {
      log(`loop ${loop.id} auto-disabled after ${consecutiveFailures} consecutive failures`);
    }
    return {
      lastFiredAt: now.toISOString(),
      lastStatus: 'error',
      lastError: truncateCodePoints(message, TEXT_LIMIT),
      lastResultPreview: undefined,
      consecutiveFailures,
      runCount: (loop.runCount ?? 0) + 1,
      ...((isHopeless || !loop.recurring) && { enabled: false }),
    };
  }

  /**
   * A failed save is logged and not passed on, so a run goes ahead even when its mark couldn't be
   * written.
   */
  private async update(id: string, patch: LoopPatch): Promise<void> {
    try {
      await this.options.store.update(id, patch);
    } catch (error) {
      log(`loop ${id} could not be saved: ${getErrorMessage(error)}`);
    }
  }

  private getNow(): Date {
    return this.options.now?.() ?? new Date();
  }
}

/**
 * The next time is counted from the last firing and not from now, so a time that was missed is
 * still due. Several missed ones give a single run: a loop for each minute that ran from 9:00 to
 * 9:05 is due once, and then counts from that new firing.
 */
function isDue(loop: ChannelLoop, now: Date): boolean {
  try {
    return getNextFireTime(loop) <= now;
  } catch {
    // Somebody has changed the file by hand.
    return false;
  }
}

function log(text: string): void {
  writeStderrLineSafe(`[scheduler] ${sanitizeLogText(text, 700)}`);
}

const INTERVAL_MS = 60_000;
const MAX_CONCURRENT_LOOP_FIRES = 3;
const MAX_CONSECUTIVE_FAILURES = 5;
const TEXT_LIMIT = 500;
