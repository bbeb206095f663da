import { json, jsonWithStatus, noContent } from '../answers/readAnswer.ts';
import type { ScheduledTask } from '../answers/scheduledTasks.ts';
import { route } from './route.ts';

export interface ScheduledTaskRequest {
  /** Minute, hour, day of the month, month, day of the week: "0 9 * * 1-5". */
  cron: string;
  prompt: string;
  /** False: it comes once. */
  recurring?: boolean;
  name?: string;
  /** The session that goes on with it. */
  sessionId?: string;
  /** Each run has a new session. */
  sessionMode?: 'per_run';
  delivery?: ScheduledTask['delivery'];
}

export interface ScheduledTaskChange
  extends Partial<Pick<ScheduledTaskRequest, 'cron' | 'prompt' | 'recurring'>> {
  enabled?: boolean;
  /** Null takes it away. */
  name?: string | null;
  delivery?: ScheduledTask['delivery'] | null;
}

export const scheduleRoutes = {
  listScheduledTasks: route(
    'GET /workspace/scheduled-tasks',
    () => ({}),
    json<{ tasks: ScheduledTask[] }>,
  ),
  /** An equal one isn't made twice: then its record comes back. */
  createScheduledTask: route(
    'POST /workspace/scheduled-tasks',
    (task: ScheduledTaskRequest) => ({ body: task }),
    jsonWithStatus<ScheduledTask>(200, 201),
  ),
  changeScheduledTask: route(
    'PATCH /workspace/scheduled-tasks/:id',
    (taskId: string, change: ScheduledTaskChange) => ({ params: [taskId], body: change }),
    json<ScheduledTask>,
  ),
  /** One that is gone already is no error. */
  deleteScheduledTask: route(
    'DELETE /workspace/scheduled-tasks/:id',
    (taskId: string) => ({ params: [taskId] }),
    noContent('scheduled_task_not_found'),
  ),
  /** Whatever its time. Gives the session in which it runs. */
  runScheduledTask: route(
    'POST /workspace/scheduled-tasks/:id/run',
    (taskId: string) => ({ params: [taskId], body: {} }),
    json<{ sessionId: string }>,
  ),
};
