import type { Config } from '@tarn-code/core/config/config';
import type { GoalRecord, GoalStateCause } from '@tarn-code/core/goals/goalState';
import { t } from '../../i18n/translate.ts';
import type { HistoryItemContent } from './historyItem.ts';

/** Whether people are told. The silent ones come with every turn. */
const IS_DISPLAYED: Record<GoalStateCause, boolean> = {
  create: true,
  replace: true,
  edit: true,
  pause: true,
  resume: true,
  clear: true,
  complete: true,
  blocked: true,
  usage_limited: true,
  migrated: true,
  verifier_reject: true,
  verifier_accept: false,
  turn_finished: false,
  checkpoint: false,
};

export function shouldDisplayGoalStateCause(cause: GoalStateCause): boolean {
  return IS_DISPLAYED[cause];
}

/** The reason for what was before says nothing of these. */
const ANSWERED_BY_USER: ReadonlySet<GoalStateCause> = new Set(['edit', 'resume', 'clear']);

type ShownGoal =
  Partial<Pick<GoalRecord, 'status' | 'objective' | 'lastReason'>> | null | undefined;

/** The row of a change, or nothing when it is a silent one. */
export function describeGoalChange(
  cause: GoalStateCause,
  goal: ShownGoal,
): Extract<HistoryItemContent, { type: 'goal_state' }> | undefined {
  const { status, objective, lastReason } = goal ?? {};
  const hasEnded = status === 'complete' || status === 'blocked';
  // The judge agrees: what people want to know is with what.
  const shownCause = cause === 'verifier_accept' && hasEnded ? status : cause;
  if (!shouldDisplayGoalStateCause(shownCause)) return undefined;
  return {
    type: 'goal_state',
    cause: shownCause,
    ...(objective && { objective }),
    ...(lastReason && !ANSWERED_BY_USER.has(shownCause) && { lastReason }),
  };
}

export function nameGoalChange(cause: GoalStateCause): string {
  switch (cause) {
    case 'create':
      return t('Goal set');
    case 'replace':
      return t('Goal replaced');
    case 'edit':
      return t('Goal changed');
    case 'pause':
    case 'migrated':
      return t('Goal paused');
    case 'resume':
      return t('Goal resumed');
    case 'clear':
      return t('Goal cleared');
    case 'complete':
      return t('Goal complete');
    case 'blocked':
      return t('Goal blocked');
    case 'usage_limited':
      return t('Goal stopped at its budget');
    case 'verifier_reject':
      return t('Goal not met yet');
    default:
      return t('Goal');
  }
}

/** False when the session's goal was not read in time. Without a limit it waits as long as it takes. */
export async function waitForGoalRuntime(
  config: Pick<Config, 'getGoalRuntimeReady'>,
  { timeoutMs = 0 }: { timeoutMs?: number } = {},
): Promise<boolean> {
  const ready = awaitReadiness(config);
  if (!(timeoutMs > 0)) return ready;
  let timer: NodeJS.Timeout | undefined;
  const expiry = new Promise<boolean>(resolve => {
    timer = setTimeout(resolve, timeoutMs, false);
    timer.unref();
  });
  return Promise.race([ready, expiry]).finally(() => clearTimeout(timer));
}

async function awaitReadiness(config: Pick<Config, 'getGoalRuntimeReady'>): Promise<true> {
  try {
    await config.getGoalRuntimeReady();
  } catch (error) {
    // Such a session goes on without a goal.
    if (!isGoalPersistenceUnavailable(error)) throw error;
  }
  return true;
}

function isGoalPersistenceUnavailable(error: unknown): boolean {
  return error instanceof Error && error.name === 'GoalPersistenceUnavailableError';
}
