import type { CompressionTriggerReason } from '../client/turnEvents.ts';
import type {
  CompressionOutcome,
  CompressionTrigger,
  FastCompressionOutcome,
} from './chatTypes.ts';
import type { LlmChat } from './llmChat.ts';
import type { ModelRoute } from './modelRoute.ts';

/** Makes a history shorter. It replaces the chat's history when, and only when, it succeeds. */
export interface ChatCompressor {
  /** Why a history should be made shorter that is still below the limit of tokens. */
  findOverflow?(chat: LlmChat): CompressionTriggerReason | undefined;
  compress(chat: LlmChat, request: CompressionRequest): Promise<CompressionOutcome>;
  /** The last attempt was in vain. */
  hasFailed?(chat: LlmChat): boolean;
  /** By rules alone, without asking a model. */
  compressFast(chat: LlmChat): FastCompressionOutcome;
}

export interface CompressionRequest {
  trigger: CompressionTrigger;
  /** What the user wants the summary to keep. */
  instructions?: string;
  signal?: AbortSignal;
  /** The model that the next request goes to. Left out: the chat's own. */
  route?: ModelRoute;
}
