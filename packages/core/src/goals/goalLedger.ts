/** What a session knows of its goal: written down before anyone hears of it, one change after the other. */
import { randomUUID } from 'node:crypto';
import { createDebugLogger } from '../log/debugLogger.ts';
import type { GoalListener, GoalRuntimeOptions } from './goalRuntimeTypes.ts';
import {
  type BlockedAudit,
  type CheckpointPending,
  EMPTY_GOAL_SNAPSHOT,
  GOAL_STATE_VERSION,
  type GoalRecord,
  type GoalSnapshot,
  type GoalStateCause,
} from './goalState.ts';

interface LedgerOptions extends Pick<GoalRuntimeOptions, 'journal'> {
  /** A turn goes on working while the state changes below it. */
  hasTurn: () => boolean;
}

interface EntryOptions {
  /** Of the record, when something refers to it. */
  uuid?: string;
  pending?: CheckpointPending | undefined;
  /** More changes follow at once: the listeners hear of the last one. */
  isQuiet?: boolean;
}

export class GoalLedger {
  snapshot: GoalSnapshot = EMPTY_GOAL_SNAPSHOT;
  /** How often the same obstacle has come. */
  audit: BlockedAudit | undefined;
  private readonly options: LedgerOptions;
  private readonly listeners = new Set<GoalListener>();
  private queue: Promise<unknown> = Promise.resolve();

  constructor(options: LedgerOptions) {
    this.options = options;
  }

  get goal(): GoalRecord | null {
    return this.snapshot.goal;
  }

  copySnapshot(): GoalSnapshot {
    return structuredClone(this.snapshot);
  }

  /** Gives a function that unsubscribes. */
  subscribe(listener: GoalListener): () => void {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  }

  close(): void {
    this.audit = undefined;
    this.listeners.clear();
  }

  inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    const result = this.queue.then(work);
    this.queue = result.catch(() => {});
    return result;
  }

  async step(cause: GoalStateCause, goal: GoalRecord, options?: EntryOptions): Promise<void> {
    await this.write(cause, { v: GOAL_STATE_VERSION, goal, activity: 'idle' }, options);
  }

  async write(
    cause: GoalStateCause,
    snapshot: GoalSnapshot,
    { uuid = randomUUID(), pending, isQuiet }: EntryOptions = {},
  ): Promise<void> {
    await this.options.journal(uuid, {
      v: GOAL_STATE_VERSION,
      cause,
      snapshot,
      ...(pending && { checkpointPending: pending }),
      ...(this.audit && { blockedAudit: this.audit }),
    });
    const activity = this.options.hasTurn() && snapshot.goal ? this.snapshot.activity : 'idle';
    if (isQuiet) this.snapshot = snapshot;
    else this.publish(cause, { ...snapshot, activity });
  }

  publish(cause: GoalStateCause, snapshot: GoalSnapshot, isRestored = false): void {
    this.snapshot = snapshot;
    for (const listener of [...this.listeners]) {
      try {
        listener(this.copySnapshot(), cause, isRestored);
      } catch (error) {
        logger.error('A listener for goals failed:', error);
      }
    }
  }
}

const logger = createDebugLogger('GOALS');
