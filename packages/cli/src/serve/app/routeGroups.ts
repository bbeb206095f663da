import { mountAcpHttp } from '../acpEndpoint/mountAcpHttp.ts';
import { registerCdpSocket } from '../browser/tunnel/cdpSocket.ts';
import { registerDaemonStatusRoutes } from '../routes/daemonStatusRoutes.ts';
import { registerWorkspaceFileReads } from '../routes/files/workspaceFileRead.ts';
import { registerWorkspaceFileUpload } from '../routes/files/workspaceFileUpload.ts';
import { registerWorkspaceFileWrites } from '../routes/files/workspaceFileWrite.ts';
import { registerWorkspaceGit } from '../routes/files/workspaceGit.ts';
import { registerWorkspaceGitHub } from '../routes/files/workspaceGitHub.ts';
import { registerWorkspaceGitHubSetup } from '../routes/files/workspaceGitHubSetup.ts';
import { registerA2uiActionRoutes } from '../routes/services/a2uiAction.ts';
import { registerChannelNotify } from '../routes/services/channelNotify.ts';
import { registerLiveVoice } from '../routes/services/liveSetup.ts';
import { registerLocalControl } from '../routes/services/localControl.ts';
import { registerLocalMachine } from '../routes/services/localMachine.ts';
import { registerVoice } from '../routes/services/voice.ts';
import { registerSessionArtifacts } from '../routes/session/sessionArtifacts.ts';
import { registerSessionAttachments } from '../routes/session/sessionAttachments.ts';
import { registerSessionBatch } from '../routes/session/sessionBatch.ts';
import { registerSessionCatalog } from '../routes/session/sessionCatalog.ts';
import { registerSessionDocuments } from '../routes/session/sessionDocuments.ts';
import { registerSessionEvents } from '../routes/session/sessionEvents.ts';
import { registerSessionExport } from '../routes/session/sessionExport.ts';
import { registerSessionGroups } from '../routes/session/sessionGroups.ts';
import { registerSessionLifecycle } from '../routes/session/sessionLifecycle.ts';
import { registerSessionRuntime } from '../routes/session/sessionRuntime.ts';
import { registerSessionSide } from '../routes/session/sessionSide.ts';
import { registerSessionTasks } from '../routes/session/sessionTasks.ts';
import { registerSessionTranscript } from '../routes/session/sessionTranscript.ts';
import { registerSessionTurns } from '../routes/session/sessionTurns.ts';
import { registerStandaloneSessions } from '../routes/session/standaloneSessions.ts';
import { registerSubagentSessions } from '../routes/session/subagentSessions.ts';
import { registerDeviceFlows } from '../routes/workspace/deviceFlows.ts';
import { registerMcpApps } from '../routes/workspace/mcpApps.ts';
import { registerScheduledTasks } from '../routes/workspace/scheduledTasks.ts';
import { registerTerminals } from '../routes/workspace/terminals.ts';
import { registerWorkspaceAgentRoutes } from '../routes/workspace/workspaceAgents.ts';
import { registerWorkspaceAuthRoutes } from '../routes/workspace/workspaceAuth.ts';
import { registerWorkspaceChannels } from '../routes/workspace/workspaceChannels.ts';
import { registerWorkspaceExtensions } from '../routes/workspace/workspaceExtensions.ts';
import { registerWorkspaceManagementRoutes } from '../routes/workspace/workspaceManagement.ts';
import { registerWorkspaceMcpConfigRoutes } from '../routes/workspace/workspaceMcpConfig.ts';
import { registerWorkspaceMcpControlRoutes } from '../routes/workspace/workspaceMcpControl.ts';
import { registerWorkspaceMcpRuntimeRoutes } from '../routes/workspace/workspaceMcpRuntime.ts';
import { registerWorkspaceMemory } from '../routes/workspace/workspaceMemory.ts';
import { registerWorkspaceModelRoutes } from '../routes/workspace/workspaceModels.ts';
import { registerWorkspaceRuntimeStatus } from '../routes/workspace/workspaceRuntimeStatus.ts';
import { registerWorkspaceSettingsRoutes } from '../routes/workspace/workspaceSettings.ts';
import { registerWorkspaceSkills } from '../routes/workspace/workspaceSkills.ts';
import { registerWorkspaceTrustRoutes } from '../routes/workspace/workspaceTrust.ts';
import type { ServeRoutes } from './serveRoutes.ts';

/** One line for each group of routes. */
export const ROUTE_GROUPS: ReadonlyArray<(routes: ServeRoutes) => void> = [
  // The first one: it takes ids of subagents out of the way of the others.
  registerSubagentSessions,
  registerSessionLifecycle,
  registerSessionEvents,
  registerSessionTurns,
  registerSessionRuntime,
  registerSessionSide,
  registerSessionDocuments,
  registerSessionTasks,
  registerSessionAttachments,
  registerSessionArtifacts,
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
  registerWorkspaceMemory,
  registerVoice,
  registerWorkspaceExtensions,
  registerWorkspaceChannels,
  registerChannelNotify,
  registerWorkspaceSkills,
  registerSessionTranscript,
  mountAcpHttp,
  registerLocalControl,
  registerLocalMachine,
  registerDeviceFlows,
  registerMcpApps,
  registerCdpSocket,
  registerTerminals,
  registerScheduledTasks,
  // The last ones: a path with the name of a workspace in it fits others, too.
  registerSessionCatalog,
  registerSessionBatch,
  registerSessionGroups,
  registerSessionExport,
  registerStandaloneSessions,
  registerWorkspaceFileReads,
  registerWorkspaceFileWrites,
  registerWorkspaceFileUpload,
  registerLiveVoice,
  registerWorkspaceGit,
  registerWorkspaceGitHub,
  registerWorkspaceGitHubSetup,
];
