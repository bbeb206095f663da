/** What one exchange with a model is asked for, and whom the chat tells about it. */

import type { ChatCompressionPayload } from '../../sessions/records/recordKinds.ts';
import type { CompressionTriggerReason } from '../client/turnEvents.ts';
import type { ChatCompressionInfo } from '../compression/compressionStatus.ts';
import type { ClearedRecord } from '../compression/toolResultClearing.ts';
import type { Part, PartUnion } from '../content/contentTypes.ts';
import type { GenerateContentConfig, UsageMetadata } from '../contentGenerator/contentGenerator.ts';

export interface SendRequest {
  message: PartUnion;
  /** Lies over the chat's own settings; holds the abort signal too. */
  config?: GenerateContentConfig;
  /** The goal that this exchange works for. */
  goalContext?: GoalContext;
  /** False: no other model answers in place of the one asked. */
  allowFallback?: boolean;
  /**
   * Given for a prompt that the transcript doesn't hold yet. Tool results are recorded by whoever ran
   * the tools, and a prompt that is tried again was recorded the first time.
   */
  promptRecord?: PromptRecord;
}

export interface GoalContext {
  goalId: string;
  revision: number;
  turnId: string;
}

export interface PromptRecord extends PromptPayload {
  daemonPromptId?: string;
  /** By it the turn can be found again. */
  promptId?: string | undefined;
}

/** What a reader of the transcript shows in place of the text that the model got. */
export interface PromptPayload {
  displayText?: string;
  hookContext?: string;
  attachmentReferences?: readonly AttachmentReference[];
}

export interface AttachmentReference {
  type: 'image' | 'resource';
  attachmentId: string;
  mimeType: string;
  size: number;
}

/** The part of a session's transcript writer that a chat uses. Only `flush` waits, and may fail. */
export interface ChatRecorder {
  recordUserMessage(
    parts: readonly Part[],
    goalContext?: GoalContext,
    payload?: PromptPayload,
    daemonPromptId?: string,
    promptId?: string,
  ): void;
  /** They stand before the message that was recorded last. */
  recordReminders(texts: readonly string[]): void;
  recordAssistantTurn(turn: AssistantTurnRecord): void;
  /** Resuming begins at the last one. */
  recordChatCompression(payload: ChatCompressionPayload): void;
  /** Done when all of it is in the file. */
  flush(): Promise<void>;
}

export interface AssistantTurnRecord {
  model: string;
  message?: readonly Part[];
  tokens?: UsageMetadata;
  contextWindowSize?: number;
  goalContext?: GoalContext;
}

/** The part of the interface's figures that the main chat keeps up to date. */
export interface ChatTelemetry {
  setLastPromptTokenCount(count: number): void;
  getLastCachedContentTokenCount?(): number;
}

/**
 * - "auto": the prompt comes near the model's limit
 * - "manual": the user asked for it
 * - "context_length", "payload_too_large": the provider refused a request for its size
 */
export type CompressionTrigger = 'auto' | 'manual' | 'context_length' | 'payload_too_large';

export interface CompressionOutcome extends ChatCompressionInfo {
  triggerReason?: CompressionTriggerReason;
  warning?: string;
}

export interface FastCompressionOutcome extends ChatCompressionInfo {
  /** Names what was cleared, so that such files are read afresh. */
  microcompactMeta?: ClearedRecord;
}
