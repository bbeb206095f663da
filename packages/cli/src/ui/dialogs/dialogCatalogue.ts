import type { DialogName } from '../../slashCommands/model/dialogRequests.ts';
import type { DialogLoader } from './parts/dialogTypes.ts';

/** The screen of each dialog, loaded when it is opened. A name without one does not compile. */
export const DIALOGS: { [Name in DialogName]: DialogLoader<Name> } = {
  help: async () => ({ default: (await import('./help/Help.tsx')).HelpDialog }),
  details: async () => ({ default: (await import('./details/DetailsDialog.tsx')).DetailsDialog }),
  auth: async () => ({ default: (await import('./auth/CredentialsDialog.tsx')).CredentialsDialog }),
  'approval-mode': async () => ({
    default: (await import('./approvalMode/ApprovalModeDialog.tsx')).ApprovalModeDialog,
  }),
  memory: async () => ({ default: (await import('./memory/MemoryDialog.tsx')).MemoryDialog }),
  diff: async () => ({ default: (await import('./diff/DiffDialog.tsx')).DiffDialog }),
  'worktree-exit': async () => ({
    default: (await import('./worktree/WorktreeExitDialog.tsx')).WorktreeExitDialog,
  }),
  agents: async () => ({ default: (await import('./agents/AgentsDialog.tsx')).AgentsDialog }),
  background_tasks: async () => ({
    default: (await import('./backgroundTasks/BackgroundTasksDialog.tsx')).BackgroundTasksDialog,
  }),
  mcp: async () => ({ default: (await import('./mcp/McpDialog.tsx')).McpDialog }),
  projectServers: async () => ({
    default: (await import('./mcp/ProjectServersDialog.tsx')).ProjectServersDialog,
  }),
  update: async () => ({ default: (await import('./update/UpdateDialog.tsx')).UpdateDialog }),
};
