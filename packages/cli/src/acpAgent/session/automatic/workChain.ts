import {
  type BackgroundWorkItem,
  listBackgroundWork,
  willReport,
} from '@tarn-code/core/agents/background/backgroundWork';
import type { Config } from '@tarn-code/core/config/config';
import type { Inbox, InboxEntry } from '@tarn-code/core/engine/conversation/inbox';

/** Tells what the user's last prompt has led to from what goes on beside it for other reasons. */
export class WorkChain {
  private readonly config: Config;
  private readonly earlier: Set<string>;

  /** What is there now belongs to something else, also what has ended and was not told yet. */
  constructor(config: Config, { taskIds }: Pick<Inbox, 'taskIds'>) {
    this.config = config;
    const tasks = listTasks(config).map(({ id }) => id);
    this.earlier = new Set([...tasks, ...listSchedules(config), ...taskIds]);
  }

  /** Something of it still runs, and its result will lead to a turn. */
  isRunning(): boolean {
    const tasks = listTasks(this.config).filter(willReport);
    return [...tasks.map(({ id }) => id), ...listWakeups(this.config)].some(id => this.owns(id));
  }

  includes({ kind, taskId }: Pick<InboxEntry, 'kind' | 'taskId'>): boolean {
    if (kind === 'prompt') return true;
    // The report of a team's member names no task.
    if (kind === 'teammate') {
      return listTasks(this.config).some(task => task.kind === 'teammate' && this.owns(task.id));
    }
    if (taskId === undefined) return false;
    // A wake-up is gone when it comes. What stays on the list is work of its own each time.
    if (kind === 'schedule')
      return this.owns(taskId) && !listSchedules(this.config).includes(taskId);
    return this.owns(taskId) && listTasks(this.config).some(({ id }) => id === taskId);
  }

  /** For what another chain has begun meanwhile. */
  leaveOut(other: WorkChain): void {
    for (const { id } of listTasks(this.config)) if (other.owns(id)) this.earlier.add(id);
  }

  /** What an agent starts belongs where the agent belongs. */
  private owns(taskId: string): boolean {
    const visited = new Set<string>();
    const agents = this.config.getBackgroundTaskRegistry();
    const monitors = this.config.getMonitorRegistry();
    for (let id: string | undefined = taskId; id !== undefined; ) {
      if (this.earlier.has(id) || visited.has(id)) return false;
      visited.add(id);
      id = agents?.get(id)?.parentAgentId ?? monitors?.get(id)?.ownerAgentId;
    }
    return true;
  }
}

function listTasks(config: Config): BackgroundWorkItem[] {
  return listBackgroundWork(config).filter(({ kind }) => kind !== 'schedule');
}

/** Wake-ups among them. */
function listSchedules(config: Config): string[] {
  return (config.getCronScheduler()?.list() ?? []).map(({ id }) => id);
}

function listWakeups(config: Config): string[] {
  return (config.getCronScheduler()?.scheduler.wakeups.list() ?? []).map(({ id }) => id);
}
