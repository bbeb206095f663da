import type { DaemonEventEnvelope } from '@tarn-code/acp-bridge/events/eventTypes';
import type { TurnResult } from '../answers/prompts.ts';
import { matchTurnEvent, readEndedPromptId } from '../prompts/turnEvents.ts';
import { createUnreachableError } from '../prompts/turnWaiter.ts';
import { GIVE_UP_PROMPTS_MS } from '../stream/reconnecting.ts';

interface PendingTurn {
  resolve: (result: TurnResult | undefined) => void;
  reject: (error: unknown) => void;
}

/** Prompts whose end is awaited on the session's one subscription. */
export class PendingTurns {
  private readonly waiting = new Map<string, PendingTurn>();
  /** A quick turn may end before the caller knows the id of its prompt. */
  private readonly unmatchedEnds = new Map<string, DaemonEventEnvelope>();
  private giveUpTimer: ReturnType<typeof setTimeout> | undefined;

  /** Gives nothing when the subscription ends before the turn does. */
  wait(promptId: string): Promise<TurnResult | undefined> {
    return new Promise((resolve, reject) => {
      this.waiting.set(promptId, { resolve, reject });
      const end = this.unmatchedEnds.get(promptId);
      if (end) this.dispatch(end);
    });
  }

  dispatch(event: DaemonEventEnvelope): void {
    const promptId = readEndedPromptId(event);
    if (promptId === undefined) return;
    if (!this.waiting.has(promptId)) {
      this.unmatchedEnds.set(promptId, event);
      const [oldest] = this.unmatchedEnds.keys();
      if (this.unmatchedEnds.size > MAX_UNMATCHED_ENDS && oldest) this.unmatchedEnds.delete(oldest);
      return;
    }
    this.unmatchedEnds.delete(promptId);
    this.settle(promptId, () => matchTurnEvent(event, promptId));
  }

  forget(promptId: string): void {
    this.waiting.delete(promptId);
  }

  /** The subscription has ended, or may have missed something: all are to be awaited in another way. */
  release(): void {
    clearTimeout(this.giveUpTimer);
    this.giveUpTimer = undefined;
    for (const promptId of [...this.waiting.keys()]) this.settle(promptId, () => undefined);
  }

  /** Those who wait hear of it in time, while the subscription goes on trying. */
  noteConnectionLost(): void {
    this.giveUpTimer ??= setTimeout(() => {
      this.giveUpTimer = undefined;
      for (const promptId of [...this.waiting.keys()]) {
        this.settle(promptId, () => {
          throw createUnreachableError(promptId);
        });
      }
    }, GIVE_UP_PROMPTS_MS);
  }

  noteConnectionBack(): void {
    clearTimeout(this.giveUpTimer);
    this.giveUpTimer = undefined;
  }

  private settle(promptId: string, getResult: () => TurnResult | undefined): void {
    const turn = this.waiting.get(promptId);
    this.waiting.delete(promptId);
    try {
      turn?.resolve(getResult());
    } catch (error) {
      turn?.reject(error);
    }
  }
}

const MAX_UNMATCHED_ENDS = 64;
