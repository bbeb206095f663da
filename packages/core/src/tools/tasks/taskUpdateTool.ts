/*
 * Changes, hands over or deletes one task of the team's list. `work` resolves the ids, looks for
 * circles and lets `decideChange` check the request; that returns a function which `changeTask`
 * applies to the stored task. Links to other tasks are written after this, and the new owner is
 * told last. The order matters: what is thrown before `changeTask` leaves the list as it was, and
 * the base class makes a failed result of it.
 */
import { LEADER_NAME, sanitizeName, toBareName } from '../../agents/team/memberNames.ts';
import {
  getPlanRequiredTeammatePreApprovalMessage,
  isPlanRequiredTeammateAwaitingApproval,
} from '../../agents/team/plannedWork.ts';
import type { TeamManager } from '../../agents/team/teamManager.ts';
import {
  changeTask,
  deleteTask,
  findTask,
  isOwner,
  linkTasks,
  notifyTasksUpdated,
  TASK_STATUSES,
  TaskOwnershipError,
  type TaskStatus,
  type TeamTask,
  unblockDependents,
} from '../../agents/team/teamTasks.ts';
import { getTeamIdentity } from '../../runtime/asyncContexts.ts';
import { defineTool } from '../base/defineTool.ts';
import { ToolNames } from '../base/toolNames.ts';
import { createResult } from '../base/toolResults.ts';
import { type InfoConfirmationDetails, Kind, type ToolResult } from '../base/toolTypes.ts';
import { findDependencyCycle } from './taskDependencies.ts';
import {
  describeConfirmation,
  describeTask,
  readTaskIds,
  TeamTaskInvocation,
} from './teamTaskTool.ts';

interface TaskUpdateParams {
  task_id: string;
  /**
   * "deleted" is never stored as a status; it sends `work` down the path that removes the task.
   */
  status?: TaskStatus | 'deleted';
  owner?: string;
  subject?: string;
  description?: string;
  addBlocks?: string[];
  addBlockedBy?: string[];
}

const IDS = { type: 'array', items: { type: 'string' } };

const SCHEMA = {
  type: 'object',
  properties: {
    task_id: { type: 'string' },
    status: {
      type: 'string',
      enum: [...TASK_STATUSES, 'deleted'],
      description:
        '"completed" frees the tasks that wait for this one. "pending" gives it back to the list.',
    },
    owner: {
      type: 'string',
      description: 'Gives the task to this member, who begins with it after what he does now.',
    },
    subject: { type: 'string', minLength: 1 },
    description: { type: 'string', minLength: 1 },
    addBlocks: { ...IDS, description: 'Tasks that have to wait for this one.' },
    addBlockedBy: { ...IDS, description: 'Tasks that have to be completed before this one.' },
  },
  required: ['task_id'],
  additionalProperties: false,
};

export const TaskUpdateTool = defineTool<TaskUpdateParams>({
  name: ToolNames.TASK_UPDATE,
  description:
    "Changes a task on the team's list. Only the leader and the owner of a task can do that. Set a task to completed only when it is really done.",
  kind: Kind.Other,
  schema: SCHEMA,
  invoke: (params, config) => new TaskUpdateInvocation(params, config),
});

class TaskUpdateInvocation extends TeamTaskInvocation<TaskUpdateParams> {
  getDescription(): string {
    const { task_id: id, status, owner } = this.params;
    // The "#" is taken off and put on again, so "7" and "#7" look the same. Parts not given drop
    // out: "#7 completed", or "#7 → ann".
    return [`#${id.replace(/^#/, '')}`, status, owner && `→ ${owner}`].filter(Boolean).join(' ');
  }

  override async getConfirmationDetails(): Promise<InfoConfirmationDetails> {
    const { subject, description, addBlocks = [], addBlockedBy = [] } = this.params;
    const lines = [
      this.getDescription(),
      ...(subject === undefined ? [] : [`subject: ${subject}`]),
      ...(addBlocks.length > 0 ? [`blocks: ${addBlocks.join(', ')}`] : []),
      ...(addBlockedBy.length > 0 ? [`blocked by: ${addBlockedBy.join(', ')}`] : []),
    ];
    return describeConfirmation('Confirm TaskUpdate', lines, description);
  }

