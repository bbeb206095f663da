import type { DialogName } from '../../slashCommands/model/dialogRequests.ts';
import type { DialogLoader } from './parts/dialogTypes.ts';

/** The screen of each dialog, loaded when it is opened. A name without one does not compile. */
export const DIALOGS: { [Name in DialogName]: DialogLoader<Name> } = {
  help: async () => ({ default: (await import('./help/Help.tsx')).HelpDialog }),
  auth: async () => ({ default: (await import('./auth/CredentialsDialog.tsx')).CredentialsDialog }),
  agents: async () => ({ default: (await import('./agents/AgentsDialog.tsx')).AgentsDialog }),
  background_tasks: async () => ({
    default: (await import('./backgroundTasks/BackgroundTasksDialog.tsx')).BackgroundTasksDialog,
  }),
};
