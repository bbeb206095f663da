/** One run of a scheduled task: who may begin it, in which session, and what is noted of it. */
import { randomUUID } from 'node:crypto';
import { DAEMON_META_KEYS } from '@tarn-code/acp-bridge/protocol/metaKeys';
import { MINUTE_MS, startOfMinute } from '@tarn-code/core/scheduling/cronJobs';
import { buildMissedCronNotification } from '@tarn-code/core/scheduling/missedTasks';
import {
  annotateCronRunSession,
  appendCronRun,
  type CronRun,
  type DurableCronTask,
  updateCronTasks,
} from '@tarn-code/core/scheduling/scheduledTaskFile';
import type { WorkspaceRuntime } from '../../workspaces/workspaceRuntime.ts';
import { admitPrompt } from '../promptAdmission.ts';
import { scheduledTaskSessionName, teardownBoundSession } from './taskRouteSupport.ts';
import { isDue, readMaxAgeMs } from './taskState.ts';

export interface ClaimedRun {
  /** As it was before. */
  task: DurableCronTask;
  /** The minute of the run, by which it is found in the list. */
  firedAt: number;
}

interface ClaimOptions extends Pick<CronRun, 'kind'> {
  now?: number;
  /** The user wants it now, whatever its time. */
  isAsked?: boolean;
}

/** The process that first notes the run is the one that begins it, so two daemons don't do the same work. */
export async function claimRun(
  { workspaceCwd }: Pick<WorkspaceRuntime, 'workspaceCwd'>,
  taskId: string,
  { now = Date.now(), isAsked = false, kind }: ClaimOptions = {},
): Promise<ClaimedRun | undefined> {
  let claimed: ClaimedRun | undefined;
  await updateCronTasks(workspaceCwd, tasks => {
    const task = tasks.find(({ id }) => id === taskId);
    if (!task || !(isAsked || isDue(task, now))) return tasks;
    // What comes once may be due a few seconds before its minute, which may be the one in which it was made.
    const earliest = task.recurring ? 0 : startOfMinute(task.createdAt) + MINUTE_MS;
    const firedAt = Math.max(startOfMinute(now), earliest);
    claimed = { task, firedAt };
    const runs = appendCronRun(task.runs, { at: firedAt, ...(kind && { kind }) });
    return replace(tasks, taskId, { ...task, lastFiredAt: firedAt, runs });
  });
  return claimed;
}

/** Notes where the run is. What comes once, or is too old to be repeated, leaves the list. */
export async function noteBegun(
  { workspaceCwd }: Pick<WorkspaceRuntime, 'workspaceCwd'>,
  { task: { id }, firedAt }: ClaimedRun,
  sessionId: string,
): Promise<void> {
  const endsAfterMs = readMaxAgeMs(workspaceCwd);
  await updateCronTasks(workspaceCwd, tasks => {
    const task = tasks.find(each => each.id === id);
    if (!task) return tasks;
    const isOver = !task.recurring || firedAt >= task.createdAt + endsAfterMs;
    return replace(tasks, id, !isOver && annotateCronRunSession(task, firedAt, { sessionId }));
  });
}

/** The user finds it in the list. What comes once stays there, switched off. */
export async function noteFailed(
  { workspaceCwd }: Pick<WorkspaceRuntime, 'workspaceCwd'>,
  { task: { id }, firedAt }: ClaimedRun,
): Promise<void> {
  await updateCronTasks(workspaceCwd, tasks => {
    const task = tasks.find(each => each.id === id);
    if (!task) return tasks;
    const noted = annotateCronRunSession(task, firedAt, { dispatchFailed: true });
    return replace(tasks, id, task.recurring ? noted : { ...noted, enabled: false });
  });
}

/** As if its time had not come yet. */
export async function giveBackRun(
  { workspaceCwd }: Pick<WorkspaceRuntime, 'workspaceCwd'>,
  { task, firedAt }: ClaimedRun,
): Promise<void> {
  await updateCronTasks(workspaceCwd, tasks =>
    tasks.some(({ id, lastFiredAt }) => id === task.id && lastFiredAt === firedAt)
      ? replace(tasks, task.id, task)
      : tasks,
  );
}

