/** Keeps conversations within the context of their model: a summary takes the place of what is old. */

import { createDebugLogger } from '../../log/debugLogger.ts';
import { getRuntimeContentGenerator } from '../../runtime/asyncContexts.ts';
import { makeChatCompressionEvent } from '../../telemetry/events/conversationEvents.ts';
import { logChatCompression } from '../../telemetry/loggers.ts';
import { reportSafely } from '../../telemetry/reportSafely.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import type { ChatCompressor, CompressionRequest } from '../chat/chatCompressor.ts';
import type { CompressionOutcome, FastCompressionOutcome } from '../chat/chatTypes.ts';
import type { LlmChat } from '../chat/llmChat.ts';
import { findModelRoute, type ModelRoute } from '../chat/modelRoute.ts';
import { flattenSystemInstruction } from '../chat/sessionStartContext.ts';
import type { CompressionTriggerReason } from '../client/turnEvents.ts';
import type { Content } from '../content/contentTypes.ts';
import { COMPRESSED_ACKNOWLEDGEMENT, getStartupContextLength } from '../content/startupEntries.ts';
import { escapeSystemReminderTags } from '../content/systemReminderTags.ts';
import { estimateContentTokens, estimateContextTextTokens } from '../content/tokenEstimates.ts';
import { getInitialChatHistory } from '../prompts/startupHistory.ts';
import { type CompactionTuning, resolveCompactionTuning } from './compactionTuning.ts';
import {
  buildCompressionSystemPrompt,
  hasStateSnapshot,
  removeAnalysis,
} from './compressionPrompt.ts';
import { CompressionStatus, isCompressionFailureStatus } from './compressionStatus.ts';
import { cutHistory, type HistoryCut, REQUEST_MARK } from './historyCut.ts';
import { keepBothEnds } from './inputSlimming.ts';
import { countToolResponseImages, measureImagePayload } from './recentImages.ts';
import { buildRestoredContext, type EmbeddedFile } from './restoredContext.ts';
import { getKeepRecent } from './resultEviction.ts';
import { getMaxSummaryTokens, requestSummary, type SummaryAnswer } from './summaryRequest.ts';
import { computeThresholds } from './thresholds.ts';
import { clearOldResults } from './toolResultClearing.ts';

/** One service can look after any number of chats. */
export class CompressionService implements ChatCompressor {
  /**
   * Failed attempts in a row for each chat, kept weakly so that an entry doesn't hold a chat that
   * is no longer used. A success deletes the entry; an attempt that finds nothing to do leaves it.
   */
  private readonly failures = new WeakMap<LlmChat, FailedAttempts>();

  /** Images can be too much for a provider long before the tokens are. */
  findOverflow(chat: LlmChat): CompressionTriggerReason | undefined {
    const tuning = getTuning(chat);
    const history = chat.getHistoryShallow();
    // What is only just being sent can't go yet.
    const older = history.slice(0, -1);
    const { enableScreenshotTrigger, screenshotTriggerThreshold, imagePayloadThreshold } = tuning;
    // This check comes first, so a chat that passes both limits is reported as image_overflow.
    // With a limit of 20, 19 older screenshots and one in the newest entry are not enough yet.
    if (enableScreenshotTrigger && countToolResponseImages(older) >= screenshotTriggerThreshold) {
      return 'image_overflow';
    }
    // The weight is that of the whole request, the newest entry included, but a summary helps only
    // if some of it lies in older entries. If the newest entry alone is too heavy, the result is
    // undefined.
    const isHeavy = measureImagePayload(history) > imagePayloadThreshold;
    return isHeavy && measureImagePayload(older) > 0 ? 'payload_overflow' : undefined;
  }

  /**
   * True after a single failure, whereas automatic attempts are given up only after MAX_FAILURES.
   */
  hasFailed(chat: LlmChat): boolean {
    return this.failures.has(chat);
  }

