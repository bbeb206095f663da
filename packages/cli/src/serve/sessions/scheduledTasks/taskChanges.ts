/** The scheduled tasks of a workspace, as clients and the models of its sessions change them. */
import { randomBytes } from 'node:crypto';
import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { parseCron } from '@tarn-code/core/scheduling/cronExpression';
import { nextDurableFireMs, startOfMinute } from '@tarn-code/core/scheduling/cronJobs';
import {
  type DurableCronTask,
  isCronDelivery,
  readCronTasks,
  updateCronTasks,
} from '@tarn-code/core/scheduling/scheduledTaskFile';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { ScheduledTask } from '../../../daemonClient/answers/scheduledTasks.ts';
import { type ParsedBody, RequestError } from '../../http/requestParsing.ts';
import type { WorkspaceRuntime } from '../../workspaces/workspaceRuntime.ts';
import { parseOptionalText } from '../sessionRequestParsing.ts';
import { canonicalCron, parseNameField, type TaskListChange } from './taskRouteSupport.ts';
import { isRunning } from './taskRuns.ts';
import { isActiveTask, readMaxAgeMs } from './taskState.ts';

/**
 * The fields added here are worked out for the answer and not stored. Only active tasks get
 * nextFireAt, and only recurring ones get expiresAt, provided the age limit is finite.
 */
export async function listTasks(runtime: WorkspaceRuntime): Promise<ScheduledTask[]> {
  const { workspaceCwd } = runtime;
  const tasks = await withTaskFile(() => readCronTasks(workspaceCwd));
  if (tasks.length === 0) return [];
  const maxAgeMs = readMaxAgeMs(workspaceCwd);
  return tasks.map(task => ({
    ...task,
    ...(isActiveTask(task) && { nextFireAt: nextDurableFireMs(task) }),
    ...(task.recurring && Number.isFinite(maxAgeMs) && { expiresAt: task.createdAt + maxAgeMs }),
    isRunning: isRunning(runtime, task),
  }));
}

export type TaskWish = Pick<
  DurableCronTask,
  'cron' | 'prompt' | 'recurring' | 'name' | 'sessionId' | 'sessionMode' | 'delivery'
>;

/**
 * Uses the same checks as changeTask, where all fields are optional, and then demands cron and
 * prompt. A task recurs unless told otherwise. An `enabled` in the body has its type checked but
 * isn't taken over.
 */
export function parseTaskWish(body: ParsedBody): TaskWish {
  const { cron, prompt, recurring = true } = parseChange(body);
  if (cron === undefined) throw new RequestError('`cron` is required');
  if (prompt === undefined) throw new RequestError('`prompt` is required');
  const { name, delivery } = parseChange(body);
  const sessionId = parseOptionalText(body, 'sessionId');
  const { sessionMode } = body;
  if (sessionMode !== undefined && sessionMode !== 'per_run') {
    throw new RequestError('`sessionMode` must be `per_run` when provided');
  }
  if (sessionId !== undefined && sessionMode !== undefined) {
    throw new RequestError('A task runs in one session or in a new one each time, not in both');
  }
  return {
    cron,
    prompt,
    recurring,
    ...(name !== undefined && { name }),
    ...(sessionId !== undefined && { sessionId }),
    ...(sessionMode !== undefined && { sessionMode }),
    ...(delivery !== undefined && { delivery }),
  };
}

/** An equal one isn't made twice: a client that has lost the answer asks again. */
export async function addTask(
  { workspaceCwd }: Pick<WorkspaceRuntime, 'workspaceCwd'>,
  wish: TaskWish,
): Promise<{ task: DurableCronTask; isNew: boolean } & TaskListChange> {
  const now = Date.now();
  // Made at 09:00:20 with `0 9 * * *`, the task gets 09:00:00 as its last run, so it first comes
  // the next day.
  const made: DurableCronTask = {
    id: randomBytes(4).toString('hex'),
    ...wish,
    createdAt: now,
    // Not for the minute in which it was made.
    lastFiredAt: startOfMinute(now),
  };
  let known: DurableCronTask | undefined;
  let before: readonly DurableCronTask[] = [];
  let written = before;
  await withTaskFile(() =>
    updateCronTasks(workspaceCwd, tasks => {
      // Set inside the callback, so that they describe the very list the change was applied to. A
      // rollback needs both: what to restore, and what the list must still look like for that.
      before = written = tasks;
      known = tasks.find(task => isActiveTask(task) && isSameTask(task, wish));
      // Looked for before the limit is checked, so repeating a request succeeds even when the list
      // is full. The list goes back unchanged, and before and written are the same.
      if (known) return tasks;
      if (tasks.length >= MAX_TASKS) throw new TooManyTasksError();
      const changed = [...tasks, made];
      written = changed;
      return changed;
    }),
  );
  return { task: known ?? made, isNew: known === undefined, before, written };
}

/**
 * Crons are compared by meaning: `0 9 * * 1-5` equals `00 9 * * 1,2,3,4,5`. Name and delivery
 * aren't compared, so a wish that differs only in these gets the known task back as it is.
 */
function isSameTask(task: DurableCronTask, wish: TaskWish): boolean {
  return (
    canonicalCron(task.cron) === canonicalCron(wish.cron) &&
    task.recurring === wish.recurring &&
    task.prompt === wish.prompt &&
    task.sessionId === wish.sessionId &&
    task.sessionMode === wish.sessionMode
  );
}

/**
 * Fields that the body leaves out keep their stored values. The new task is built inside the
 * callback from the list as it is then, and takes the old one's place in the order.
 */