function replace(
  tasks: readonly DurableCronTask[],
  id: string,
  changed: DurableCronTask | false,
): DurableCronTask[] {
  return tasks.flatMap(task => (task.id === id ? changed || [] : task));
}

/** Gives the new session as soon as its prompt runs. What the agent asks there waits for the user. */
export async function startRun(
  runtime: WorkspaceRuntime,
  { task, firedAt }: ClaimedRun,
  { isMissed = false }: { isMissed?: boolean } = {},
): Promise<string> {
  const { bridge, workspaceCwd } = runtime;
  const { id: sourceId, name, prompt } = task;
  const label = scheduledTaskSessionName(name ?? prompt);
  const { sessionId } = await bridge.spawnOrAttach({
    workspaceCwd,
    sourceType: SCHEDULE_SOURCE,
    sourceId,
  });
  try {
    if (label) await bridge.updateSessionMetadata(sessionId, { displayName: label });
    // What should have come once at a time that has passed is for the user to decide.
    const text = isMissed ? buildMissedCronNotification([task]) : prompt;
    const displayText = isMissed && `Missed while tarn was not running: ${label}`;
    await sendTaskPrompt(runtime, sessionId, { task, firedAt, text, displayText });
  } catch (error) {
    await teardownBoundSession(runtime, sessionId);
    throw error;
  }
  return sessionId;
}

const SCHEDULE_SOURCE = 'schedule';

/** Completes when the prompt runs or waits for its turn. Clients learn of its end by an event. */
export function sendTaskPrompt(
  runtime: WorkspaceRuntime,
  sessionId: string,
  request: ClaimedRun & { text: string; displayText?: string | false },
): Promise<void> {
  const { task, firedAt, text, displayText } = request;
  const { delivery } = task;
  return new Promise((resolve, reject) => {
    const prompt = {
      prompt: [{ type: 'text', text }],
      ...(displayText && { _meta: { [DAEMON_META_KEYS.promptDisplayText]: displayText } }),
    };
    const options = {
      promptId: randomUUID(),
      onPromptAdmitted: resolve,
      channelDelivery: delivery && {
        deliveryId: `${task.id}-${firedAt}`,
        target: delivery.target,
      },
    };
    const send = () => runtime.bridge.sendPrompt(sessionId, prompt, undefined, options);
    admitPrompt(runtime, sessionId, send).catch(reject);
  });
}

/** The list has a run only when its session is there. Until then, this keeps others from beginning beside it. */
export async function holdTask<Result>(
  { bridge }: Pick<WorkspaceRuntime, 'bridge'>,
  taskId: string,
  begin: () => Promise<Result>,
): Promise<Result> {
  const held = heldTasks.get(bridge) ?? new Set<string>();
  heldTasks.set(bridge, held.add(taskId));
  try {
    return await begin();
  } finally {
    held.delete(taskId);
  }
}

const heldTasks = new WeakMap<WorkspaceRuntime['bridge'], Set<string>>();

/** It is just beginning, or the agent still works there, or waits for an answer. */
export function isRunning(
  { bridge }: Pick<WorkspaceRuntime, 'bridge'>,
  { id, runs = [] }: Pick<DurableCronTask, 'id' | 'runs'>,
): boolean {
  if (heldTasks.get(bridge)?.has(id)) return true;
  const sessionId = runs.findLast(run => run.sessionId !== undefined)?.sessionId;
  if (sessionId === undefined || !bridge.hasSession(sessionId)) return false;
  const { hasActivePrompt, pendingInteractionCount } = bridge.getSessionSummary(sessionId);
  return hasActivePrompt || pendingInteractionCount > 0;
}

/** It should have come, but the daemon did not run then. */
export function isLate(dueAt: number, now: number): boolean {
  return now - dueAt > MINUTE_MS;
}
