/*
 * Passes each step in the life of a workspace to the entries of `WORKSPACE_FOLLOWERS`, in the
 * order of that list. The step methods are made by `tellFollowers`, which fixes the name of the
 * step; `tellFollower` then makes the single call and turns a failure into a log entry.
 */
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import { WORKSPACE_FOLLOWERS, type WorkspaceFollower } from '../workspaces/workspaceFollowers.ts';
import type { WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';

/** Tells all that follow a workspace what becomes of it. The failure of one keeps no other from its turn. */
export const workspaceRuntimeRemoval = {
  runtimeAdded: tellFollowers('added'),
  beginDrain: tellFollowers('beginDrain'),
  cancelDrain: tellFollowers('cancelDrain'),
  ending: tellFollowers('ending'),
  ended: tellFollowers('ended'),

  /** What would be lost with the workspace, by name. */
  getActivity(daemon: ServeDaemon, runtime: WorkspaceRuntime): Record<string, number> {
    // Followers without an `activity` function are left out, not shown as 0.
    return Object.fromEntries(
      WORKSPACE_FOLLOWERS.flatMap(({ name, activity }) =>
        activity ? [[name, activity(runtime, daemon)]] : [],
      ),
    );
  },
};

type StepName = 'added' | 'beginDrain' | 'cancelDrain' | 'ending' | 'ended';

function tellFollowers(step: StepName) {
  return async (daemon: ServeDaemon, runtime: WorkspaceRuntime): Promise<void> => {
    // One is awaited before the next is told, so a slow follower holds up those behind it.
    for (const follower of WORKSPACE_FOLLOWERS) await tellFollower(follower, step, daemon, runtime);
  };
}

async function tellFollower(
  follower: WorkspaceFollower,
  step: StepName,
  daemon: ServeDaemon,
  runtime: WorkspaceRuntime,
): Promise<void> {
  try {
    // A follower may lack a step; it is then passed over.
    await follower[step]?.(runtime, daemon);
  } catch (error) {
    const { workspaceCwd } = runtime;
    const message = `${follower.name} (${step}) failed: ${getErrorMessage(error)}`;
    daemon.log.error(message, { workspaceCwd, error });
  }
}
