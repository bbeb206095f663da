import type { Config } from '@tarn-code/core/config/config';
import type { InboxEntry } from '@tarn-code/core/engine/conversation/inbox';
import { isActiveWorkflowStatus } from '@tarn-code/core/workflows/runEntry';

/** Tells what the user's last prompt has led to from what goes on beside it for other reasons. */
export class WorkChain {
  private readonly config: Config;
  private earlier: ReadonlySet<string> = new Set();

  constructor(config: Config) {
    this.config = config;
  }

  /** What runs now belongs to something else. */
  begin(): void {
    this.earlier = new Set([...listRunningWork(this.config), ...listScheduleIds(this.config)]);
  }

  /** Something of it still runs, and its result will lead to a turn. */
  isRunning(): boolean {
    return listRunningWork(this.config).some(id => !this.earlier.has(id));
  }

  includes({ kind, taskId }: Pick<InboxEntry, 'kind' | 'taskId'>): boolean {
    return kind === 'prompt' || (taskId !== undefined && !this.earlier.has(taskId));
  }
}

function listRunningWork(config: Config): string[] {
  const tasks = [
    ...(config.getBackgroundTaskRegistry()?.getAll() ?? []),
    ...(config.getBackgroundShellRegistry()?.getAll() ?? []),
    ...(config.getMonitorRegistry()?.getAll() ?? []),
  ];
  const workflows = config.getWorkflowRunRegistry()?.list() ?? [];
  const wakeups = config.getCronScheduler()?.scheduler.wakeups.list() ?? [];
  return [
    ...tasks.filter(({ status }) => status === 'running').map(({ id }) => id),
    ...workflows.filter(run => isActiveWorkflowStatus(run.status)).map(({ runId }) => runId),
    ...wakeups.map(({ id }) => id),
  ];
}

function listScheduleIds(config: Config): string[] {
  return (config.getCronScheduler()?.list() ?? []).map(({ id }) => id);
}
