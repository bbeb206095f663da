import type { ServeDaemon } from '../app/serveDaemon.ts';
import { webTerminals } from '../browser/terminals/webTerminalRegistry.ts';
import { channelWorkers } from '../channels/channelWorkers.ts';
import { totalSessionAdmission } from '../runner/limits/totalSessionAdmission.ts';
import { extensionsController } from '../services/extensions/extensionsController.ts';
import { memoryLane } from '../services/memory/memoryTaskLane.ts';
import {
  countBackgroundWork,
  countRunningPrompts,
  promptAdmission,
} from '../sessions/promptAdmission.ts';
import { pullRequestStates } from '../sessions/pullRequestStates.ts';
import { scheduleFollower } from '../sessions/scheduledTasks/scheduleFollower.ts';
import { voiceLeases } from '../voice/voiceLeaseCoordinator.ts';
import { runtimeCoordinator } from './runtimeCoordinator.ts';
import type { WorkspaceRuntime } from './workspaceRuntime.ts';

/** Work of the daemon that goes on for a workspace, beside the sessions that clients open in it. */
export interface WorkspaceFollower {
  /** Under this name its `activity` is told. */
  name: string;
  /** A runtime serves the workspace: the first one, or one that takes the place of another. */
  added?: FollowerStep;
  /** The workspace is about to be removed. Nothing new begins, and what runs may come to its end. */
  beginDrain?: FollowerStep;
  /** It stays after all. Also called when `beginDrain` has failed. */
  cancelDrain?: FollowerStep;
  /** How much still runs. Starts nothing in order to find out. */
  activity?: (runtime: WorkspaceRuntime, daemon: ServeDaemon) => number;
  /** The runtime is about to end. For what may not go on until it has. */
  ending?: FollowerStep;
  /** The agent and the services of the runtime have ended. */
  ended?: FollowerStep;
}

export type FollowerStep = (runtime: WorkspaceRuntime, daemon: ServeDaemon) => unknown;

/** A room that does something for workspaces adds a row here. They are called in this order. */
export const WORKSPACE_FOLLOWERS: readonly WorkspaceFollower[] = [
  {
    name: 'prompts',
    beginDrain: runtime => void (promptAdmission(runtime).isClosed = true),
    cancelDrain: runtime => void (promptAdmission(runtime).isClosed = false),
    activity: countRunningPrompts,
  },
  { name: 'backgroundWork', activity: countBackgroundWork },
  {
    name: 'pendingSessionStarts',
    beginDrain: ({ workspaceCwd }, daemon) =>
      totalSessionAdmission(daemon).beginWorkspaceDrain(workspaceCwd),
    cancelDrain: ({ workspaceCwd }, daemon) =>
      totalSessionAdmission(daemon).cancelWorkspaceDrain(workspaceCwd),
    activity: (runtime, daemon) =>
      totalSessionAdmission(daemon).snapshotForWorkspace(runtime).inFlight,
    ended: ({ workspaceCwd }, daemon) =>
      totalSessionAdmission.peek(daemon)?.cancelWorkspaceDrain(workspaceCwd),
  },
  {
    name: 'skills and tool servers',
    beginDrain: runtime => runtimeCoordinator.peek(runtime)?.beginDrain(),
    cancelDrain: runtime => runtimeCoordinator.peek(runtime)?.cancelDrain(),
  },
  {
    name: 'channels',
    added: (_runtime, daemon) => void channelWorkers.peek(daemon)?.followAdded(),
    // The drain waits for it by its activity.
    beginDrain: ({ workspaceCwd }, daemon) =>
      void channelWorkers.peek(daemon)?.endWorkspace(workspaceCwd),
    cancelDrain: ({ workspaceCwd }, daemon) =>
      void channelWorkers.peek(daemon)?.restoreWorkspace(workspaceCwd),
    activity: ({ workspaceCwd }, daemon) =>
      channelWorkers.peek(daemon)?.manager?.workspaceActivity(workspaceCwd) ?? 0,
    async ended({ workspaceCwd }, daemon) {
      const channels = channelWorkers.peek(daemon);
      await channels?.endWorkspace(workspaceCwd);
      channels?.manager?.forgetWorkspace(workspaceCwd);
    },
  },
  {
    name: 'memoryTasks',
    beginDrain: runtime => memoryLane.peek(runtime)?.beginDrain(),
    cancelDrain: runtime => memoryLane.peek(runtime)?.cancelDrain(),
    activity: runtime => memoryLane.peek(runtime)?.pendingCounts().pending ?? 0,
  },
  {
    name: 'extensionOperations',
    // They belong to the project for which the daemon was started.
    activity: ({ primary }, daemon) =>
      primary ? (extensionsController.peek(daemon)?.operations.runningCount ?? 0) : 0,
  },
  {
    name: 'dictations',
    beginDrain: ({ workspaceId }, daemon) => voiceLeases(daemon).beginWorkspaceDrain(workspaceId),
    cancelDrain: ({ workspaceId }, daemon) => voiceLeases(daemon).cancelWorkspaceDrain(workspaceId),
    activity: ({ workspaceId }, daemon) =>
      voiceLeases.peek(daemon)?.getWorkspaceActivity(workspaceId) ?? 0,
    // Nobody is heard any more, and each client learns why.
    ending: ({ workspaceId }, daemon) => voiceLeases.peek(daemon)?.endWorkspace(workspaceId),
  },
  scheduleFollower,
  { name: 'pullRequests', added: runtime => pullRequestStates(runtime).start() },
  { name: 'terminals', activity: runtime => webTerminals.peek(runtime)?.size ?? 0 },
];
