import type { RuntimeLifecycleSnapshot } from '@tarn-code/acp-bridge/bridge/runtimeState';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';

/**
 * "stale": what is known belongs to an agent that has ended since, or the workspace is being removed.
 */
export type LegState = 'not_started' | 'starting' | 'ready' | 'error' | 'stale';

export interface LegStatus {
  state: LegState;
  /** Of the configuration that is meant. */
  revision: number;
  /** Of the agent that has got it. */
  runtimeEpoch?: number;
  error?: { code: string; message: string };
}

export type Reconciliation = 'reconciling' | 'deferred';

export interface LegHost {
  getSnapshot: () => RuntimeLifecycleSnapshot;
  readonly isDraining: boolean;
  readonly isDisposed: boolean;
}

export interface LegRules {
  /** Has the running agent take over what has changed. */
  apply: () => Promise<void>;
  /** Done when the agent works with it. Gives up as soon as there is something newer. */
  settle: (isCurrent: () => boolean) => Promise<void>;
  nameFailure: (error: unknown) => string;
}

/**
 * One kind of configuration on its way to the agent. Changes come one after the other, an older one is
 * skipped when a newer one waits behind it, and what an agent says counts only as long as it lives.
 */
export class ReconciliationLeg {
  private revision = 0;
  private stored: LegStatus = { state: 'not_started', revision: 0 };
  private tail: Promise<unknown> = Promise.resolve();
  private isDeferred = false;
  /** The revision that the agent may have missed, and the one that it has refused a second time. */
  private missedRevision: number | undefined;
  private refusedRevision: number | undefined;
  private readonly host: LegHost;
  private readonly rules: LegRules;

  constructor(host: LegHost, rules: LegRules) {
    this.host = host;
    this.rules = rules;
  }

  get status(): LegStatus {
    const { state, revision, runtimeEpoch, error } = this.stored;
    if (runtimeEpoch === undefined) return { state, revision };
    const isPast = !this.isLiveIn(runtimeEpoch);
    return isPast
      ? { state: 'stale', revision, runtimeEpoch }
      : { state, revision, runtimeEpoch, ...(error && { error }) };
  }

  /** The configuration has changed. */
  reconcile(): Reconciliation {
    this.revision++;
    return this.schedule();
  }

  schedule(): Reconciliation {
    const { host, revision } = this;
    const { runtimeLive, runtimeEpoch, state } = host.getSnapshot();
    if (!runtimeLive || host.isDraining || host.isDisposed) {
      this.isDeferred ||= runtimeLive && host.isDraining;
      // It may have read the files before the change.
      if (state === 'starting') this.missedRevision = revision;
      const known = this.stored.runtimeEpoch;
      this.stored =
        known === undefined
          ? { state: 'not_started', revision }
          : { state: 'stale', revision, runtimeEpoch: known };
      return 'deferred';
    }
    this.stored = { state: 'starting', revision, runtimeEpoch };
    void this.enqueue(async () => {
      if (revision === this.revision) await this.run(revision, { applies: true });
    }).catch(() => {});
    return 'reconciling';
  }

  /** Done when the agent has the newest configuration, or when it is known that it can't take it. */
  prepare(): Promise<void> {
    const { revision } = this;
    return this.enqueue(async () => {
      const { state } = this.status;
      const isRefused = state === 'error' && this.refusedRevision === revision;
      if (state === 'ready' || isRefused || revision !== this.revision) return;
      const isSecondTry = this.missedRevision === revision;
      await this.run(revision, { applies: isSecondTry });
      if (isSecondTry && this.missedRevision === revision) {
        this.missedRevision = undefined;
        this.refusedRevision = revision;
      }
    });
  }

  /** Runs in the order of the changes. One that fails keeps no later one from its turn. */
  enqueue<Result>(work: () => Promise<Result>): Promise<Result> {
    const result = this.tail.then(() => {
      if (this.host.isDisposed) throw new Error('The workspace is not served any more.');
      return work();
    });
    this.tail = result.catch(() => {});
    return result;
  }

  /** Makes up for what had to wait while the workspace was about to be removed. */
  resume(): void {
    if (!this.isDeferred) return;
    this.isDeferred = false;
    this.schedule();
  }

  private async run(revision: number, { applies }: { applies: boolean }): Promise<void> {
    const { runtimeEpoch } = this.host.getSnapshot();
    this.stored = { state: 'starting', revision, runtimeEpoch };
    const isCurrent = () => revision === this.revision && !this.host.isDisposed;
    try {
      if (applies) await this.rules.apply();
      if (this.missedRevision === revision) this.missedRevision = undefined;
      await this.rules.settle(isCurrent);
      if (isCurrent()) this.stored = { state: 'ready', revision, runtimeEpoch };
    } catch (error) {
      if (!isCurrent()) return;
      if (this.host.isDraining) this.isDeferred = true;
      else if (applies) this.missedRevision = revision;
      this.recordError(error, revision, runtimeEpoch);
    }
  }

  private recordError(failure: unknown, revision: number, runtimeEpoch: number): void {
    const isStale = this.host.isDraining || !this.isLiveIn(runtimeEpoch);
    const error = { code: this.rules.nameFailure(failure), message: getErrorMessage(failure) };
    this.stored = isStale
      ? { state: 'stale', revision, runtimeEpoch }
      : { state: 'error', revision, runtimeEpoch, error };
  }

  private isLiveIn(epoch: number): boolean {
    const { runtimeLive, runtimeEpoch } = this.host.getSnapshot();
    return runtimeLive && runtimeEpoch === epoch;
  }
}
