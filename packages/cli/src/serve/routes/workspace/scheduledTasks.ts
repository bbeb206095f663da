import { ServeError, SessionNotFoundError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { updateCronTasks } from '@tarn-code/core/scheduling/scheduledTaskFile';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { scheduleFollower } from '../../sessions/scheduledTasks/scheduleFollower.ts';
import {
  addTask,
  changeTask,
  listTasks,
  parseTaskWish,
  TaskNotFoundError,
  withTaskFile,
} from '../../sessions/scheduledTasks/taskChanges.ts';
import { scheduledTasks } from '../../sessions/scheduledTasks/taskClock.ts';
import {
  claimRun,
  giveBackRun,
  holdTask,
  isRunning,
  noteBegun,
  sendTaskPrompt,
  startRun,
} from '../../sessions/scheduledTasks/taskRuns.ts';
import { isBound } from '../../sessions/scheduledTasks/taskState.ts';
import { storedSessions } from '../../sessions/storedSessions.ts';
import type { WorkspaceRuntime } from '../../workspaces/workspaceRuntime.ts';
import { onWorkspace } from '../onWorkspace.ts';

/** What the agent does by itself at its time. */
export function registerScheduledTasks(routes: ServeRoutes): void {
  for (const runtime of routes.daemon.registry.list()) scheduleFollower.added(runtime);
  const path = '/scheduled-tasks';
  const options = { isStrict: true };

  onWorkspace(routes, 'get', path, {}, async ({ runtime }) => ({
    tasks: await listTasks(runtime),
  }));

  onWorkspace(routes, 'post', path, options, async ({ runtime, body, response, assertOpen }) => {
    const wish = parseTaskWish(body);
    const { sessionId } = wish;
    if (sessionId !== undefined && !(await isKnownSession(runtime, sessionId))) {
      throw new SessionNotFoundError(sessionId);
    }
    assertOpen();
    const { task, isNew } = await addTask(runtime, wish);
    response.status(isNew ? 201 : 200);
    scheduledTasks(runtime).look();
    return task;
  });

  onWorkspace(routes, 'patch', `${path}/:id`, options, async ({ runtime, params, body }) => {
    const task = await changeTask(runtime, params['id'] ?? '', body);
    scheduledTasks(runtime).look();
    return task;
  });

  onWorkspace(routes, 'delete', `${path}/:id`, options, async ({ runtime, params, response }) => {
    const { workspaceCwd } = runtime;
    const taskId = params['id'] ?? '';
    let isThere = false;
    await withTaskFile(() =>
      updateCronTasks(workspaceCwd, tasks => {
        isThere = tasks.some(({ id }) => id === taskId);
        return isThere ? tasks.filter(({ id }) => id !== taskId) : tasks;
      }),
    );
    if (!isThere) throw new TaskNotFoundError(taskId);
    response.status(204).end();
  });

  onWorkspace(routes, 'post', `${path}/:id/run`, options, async ({ runtime, params }) => ({
    sessionId: await runNow(runtime, params['id'] ?? ''),
  }));
}

/** Gives the session in which the task runs. */
async function runNow(runtime: WorkspaceRuntime, taskId: string): Promise<string> {
  const task = (await listTasks(runtime)).find(({ id }) => id === taskId);
  if (!task) throw new TaskNotFoundError(taskId);
  if (isRunning(runtime, task)) throw new TaskRunningError(taskId);
  return await holdTask(runtime, taskId, () => beginNow(runtime, taskId));
}

async function beginNow(runtime: WorkspaceRuntime, taskId: string): Promise<string> {
  const claimed = await withTaskFile(() => claimRun(runtime, taskId, { isAsked: true }));
  if (!claimed) throw new TaskNotFoundError(taskId);
  try {
    const sessionId = await begin(runtime, claimed);
    await noteBegun(runtime, claimed, sessionId);
    return sessionId;
  } catch (error) {
    await giveBackRun(runtime, claimed);
    throw error;
  }
}

async function begin(
  runtime: WorkspaceRuntime,
  claimed: Parameters<typeof startRun>[1],
): Promise<string> {
  const { task } = claimed;
  const { sessionId = '' } = task;
  if (!isBound(task)) return startRun(runtime, claimed);
  if (!runtime.bridge.hasSession(sessionId)) {
    await runtime.bridge.restoreSession('resume', { sessionId });
  }
  await sendTaskPrompt(runtime, sessionId, { ...claimed, text: task.prompt });
  return sessionId;
}

async function isKnownSession(runtime: WorkspaceRuntime, sessionId: string): Promise<boolean> {
  if (runtime.bridge.hasSession(sessionId)) return true;
  return storedSessions(runtime).sessionExists(sessionId);
}

class TaskRunningError extends ServeError {
  override readonly name = 'TaskRunningError';

  constructor(taskId: string) {
    super(`The last run of task ${taskId} is still at work, or waits for an answer.`, {
      status: 409,
      code: 'scheduled_task_running',
    });
  }
}
