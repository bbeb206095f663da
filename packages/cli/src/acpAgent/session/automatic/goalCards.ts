/*
 * Turns goal snapshots into assistant messages without text, whose extra data carries the goal's
 * state and a status card. Changes come through a subscription, while a client that loads or joins
 * the session gets the present state once. The snapshot shown last is kept, so that the next
 * change can be projected against the goal before it. If the saved goal state is unavailable, a
 * closing card is put together from the slash command results in the transcript.
 */
import { GoalPersistenceUnavailableError } from '@tarn-code/core/goals/goalErrors';
import {
  isGoalCheckpointBookkeepingTransition,
  projectGoalStateToLegacy,
} from '@tarn-code/core/goals/goalProjection';
import type { GoalRecord, GoalSnapshot, GoalStateCause } from '@tarn-code/core/goals/goalState';
import { subscribeToGoals } from '@tarn-code/core/goals/sessionGoals';
import type { ChatRecord } from '@tarn-code/core/sessions/records/chatRecord';
import {
  parseTranscriptGoalStatus,
  type TranscriptGoalStatus,
} from '@tarn-code/core/sessions/replay/goalReplay';
import { createTranscriptMessageUpdate } from '@tarn-code/core/sessions/updates/updateBuilders';
import { readMember } from '@tarn-code/core/utils/json/members';
import type { Session } from '../acpSession.ts';

/** Shows the client what becomes of the session's goal. */
export class GoalCards {
  private readonly session: Session;
  private shown: GoalSnapshot | undefined;

  constructor(session: Session) {
    this.session = session;
  }

  /** Also of a goal that the session does not have yet. Gives what ends it. */
  follow(): () => void {
    return subscribeToGoals(this.session.config, (snapshot, cause) => {
      const before = this.shown;
      this.session.noteActivity();
      // Mere bookkeeping sends nothing and leaves the kept snapshot alone, so the next real change
      // is still compared with the one shown before it.
      if (before && isGoalCheckpointBookkeepingTransition(before, snapshot)) return;
      this.shown = snapshot;
      void this.send(buildGoalMeta(snapshot, cause, before?.goal ?? null));
    });
  }

  /** For a client that has loaded the session: the goal that it goes on with, or why it does not. */
  async tellRecovered(): Promise<void> {
    const { config } = this.session;
    if (!config.getGoalRuntime()) return;
    try {
      const runtime = await config.getGoalRuntimeReady();
      const cause = runtime?.getRecoveryCause();
      if (!runtime || !cause) return;
      // Kept before sending, so that a change which follow sees meanwhile already has this goal as
      // its predecessor.
      this.shown = runtime.getSnapshot();
      await this.send(buildGoalMeta(this.shown, cause, null));
    } catch (error) {
      // Only unavailable storage leads to the transcript. Any other error goes on to the caller.
      if (!(error instanceof GoalPersistenceUnavailableError)) throw error;
      const records = config.getResumedSessionData()?.conversation.messages ?? [];
      const goalStatus = describeLostGoal(records);
      if (goalStatus) await this.send({ goalStatus });
    }
  }

  /** For another client of the same session, which has missed what was sent before. */
  async tellCurrent(): Promise<void> {
    const snapshot = this.session.config.getGoalRuntime()?.getSnapshot();
    if (!snapshot?.goal) return;
    // No transition is at hand here, so the cause is derived from the status: 'pause' for a paused
    // goal, 'checkpoint' for any other.
    const cause = snapshot.goal.status === 'paused' ? 'pause' : 'checkpoint';
    await this.send(buildGoalMeta(snapshot, cause, null));
  }

  private send(meta: Record<string, unknown>): Promise<void> {
    // A rejected update is dropped. follow doesn't wait for it, so it would otherwise become an
    // unhandled rejection.
    const update = createTranscriptMessageUpdate({ role: 'assistant', text: '', extra: meta });
    return this.session.sendUpdate(update).catch(() => {});
  }
}

function buildGoalMeta(
  snapshot: GoalSnapshot,
  cause: GoalStateCause,
  previousGoal: GoalRecord | null,
): Record<string, unknown> {
  const { goalStatus, goalTerminal } = projectGoalStateToLegacy(
    { v: 2, cause, snapshot },
    previousGoal,
  );
  const { type: _type, ...card } = goalStatus;
  return { goalState: snapshot, goalStatus: card, ...(goalTerminal && { goalTerminal }) };
}

/** The goal that was pursued when the session was left, for sessions that keep it among their commands. */
export function describeLostGoal(records: readonly ChatRecord[]): TranscriptGoalStatus | undefined {
  const cards = records.flatMap(readGoalCards);
  const last = cards.at(-1);
  // The last card alone decides whether a goal was still pursued. After 'achieved', earlier open
  // cards no longer matter.
  if (!last || !isOpen(last)) return undefined;
  const { condition, iterations = 0 } = last;
  // The run starts after the last card that closed a goal or named another condition. With 'A
  // tower' at 0 and 'A wall' at 1 this is 0, so the tower's setAt is cut off. With no such card it
  // is -1, and the slice takes everything.
  const before = cards.findLastIndex(card => !isOpen(card) || card.condition !== condition);
  const { setAt } = cards.slice(before + 1).findLast(card => card.setAt !== undefined) ?? {};
  return {
    kind: 'cleared',
    condition,
    iterations,
    ...(setAt !== undefined && { setAt }),
    lastReason:
      'Goal not restored: its saved state could not be read, so this session is not driving it.',
  };
}

function isOpen({ kind }: TranscriptGoalStatus): boolean {
  return kind === 'set' || kind === 'checking';
}

/**
 * One record can hold several cards. Items that the parser makes nothing of are skipped.
 */
function readGoalCards({ type, subtype, systemPayload }: ChatRecord): TranscriptGoalStatus[] {
  const isResult = readMember(systemPayload, 'phase') === 'result';
  const items = readMember(systemPayload, 'outputHistoryItems');
  if (type !== 'system' || subtype !== 'slash_command' || !isResult) return [];
  return Array.isArray(items) ? items.flatMap(item => parseTranscriptGoalStatus(item) ?? []) : [];
}
