/*
 * Lists the tasks of the active team that meet all the given filters. The status is passed to
 * `listTasks`, while owner and blocker are checked here on what comes back. The model gets one
 * line for each task, the display the task objects themselves.
 */
import type { TeamManager } from '../../agents/team/teamManager.ts';
import {
  assertValidTaskId,
  isOwner,
  listTasks,
  normalizeTaskId,
  TASK_STATUSES,
  type TaskStatus,
} from '../../agents/team/teamTasks.ts';
import { defineTool } from '../base/defineTool.ts';
import { ToolNames } from '../base/toolNames.ts';
import { Kind, type ToolResult } from '../base/toolTypes.ts';
import { describeTask, TeamTaskInvocation } from './teamTaskTool.ts';

interface TaskListParams {
  status?: TaskStatus;
  owner?: string;
  blockedBy?: string;
}

const SCHEMA = {
  type: 'object',
  properties: {
    status: { type: 'string', enum: TASK_STATUSES, description: 'Filter by task status.' },
    owner: { type: 'string', description: 'Filter by owner agent name.' },
    blockedBy: { type: 'string', description: 'Filter for tasks blocked by this task ID.' },
  },
  additionalProperties: false,
};

export const TaskListTool = defineTool<TaskListParams>({
  name: ToolNames.TASK_LIST,
  description: 'List tasks in the team task list. All filter parameters are optional.',
  kind: Kind.Read,
  schema: SCHEMA,
  invoke: (params, config) => new TaskListInvocation(params, config),
});

class TaskListInvocation extends TeamTaskInvocation<TaskListParams> {
  /**
   * Shows just the filters that were given, as in "status: pending, owner: ann"; with none it is
   * empty.
   */
  getDescription(): string {
    return Object.entries(this.params)
      .map(([name, value]) => `${name}: ${value}`)
      .join(', ');
  }

  protected async work({ teamFile }: TeamManager): Promise<ToolResult> {
    const { status, owner } = this.params;
    // Brought into the form in which ids are stored, since `includes` below compares exactly. A
    // missing or empty filter stays falsy and lets every task through.
    const blocker = this.params.blockedBy && normalizeTaskId(this.params.blockedBy);
    // A malformed id is an error and not an empty list. Whether the task exists is not checked,
    // unlike in `readTaskIds`.
    if (blocker) assertValidTaskId(blocker);
    const tasks = (await listTasks(teamFile.name, status)).filter(
      task =>
        (!owner || isOwner(task.owner, owner)) && (!blocker || task.blockedBy.includes(blocker)),
    );
    return {
      llmContent: tasks.map(describeTask).join('\n') || 'There are no such tasks.',
      returnDisplay: { type: 'task_list', tasks },
    };
  }
}
