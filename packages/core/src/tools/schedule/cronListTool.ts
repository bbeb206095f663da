/*
 * Lists what is scheduled, one line for each job, from two sources: the session's scheduler for
 * jobs that end with it, and the project's task file for durable ones. The tasks from the file are
 * brought into the shape of the scheduler's jobs, so that one function can describe both.
 */
import { describeSchedule } from '../../scheduling/cronExpression.ts';
import type { ListedJob } from '../../scheduling/cronScheduler.ts';
import {
  CRON_TASKS_DISPLAY_PATH,
  type DurableCronTask,
  readCronTasks,
  taskHasLegacyCondition,
} from '../../scheduling/scheduledTaskFile.ts';
import { getSchedules } from '../../scheduling/sessionSchedules.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { defineTool } from '../base/defineTool.ts';
import { ToolNames } from '../base/toolNames.ts';
import { createFailure, createResult } from '../base/toolResults.ts';
import { Kind } from '../base/toolTypes.ts';

export const CronListTool = defineTool<object>({
  name: ToolNames.CRON_LIST,
  description: `List all cron jobs scheduled via ${ToolNames.CRON_CREATE} (session-only, or durable under ${CRON_TASKS_DISPLAY_PATH}) and pending loop wakeups scheduled via ${ToolNames.LOOP_WAKEUP} (always session-only).`,
  kind: Kind.Other,
  schema: { type: 'object', properties: {} },
  shouldDefer: true,
  searchHint: 'cron list show active scheduled tasks loop jobs wakeups',
  describe() {
    return 'List scheduled tasks';
  },
  async run(_params, config) {
    // Durable jobs are dropped here because the file supplies them below. Otherwise one could
    // appear twice.
    const own = (await getSchedules(config)).list().filter(({ durable }) => !durable);
    try {
      // If the file cannot be read, the whole answer is a failure, not a list that silently lacks
      // the durable jobs.
      const tasks = await readCronTasks(config.getProjectRoot());
      const durable = tasks.map(
        (task): ListedJob => ({
          id: task.id,
          prompt: task.prompt,
          recurring: task.recurring,
          durable: true,
          cronExpr: task.cron,
          name: describeState(task),
        }),
      );
      return createResult(
        [...own, ...durable].map(describeJob).join('\n') || 'Nothing is scheduled.',
      );
    } catch (error) {
      return createFailure(getErrorMessage(error));
    }
  },
});

function describeState(task: DurableCronTask): string {
  // Only an explicit false counts as switched off, so a task without the flag is taken as on. The
  // result travels in the name field, for example "backup, switched off".
  const states = [
    task.name,
    task.enabled === false && 'switched off',
    taskHasLegacyCondition(task) && 'never fires: it waits for a condition of an older version',
  ];
  return states.filter(Boolean).join(', ');
}

function describeJob(job: ListedJob): string {
  // A wakeup carries a marker in place of five cron fields, so its time has to come from fireAtMs.
  const { id, cronExpr, fireAtMs, prompt, recurring, durable, name } = job;
  const schedule =
    cronExpr === '@wakeup' && fireAtMs !== undefined
      ? `wakeup at ${new Date(fireAtMs).toISOString()}`
      : describeSchedule(cronExpr, recurring);
  const facts = [
    recurring ? 'recurring' : 'once',
    ...(durable ? ['durable'] : []),
    ...(name ? [name] : []),
  ];
  // The dots count towards the limit: 60 characters stay whole, and 61 become 57 plus three dots.
  const shown = prompt.length > 60 ? `${prompt.slice(0, 57)}...` : prompt;
  return `- ${id}: ${schedule} (${facts.join(', ')}): ${shown}`;
}
