/** What becomes of the schedules of sessions that are archived, come back or are deleted. */
import {
  type DurableCronTask,
  readCronTasks,
  updateCronTasks,
} from '@tarn-code/core/scheduling/scheduledTaskFile';

export type MaintenanceAction = 'archive' | 'unarchive' | 'delete';

export interface MaintenanceOptions {
  now?: number;
  /** Throws when the workspace was restarted or removed meanwhile. */
  assertCanCommit?: () => void;
}

export async function updateScheduledTaskForMaintenance(
  projectRoot: string,
  sessionIds: readonly string[],
  action: MaintenanceAction,
  { now = Date.now(), assertCanCommit }: MaintenanceOptions = {},
): Promise<void> {
  const change = (task: DurableCronTask): DurableCronTask | undefined => {
    if (task.sessionId === undefined || !sessionIds.includes(task.sessionId)) return task;
    return CHANGES[action](task, now);
  };
  // Most projects have no schedules, and need no lock for that.
  const tasks = await readCronTasks(projectRoot);
  if (tasks.every(task => change(task) === task)) return;
  await updateCronTasks(
    projectRoot,
    current => {
      const changed = current.flatMap(task => change(task) ?? []);
      const isSame =
        changed.length === current.length && changed.every((it, i) => it === current[i]);
      return isSame ? current : changed;
    },
    assertCanCommit && { assertCanCommit },
  );
}

const CHANGES: Record<
  MaintenanceAction,
  (task: DurableCronTask, now: number) => DurableCronTask | undefined
> = {
  archive: task =>
    task.enabled === false ? task : { ...task, enabled: false, disabledByArchive: true },
  /** Not those that the user has switched off. What it has missed meanwhile is not made up for. */
  unarchive(task, now) {
    const { disabledByArchive, ...rest } = task;
    if (task.enabled !== false || disabledByArchive !== true) return task;
    const lastFiredAt = now - (now % 60_000);
    return { ...rest, enabled: true, lastFiredAt, ...(!task.recurring && { createdAt: now }) };
  },
  delete: () => undefined,
};