  async compress(chat: LlmChat, request: CompressionRequest): Promise<CompressionOutcome> {
    // Only a request by hand comes from outside the exchange that uses the chat.
    const leaveQueue =
      request.trigger === 'manual' ? await chat.sendQueue.enter(request.signal) : undefined;
    try {
      return await this.compressUnlessHopeless(chat, request);
    } finally {
      // Runs after an error or abort too; otherwise the place in the queue would stay taken.
      leaveQueue?.();
    }
  }

  /**
   * Clears old tool results without asking a model. Nothing is awaited between the look at the
   * queue and the new history, so no exchange can begin in between; keep it synchronous.
   */
  compressFast(chat: LlmChat): FastCompressionOutcome {
    const originalTokenCount = chat.estimatePromptTokens();
    const counts = { originalTokenCount, originalTokenCountIsEstimated: true };
    const keepRecent = getKeepRecent(chat.config);
    // An answer that is being streamed belongs to the history as it is.
    const cleared = chat.sendQueue.isInUse
      ? undefined
      : clearOldResults(chat.getHistoryShallow(), { keepRecent });
    if (!cleared) {
      const compressionStatus = CompressionStatus.NOOP;
      return { ...counts, newTokenCount: originalTokenCount, compressionStatus };
    }
    const info = {
      ...counts,
      newTokenCount: Math.max(0, originalTokenCount - cleared.record.tokensSaved),
      newTokenCountIsEstimated: true,
      compressionStatus: CompressionStatus.COMPRESSED,
    };
    chat.setHistory(cleared.history);
    chat.setLastPromptTokenCount(info.newTokenCount, { isEstimated: true });
    chat.recordCompression({ info, compressedHistory: cleared.history });
    // The file read cache isn't touched here. The record names the reads whose results are gone,
    // and the caller has to pass them to forgetEvictedReads.
    return { ...info, microcompactMeta: cleared.record };
  }

  /**
   * Makes one attempt unless earlier ones show that it would fail again. An abort is thrown and so
   * never counted as a failure.
   */
  private async compressUnlessHopeless(
    chat: LlmChat,
    request: CompressionRequest,
  ): Promise<CompressionOutcome> {
    const route = request.route ?? (await findOwnRoute(chat));
    const tokens = chat.estimatePromptTokens(route.key);
    const earlier = this.failures.get(chat);
    const isHopeless =
      earlier && earlier.count >= MAX_FAILURES && tokens < earlier.tokens * GROWTH_BEFORE_RETRY;
    // Requests by hand and those after a refusal are tried regardless. A skipped attempt returns
    // the last failure's status with unchanged counts and leaves the record alone, so the growth
    // is still measured from the last real attempt.
    if (request.trigger === 'auto' && isHopeless) {
      return describeOutcome(tokens, earlier.status);
    }
    const outcome = await new Compression(chat, route, request, this.findOverflow(chat)).run();
    const status = outcome.compressionStatus;
    if (isCompressionFailureStatus(status)) {
      // The size is renewed with each failure, so after two of them the conversation must grow by
      // a tenth again before the next automatic attempt.
      this.failures.set(chat, { count: (earlier?.count ?? 0) + 1, tokens, status });
    } else if (status === CompressionStatus.COMPRESSED) this.failures.delete(chat);
    return outcome;
  }
}

interface FailedAttempts {
  count: number;
  /** The size of the conversation at the last one. */
  tokens: number;
  status: CompressionStatus;
}

/**
 * After two failures, the last at 10,000 tokens, an automatic attempt is skipped at 10,900 and
 * made at 11,100.
 */
const MAX_FAILURES = 2;
const GROWTH_BEFORE_RETRY = 1.1;

// Shares of the context, less what instruction and tools cost.
const SUMMARY_SHARE = 1 / 4;
/**
 * Applies to the entries kept word for word, and also to the repeated text of the request in the
 * summary entry.
 */
const KEPT_SHARE = 1 / 5;
const RESTORED_SHARE = 1 / 5;

