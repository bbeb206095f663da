import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises';
import { RequestError } from '@agentclientprotocol/sdk';
import { createDeferred, type Deferred } from '@tarn-code/core/utils/async/deferred';
import { waitForAbortable } from '@tarn-code/core/utils/async/waitForAbortable';
import { invalidParams } from '../requestErrors.ts';

/** The first is the user's; the others are for news. */
export type TurnKindOfSession = 'prompt' | 'goal' | 'cron' | 'notification';

export interface ActiveTurn {
  kind: TurnKindOfSession;
  controller: AbortController;
  completion: Promise<unknown>;
}

interface GateListeners {
  /** Something has begun or ended. */
  onChange(): void;
  /** The session may have become free. */
  onFree(): void;
}

/** Keeps apart what must not happen at the same time: turns, changes of the history, the end. */
export class SessionGates {
  disposed = false;
  readonly turns = new Set<ActiveTurn>();
  private readonly listeners: GateListeners;
  private closing: Deferred<void> | undefined;
  private historyMutationActive = false;
  /** Changes of the history that wait for news to be told. */
  private waitingMutations = 0;

  constructor(listeners: GateListeners) {
    this.listeners = listeners;
  }

  get isHistoryChanging(): boolean {
    return this.historyMutationActive;
  }

  hasActiveTurn(): boolean {
    return this.historyMutationActive || this.turns.size > 0;
  }

  isClosing(): boolean {
    return this.closing !== undefined || this.disposed;
  }

  /** For a turn, before anything of it has happened. */
  assertOpen(): void {
    if (this.isClosing()) throw invalidParams('Session is closing');
    if (this.historyMutationActive) {
      throw invalidParams('Session history mutation is in progress');
    }
  }

  /** Gives what lets turns in again. */
  beginHistoryMutation(): () => void {
    if (this.isClosing()) throw invalidParams('Session is closing');
    if (this.hasActiveTurn()) {
      throw new RequestError(-32602, 'Session is busy processing a turn', {
        errorKind: 'session_busy',
      });
    }
    this.historyMutationActive = true;
    this.listeners.onChange();
    return once(() => {
      this.historyMutationActive = false;
      this.tellFree();
    });
  }

  /** A turn of the user is not to be disturbed, but one for news ends soon, and no other begins first. */
  async beginHistoryMutationAfterNews(): Promise<() => void> {
    this.waitingMutations++;
    try {
      while (this.turns.size > 0 && [...this.turns].every(({ kind }) => kind !== 'prompt')) {
        await Promise.allSettled([...this.turns].map(({ completion }) => completion));
      }
      return this.beginHistoryMutation();
    } finally {
      this.waitingMutations--;
      this.tellFree();
    }
  }

  /** A turn for news that has begun is brought to its end. */
  async waitForNews(signal: AbortSignal): Promise<void> {
    const news = [...this.turns].filter(({ kind }) => kind !== 'prompt');
    const ended = Promise.allSettled(news.map(({ completion }) => completion));
    await waitForAbortable(ended, signal).catch(() => {});
  }

  /** Whether news have to wait. */
  isTaken(): boolean {
    return this.hasActiveTurn() || this.waitingMutations > 0;
  }

  /** Keeps turns out while the session ends or is loaded anew. Gives what opens it again. */
  beginClose(): () => void {
    if (this.closing) throw invalidParams('Session close is already in progress');
    const gate = createDeferred<void>();
    this.closing = gate;
    return once(() => {
      gate.resolve();
      // A session that has ended stays closed.
      if (this.disposed) return;
      if (this.closing === gate) this.closing = undefined;
      this.tellFree();
    });
  }

  /** Nothing while somebody else holds the gate. */
  beginCloseIfAvailable(): (() => void) | undefined {
    return this.closing ? undefined : this.beginClose();
  }

  /** Completes at once when the gate is free. */
  async waitForCloseGateToRelease(): Promise<void> {
    await this.closing?.promise;
  }

  async waitForActiveTurnsToSettle(): Promise<void> {
    while (this.hasActiveTurn()) {
      if (this.turns.size === 0) await sleep(ACTIVE_TURN_POLL_INTERVAL_MS);
      await Promise.allSettled([...this.turns].map(({ completion }) => completion));
      await nextTurn();
    }
  }

  /** Counts as a turn until `run` has ended. Fails when the session was closed since it was asked. */
  async runTurn<Result>(
    kind: TurnKindOfSession,
    controller: AbortController,
    run: () => Promise<Result>,
  ): Promise<Result> {
    this.assertOpen();
    const completion = run();
    const turn: ActiveTurn = { kind, controller, completion };
    this.turns.add(turn);
    this.listeners.onChange();
    try {
      return await completion;
    } finally {
      this.turns.delete(turn);
      this.tellFree();
    }
  }

  private tellFree(): void {
    this.listeners.onChange();
    if (!this.disposed) this.listeners.onFree();
  }
}

function once(action: () => void): () => void {
  let isDone = false;
  return () => {
    if (isDone) return;
    isDone = true;
    action();
  };
}

const ACTIVE_TURN_POLL_INTERVAL_MS = 50;
