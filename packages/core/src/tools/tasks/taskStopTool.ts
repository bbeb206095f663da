import {
  isActive,
  listBackgroundWork,
  stopBackgroundWork,
} from '../../agents/background/backgroundWork.ts';
import type { Config } from '../../config/config.ts';
import { waitForGroupEnd } from '../../shell/execution/runningProcesses.ts';
import { BaseDeclarativeTool, BaseToolInvocation } from '../base/toolBase.ts';
import { ToolDisplayNames, ToolNames } from '../base/toolNames.ts';
import { Kind, ToolErrorType, type ToolResult } from '../base/toolTypes.ts';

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

export class TaskStopTool extends BaseDeclarativeTool<TaskStopParams> {
  private readonly config: Config;

  constructor(config: Config) {
    super(
      ToolNames.TASK_STOP,
      ToolDisplayNames.TASK_STOP,
      'Stop a background task by its ID. Running agents and shells are cancelled; paused recovered agents are abandoned without resuming them.',
      Kind.Other,
      SCHEMA,
      true,
      false,
      true,
      false,
      'task stop cancel kill background',
    );
    this.config = config;
  }

  protected createInvocation(params: TaskStopParams): TaskStopInvocation {
    return new TaskStopInvocation(params, this.config);
  }
}

class TaskStopInvocation extends BaseToolInvocation<TaskStopParams> {
  private readonly config: Config;

  constructor(params: TaskStopParams, config: Config) {
    super(params);
    this.config = config;
  }

  getDescription(): string {
    return `Stop ${this.params.task_id}`;
  }

  async execute(): Promise<ToolResult> {
    const { task_id: id } = this.params;
    const work = listBackgroundWork(this.config);
    const task = work.find(item => item.id === id);
    if (!task) {
      const active = work.filter(isActive).map(item => item.id);
      const others =
        active.length > 0 ? `These are active: ${active.join(', ')}.` : 'None is active.';
      const message = `There is no background task "${id}". ${others}`;
      return { llmContent: message, returnDisplay: message, error: { message } };
    }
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
    stopBackgroundWork(this.config, task, { notify: false });
    const pid = this.config.getBackgroundShellRegistry()?.get(id)?.pid;
    // A server that is started anew in the next call needs the port of this one.
    const hasEnded = pid !== undefined && (await waitForGroupEnd(pid));
    const text = `Background ${task.kind} "${id}" ${hasEnded ? 'was' : 'is being'} stopped.`;
    return { llmContent: text, returnDisplay: text };
  }
}
