import type { ContextFileRow } from '../../memory/contextFiles/usageRows.ts';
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
import type { ChatConfig, LlmChat } from './llmChat.ts';
import { findModelRoute, type ModelRoute } from './modelRoute.ts';
import { getContextLengthExceededInfo, getHardRescueFailureMessage } from './streamFailures.ts';

/** Keeps the prompt of one exchange within what the model takes, by making the history shorter. */
export class PromptSize {
  private readonly chat: LlmChat;
  private readonly signal: AbortSignal | undefined;
  private refusals = 0;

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
    await this.assertSendable(route, before, yield* this.compress('auto', route));
  }

  /** Fails with the refusal when the history can't be made shorter. */
  async *reduceAfterRefusal(
    route: ModelRoute,
    trigger: CompressionTrigger,
    refusal: unknown,
  ): AsyncGenerator<ChatEvent, void, void> {
    this.refusals++;
    if (!this.chat.compressor || this.refusals > MAX_REFUSALS[trigger]) throw refusal;
    const before = this.chat.estimatePromptTokens(route.key);
    const { limitTokens } = getContextLengthExceededInfo(refusal);
    // Then it is the room asked for the answer that is too much, and a summary would be for nothing.
    if (limitTokens !== undefined && before < limitTokens / 2) throw refusal;
    // Servers often give a model less context than it could have. This prompt was too much of it.
    const contextWindow = Math.min(route.contextWindow, before, limitTokens ?? before);
    const actualRoute = { ...route, contextWindow };
    const outcome = yield* this.compress(trigger, actualRoute);
    const isCompressed = outcome.compressionStatus === CompressionStatus.COMPRESSED;
    if (trigger === 'context_length') {
      if (!isCompressed) throw refusal;
      await this.assertSendable(actualRoute, before, outcome);
    } else if (!isCompressed) {
      // How many bytes a gateway lets through is not known, so half of the results goes.
      const tokens = estimateContentTokens(this.chat.getHistoryShallow()) / 2;
      if (!this.shortenResults(route, tokens)) throw refusal;
    }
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

  private async assertSendable(
    route: ModelRoute,
    before: number,
    outcome: CompressionOutcome,
  ): Promise<void> {
    const excess = this.chat.estimatePromptTokens(route.key) - this.getThresholds(route).hard;
    if (excess > 0) this.shortenResults(route, excess);
    // Where nothing could be left out, only the provider can say whether it fits.
    const isWhole = outcome.compressionStatus === CompressionStatus.NOOP;
    const hard = isWhole ? route.contextWindow : this.getThresholds(route).hard;
    const after = this.chat.estimatePromptTokens(route.key);
    if (after <= hard) return;
    const file = await findLargestContextFile(this.chat.config);
    throw new Error(getHardRescueFailureMessage(before, hard, outcome, after, file));
  }

  /** A summary leaves the last results as they are, and these alone can be too much. */
  private shortenResults(route: ModelRoute, tokensToSave: number): boolean {
    const { chat } = this;
    const before = chat.estimatePromptTokens(route.key);
    const shortened = shortenResults(chat.getHistoryShallow(), tokensToSave);
    if (!shortened) return false;
    chat.setHistory(shortened.history);
    chat.setLastPromptTokenCount(before - shortened.tokensSaved, { isEstimated: true });
    // What was read or loaded can't be pointed to any more.
    chat.forgetLoadedSkills('shortenResults');
    chat.config.getFileReadCache().markAllReadsEvictedFromHistory();
    return true;
  }

  private getThresholds({ contextWindow }: ModelRoute) {
    return computeThresholds(contextWindow, this.chat.config.getAutoCompactThreshold());
  }
}

async function findLargestContextFile(config: ChatConfig): Promise<ContextFileRow | undefined> {
  const { parseMemoryFiles } = await import('../../memory/contextFiles/usageRows.ts');
  const files = parseMemoryFiles(config.getUserMemory(), config.getTargetDir(), 'your rules');
  return files.sort((one, other) => other.tokens - one.tokens)[0];
}

/** The context has one size, and a prompt that was made to fit it is not refused for another reason. */
const MAX_REFUSALS: Readonly<Record<CompressionTrigger, number>> = {
  auto: 0,
  manual: 0,
  context_length: 1,
  payload_too_large: 4,
};

/** Models with less are not used for work like this. */
const SMALL_WINDOW = 4_000;
