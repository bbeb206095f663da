import type { Config } from '@tarn-code/core/config/config';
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
      this.shown = runtime.getSnapshot();
      await this.send(buildGoalMeta(this.shown, cause, null));
    } catch (error) {
      if (!(error instanceof GoalPersistenceUnavailableError)) throw error;
      const goalStatus = describeLostGoal(config);
      if (goalStatus) await this.send({ goalStatus });
    }
  }

  /** For another client of the same session, which has missed what was sent before. */
  async tellCurrent(): Promise<void> {
    const snapshot = this.session.config.getGoalRuntime()?.getSnapshot();
    if (!snapshot?.goal) return;
    const cause = snapshot.goal.status === 'paused' ? 'pause' : 'checkpoint';
    await this.send(buildGoalMeta(snapshot, cause, null));
  }

  private send(meta: Record<string, unknown>): Promise<void> {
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

function describeLostGoal(config: Config): TranscriptGoalStatus | undefined {
  const records = config.getResumedSessionData()?.conversation.messages ?? [];
  const last = records.flatMap(readGoalCards).at(-1);
  if (last?.kind !== 'set' && last?.kind !== 'checking') return undefined;
  const { condition, iterations = 0, setAt } = last;
  return {
    ...{ kind: 'cleared', condition, iterations, ...(setAt !== undefined && { setAt }) },
    lastReason:
      'Goal not restored: its saved state could not be read, so this session is not driving it.',
  };
}

function readGoalCards({ subtype, systemPayload }: ChatRecord): TranscriptGoalStatus[] {
  const items = readMember(systemPayload, 'outputHistoryItems');
  if (subtype !== 'slash_command' || !Array.isArray(items)) return [];
  return items.flatMap(item => parseTranscriptGoalStatus(item) ?? []);
}
