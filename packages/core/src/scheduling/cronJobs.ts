import { createHash } from 'node:crypto';
import { matches, nextFireTime } from './cronExpression.ts';
import type { CronDelivery, DurableCronTask } from './scheduledTaskFile.ts';

export interface CronJob {
  id: string;
  cronExpr: string;
  prompt: string;
  /** False: fires once. */
  recurring: boolean;
  /** This and all other times are milliseconds since 1970. */
  createdAt: number;
  expiresAt: number;
  /** The start of the minute of the last fire. */
  lastFiredAt?: number;
  /** Added to each minute of the schedule, so that not everything in the world starts at nine. */
  jitterMs: number;
  /** Kept in the project's file, too. */
  durable?: boolean;
  boundSessionId?: string;
  sessionMode?: string;
  name?: string;
  delivery?: CronDelivery;
}

export const MINUTE_MS = 60_000;
const MAX_RECURRING_JITTER_MS = 60_000;
const MAX_ONE_SHOT_JITTER_MS = 20_000;

export function computeJitter(id: string, cronExpr: string, recurring: boolean): number {
  const hash = createHash('sha256').update(id).digest().readUInt32BE(0);
  try {
    const next = nextFireTime(cronExpr, new Date());
    if (!recurring) {
      return next.getMinutes() % 30 === 0 ? -(hash % MAX_ONE_SHOT_JITTER_MS) : 0;
    }
    const period = nextFireTime(cronExpr, next).getTime() - next.getTime();
    const max = Math.floor(Math.min(period / 10, MAX_RECURRING_JITTER_MS));
    return hash % Math.max(1, max);
  } catch {
    return 0;
  }
}

/** The latest minute that is due: what was missed since the last look comes only once. */
export function findDueMinute(
  { jitterMs, cronExpr }: CronJob,
  now: number,
  lastLookMs: number,
): number | undefined {
  const current = startOfMinute(now);
  const window = Math.ceil(Math.abs(jitterMs) / MINUTE_MS);
  const slept = Math.min(MAX_SLEEP_MINUTES, Math.floor((now - lastLookMs) / MINUTE_MS));
  for (let offset = window; offset >= -(window + slept); offset--) {
    const minute = current + offset * MINUTE_MS;
    if (now >= minute + jitterMs && matches(cronExpr, new Date(minute))) return minute;
  }
  return undefined;
}

export function startOfMinute(ms: number): number {
  return Math.floor(ms / MINUTE_MS) * MINUTE_MS;
}

/** How far back a computer that has slept looks for what it has missed. */
const MAX_SLEEP_MINUTES = 7 * 24 * 60;

/** A reload keeps the offset of a job that has not changed. */
export function durableTaskToJob(
  task: DurableCronTask,
  recurringMaxAgeMs: number,
  existing?: CronJob,
): CronJob {
  const { id, cron, prompt, recurring, createdAt, lastFiredAt } = task;
  const isSame = existing?.cronExpr === cron && existing.recurring === recurring;
  return {
    id,
    prompt,
    recurring,
    createdAt,
    durable: true,
    cronExpr: cron,
    expiresAt: recurring ? createdAt + recurringMaxAgeMs : Number.POSITIVE_INFINITY,
    jitterMs: isSame ? existing.jitterMs : computeJitter(id, cron, recurring),
    ...(lastFiredAt !== null && { lastFiredAt }),
    ...(task.sessionId && { boundSessionId: task.sessionId }),
    ...(task.sessionMode && { sessionMode: task.sessionMode }),
    ...(task.name && { name: task.name }),
    ...(task.delivery && task.sessionId && { delivery: task.delivery }),
  };
}

export function jobToDurableTask(job: CronJob): DurableCronTask {
  const { id, cronExpr, prompt, recurring, createdAt, lastFiredAt = null } = job;
  return {
    id,
    cron: cronExpr,
    prompt,
    recurring,
    createdAt,
    lastFiredAt,
    ...(job.boundSessionId && { sessionId: job.boundSessionId }),
    ...(job.sessionMode && { sessionMode: job.sessionMode }),
    ...(job.name && { name: job.name }),
    ...(job.delivery && { delivery: job.delivery }),
  };
}

/** When the task is due next, seen from its last fire. */
export function nextDurableFireMs(task: DurableCronTask): number {
  const { id, cron, recurring, createdAt, lastFiredAt } = task;
  const anchor = recurring ? (lastFiredAt ?? createdAt) : createdAt;
  const key = [id, cron, recurring ? '1' : '0', anchor].join('\0');
  const known = nextFires.get(key);
  if (known !== undefined) return known;
  const next = nextFireTime(cron, new Date(anchor)).getTime() + computeJitter(id, cron, recurring);
  if (nextFires.size >= MAX_NEXT_FIRES) nextFires.clear();
  nextFires.set(key, next);
  return next;
}

const MAX_NEXT_FIRES = 1_000;
const nextFires = new Map<string, number>();
