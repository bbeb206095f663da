/*
 * Maps the name of each dialog to a function that imports its screen and hands it back as a
 * default export. Since the imports stand inside the functions, loading this table loads none of
 * the screens; their code is read when a loader is called. The mapped type ties each loader to its
 * own name, so a new dialog needs a name in `DialogName` and an entry here. The type-only imports
 * at the top vanish when the code is built and load nothing either.
 */
import type { DialogName } from '../../slashCommands/model/dialogRequests.ts';
import type { DialogLoader } from './parts/dialogTypes.ts';

/** The screen of each dialog, loaded when it is opened. A name without one does not compile. */
export const DIALOGS: { [Name in DialogName]: DialogLoader<Name> } = {
  // The screens are named exports, so each loader wraps its own in an object with `default`, the
  // shape that React's `lazy` expects from a loader. A second call imports the same path and gets
  // the module that is already loaded.
  help: async () => ({ default: (await import('./help/Help.tsx')).HelpDialog }),
  details: async () => ({ default: (await import('./details/DetailsDialog.tsx')).DetailsDialog }),
  auth: async () => ({ default: (await import('./auth/AuthDialog.tsx')).AuthDialog }),
  // The path must stay a literal string in the `import` call, here and in the other entries, so
  // that the compiler can check the module and a bundler can find it.
  providerUpdates: async () => ({
    default: (await import('./auth/ProviderUpdatesDialog.tsx')).ProviderUpdatesDialog,
  }),
  model: async () => ({ default: (await import('./model/ModelDialog.tsx')).ModelDialog }),
  effort: async () => ({ default: (await import('./model/EffortDialog.tsx')).EffortDialog }),
  settings: async () => ({
    default: (await import('./settings/SettingsDialog.tsx')).SettingsDialog,
  }),
  theme: async () => ({ default: (await import('./theme/ThemeDialog.tsx')).ThemeDialog }),
  editor: async () => ({ default: (await import('./preferences/EditorDialog.tsx')).EditorDialog }),
  'output-style': async () => ({
    default: (await import('./preferences/OutputStyleDialog.tsx')).OutputStyleDialog,
  }),
  'approval-mode': async () => ({
    default: (await import('./approvalMode/ApprovalModeDialog.tsx')).ApprovalModeDialog,
  }),
  permissions: async () => ({
    default: (await import('./permissions/PermissionsDialog.tsx')).PermissionsDialog,
  }),
  trust: async () => ({ default: (await import('./permissions/TrustDialog.tsx')).TrustDialog }),
  hooks: async () => ({ default: (await import('./hooks/HooksDialog.tsx')).HooksDialog }),
  memory: async () => ({ default: (await import('./memory/MemoryDialog.tsx')).MemoryDialog }),
  diff: async () => ({ default: (await import('./diff/DiffDialog.tsx')).DiffDialog }),
  'worktree-exit': async () => ({
    default: (await import('./worktree/WorktreeExitDialog.tsx')).WorktreeExitDialog,
  }),
  agents: async () => ({ default: (await import('./agents/AgentsDialog.tsx')).AgentsDialog }),
  arena: async () => ({ default: (await import('./arena/ArenaDialog.tsx')).ArenaDialog }),
  'open-agents': async () => ({
    default: (await import('./openAgents/OpenAgentsDialog.tsx')).OpenAgentsDialog,
  }),
  // The key must match the name that the component gives to `DialogProps`, here `background_tasks`
  // with an underscore, while other names have hyphens or capitals.
  background_tasks: async () => ({
    default: (await import('./backgroundTasks/BackgroundTasksDialog.tsx')).BackgroundTasksDialog,
  }),
  workflows: async () => ({
    default: (await import('./workflows/WorkflowsDialog.tsx')).WorkflowsDialog,
  }),
  'delete-sessions': async () => ({
    default: (await import('./sessions/DeleteSessionsDialog.tsx')).DeleteSessionsDialog,
  }),
  'leave-session': async () => ({
    default: (await import('./sessions/LeaveSessionDialog.tsx')).LeaveSessionDialog,
  }),
  resume: async () => ({ default: (await import('./sessions/ResumeDialog.tsx')).ResumeDialog }),
  rewind: async () => ({ default: (await import('./rewind/RewindDialog.tsx')).RewindDialog }),
  mcp: async () => ({ default: (await import('./mcp/McpDialog.tsx')).McpDialog }),
  'command-migration': async () => ({
    default: (await import('./small/CommandMigrationDialog.tsx')).CommandMigrationDialog,
  }),
  // The folder does not follow from the name: this screen lies with the settings, and those for
  // project servers and skill reviews lie under `mcp` and `memory`.
  statusline: async () => ({
    default: (await import('./settings/StatusLineEditor.tsx')).StatusLineEditor,
  }),
  stats: async () => ({ default: (await import('./stats/StatsDialog.tsx')).StatsDialog }),
  'welcome-back': async () => ({
    default: (await import('./welcomeBack/WelcomeBackDialog.tsx')).WelcomeBackDialog,
  }),
  extensions: async () => ({
    default: (await import('./extensions/ExtensionsManagerDialog.tsx')).ExtensionsManagerDialog,
  }),
  projectServers: async () => ({
    default: (await import('./mcp/ProjectServersDialog.tsx')).ProjectServersDialog,
  }),
  skillReview: async () => ({
    default: (await import('./memory/SkillReviewDialog.tsx')).SkillReviewDialog,
  }),
  update: async () => ({ default: (await import('./update/UpdateDialog.tsx')).UpdateDialog }),
};
