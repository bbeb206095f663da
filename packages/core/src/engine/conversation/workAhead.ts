import type { Content, Part } from '../content/contentTypes.ts';
import type { CompletedToolCall } from '../scheduler/toolCallRecords.ts';

/** What was done for a prompt before the user has sent it. */
export interface WorkAhead {
  /** Makes it part of session and files. Nothing when it is of no use: then the model is asked as ever. */
  takeOver(promptId: string, signal: AbortSignal): Promise<TakenOverWork | undefined>;
  /** The prompt does not go out after all. */
  drop(): void;
}

export interface TakenOverWork {
  /** With the prompt. They stand in the history already, but for the open results. */
  messages: readonly Content[];
  /** What the model still has to read, from the last message. Empty when it is done. */
  openResults: readonly Part[];
  /** By their ids. */
  calls: ReadonlyMap<string, CompletedToolCall>;
}
