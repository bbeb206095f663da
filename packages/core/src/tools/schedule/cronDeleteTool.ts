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
  async run({ id }, config) {
    try {
      const isGone = await (await getSchedules(config)).deleteJob(id);
      if (!isGone) return createFailure(`There is no scheduled task "${id}". cron_list shows all.`);
    } catch (error) {
      return createFailure(`The task could not be deleted: ${getErrorMessage(error)}`);
    }
    return createResult(`Task ${id} is cancelled.`);
  },
});
