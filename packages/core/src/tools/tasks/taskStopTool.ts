/*
 * Stops one background task, looked up by its id in the work known for this config. An unknown id
 * or a task that is not active gives a failure, and nothing is stopped. Otherwise the stop is
 * asked for first; if the task has a shell process, the call then waits for its process group, and
 * the answer tells whether the end was seen.
 */
import {
  isActive,
  listBackgroundWork,
  stopBackgroundWork,
} from '../../agents/background/backgroundWork.ts';
import { waitForGroupEnd } from '../../shell/execution/runningProcesses.ts';
import { defineTool } from '../base/defineTool.ts';
import { ToolNames } from '../base/toolNames.ts';
import { createFailure, createResult } from '../base/toolResults.ts';
import { Kind, ToolErrorType } from '../base/toolTypes.ts';

interface TaskStopParams {
  task_id: string;
}

const SCHEMA = {
  type: 'object',
  properties: {
    task_id: {
      type: 'string',
      description:
        'The ID of the background task to stop (from the launch response or notification).',
    },
  },
  required: ['task_id'],
  additionalProperties: false,
};

export const TaskStopTool = defineTool<TaskStopParams>({
  name: ToolNames.TASK_STOP,
  description:
    'Stop a background task by its ID. Running agents and shells are cancelled; paused recovered agents are abandoned without resuming them.',
  kind: Kind.Other,
  schema: SCHEMA,
  shouldDefer: true,
  searchHint: 'task stop cancel kill background',
  describe(params) {
    return `Stop ${params.task_id}`;
  },
  async run({ task_id: id }, config) {
    const work = listBackgroundWork(config);
    const task = work.find(item => item.id === id);
    if (!task) {
      // The active ids go into the message, so that the model can correct a wrong one without
      // another call.
      const active = work.filter(isActive).map(item => item.id);
      const others =
        active.length > 0 ? `These are active: ${active.join(', ')}.` : 'None is active.';
      return createFailure(`There is no background task "${id}". ${others}`);
    }
    // This has an error type of its own, which tells a task that is over from an id that was never
    // found.
    if (!isActive(task)) {
      return {
        llmContent: `Error: Background ${task.kind} "${id}" is not running (status: ${task.status}).`,
        returnDisplay: `Task not running (${task.status}).`,
        error: {
          message: `${task.kind} is ${task.status}: ${id}`,
          type: ToolErrorType.TASK_STOP_NOT_RUNNING,
        },
      };
    }
    // Who has stopped it needs no message about its end.
    stopBackgroundWork(config, task, { notify: false });
    // Read after the stop, so the registry must still hold the entry by then. Work without a pid
    // there is not waited for.
    const pid = config.getBackgroundShellRegistry()?.get(id)?.pid;
    // A server that is started anew in the next call needs the port of this one.
    const hasEnded = pid !== undefined && (await waitForGroupEnd(pid));
    // "was" is said only when the wait has reported the end. Without a pid, or when the wait gives
    // false, it is "is being".
    return createResult(
      `Background ${task.kind} "${id}" ${hasEnded ? 'was' : 'is being'} stopped.`,
    );
  },
});
