import { registerDaemonStatusRoutes } from '../routes/daemonStatusRoutes.ts';
import { registerA2uiActionRoutes } from '../routes/services/a2uiAction.ts';
import { registerSessionDocuments } from '../routes/session/sessionDocuments.ts';
import { registerSessionEvents } from '../routes/session/sessionEvents.ts';
import { registerSessionLifecycle } from '../routes/session/sessionLifecycle.ts';
import { registerSessionRuntime } from '../routes/session/sessionRuntime.ts';
import { registerSessionSide } from '../routes/session/sessionSide.ts';
import { registerSessionTranscript } from '../routes/session/sessionTranscript.ts';
import { registerSessionTurns } from '../routes/session/sessionTurns.ts';
import { registerWorkspaceAgentRoutes } from '../routes/workspace/workspaceAgents.ts';
import { registerWorkspaceAuthRoutes } from '../routes/workspace/workspaceAuth.ts';
import { registerWorkspaceManagementRoutes } from '../routes/workspace/workspaceManagement.ts';
import { registerWorkspaceMcpConfigRoutes } from '../routes/workspace/workspaceMcpConfig.ts';
import { registerWorkspaceMcpControlRoutes } from '../routes/workspace/workspaceMcpControl.ts';
import { registerWorkspaceMcpRuntimeRoutes } from '../routes/workspace/workspaceMcpRuntime.ts';
import { registerWorkspaceModelRoutes } from '../routes/workspace/workspaceModels.ts';
import { registerWorkspaceRuntimeStatus } from '../routes/workspace/workspaceRuntimeStatus.ts';
import { registerWorkspaceSettingsRoutes } from '../routes/workspace/workspaceSettings.ts';
import { registerWorkspaceTrustRoutes } from '../routes/workspace/workspaceTrust.ts';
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
  registerWorkspaceManagementRoutes,
  registerDaemonStatusRoutes,
  registerWorkspaceSettingsRoutes,
  registerWorkspaceModelRoutes,
  registerWorkspaceTrustRoutes,
  registerWorkspaceAuthRoutes,
  registerWorkspaceAgentRoutes,
  registerA2uiActionRoutes,
  registerWorkspaceMcpControlRoutes,
  registerWorkspaceMcpConfigRoutes,
  registerWorkspaceMcpRuntimeRoutes,
  registerSessionTranscript,
];
