import type { Config } from '../../config/config.ts';
import { getSchedules } from '../../scheduling/sessionSchedules.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { BaseDeclarativeTool, BaseToolInvocation } from '../base/toolBase.ts';
import { ToolDisplayNames, ToolNames } from '../base/toolNames.ts';
import { Kind, type ToolResult } from '../base/toolTypes.ts';
import { refuse } from './cronCreateTool.ts';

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

export class CronDeleteTool extends BaseDeclarativeTool<CronDeleteParams> {
  private readonly config: Config;

  constructor(config: Config) {
    super(
      ToolNames.CRON_DELETE,
      ToolDisplayNames.CRON_DELETE,
      'Cancels a scheduled task or a pending loop wakeup.',
      Kind.Other,
      SCHEMA,
      true,
      false,
      true,
      false,
      'cron delete cancel stop remove scheduled task loop job wakeup',
    );
    this.config = config;
  }

  protected createInvocation(params: CronDeleteParams): CronDeleteInvocation {
    return new CronDeleteInvocation(params, this.config);
  }
}

class CronDeleteInvocation extends BaseToolInvocation<CronDeleteParams> {
  private readonly config: Config;

  constructor(params: CronDeleteParams, config: Config) {
    super(params);
    this.config = config;
  }

  getDescription(): string {
    return `Cancel scheduled task ${this.params.id}`;
  }

  async execute(): Promise<ToolResult> {
    const { id } = this.params;
    try {
      const isGone = await (await getSchedules(this.config)).deleteJob(id);
      if (!isGone) return refuse(`There is no scheduled task "${id}". cron_list shows all.`);
    } catch (error) {
      return refuse(`The task could not be deleted: ${getErrorMessage(error)}`);
    }
    const text = `Task ${id} is cancelled.`;
    return { llmContent: text, returnDisplay: text };
  }
}
