import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises';
import { RequestError } from '@agentclientprotocol/sdk';
import { createDeferred, type Deferred } from '@tarn-code/core/utils/async/deferred';
import { invalidParams } from '../requestErrors.ts';

export type TurnKindOfSession = 'prompt' | 'automatic';

export interface ActiveTurn {
  kind: TurnKindOfSession;
  controller: AbortController;
  completion: Promise<unknown>;
}

/** Keeps apart what must not happen at the same time: turns, changes of the history, the end. */
export class SessionGates {
  disposed = false;
  readonly turns = new Set<ActiveTurn>();
  /** Told when the session may have become free. */
  private readonly onFree: () => void;
  private closing: Deferred<void> | undefined;
  private historyMutationActive = false;

  constructor(onFree: () => void) {
    this.onFree = onFree;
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
    return once(() => {
      this.historyMutationActive = false;
      if (!this.disposed) this.onFree();
    });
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
      this.onFree();
    });
  }

  async waitForActiveTurnsToSettle(): Promise<void> {
    while (this.hasActiveTurn()) {
      if (this.turns.size === 0) await sleep(ACTIVE_TURN_POLL_INTERVAL_MS);
      await Promise.allSettled([...this.turns].map(({ completion }) => completion));
      await nextTurn();
    }
  }

  /** Counts as a turn until `run` has ended. */
  async runTurn<Result>(
    kind: TurnKindOfSession,
    controller: AbortController,
    run: () => Promise<Result>,
  ): Promise<Result> {
    const completion = run();
    const turn: ActiveTurn = { kind, controller, completion };
    this.turns.add(turn);
    try {
      return await completion;
    } finally {
      this.turns.delete(turn);
      if (!this.disposed) this.onFree();
    }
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
