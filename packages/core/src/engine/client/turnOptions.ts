import type { AttachmentReference, GoalContext } from '../chat/chatTypes.ts';

/**
 * - "prompt": the user typed it
 * - "tool_results": the results of the calls that the last answer asked for
 * - "retry": the last prompt again, after it failed
 * - "automatic": the user didn't type it, such as a notice of finished background work. Whoever sends it
 *   records it
 */
export type TurnKind = 'prompt' | 'tool_results' | 'retry' | 'automatic';

export interface TurnOptions {
  /** `<session id>########<n>`: the same for all answers that one prompt leads to. */
  promptId: string;
  kind: TurnKind;
  /** What the user typed, where the parts hold more than that or something else. */
  displayText?: string;
  attachmentReferences?: readonly AttachmentReference[];
  /** The id under which a daemon knows the prompt. */
  daemonPromptId?: string;
  /** Another model than the session's, for this prompt only. */
  model?: string;
  goalContext?: GoalContext;
  /** Runs when hooks have let the prompt pass, right before it is recorded. */
  onAccepted?: () => void;
  /** For an automatic prompt: the one whose work it goes on with. */
  continuedPromptId?: string;
}

/** Why a conversation begins. */
export type SessionStartSource = 'startup' | 'resume' | 'clear' | 'compact';
