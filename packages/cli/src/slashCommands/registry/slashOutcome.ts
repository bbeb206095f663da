import type { HistoryItemContent } from '../../ui/history/historyItem.ts';
import type { DialogRequest } from '../model/dialogRequests.ts';
import type { SubmitPromptResult, ToolResult } from '../model/slashCommand.ts';

/** What is left to do for the host after a submitted text went through the slash commands. */
export type SlashOutcome =
  | { kind: 'handled' }
  /** A hook has refused the prompt that it made. What was typed belongs into the input again. */
  | { kind: 'blocked' }
  /** The text only looks like a command, and belongs to the model. */
  | { kind: 'not_a_command' }
  | { kind: 'open_dialog'; request: DialogRequest }
  | ({ kind: 'submit_prompt' } & Omit<SubmitPromptResult, 'type' | 'onAccepted'>)
  | ({ kind: 'schedule_tool' } & Omit<ToolResult, 'type'>)
  | { kind: 'quit'; messages: readonly HistoryItemContent[] };
