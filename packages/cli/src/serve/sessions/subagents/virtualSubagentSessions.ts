/*
 * Gives the subagents of a workspace ids under which clients can open them, and keeps the targets
 * that are open. A tool call is first resolved to such an id together with the figures known so
 * far; the id then leads to its target, which is made on first use. A target takes itself out of
 * the map when it is disposed of, so a later request makes a new one.
 */
import { join } from 'node:path';
import { hostedService } from '../../services/hostedService.ts';
import type { WorkspaceRuntime } from '../../workspaces/workspaceRuntime.ts';
import {
  findFolder,
  findTask,
  listSubagentTasks,
  readParentToolCallMetrics,
  readSubagentTask,
} from './subagentTasks.ts';
import {
  createVirtualSubagentSessionId,
  isValidVirtualAgentId,
  parseVirtualSubagentSessionId,
} from './virtualSessionIds.ts';
import { VirtualSubagentTarget } from './virtualSubagentTarget.ts';

/** The subagents of a workspace that clients watch like sessions. They can't be prompted. */
export const virtualSubagentSessions = hostedService(
  'watched subagents',
  (runtime: WorkspaceRuntime) => new VirtualSubagentSessions(runtime),
  sessions => sessions.dispose(),
);

export class VirtualSubagentSessions {
  private readonly runtime: WorkspaceRuntime;
  private readonly targets = new Map<string, VirtualSubagentTarget>();

  constructor(runtime: WorkspaceRuntime) {
    this.runtime = runtime;
  }

  /** Nothing while the call has started no agent yet. */
  async resolve(parentSessionId: string, toolCallId: string): Promise<object | undefined> {
    const task = findTask(await listSubagentTasks(this.runtime, parentSessionId), toolCallId);
    // An id that can't go into a file name is treated like a missing task; making a session id of
    // it would throw.
    if (!task || !isValidVirtualAgentId(task.id)) return undefined;
    const { id: taskId, title, status, toolUseId = toolCallId, stats } = task;
    const metrics =
      status === 'running'
        ? {}
        : await readParentToolCallMetrics(this.runtime, parentSessionId, toolUseId);
    // The figures from the result of the call come last, so they replace those of the task under
    // the same name.
    return {
      sessionId: createVirtualSubagentSessionId(parentSessionId, taskId),
      taskId,
      title,
      status,
      ...stats,
      ...metrics,
    };
  }

  async getTarget(sessionId: string): Promise<VirtualSubagentTarget | undefined> {
    const known = this.targets.get(sessionId);
    if (known) return known;
    const virtual = parseVirtualSubagentSessionId(sessionId);
    if (!virtual) return undefined;
    const { parentSessionId, agentId } = virtual;
    const find = () => readSubagentTask(this.runtime, parentSessionId, agentId);
    const task = await find();
    // Another request may have made it meanwhile.
    const made = this.targets.get(sessionId);
    // From here to `set` nothing waits, so two requests for one id can't both make a target.
    if (made || !task) return made;
    const target = new VirtualSubagentTarget({
      sessionId,
      workspaceCwd: this.runtime.workspaceCwd,
      transcriptPath: join(findFolder(this.runtime, parentSessionId), `agent-${agentId}.jsonl`),
      task,
      findTask: find,
      onDispose: () => this.targets.delete(sessionId),
    });
    this.targets.set(sessionId, target);
    return target;
  }

  dispose(): void {
    // Each target deletes its own entry while the loop runs, so the loop goes over a copy.
    for (const target of [...this.targets.values()]) target.dispose();
  }
}
