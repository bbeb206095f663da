import type { DialogName } from '../../slashCommands/model/dialogRequests.ts';
import type { DialogLoader } from './parts/dialogTypes.ts';

/** The screen of each dialog, loaded when it is opened. A name without one does not compile. */
export const DIALOGS: { [Name in DialogName]: DialogLoader<Name> } = {
  help: async () => ({ default: (await import('./help/Help.tsx')).HelpDialog }),
  details: async () => ({ default: (await import('./details/DetailsDialog.tsx')).DetailsDialog }),
  auth: async () => ({ default: (await import('./auth/CredentialsDialog.tsx')).CredentialsDialog }),
  mcp: async () => ({ default: (await import('./mcp/McpDialog.tsx')).McpDialog }),
  projectServers: async () => ({
    default: (await import('./mcp/ProjectServersDialog.tsx')).ProjectServersDialog,
  }),
};