export async function changeTask(
  { workspaceCwd }: Pick<WorkspaceRuntime, 'workspaceCwd'>,
  taskId: string,
  body: ParsedBody,
): Promise<DurableCronTask> {
  const { enabled, ...change } = parseChange(body);
  let changed: DurableCronTask | undefined;
  await withTaskFile(() =>
    updateCronTasks(workspaceCwd, tasks => {
      const task = tasks.find(({ id }) => id === taskId);
      if (!task) return tasks;
      // A body that sets `enabled` overrules the mark left by archiving, so `kept` goes without
      // it. Otherwise the whole task is used below and the mark stays.
      const { disabledByArchive: _archived, enabled: wasEnabled, ...kept } = task;
      const isOn = enabled ?? wasEnabled;
      // A new time counts from now on: what would have come until now is not made up for.
      const isNewTime =
        (enabled === true && wasEnabled === false) ||
        (change.cron !== undefined && change.cron !== task.cron) ||
        (change.recurring !== undefined && change.recurring !== task.recurring);
      // Who gives the same time once more wants it to go on: what repeats ends later, and misses nothing.
      const isRenewed = change.cron !== undefined && task.recurring && task.lastFiredAt !== null;
      const now = Date.now();
      // Later spreads win. The same cron given again moves only createdAt, from which expiry is
      // counted. A change from 9 to 8 o'clock also sets lastFiredAt to the current minute, as does
      // switching a disabled task on.
      changed = {
        ...(enabled === undefined ? task : kept),
        ...change,
        ...(isOn !== undefined && { enabled: isOn }),
        ...(isRenewed && { createdAt: now }),
        ...(isNewTime && { createdAt: now, lastFiredAt: startOfMinute(now) }),
      };
      // Spreading a change can add or replace a field but not remove one, so clearing is done
      // here. parseChange leaves out a delivery of null, which is why the body itself is asked.
      if (body['name'] === null || body['name'] === '') delete changed.name;
      if (body['delivery'] === null) delete changed.delivery;
      // TypeScript doesn't carry the narrowing of a `let` into a callback; the constant keeps the
      // type without undefined.
      const result = changed;
      return tasks.map(each => (each === task ? result : each));
    }),
  );
  if (!changed) throw new TaskNotFoundError(taskId);
  return changed;
}

/**
 * Returns only fields that were given. A key holding undefined would overwrite the stored value
 * when changeTask spreads the result.
 */
function parseChange(
  body: ParsedBody,
): Partial<
  Pick<DurableCronTask, 'cron' | 'prompt' | 'recurring' | 'name' | 'delivery' | 'enabled'>
> {
  const cron = parseOptionalText(body, 'cron')?.trim();
  const prompt = parseOptionalText(body, 'prompt');
  const name = parseNameField(body['name']);
  const { delivery } = body;
  if (cron !== undefined) assertComes(cron);
  // Blank text is refused, but a prompt that passes is kept with its outer spaces, unlike the
  // cron.
  if (prompt?.trim() === '') throw new RequestError('`prompt` must not be empty');
  if (prompt && prompt.length > MAX_PROMPT) {
    throw new RequestError(`\`prompt\` exceeds ${MAX_PROMPT}-character limit`);
  }
  if (delivery !== undefined && delivery !== null && !isCronDelivery(delivery)) {
    throw new RequestError('`delivery` must name a channel, and a user or chat of it');
  }
  return {
    ...(cron !== undefined && { cron }),
    ...(prompt !== undefined && { prompt }),
    ...(name !== undefined && { name }),
    ...(delivery && { delivery }),
    ...parseFlag(body, 'recurring'),
    ...parseFlag(body, 'enabled'),
  };
}

/**
 * Only the throwing matters here; the parsed cron is discarded and the text is what gets stored.
 */
function assertComes(cron: string): void {
  try {
    parseCron(cron);
  } catch (error) {
    throw new RequestError(getErrorMessage(error), 'invalid_cron');
  }
}

function parseFlag<Name extends string>(
  body: ParsedBody,
  name: Name,
): Partial<Record<Name, boolean>> {
  const value = body[name];
  // Absent and false must stay apart: absent leaves the stored flag alone, false switches it off.
  // Null is refused.
  if (value === undefined) return {};
  if (typeof value !== 'boolean') throw new RequestError(`\`${name}\` must be true or false`);
  return { [name]: value } as Record<Name, boolean>;
}

/** A damaged list is told, and never written over. */
export async function withTaskFile<Result>(work: () => Promise<Result>): Promise<Result> {
  try {
    return await work();
  } catch (error) {
    // Errors such as TooManyTasksError, thrown inside the update, keep their own status and code.
    // Anything else becomes a TaskFileError with status 409.
    if (error instanceof ServeError) throw error;
    throw new TaskFileError(getErrorMessage(error));
  }
}

class TaskFileError extends ServeError {
  override readonly name = 'TaskFileError';

  constructor(message: string) {
    super(message, { status: 409, code: 'scheduled_tasks_unavailable' });
  }
}

export class TaskNotFoundError extends ServeError {
  override readonly name = 'TaskNotFoundError';

  constructor(taskId: string) {
    super(`There is no scheduled task ${taskId}.`, {
      status: 404,
      code: 'scheduled_task_not_found',
    });
  }
}

class TooManyTasksError extends ServeError {
  override readonly name = 'TooManyTasksError';

  constructor() {
    super(`This workspace has ${MAX_TASKS} scheduled tasks already. Remove one of them first.`, {
      status: 409,
      code: 'too_many_scheduled_tasks',
    });
  }
}

/**
 * Counts the whole list, including tasks that are switched off.
 */
const MAX_TASKS = 500;
/** The whole list is read whenever something changes. */
const MAX_PROMPT = 100_000;