/** One attempt. */
class Compression {
  private readonly chat: LlmChat;
  private readonly route: ModelRoute;
  private readonly request: CompressionRequest;
  private readonly overflow: CompressionTriggerReason | undefined;
  /** The entries as they were at the beginning: others may add some meanwhile. */
  private readonly history: readonly Content[];
  /**
   * The whole prompt with instruction and tools, while contentTokens is an estimate of the history
   * alone. Both are taken once, so that all later comparisons use the same start.
   */
  private readonly originalTokens: number;
  private readonly contentTokens: number;
  private readonly threshold: number;
  /** Tokens for everything but instruction and tools. */
  private readonly room: number;

  constructor(
    chat: LlmChat,
    route: ModelRoute,
    request: CompressionRequest,
    overflow: CompressionTriggerReason | undefined,
  ) {
    this.chat = chat;
    this.route = route;
    this.request = request;
    // A provider's refusal counts as too much payload even if the measured images are within their
    // limits.
    this.overflow = request.trigger === 'payload_too_large' ? 'payload_overflow' : overflow;
    // A new array with the same entry objects: replaceHistory compares them by identity to see
    // whether the chat has changed.
    this.history = [...chat.getHistoryShallow()];
    this.originalTokens = chat.estimatePromptTokens(route.key);
    this.contentTokens = estimateContentTokens(this.history);
    const fraction = chat.config.getAutoCompactThreshold();
    this.threshold = computeThresholds(route.contextWindow, fraction).auto;
    // What the prompt holds beyond the history. The larger of this and the direct estimate is
    // taken off: with a threshold of 100,000, a prompt of 60,000, a history of 50,000 and an
    // estimate of 12,000, the room is 88,000. The summary may then aim at 22,000, kept entries and
    // restored context at 17,600 each.
    const counted = this.originalTokens - this.contentTokens;
    this.room = Math.max(0, this.threshold - Math.max(counted, estimateFixedTokens(chat)));
  }

  /**
   * Cuts the history, asks the hooks, requests the summary, checks the answer and only then
   * replaces anything. Each earlier way out leaves the chat's history as it was.
   */
  async run(): Promise<CompressionOutcome> {
    const { trigger, signal } = this.request;
    signal?.throwIfAborted();
    // In a small window, instruction and tools alone can pass the threshold. A summary won't help then.
    const isPointless = trigger === 'auto' && !this.overflow && this.room === 0;
    const cut = isPointless ? undefined : this.cut();
    // Having nothing to cut is no failure, so it doesn't count towards giving up. It also returns
    // before the hooks are fired.
    if (!cut) return this.describe(CompressionStatus.NOOP);

    const hookInstructions = await this.firePreCompactHook();
    let answer: SummaryAnswer;
    try {
      const { instructions } = this.request;
      const summaryTokens = this.getSummaryTokens();
      answer = await requestSummary(this.chat, this.route, {
        prompt: buildCompressionSystemPrompt(
          instructions,
          hookInstructions,
          summaryTokens,
          cut.kept.length > 0,
        ),
        mayShareCache: trigger === 'auto' || trigger === 'manual',
        keptCount: cut.kept.length,
        signal,
      });
    } catch (error) {
      // An abort looks like a failed request here. It has to be thrown again, or it would be
      // reported and counted as an API error.
      signal?.throwIfAborted();
      logger.warn('The conversation could not be summarised:', error);
      return this.fail(CompressionStatus.COMPRESSION_FAILED_API_ERROR, getErrorMessage(error));
    }
    // The abort may also come without the request throwing; the answer is not to be used then
    // either.
    signal?.throwIfAborted();
    // Has to come before the check for a snapshot, which accepts an unclosed tag and so would let
    // half a summary through.
    if (answer.isCut) {
      const reason = 'the answer of the model was cut off.';
      return this.fail(CompressionStatus.COMPRESSION_FAILED_OUTPUT_TRUNCATED, reason);
    }
    if (!hasStateSnapshot(answer.text)) {
      const reason = 'the model answered without one. Try again, or set a "compactionModel".';
      return this.fail(CompressionStatus.COMPRESSION_FAILED_EMPTY_SUMMARY, reason);
    }
    return this.replaceHistory(cut, answer);
  }

