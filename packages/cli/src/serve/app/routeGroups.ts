import { registerWorkspaceFileReads } from '../routes/files/workspaceFileRead.ts';
import { registerWorkspaceFileUpload } from '../routes/files/workspaceFileUpload.ts';
import { registerWorkspaceFileWrites } from '../routes/files/workspaceFileWrite.ts';
import { registerWorkspaceGit } from '../routes/files/workspaceGit.ts';
import { registerWorkspaceGitHub } from '../routes/files/workspaceGitHub.ts';
import { registerWorkspaceGitHubSetup } from '../routes/files/workspaceGitHubSetup.ts';
import { registerSessionDocuments } from '../routes/session/sessionDocuments.ts';
import { registerSessionEvents } from '../routes/session/sessionEvents.ts';
import { registerSessionLifecycle } from '../routes/session/sessionLifecycle.ts';
import { registerSessionRuntime } from '../routes/session/sessionRuntime.ts';
import { registerSessionSide } from '../routes/session/sessionSide.ts';
import { registerSessionTranscript } from '../routes/session/sessionTranscript.ts';
import { registerSessionTurns } from '../routes/session/sessionTurns.ts';
import { registerStandaloneSessions } from '../routes/session/standaloneSessions.ts';
import { registerWorkspaceExtensions } from '../routes/workspace/workspaceExtensions.ts';
import { registerWorkspaceMemory } from '../routes/workspace/workspaceMemory.ts';
import { registerWorkspaceRuntimeStatus } from '../routes/workspace/workspaceRuntimeStatus.ts';
import type { ServeRoutes } from './serveRoutes.ts';

/** One line for each group of routes. */
export const ROUTE_GROUPS: ReadonlyArray<(routes: ServeRoutes) => void> = [
  registerSessionLifecycle,
  registerSessionEvents,
  registerSessionTurns,
  registerSessionRuntime,
  registerSessionSide,
  registerSessionDocuments,
  registerWorkspaceRuntimeStatus,
  registerWorkspaceMemory,
  registerWorkspaceExtensions,
  registerSessionTranscript,
  registerStandaloneSessions,
  registerWorkspaceFileReads,
  registerWorkspaceFileWrites,
  registerWorkspaceFileUpload,
  registerWorkspaceGit,
  registerWorkspaceGitHub,
  registerWorkspaceGitHubSetup,
];
