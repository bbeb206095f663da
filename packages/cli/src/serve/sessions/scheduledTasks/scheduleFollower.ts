/*
 * Starts a workspace's schedules when it is added, holds them while it drains and reports how many
 * are starting.
 */
import type { WorkspaceRuntime } from '../../workspaces/workspaceRuntime.ts';
import { scheduledTasks } from './taskClock.ts';

/** What the schedules do when something becomes of their workspace. */
export const scheduleFollower = {
  name: 'schedules',
  added: (runtime: WorkspaceRuntime) => scheduledTasks(runtime).start(),
  // Where peek finds no schedules, there is nothing to hold.
  beginDrain: (runtime: WorkspaceRuntime) => scheduledTasks.peek(runtime)?.hold(true),
  cancelDrain: (runtime: WorkspaceRuntime) => scheduledTasks.peek(runtime)?.hold(false),
  activity: (runtime: WorkspaceRuntime) => scheduledTasks.peek(runtime)?.startingCount ?? 0,
};
