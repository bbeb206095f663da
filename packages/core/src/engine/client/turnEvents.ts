/**
 * What a model answer looks like from outside. `ChatEvent` is what one exchange yields;
 * `TurnEvent` is the union that every front end reads.
 */
import type { ToolCallRequestInfo } from '../../tools/base/toolTypes.ts';
import type { ChatCompressionInfo } from '../compression/compressionStatus.ts';
import type { ToolCallPreparation } from '../content/toolCallPreparations.ts';
import type {
  GenerateContentResponse,
  UsageMetadata,
} from '../contentGenerator/contentGenerator.ts';

export type ChatEvent =
  ChunkEvent | CallsBegunEvent | RetryEvent | ModelFallbackEvent | ChatCompressedEvent;

export interface ChunkEvent {
  type: 'chunk';
  value: GenerateContentResponse;
}

/** Long arguments take their time. A call counts only when it has come as a whole. */
export interface CallsBegunEvent {
  type: 'calls_begun';
  value: readonly ToolCallPreparation[];
}

export interface RetryEvent {
  type: 'retry';
  /**
   * False: text shown for this answer is thrown away, front ends drop it.
   * True: the answer goes on where it was cut, front ends append.
   */
  isContinuation: boolean;
  retryInfo?: RetryInfo;
}

export interface RetryInfo {
  message: string;
  attempt: number;
  maxRetries: number;
  delayMs: number;
  /** Ends the wait at once. */
  skipDelay: () => void;
}

/** What remains of an error of the provider, for `parseAndFormatApiError`. */
export interface RequestFailure {
  message: string;
  status?: number | undefined;
  /** How long the provider wants to be left alone. */
  headers?: { 'retry-after': string } | undefined;
}

export interface ModelFallbackEvent {
  type: 'model_fallback';
  fromModel: string;
  toModel: string;
}

export interface ChatCompressedEvent {
  type: 'compressed';
  info: ChatCompressionInfo;
  triggerReason?: CompressionTriggerReason;
  warning?: string;
}

/** Absent means that the input token limit came near. */
export type CompressionTriggerReason = 'image_overflow' | 'payload_overflow';

export type TurnEvent =
  | { type: 'content'; value: string }
  | { type: 'thought'; value: ThoughtSummary }
  | CallsBegunEvent
  | { type: 'tool_call'; value: ToolCallRequestInfo }
  | RetryEvent
  | ModelFallbackEvent
  | { type: 'compressed'; value: CompressedNotice }
  | { type: 'goal_state'; value: unknown }
  | { type: 'active_goal'; value: unknown }
  | { type: 'error'; value: { error: RequestFailure } }
  | { type: 'cancelled' }
  | { type: 'loop_stopped'; value: string }
  /** Hooks send the agent back again and again, for these reasons. */
  | { type: 'stop_hook_loop'; value: readonly string[] }
  | { type: 'limit_reached'; value: TurnLimit }
  | TurnEndEvent;

export interface ThoughtSummary {
  /** The first bold text of the thought. */
  subject: string;
  description: string;
}

export interface CompressedNotice {
  triggerReason?: CompressionTriggerReason;
  originalTokenCount?: number;
  originalTokenCountIsEstimated?: boolean;
  newTokenCount?: number;
  newTokenCountIsEstimated?: boolean;
  warning?: string;
}

export type TurnLimit = 'max_session_turns' | 'max_tool_calls';

/** Always the last event of a turn, exactly once. */
export interface TurnEndEvent {
  type: 'turn_end';
  reason: TurnEndReason;
  message?: string;
  /** Hooks would have had it go on for ever. */
  isStoppedByHooks?: true;
  /** The last answer has reached the output limit of the model, also after all attempts to go on. */
  isCut?: true;
  usage?: UsageMetadata;
}

export type TurnEndReason =
  'answered' | 'tool_calls' | 'blocked' | 'cancelled' | 'error' | 'loop' | 'limit';
