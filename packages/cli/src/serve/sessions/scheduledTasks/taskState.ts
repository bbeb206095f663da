import { resolveCronRecurringMaxAgeDays } from '@tarn-code/core/config/normalisers';
import { MINUTE_MS, nextDurableFireMs, startOfMinute } from '@tarn-code/core/scheduling/cronJobs';
import {
  type DurableCronTask,
  taskHasLegacyCondition,
} from '@tarn-code/core/scheduling/scheduledTaskFile';
import { loadSettings } from '../../../config/settings/settingsLoader.ts';
import { canonicalCron } from './taskRouteSupport.ts';

/** It comes at its time. The file may have been written by hand. */
export function isActiveTask(task: DurableCronTask): boolean {
  return (
    task.enabled !== false &&
    !taskHasLegacyCondition(task) &&
    canonicalCron(task.cron) !== undefined
  );
}

/** What repeats ends after this time, here as in a terminal. */
export function readMaxAgeMs(workspaceCwd: string): number {
  const { merged } = loadSettings(workspaceCwd, { skipLoadEnvironment: true });
  return resolveCronRecurringMaxAgeDays(merged.cronRecurringMaxAgeDays) * 24 * 60 * 60_000;
}

/**
 * A daemon has begun a task that comes once, and takes it from the list as soon as the prompt runs. Long
 * after that it was cut off.
 */
function isBegun({ recurring, createdAt, lastFiredAt }: DurableCronTask): boolean {
  return !recurring && lastFiredAt !== null && lastFiredAt > startOfMinute(createdAt);
}

/** The agent of a session fires it there. */
export function isBound({ sessionId, sessionMode }: DurableCronTask): boolean {
  return sessionId !== undefined && sessionMode !== 'per_run';
}

/** When the daemon runs it. */
function findRunTime(task: DurableCronTask): number {
  return isBegun(task) ? (task.lastFiredAt ?? 0) + CUT_OFF_MS : nextDurableFireMs(task);
}

export function isDue(task: DurableCronTask, now: number): boolean {
  return isActiveTask(task) && findRunTime(task) <= now;
}

export type TaskStep =
  | { kind: 'wait'; until: number }
  /** The session in which the agent fires it is opened. */
  | { kind: 'open session' }
  | { kind: 'run' };

/** What the daemon has to do for a task now. Those of a session are fired there, by its agent. */
export function decideStep(
  task: DurableCronTask,
  now: number,
  isOpen: (sessionId: string) => boolean,
): TaskStep {
  const dueAt = findRunTime(task);
  if (!isBound(task)) {
    return now < dueAt ? { kind: 'wait', until: dueAt } : { kind: 'run' };
  }
  if (now < dueAt - OPEN_BEFORE_MS) return { kind: 'wait', until: dueAt - OPEN_BEFORE_MS };
  if (!isOpen(task.sessionId ?? '')) return { kind: 'open session' };
  // The agent may have died just before.
  return { kind: 'wait', until: now < dueAt ? dueAt + LOOK_AFTER_MS : now + MINUTE_MS };
}

/** So long it takes at most to open a session. */
const OPEN_BEFORE_MS = 30_000;
const LOOK_AFTER_MS = 15_000;
const CUT_OFF_MS = 5 * MINUTE_MS;
