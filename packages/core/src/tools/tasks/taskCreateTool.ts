import {
  getPlanRequiredTeammatePreApprovalMessage,
  isPlanRequiredTeammateAwaitingApproval,
} from '../../agents/team/plannedWork.ts';
import type { TeamManager } from '../../agents/team/teamManager.ts';
import { createTask } from '../../agents/team/teamTasks.ts';
import type { Config } from '../../config/config.ts';
import { BaseDeclarativeTool } from '../base/toolBase.ts';
import { ToolDisplayNames, ToolNames } from '../base/toolNames.ts';
import { type InfoConfirmationDetails, Kind, type ToolResult } from '../base/toolTypes.ts';
import {
  describeConfirmation,
  describeTask,
  readTaskIds,
  TeamTaskInvocation,
} from './teamTaskTool.ts';

interface TaskCreateParams {
  subject: string;
  description: string;
  blockedBy?: string[];
  activeForm?: string;
  metadata?: Record<string, unknown>;
}

const SCHEMA = {
  type: 'object',
  properties: {
    subject: { type: 'string', minLength: 1, description: 'The task in one line.' },
    description: {
      type: 'string',
      minLength: 1,
      description:
        'All that its owner must know, who has not seen this conversation: what is to be done, where, and how it is checked.',
    },
    blockedBy: {
      type: 'array',
      items: { type: 'string' },
      description: 'Ids of tasks that have to be completed first.',
    },
    activeForm: { type: 'string', description: 'The subject as work in progress: "Adding tests".' },
    metadata: { type: 'object', description: 'Data of your own, kept with the task.' },
  },
  required: ['subject', 'description'],
  additionalProperties: false,
};

export class TaskCreateTool extends BaseDeclarativeTool<TaskCreateParams> {
  private readonly config: Config;

  constructor(config: Config) {
    super(
      ToolNames.TASK_CREATE,
      ToolDisplayNames.TASK_CREATE,
      "Puts a task on the team's list. A teammate without work takes it at once, unless it waits for other tasks; so create those first, and name them here.",
      Kind.Other,
      SCHEMA,
    );
    this.config = config;
  }

  protected createInvocation(params: TaskCreateParams): TaskCreateInvocation {
    return new TaskCreateInvocation(params, this.config);
  }
}

class TaskCreateInvocation extends TeamTaskInvocation<TaskCreateParams> {
  getDescription(): string {
    return this.params.subject;
  }

  override async getConfirmationDetails(): Promise<InfoConfirmationDetails> {
    const { description } = this.params;
    return describeConfirmation('Confirm TaskCreate', [this.getDescription()], description);
  }

  protected async work({ teamFile: { name } }: TeamManager): Promise<ToolResult> {
    if (isPlanRequiredTeammateAwaitingApproval(this.config)) {
      throw new Error(getPlanRequiredTeammatePreApprovalMessage());
    }
    const blockedBy = await readTaskIds(name, this.params.blockedBy);
    const task = await createTask(name, { ...this.params, blockedBy });
    return { llmContent: `Created ${describeTask(task)}`, returnDisplay: `#${task.id}` };
  }
}
