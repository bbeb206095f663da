/** What the interface knows of the turn in progress. Free of React, so that both interfaces read it. */
import type { AttachmentReference, GoalContext } from '@tarn-code/core/engine/chat/chatTypes';
import type { WorkAhead } from '@tarn-code/core/engine/conversation/workAhead';
import type { HistoryItemContent } from '../history/historyItem.ts';
import type { StreamingState } from './toolDisplay.ts';

export interface TurnState {
  streamingState: StreamingState;
  /** Drawn below the history, in this order, until they are final. */
  pendingItems: readonly HistoryItemContent[];
  loadingThought: LoadingThought | undefined;
  /** The last prompt ended in an error and can be sent again. */
  canRetry: boolean;
}

export const IDLE_TURN: TurnState = {
  streamingState: 'idle',
  pendingItems: [],
  loadingThought: undefined,
  canRetry: false,
};

/** Shown beside the spinner. */
export interface LoadingThought {
  subject?: string;
  description?: string;
}

/**
 * - "prompt": somebody typed it
 * - "automatic": nobody typed it, such as a notice of finished background work
 * - "goal": the goal runtime goes on by itself
 */
export type SubmissionType = 'prompt' | 'automatic' | 'goal';

export interface TurnSubmission {
  /** "prompt" if not given. */
  type?: SubmissionType;
  /** What the user typed, before anything was expanded. It goes back into the input after a cancel. */
  submittedPrompt?: string;
  /** The entries to show for it. A `user` entry with the typed text if not given. */
  items?: readonly HistoryItemContent[];
  /** Another model than the session's, for this prompt only. */
  modelOverride?: string;
  attachmentReferences?: readonly AttachmentReference[];
  goalContext?: GoalContext;
  workAhead?: WorkAhead;
  /** Runs when hooks have let the prompt pass. */
  onAccepted?: () => void;
  /** Runs when everything that follows from the prompt has ended, also after an error. */
  onComplete?: () => unknown;
}

/** What the agents have written that work for the calls in progress. */
export function getResponseCandidateTokens(pendingItems: readonly HistoryItemContent[]): number {
  return pendingItems
    .flatMap(item => (item.type === 'tool_group' ? item.tools : []))
    .reduce((sum, { resultDisplay: display }) => {
      if (typeof display !== 'object' || !('type' in display)) return sum;
      const tokens = display.type === 'task_execution' ? display['tokenCount'] : undefined;
      return typeof tokens === 'number' ? sum + tokens : sum;
    }, 0);
}
