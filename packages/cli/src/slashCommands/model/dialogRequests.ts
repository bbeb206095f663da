import type { MCPServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import type { PendingSkill } from '@tarn-code/core/memory/background/pendingSkills';
import type { SessionListItem } from '@tarn-code/core/sessions/store/sessionList';
import type { HistoryItemContent } from '../../ui/history/historyItem.ts';
import type { ModelPurpose } from '../shared/modelPurposes.ts';
import type { ModelPersistScope } from '../shared/persistModelSelection.ts';
import type { FoundSummary } from '../shared/projectSummary.ts';
import type { ArenaArguments } from '../work/arenaCommand.ts';

/**
 * Every dialog that can be asked for, with what it has to know beside the session. The catalogue of
 * the interface has its screen.
 */
export interface DialogParameters {
  help: undefined;
  /** What the conversation shows only in part. */
  details: undefined;
  auth: undefined;
  /** New models of providers that the user has connected. */
  providerUpdates: undefined;
  model: { purpose: ModelPurpose; persistScope: ModelPersistScope };
  effort: undefined;
  settings: undefined;
  /** A name is chosen at once, if there is such a theme. */
  theme: { name?: string };
  editor: undefined;
  'output-style': undefined;
  'approval-mode': undefined;
  permissions: { tab: 'allow' | 'ask' | 'deny' | 'workspace' };
  trust: undefined;
  hooks: undefined;
  memory: undefined;
  diff: undefined;
  'worktree-exit': undefined;
  background_tasks: undefined;
  /** With the run that is opened at once. */
  workflows: { runId?: string };
  agents: { isNew: boolean };
  /** `asked` is to be started once the user has agreed. */
  arena: { view: ArenaView; asked?: ArenaArguments };
  /** The conversations of those who work beside this one. */
  'open-agents': undefined;
  /** With what would not come any more, and what follows in the other session or in this one. */
  'leave-session': {
    ending: readonly string[];
    sessionId?: string;
    finish?: BeginSession;
    stay?: () => void;
  };
  resume: { matchedSessions?: readonly SessionListItem[] };
  rewind: undefined;
  'delete-sessions': undefined;
  mcp: undefined;
  stats: undefined;
  statusline: undefined;
  'command-migration': { tomlFiles: ReadonlyArray<{ scope: string; path: string }> };
  'welcome-back': { summary: FoundSummary };
  extensions: undefined;
  /** Servers of the project about which the user has not decided, as its files describe them. */
  projectServers: { servers: Readonly<Record<string, MCPServerConfig>> };
  /** Skills that the agent has written, and that the user has not seen. */
  skillReview: { taskId: string; skills: readonly PendingSkill[] };
  /** Opens by itself when there is a newer version. */
  update: { current: string; latest: string };
}

/** Runs in a new session, and gives what the user reads there below what it `show`s. */
export type BeginSession = (show: (item: HistoryItemContent) => void) => string;

export type ArenaView = 'start' | 'status' | 'select' | 'leave';

export type DialogName = keyof DialogParameters;

export type DialogRequest = {
  [Name in DialogName]: DialogParameters[Name] extends undefined
    ? { dialog: Name; parameters?: undefined }
    : { dialog: Name; parameters: DialogParameters[Name] };
}[DialogName];
