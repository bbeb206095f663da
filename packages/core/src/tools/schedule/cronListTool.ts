import type { Config } from '../../config/config.ts';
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
import { BaseDeclarativeTool, BaseToolInvocation } from '../base/toolBase.ts';
import { ToolDisplayNames, ToolNames } from '../base/toolNames.ts';
import { Kind, type ToolResult } from '../base/toolTypes.ts';
import { refuse } from './cronCreateTool.ts';

export class CronListTool extends BaseDeclarativeTool<object> {
  private readonly config: Config;

  constructor(config: Config) {
    super(
      ToolNames.CRON_LIST,
      ToolDisplayNames.CRON_LIST,
      `List all cron jobs scheduled via ${ToolNames.CRON_CREATE} (session-only, or durable under ${CRON_TASKS_DISPLAY_PATH}) and pending loop wakeups scheduled via ${ToolNames.LOOP_WAKEUP} (always session-only).`,
      Kind.Other,
      { type: 'object', properties: {} },
      true,
      false,
      true,
      false,
      'cron list show active scheduled tasks loop jobs wakeups',
    );
    this.config = config;
  }

  protected createInvocation(params: object): CronListInvocation {
    return new CronListInvocation(params, this.config);
  }
}

class CronListInvocation extends BaseToolInvocation<object> {
  private readonly config: Config;

  constructor(params: object, config: Config) {
    super(params);
    this.config = config;
  }

  getDescription(): string {
    return 'List scheduled tasks';
  }

  async execute(): Promise<ToolResult> {
    const own = (await getSchedules(this.config)).list().filter(({ durable }) => !durable);
    try {
      const tasks = await readCronTasks(this.config.getProjectRoot());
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
      const text = [...own, ...durable].map(describeJob).join('\n') || 'Nothing is scheduled.';
      return { llmContent: text, returnDisplay: text };
    } catch (error) {
      return refuse(getErrorMessage(error));
    }
  }
}

function describeState(task: DurableCronTask): string {
  const states = [
    task.name,
    task.enabled === false && 'switched off',
    taskHasLegacyCondition(task) && 'never fires: it waits for a condition of an older version',
  ];
  return states.filter(Boolean).join(', ');
}

function describeJob(job: ListedJob): string {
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
  const shown = prompt.length > 60 ? `${prompt.slice(0, 57)}...` : prompt;
  return `- ${id}: ${schedule} (${facts.join(', ')}): ${shown}`;
}
