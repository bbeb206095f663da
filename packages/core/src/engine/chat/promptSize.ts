import type { ChatEvent } from '../client/turnEvents.ts';
import { CompressionStatus } from '../compression/compressionStatus.ts';
import { shortenResults } from '../compression/resultShortening.ts';
import { computeThresholds } from '../compression/thresholds.ts';
import type { Part } from '../content/contentTypes.ts';
import {
  CONSERVATIVE_NEW_CONTENT_SAFETY_FACTOR,
  estimateContentTokens,
} from '../content/tokenEstimates.ts';
import type { CompressionOutcome, CompressionTrigger } from './chatTypes.ts';
import type { LlmChat } from './llmChat.ts';
import { findModelRoute, type ModelRoute } from './modelRoute.ts';
import { getContextLengthExceededInfo, getHardRescueFailureMessage } from './streamFailures.ts';

/** Keeps the prompt of one exchange within what the model takes, by making the history shorter. */
export class PromptSize {
  private readonly chat: LlmChat;
  private readonly signal: AbortSignal | undefined;
  private wasRefused = false;

  constructor(chat: LlmChat, signal: AbortSignal | undefined) {
    this.chat = chat;
    this.signal = signal;
  }

  /**
   * Fails for what the user has typed when it is too much by itself. No summary can make it shorter, so in
   * the history it would spoil every later request.
   */
  async assertFits(typed: Part[], model: string): Promise<void> {
    const tokens = estimateContentTokens([{ role: 'user', parts: typed }]);
    if (!this.chat.compressor || tokens < SMALL_WINDOW) return;
    const { contextWindow } = await findModelRoute(this.chat.config, model);
    if (tokens <= contextWindow) return;
    throw new Error(
      `This message is too long for ${model}: about ${tokens} tokens, where ${contextWindow} are possible. Put it into a file and name that file.`,
    );
  }

  async *reduceNearLimit(route: ModelRoute): AsyncGenerator<ChatEvent, void, void> {
    const { chat } = this;
    if (!chat.compressor) return;
    const tokens = chat.estimatePromptTokens(route.key, CONSERVATIVE_NEW_CONTENT_SAFETY_FACTOR);
    const isNearLimit = tokens > this.getThresholds(route).auto;
    if (!isNearLimit && !chat.compressor.findOverflow?.(chat)) return;
    const before = chat.estimatePromptTokens(route.key);
    this.assertSendable(route, before, yield* this.compress('auto', route));
  }

  /** A provider that refuses the shorter prompt too will not take a third one. */
  get canReduceOnceMore(): boolean {
    return !this.wasRefused && this.chat.compressor !== undefined;
  }

  /** Fails with the refusal when the history can't be made shorter. */
  async *reduceAfterRefusal(
    route: ModelRoute,
    trigger: CompressionTrigger,
    refusal: unknown,
  ): AsyncGenerator<ChatEvent, void, void> {
    this.wasRefused = true;
    const before = this.chat.estimatePromptTokens(route.key);
    const { limitTokens } = getContextLengthExceededInfo(refusal);
    // Then it is the room asked for the answer that is too much, and a summary would be for nothing.
    if (limitTokens !== undefined && before < limitTokens / 2) throw refusal;
    // Servers often give a model less context than it could have. This prompt was too much of it.
    const contextWindow = Math.min(route.contextWindow, before, limitTokens ?? before);
    const actualRoute = trigger === 'context_length' ? { ...route, contextWindow } : route;
    const outcome = yield* this.compress(trigger, actualRoute);
    if (outcome.compressionStatus !== CompressionStatus.COMPRESSED) throw refusal;
    this.assertSendable(actualRoute, before, outcome);
  }

  private async *compress(
    trigger: CompressionTrigger,
    route: ModelRoute,
  ): AsyncGenerator<ChatEvent, CompressionOutcome, void> {
    const outcome = await this.chat.tryCompress(trigger, undefined, this.signal, route);
    const { triggerReason, warning, ...info } = outcome;
    if (outcome.compressionStatus === CompressionStatus.COMPRESSED) {
      yield { type: 'compressed', info, triggerReason, warning };
    }
    return outcome;
  }

  private assertSendable(route: ModelRoute, before: number, outcome: CompressionOutcome): void {
    this.shortenResults(route);
    // Where nothing could be left out, only the provider can say whether it fits.
    const isWhole = outcome.compressionStatus === CompressionStatus.NOOP;
    const hard = isWhole ? route.contextWindow : this.getThresholds(route).hard;
    const after = this.chat.estimatePromptTokens(route.key);
    if (after > hard) throw new Error(getHardRescueFailureMessage(before, hard, outcome, after));
  }

  /** A summary leaves the last results as they are, and these alone can be too much. */
  private shortenResults(route: ModelRoute): void {
    const { chat } = this;
    const before = chat.estimatePromptTokens(route.key);
    const excess = before - this.getThresholds(route).hard;
    const shortened = excess > 0 ? shortenResults(chat.getHistoryShallow(), excess) : undefined;
    if (!shortened) return;
    chat.setHistory(shortened.history);
    chat.setLastPromptTokenCount(before - shortened.tokensSaved, { isEstimated: true });
    // What was read or loaded can't be pointed to any more.
    chat.forgetLoadedSkills('shortenResults');
    chat.config.getFileReadCache().markAllReadsEvictedFromHistory();
  }

  private getThresholds({ contextWindow }: ModelRoute) {
    return computeThresholds(contextWindow, this.chat.config.getAutoCompactThreshold());
  }
}

/** Models with less are not used for work like this. */
const SMALL_WINDOW = 4_000;
