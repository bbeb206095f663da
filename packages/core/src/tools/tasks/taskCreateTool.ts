/*
 * Puts a new task on the list of the active team. The base class finds the team and turns what
 * `work` throws into a failed result, so the checks here simply throw. They come before the task
 * is created, so a refused call adds nothing to the list.
 */
import {
  getPlanRequiredTeammatePreApprovalMessage,
  isPlanRequiredTeammateAwaitingApproval,
} from '../../agents/team/plannedWork.ts';
import type { TeamManager } from '../../agents/team/teamManager.ts';
import { createTask } from '../../agents/team/teamTasks.ts';
import { defineTool } from '../base/defineTool.ts';
import { ToolNames } from '../base/toolNames.ts';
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
  /**
   * As the model wrote them; `work` stores the normalized ids instead.
   */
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

export const TaskCreateTool = defineTool<TaskCreateParams>({
  name: ToolNames.TASK_CREATE,
  description:
    "Puts a task on the team's list. A teammate without work takes it at once, unless it waits for other tasks; so create those first, and name them here.",
  kind: Kind.Other,
  schema: SCHEMA,
  invoke: (params, config) => new TaskCreateInvocation(params, config),
});

class TaskCreateInvocation extends TeamTaskInvocation<TaskCreateParams> {
  getDescription(): string {
    return this.params.subject;
  }

  override async getConfirmationDetails(): Promise<InfoConfirmationDetails> {
    const { description } = this.params;
    // The user reads the subject, an empty line and then the description, which is cut after 2,000
    // characters.
    return describeConfirmation('Confirm TaskCreate', [this.getDescription()], description);
  }

  protected async work({ teamFile: { name } }: TeamManager): Promise<ToolResult> {
    // A teammate whose plan is not yet approved could otherwise have others carry it out by way of
    // new tasks.
    if (isPlanRequiredTeammateAwaitingApproval(this.config)) {
      throw new Error(getPlanRequiredTeammatePreApprovalMessage());
    }
    // Throws for an id that is not on the list, so this has to come before `createTask`. Left out,
    // `blockedBy` becomes an empty array.
    const blockedBy = await readTaskIds(name, this.params.blockedBy);
    // The checked ids stand after the spread, or the raw ones would win.
    const task = await createTask(name, { ...this.params, blockedBy });
    // The model gets the whole line, such as "Created #4 [pending] Add tests (waits for #3)", the
    // display only "#4".
    return { llmContent: `Created ${describeTask(task)}`, returnDisplay: `#${task.id}` };
  }
}