  /** An answer that reaches its limit is worth nothing, and half of it may be analysis. */
  private getSummaryTokens(): number {
    const ofUser = this.chat.config.getContentGeneratorConfig()?.samplingParams?.['max_tokens'];
    const limits = [
      getMaxSummaryTokens(this.route),
      ...(typeof ofUser === 'number' ? [ofUser] : []),
    ];
    // With a room of 88,000 and limits of 20,000 and 8,000, the smaller of 22,000 and 4,000 is
    // taken. The prompt rounds it down to hundreds and never names less than 500.
    return Math.min(this.room * SUMMARY_SHARE, Math.min(...limits) / 2);
  }

  private cut(): HistoryCut | undefined {
    // On an overflow the images are what has to go, so they may not stay with the kept entries.
    const mayKeepImages = !this.overflow;
    const maxTokens = this.room * KEPT_SHARE;
    const cut = cutHistory(this.history, { maxTokens, mayKeepImages });
    // An automatic attempt gives up if too little would be replaced; any other tries once more
    // without room for kept entries.
    if (this.request.trigger === 'auto') return cut && this.isWorthwhile(cut) ? cut : undefined;
    if (cut) return cut;
    // Who asks for it gets it, also while the conversation is short. So does a provider that refuses it.
    return cutHistory(this.history, { maxTokens: 0, mayKeepImages });
  }

  private isWorthwhile({ older }: HistoryCut): boolean {
    if (this.overflow) return true;
    // Of 50,000 tokens, at least 10,000 must lie in the part that the summary replaces.
    return estimateContentTokens(older) >= this.contentTokens * MIN_REPLACED_SHARE;
  }

  /**
   * Builds the new history, makes sure that it still fits the chat and is smaller, and then sets
   * it.
   */
  private async replaceHistory(
    cut: HistoryCut,
    answer: SummaryAnswer,
  ): Promise<CompressionOutcome> {
    const { chat, history } = this;
    const { config } = chat;
    const { signal } = this.request;
    const summary = removeAnalysis(answer.text);
    const tuning = getTuning(chat);
    const limits = {
      maxTokens: this.room * RESTORED_SHARE,
      maxFiles: tuning.maxRecentFiles,
      // After a refusal, what has just been taken out would be back at once.
      mayEmbedFiles:
        this.request.trigger !== 'payload_too_large' &&
        this.route.contextWindow >= EMBEDDING_WINDOW,
      maxImages: this.overflow === 'payload_overflow' ? 0 : tuning.maxRecentImages,
    };
    const restored = await buildRestoredContext(config, cut, limits, signal);
    // The startup context is built anew instead of being copied, but only if the old history began
    // with one.
    const hasPrelude = getStartupContextLength(history) > 0;
    const [prelude] = hasPrelude ? await getInitialChatHistory(config) : [[]];
    // The last wait is over. From here until the history is set nothing may be awaited, or entries
    // added in between would be lost.
    signal?.throwIfAborted();

    const current = chat.getHistoryShallow();
    // Entries added at the end are fine: with 10 at the start and 12 now, the last 2 are appended
    // below. If one of the first 10 was replaced or removed, the summary describes another
    // conversation.
    if (history.some((entry, index) => entry !== current[index])) {
      logger.warn('The conversation has changed meanwhile; its summary is dropped.');
      return this.describe(CompressionStatus.NOOP);
    }
    // The order is that of the conversation: the summary stands for what is oldest, kept entries
    // follow the restored context, and what came in meanwhile is last. The acknowledgement answers
    // the summary, which has the role of the user.
    const compressed: Content[] = [
      ...prelude,
      this.buildSummaryEntry(summary, cut.request),
      { role: 'model', parts: [{ text: COMPRESSED_ACKNOWLEDGEMENT }] },
      ...restored.contents,
      ...cut.kept,
      ...current.slice(history.length),
    ];
    const newContentTokens = estimateContentTokens(compressed);
    // Both sides are estimates of the content alone, so they can be compared. A result of equal
    // size is refused too, and the chat is still unchanged here.
    if (newContentTokens >= this.contentTokens) {
      return this.describe(CompressionStatus.COMPRESSION_FAILED_INFLATED_TOKEN_COUNT);
    }
    // The saving is taken off the whole prompt, so that instruction and tools stay counted: 60,000
    // with a history cut from 50,000 to 15,000 gives 25,000. If the prompt had been put at only
    // 30,000, this would be below zero, and the new content's 15,000 is used.
    const saved = this.contentTokens - newContentTokens;
    const outcome: CompressionOutcome = {
      ...this.describe(CompressionStatus.COMPRESSED),
      newTokenCount: Math.max(newContentTokens, this.originalTokens - saved),
      newTokenCountIsEstimated: true,
    };
    chat.setHistory(compressed);
    chat.setLastPromptTokenCount(outcome.newTokenCount, { isEstimated: true });
    await this.tellOthers(outcome, compressed, summary, restored.embeddedFiles, answer);
    return outcome;
  }

