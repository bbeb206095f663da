import { preheat } from './preheat.ts';
import { publishWorkspaceEvent } from './workspaceBroadcast.ts';
import { refreshExtensionsForAllSessions } from './workspaceExtensions.ts';
import { requestWorkspaceStatus } from './workspaceMcpStatus.ts';
import * as memory from './workspaceMemory.ts';
import * as workspace from './workspaceOperations.ts';

/** What a bridge offers beside its sessions. */
export const WORKSPACE_OPERATIONS = {
  preheat,
  publishWorkspaceEvent,
  requestWorkspaceStatus,
  refreshExtensionsForAllSessions,
  ...memory,
  ...workspace,
};
