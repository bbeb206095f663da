/*
 * Cancels a scheduled job by its id and asks the user first when another session has scheduled it.
 * Permission and confirmation each look the task up for themselves, and the run then deletes by
 * id.
 */
import type { Config } from '../../config/config.ts';
import { describeSchedule } from '../../scheduling/cronExpression.ts';
import type { DurableCronTask } from '../../scheduling/scheduledTaskFile.ts';
import { getSchedules } from '../../scheduling/sessionSchedules.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { defineTool } from '../base/defineTool.ts';
import { ToolNames } from '../base/toolNames.ts';
import { createFailure, createResult } from '../base/toolResults.ts';
import { Kind } from '../base/toolTypes.ts';

export interface CronDeleteParams {
  id: string;
}

const SCHEMA = {
  type: 'object',
  properties: {
    id: {
      type: 'string',
      description: `As ${ToolNames.CRON_CREATE} or ${ToolNames.CRON_LIST} has told it.`,
    },
  },
  required: ['id'],
};

export const CronDeleteTool = defineTool<CronDeleteParams>({
  name: ToolNames.CRON_DELETE,
  description: 'Cancels a scheduled task or a pending loop wakeup.',
  kind: Kind.Other,
  schema: SCHEMA,
  shouldDefer: true,
  searchHint: 'cron delete cancel stop remove scheduled task loop job wakeup',
  describe(params) {
    return `Cancel scheduled task ${params.id}`;
  },
  async permission({ id }, config) {
    // A job of this session, an unknown id and a failed lookup all give undefined and so 'allow'.
    // For an unknown id nothing is deleted, and the run says so.
    return (await findForeignTask(id, config)) ? 'ask' : 'allow';
  },
  async confirm({ id }, config) {
    const task = await findForeignTask(id, config);
    // The task may be gone since permission was decided. The prompt then shows the bare id.
    return {
      type: 'info',
      title: 'Cancel this schedule?',
      onConfirm: async () => {},
      prompt: task
        ? `Another session has scheduled this, ${describeSchedule(task.cron, task.recurring)}: ${task.prompt}`
        : id,
    };
  },
  async run({ id }, config) {
    try {
      // False means that no such job exists, while an exception means that deleting went wrong.
      // The two get different messages, so the model knows whether to look for another id.
      const isGone = await (await getSchedules(config)).deleteJob(id);
      if (!isGone) return createFailure(`There is no scheduled task "${id}". cron_list shows all.`);
    } catch (error) {
      return createFailure(`The task could not be deleted: ${getErrorMessage(error)}`);
    }
    return createResult(`Task ${id} is cancelled.`);
  },
});

/** Of a file that can't be read nothing will be deleted. */
async function findForeignTask(id: string, config: Config): Promise<DurableCronTask | undefined> {
  // The catch covers only the lookup. If the schedules themselves cannot be had, the error still
  // reaches the caller.
  return (await getSchedules(config)).findForeignTask(id).catch(() => undefined);
}