  private buildSummaryEntry(summary: string, request: string | undefined): Content {
    // Reminder tags that the model took over from the conversation are escaped, so that they don't
    // pass for real reminders.
    const parts = [{ text: `${SUMMARY_OPENING}\n\n${escapeSystemReminderTags(summary)}` }];
    if (request) {
      // A room of 88,000 tokens allows 70,400 characters of the request. One of 1,000 would allow
      // just 800, so the minimum of 2,000 applies.
      const maxChars = Math.max(MIN_REQUEST_CHARS, this.room * KEPT_SHARE * CHARS_PER_TOKEN);
      parts.push({ text: `${REQUEST_MARK}${keepBothEnds(request, maxChars)}` });
    }
    return { role: 'user', parts };
  }

  /** The history has been replaced, whatever happens here. */
  private async tellOthers(
    outcome: CompressionOutcome,
    compressedHistory: readonly Content[],
    summary: string,
    embeddedFiles: readonly EmbeddedFile[],
    answer: SummaryAnswer,
  ): Promise<void> {
    const { chat } = this;
    const { config } = chat;
    // The reason is left out of what is recorded; it stays in the outcome for the caller.
    const { triggerReason: _, ...info } = outcome;
    chat.recordCompression({ info, compressedHistory });
    chat.forgetLoadedSkills('compression');
    if (!config.getFileReadCacheDisabled()) {
      const cache = config.getFileReadCache();
      // Has to come before the loop: the embedded files are in the new history in full, and
      // marking afterwards would cover them as well.
      cache.markAllReadsEvictedFromHistory();
      for (const { path, status } of embeddedFiles) {
        cache.recordRead(path, status, { full: true, cacheable: true });
      }
    }
    const event = makeChatCompressionEvent({
      tokens_before: outcome.originalTokenCount,
      tokens_after: outcome.newTokenCount,
      compression_input_token_count: answer.inputTokens,
      compression_output_token_count: answer.outputTokens,
      cache_sharing_attempted: answer.cacheSharing.attempted,
      cache_sharing_used: answer.cacheSharing.used,
    });
    reportSafely(() => logChatCompression(config, event));
    // Awaited, so the caller gets the outcome only when the hooks are through.
    await this.firePostCompactHook(summary);
  }

