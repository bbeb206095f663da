import type { ChatCompressionInfo } from '@tarn-code/core/engine/compression/compressionStatus';
import type { GoalStateCause } from '@tarn-code/core/goals/goalState';
import type { TranscriptGoalStatus } from '@tarn-code/core/sessions/replay/goalReplay';
import type { SessionMetrics } from '@tarn-code/core/telemetry/usage/sessionMetrics';
import type {
  ToolCallConfirmationDetails,
  ToolResultDisplay,
} from '@tarn-code/core/tools/base/toolTypes';
import type { DoctorCheck } from '../../diagnostics/doctorChecks.ts';
import type { SystemInfo } from '../../diagnostics/systemInfo.ts';
import type { ContextUsage } from '../../slashCommands/shared/contextData.ts';
import type { ListedTool, SummaryState } from '../../slashCommands/shared/resultTexts.ts';

/** What the conversation on the screen is made of, one record for each kind of entry. */
export type HistoryItemContent = HistoryItemExtras &
  (
    | {
        type: 'user';
        text: string;
        /** False for what only the interface has read, such as a slash command. */
        sentToModel?: boolean;
        /** Of the turn that it has opened. */
        promptId?: string;
      }
    /** The model's answer, and what goes on with it after a part was drawn for good. */
    | { type: 'vururi' | 'vururi_content'; text: string }
    | { type: 'vururi_thought' | 'vururi_thought_content'; text: string; subject?: string }
    | HistoryItemToolGroup
    | { type: 'info'; text: string; linkUrl?: string; linkText?: string }
    | { type: 'success' | 'warning' | 'notification'; text: string }
    | { type: 'error'; text: string; hint?: string }
    /** Where the conversation stands; what was filed in the memory. */
    | { type: 'away_recap' | 'memory_saved'; text: string }
    /** Beside the conversation: a question with its answer, and a second opinion. */
    | { type: 'btw'; question: string; answer?: string }
    | { type: 'advisor'; text: string; model: string }
    | { type: 'retry_countdown'; text: string }
    | { type: 'compression'; compression: CompressionRecord }
    | GoalStatusItem
    | { type: 'goal_state'; cause: GoalStateCause; objective?: string; lastReason?: string }
    | { type: 'about'; systemInfo: SystemInfo }
    | { type: 'stats'; durationMs: number; metrics: SessionMetrics }
    | { type: 'context_usage'; usage: ContextUsage }
    | { type: 'doctor'; checks: readonly DoctorCheck[] }
    | { type: 'tools_list'; tools: readonly ListedTool[]; showDescriptions: boolean }
    | { type: 'summary'; summary: SummaryState }
    /** The report over past sessions while it is made, and what came of it. */
    | { type: 'insight_progress'; stage: string; percentage: number }
    | { type: 'insight_ready'; path: string; isOpened: boolean }
    | { type: 'insight_error'; text: string }
    | { type: 'help' | 'quit'; text: string }
    /** A hook of the user did not let the prompt pass. */
    | { type: 'user_prompt_submit_blocked'; reason: string }
  );

export type HistoryItem = HistoryItemContent & {
  /** Rises in the order of the list. */
  id: number;
};

export interface HistoryItemToolGroup {
  type: 'tool_group';
  /** In the order of the calls. */
  tools: readonly ToolCallDisplay[];
  /** The scheduler's batch that the calls ran in. */
  batchId?: string;
}

/** The name of what the user runs himself, behind a "!". */
export const USER_SHELL_NAME = 'Shell Command';

export interface ToolCallDisplay {
  callId: string;
  name: string;
  description: string;
  status: ToolDisplayStatus;
  resultDisplay?: ToolResultDisplay;
  /** Present while the call asks for approval. */
  confirmationDetails?: ToolCallConfirmationDetails;
  args?: Record<string, unknown>;
  /** When the call began to run, in milliseconds. */
  executionStartTime?: number;
  renderOutputAsMarkdown?: boolean;
  /** What the user wants done instead of a call that he has refused. */
  refusalReason?: string;
  /** The findings that this call showed before a newer list came. */
  supersededFindingsDisplay?: ToolResultDisplay;
}

export type ToolDisplayStatus =
  'Pending' | 'Confirming' | 'Executing' | 'Success' | 'Canceled' | 'Error';

export interface CompressionRecord extends Partial<ChatCompressionInfo> {
  isPending: boolean;
}

/** Only sessions of older versions have it. */
export interface GoalStatusItem extends TranscriptGoalStatus {
  type: 'goal_status';
}

interface HistoryItemExtras {
  timestamp?: Date;
  display?: { suppressOnRestore?: boolean };
}
