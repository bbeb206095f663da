import { createHash } from 'node:crypto';
import { nextFireTime } from './cronExpression.ts';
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