  /** What the hooks want the summary to keep. */
  private async firePreCompactHook(): Promise<string> {
    const { instructions = '', signal } = this.request;
    const fields = { trigger: this.getHookTrigger(), custom_instructions: instructions };
    try {
      const hooks = this.chat.config.getHookSystem();
      const output = await hooks?.fire('PreCompact', fields, signal);
      return output?.getAdditionalContext() ?? '';
    } catch (error) {
      // An abort ends the attempt. After any other error the summary is requested without the
      // hooks' wishes.
      signal?.throwIfAborted();
      logger.warn('PreCompact hook failed:', error);
      return '';
    }
  }

  private async firePostCompactHook(summary: string): Promise<void> {
    const fields = { trigger: this.getHookTrigger(), compact_summary: summary };
    try {
      await this.chat.config.getHookSystem()?.fire('PostCompact', fields, this.request.signal);
    } catch (error) {
      // Here even an abort is only logged: the history has already been replaced, and the caller
      // must still get the outcome.
      logger.warn('PostCompact hook failed:', error);
    }
  }

  private getHookTrigger(): 'auto' | 'manual' {
    // Hooks know two triggers, so a refusal by the provider is reported to them as auto.
    return this.request.trigger === 'manual' ? 'manual' : 'auto';
  }

  /** Who has asked for a summary also wants to know why there is none. */
  private fail(status: CompressionStatus, reason: string): CompressionOutcome {
    const isAsked = this.request.trigger === 'manual';
    return { ...this.describe(status), ...(isAsked && { warning: `No summary: ${reason}` }) };
  }

  private describe(status: CompressionStatus): CompressionOutcome {
    // When an automatic attempt is also due by tokens, the overflow isn't named: at 130,000 tokens
    // over a threshold of 100,000, twenty screenshots are not the reason given.
    // describeCompression takes a missing reason as the token limit.
    const isByTokens = this.originalTokens > this.threshold;
    const { trigger } = this.request;
    const hasReason = trigger === 'payload_too_large' || (trigger === 'auto' && !isByTokens);
    const triggerReason = hasReason ? this.overflow : undefined;
    return {
      ...describeOutcome(this.originalTokens, status),
      ...(triggerReason && { triggerReason }),
    };
  }
}

/** In a smaller context, files that may never be needed again take too much of it. */
const EMBEDDING_WINDOW = 64_000;
/** Of the conversation: for less, a summary costs more than it gives. */
const MIN_REPLACED_SHARE = 1 / 5;
const SUMMARY_OPENING =
  'The conversation so far was condensed. Resume the prior task from this state:';
const MIN_REQUEST_CHARS = 2_000;
const CHARS_PER_TOKEN = 4;

/**
 * Describes a conversation that has stayed as it is, hence the same count twice. After a success
 * replaceHistory overrides the new count.
 */
function describeOutcome(tokens: number, compressionStatus: CompressionStatus): CompressionOutcome {
  return {
    originalTokenCount: tokens,
    newTokenCount: tokens,
    compressionStatus,
    originalTokenCountIsEstimated: true,
  };
}

/** What goes with each request whatever is said. */
function estimateFixedTokens(chat: LlmChat): number {
  // Tools are measured as JSON, roughly as they are sent; without any, an empty list is counted.
  const { systemInstruction, tools = [] } = chat.getGenerationConfig();
  const instruction = flattenSystemInstruction(systemInstruction);
  return estimateContextTextTokens(instruction) + estimateContextTextTokens(JSON.stringify(tools));
}

function findOwnRoute({ config }: LlmChat): Promise<ModelRoute> {
  // A generator set for the running context goes before the configured model, so that thresholds
  // fit the model that is really used.
  const settings = getRuntimeContentGenerator()?.contentGeneratorConfig;
  return findModelRoute(config, settings?.model ?? config.getModel());
}

/**
 * Resolved again at each call, so changed settings or variables count from the next check on.
 */
function getTuning({ config }: LlmChat): CompactionTuning {
  return resolveCompactionTuning(config.getCompactionSettings());
}

const logger = createDebugLogger('COMPRESSION');