  protected async work(team: TeamManager): Promise<ToolResult> {
    const { name } = team.teamFile;
    const { params } = this;
    // Undefined outside a teammate's context. Such a caller skips the ownership check in
    // `decideChange` and begins tasks under the leader's name.
    const caller = getTeamIdentity()?.memberName;
    // Others would carry out what it may not do itself.
    const isRewritten = params.subject !== undefined || params.description !== undefined;
    if (isRewritten && isPlanRequiredTeammateAwaitingApproval(this.config)) {
      throw new Error(getPlanRequiredTeammatePreApprovalMessage());
    }
    // One id goes in and one comes out, or it throws; the default only satisfies the type.
    const [id = ''] = await readTaskIds(name, [params.task_id]);
    // Returns early, so new text, owner or links in the same call have no effect.
    if (params.status === 'deleted') {
      await deleteTask(name, id, caller);
      return say(`Task #${id} is deleted.`);
    }
    const addBlocks = await readTaskIds(name, params.addBlocks);
    const addBlockedBy = await readTaskIds(name, params.addBlockedBy);
    // Has to run before the links are written, as those are stored one by one. If #1 already
    // blocks #2 and #1 shall now wait for #2, the way found is 1, 2, 1, and the message shows "#1
    // → #2 → #1".
    const cycle = await findDependencyCycle(name, id, { addBlocks, addBlockedBy });
    if (cycle) {
      const way = cycle.map(it => `#${it}`).join(' → ');
      throw new Error(`Nothing was changed: these tasks would wait for each other (${way}).`);
    }
    // Kept from before the change, to decide what is allowed and later to see what is new.
    const before = await findTask(name, id);
    const change = before && this.decideChange(team, before, caller);
    // The function gets the task as `changeTask` finds it, not `before`, so that changes made in
    // between are not overwritten with old values.
    const task = change && (await changeTask(name, id, found => change(found)));
    if (!task) throw new Error(`There is no task #${id}.`);
    // The blocking task comes first in `linkTasks`, so the ids change places in the next loop. A
    // change that was refused has thrown by now and leaves no links behind.
    for (const other of addBlocks) await linkTasks(name, id, other);
    for (const other of addBlockedBy) await linkTasks(name, other, id);
    if (task.status === 'completed') await unblockDependents(name, id, task.blocks);
    else notifyTasksUpdated(name);
    // An agent that has taken the task itself knows it.
    const isNews = before?.status !== task.status || before.owner !== task.owner;
    // `dispatchAssignedTask` stands last because it acts: it runs only when status or owner has
    // changed and the owner is not the caller. If ann gives #7 to bob, it is called for bob; if
    // she begins her own task, it isn't.
    const isDispatched =
      isNews && !isOwner(task.owner, caller ?? '') && team.tasks.dispatchAssignedTask(task);
    // Read again, since the links were written after `task` was returned. If it has gone
    // meanwhile, the earlier state is described.
    const latest = (await findTask(name, id)) ?? task;
    return say(`${describeTask(latest)}${isDispatched ? `\n${task.owner} has been told.` : ''}`);
  }

  /** Refuses what must not be stored. The owner is looked at again when the file is locked. */
  private decideChange(
    team: TeamManager,
    before: TeamTask,
    caller: string | undefined,
  ): (task: TeamTask) => TeamTask {
    const { status, owner, subject, description } = this.params;
    // A text when the owner can't be chosen; it becomes the error message.
    const refusal = owner && team.tasks.validateTaskOwner(owner);
    if (refusal) throw new Error(refusal);
    // An owner alone begins a pending task: with just `owner: "bob"`, it goes to "in_progress".
    // For a task in any other state only the owner changes, and a status given along with the
    // owner decides by itself.
    const isAssigned = owner !== undefined && owner !== '' && status === undefined;
    const isBegun = status === 'in_progress' || (isAssigned && before.status === 'pending');
    if (isBegun && before.blockedBy.length > 0) {
      const others = before.blockedBy.map(id => `#${id}`).join(', ');
      throw new Error(
        `Task #${before.id} still waits for ${others}. It is taken by itself when those are completed.`,
      );
    }
    const newStatus = isBegun ? 'in_progress' : status;
    return task => {
      // Looks at the owner in the stored task, since another agent may have taken it after
      // `before` was read. A task without an owner may be changed by any caller.
      if (caller !== undefined && task.owner !== undefined && !isOwner(task.owner, caller)) {
        throw new TaskOwnershipError(task.id, caller, task.owner);
      }
      // The owner is taken out here and put back below only if there is one; spreading the whole
      // task would keep the old one.
      const { owner: formerOwner, ...rest } = task;
      const chosen = owner === undefined ? formerOwner : sanitizeName(toBareName(owner));
      // A pending task has no owner. It belongs to the agent that begins with it.
      const beginner = newStatus === 'in_progress' ? (caller ?? LEADER_NAME) : undefined;
      // "pending" drops the owner even if one was named. Otherwise the named or present owner
      // wins, and the beginner fills in only when there is none: if ann sets a free task to
      // "in_progress" it becomes hers, but one that the leader begins for bob is bob's.
      const newOwner = newStatus === 'pending' ? undefined : chosen || beginner;
      return {
        ...rest,
        ...(subject !== undefined && { subject }),
        ...(description !== undefined && { description }),
        ...(newOwner && { owner: newOwner }),
        ...(newStatus && newStatus !== 'deleted' && { status: newStatus }),
      };
    };
  }
}

function say(text: string): ToolResult {
  return createResult(text);
}
