import type { Config } from '@tarn-code/core/config/config';
import type { PartUnion } from '@tarn-code/core/engine/content/contentTypes';
import type { SkillLevel } from '@tarn-code/core/skills/skillConfig';
import type { ToolCallResponseInfo } from '@tarn-code/core/tools/base/toolTypes';
import type { LoadedSettings } from '../../config/settings/settings.ts';
import type { HistoryItemContent } from '../../ui/history/historyItem.ts';
import type { DialogRequest } from './dialogRequests.ts';

export type CommandKind = 'built-in' | 'file' | 'skill' | 'mcp-prompt';

/** On a screen; in a run without one; in an editor or another program that drives the agent. */
export type CommandExecutionMode = 'interactive' | 'non_interactive' | 'acp';

/** One node of the command tree. */
export interface SlashCommand {
  name: string;
  altNames?: readonly string[];
  /** Without one the command is not listed in the help. */
  description: string;
  argumentHint?: string;
  kind: CommandKind;
  hidden?: boolean;
  subCommands?: readonly SlashCommand[];
  /** Only a parent may do without. */
  action?: CommandAction;
  completion?: CommandCompletion;
  /** The highest comes first; 0 when absent. */
  completionPriority?: number;
  /** The model may run it too. */
  modelInvocable?: boolean;
  userInvocable?: boolean;
  canRunDuringStreaming?: boolean;
  /** When absent, the kind decides. */
  supportedModes?: readonly CommandExecutionMode[];
  /** Where a loaded command comes from: `user`, `project`, or the name of an extension or server. */
  source?: string;
  sourceLabel?: string;
  submitOnAccept?: boolean;
  /** Members of a chat may run it, too. Of the built-in ones they have no others. */
  forChats?: boolean;
  /** The skill that the command starts. */
  skillDetail?: SkillDetail;
}

export interface SkillDetail {
  name: string;
  level: SkillLevel;
  filePath: string;
}

/** Nothing means that the action has shown its output itself. */
export type CommandAction = (
  context: CommandContext,
  args: string,
) => Promise<SlashCommandResult | undefined>;

export type CommandCompletion = (
  context: CommandContext,
  partialArgument: string,
) => Promise<ReadonlyArray<string | CompletionItem>>;

export interface CompletionItem {
  value: string;
  label?: string;
  description?: string;
  isDirectory?: boolean;
}

export interface CommandContext {
  services: CommandServices;
  ui: CommandUi;
  executionMode: CommandExecutionMode;
  executionPolicy?: CommandExecutionPolicy;
  /** Aborted when the user cancels the command. */
  abortSignal?: AbortSignal;
  /** Absent where no tool can run. */
  runTool?: (name: string, args: Record<string, unknown>) => Promise<ToolCallResponseInfo>;
}

export interface CommandServices {
  /** Absent while the interface is still starting. */
  config?: Config;
  settings: LoadedSettings;
}

export interface CommandUi {
  /** The time in milliseconds. */
  addItem: (item: HistoryItemContent, timestamp: number) => void;
  reloadCommands: () => Promise<void>;
  pendingItem: HistoryItemContent | null;
  setPendingItem: (item: HistoryItemContent | null) => void;
  /** Only where there is one. */
  screen?: CommandScreen;
  /** `current` is true while no turn runs. */
  isIdleRef: { readonly current: boolean };
}

/** What a command can do in front of a user. */
export interface CommandScreen {
  /** Goes on with a saved session, or with a new one. Fails, and leaves all as it is, if it can't. */
  changeSession(sessionId?: string): Promise<void>;
  /** Puts a text into the clipboard. False when the terminal does not take it. */
  copyText(text: string): boolean;
  /** What it shows of the conversation. */
  getItems(): readonly HistoryItemContent[];
}

export interface CommandExecutionPolicy {
  allowWorkspaceSettingsWrite?: boolean;
}

export type SlashCommandResult =
  | { type: 'message'; messageType: 'info' | 'error'; content: string }
  | DialogResult
  | SubmitPromptResult
  | ToolResult
  | { type: 'quit'; messages?: readonly HistoryItemContent[] };

export type DialogResult = { type: 'dialog' } & DialogRequest;

export interface SubmitPromptResult {
  type: 'submit_prompt';
  content: PartUnion;
  /** Runs when no hook has refused the prompt, before it is sent. */
  onAccepted?: () => void;
  /** Runs when the submitted turn has ended, also after an error. */
  onComplete?: () => unknown;
  modelOverride?: string;
}

export interface ToolResult {
  type: 'tool';
  toolName: string;
  toolArgs: Record<string, unknown>;
}
