import type { SessionValues } from '../../config/values.ts';
import type { HookSystem } from '../../hooks/hookSystem.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getRuntimeContentGenerator } from '../../runtime/asyncContexts.ts';
import {
  recordDaemonSessionModelFromConfig,
  type SessionModelHost,
} from '../../sessions/recording/sessionModelRecord.ts';
import type { ChatCompressionPayload } from '../../sessions/records/recordKinds.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import type { ChatEvent } from '../client/turnEvents.ts';
import { CompressionStatus } from '../compression/compressionStatus.ts';
import type { RestoringConfig } from '../compression/restoredContext.ts';
import type { FileKnowledge } from '../compression/resultEviction.ts';
import type { CompactionConfig } from '../compression/summaryRequest.ts';
import type { Content, Part } from '../content/contentTypes.ts';
import {
  getOutputTokenCount,
  RouteTokenCounts,
  type TokenCounts,
} from '../content/routeTokenCounts.ts';
import {
  getStartupContextLength,
  isPostCompactAttachmentEntry,
} from '../content/startupEntries.ts';
import { isSystemReminderContent } from '../content/systemReminderTags.ts';
import { estimateContentTokens, estimateContextTextTokens } from '../content/tokenEstimates.ts';
import type {
  GenerateContentConfig,
  ToolRecord,
  UsageMetadata,
} from '../contentGenerator/contentGenerator.ts';
import type { StartupHost } from '../prompts/startupHistory.ts';
import { joinAnswerText } from './answerParts.ts';
import { redactApprovedPlans } from './approvedPlans.ts';
import type { ChatCompressor } from './chatCompressor.ts';
import type {
  AssistantTurnRecord,
  ChatRecorder,
  ChatTelemetry,
  CompressionOutcome,
  CompressionTrigger,
  FastCompressionOutcome,
  SendRequest,
} from './chatTypes.ts';
import { extractCuratedHistory, repairOrphanedToolUseTurns } from './historyRepair.ts';
import type { ModelRoute } from './modelRoute.ts';
import { appendRecoveryContinuationParts } from './outputRecovery.ts';
import { redactStructuredOutputArgsForRecording } from './responseValidation.ts';
import { buildSchemaDepthHint } from './schemaDepthHint.ts';
import { sendMessage } from './sendLoop.ts';
import { SendQueue } from './sendQueue.ts';
import {
  appendSessionStartContextBlock,
  flattenSystemInstruction,
  stripTrailingSessionStartContextBlock,
} from './sessionStartContext.ts';
import { cloneContents, getToolCallFingerprint } from './toolCallIds.ts';

export interface ChatOptions {
  /** Without one, a history only grows. */
  compressor?: ChatCompressor;
  /** The chat of a side agent that started from another chat's history. */
  isForkedChat?: boolean;
}

/** What a chat asks of its session, and the compression of its history too. */
export type ChatConfig = CompactionConfig &
  RestoringConfig &
  FileKnowledge &
  StartupHost &
  SessionModelHost &
  Pick<
    SessionValues,
    | 'getModelFallbacks'
    | 'getAutoCompactThreshold'
    | 'getCompactionSettings'
    | 'getFileReadCacheDisabled'
    | 'getToolResultsKeepRecent'
    | 'getToolResultsThresholdMinutes'
  > & {
    getHookSystem(): HookSystem | undefined;
  };

/**
 * One conversation with a model. The main session, editor sessions, subagents and forks each have
 * theirs. Only the main ones get a recorder and the interface's figures.
 */
export class LlmChat {
  readonly config: ChatConfig;
  readonly chatRecordingService: Partial<ChatRecorder> | undefined;
  readonly telemetryService: ChatTelemetry | undefined;
  readonly compressor: ChatCompressor | undefined;
  isForkedChat: boolean;
  generationConfig: GenerateContentConfig;
  /** Oldest first, with everything that the curated view leaves out. Only the send loop writes here. */
  history: Content[];
  readonly sendQueue = new SendQueue();

  /** Where a cut answer lies that is being continued, and what will be recorded of it. */
  private pendingPartialAssistantTurnIndex: number | undefined;
  private pendingPartialAssistantRecord: AssistantTurnRecord | undefined;
  private readonly tokenCounts: RouteTokenCounts;
  private userContentPushCount = 0;
  private lastCompletionTime: number | undefined;
  /** Those of turns that have left the history too: transcripts and views still show them. */
  private readonly givenToolCallIds = new Set<string>();

  constructor(
    config: ChatConfig,
    generationConfig: GenerateContentConfig = {},
    history: readonly Content[] = [],
    chatRecordingService?: Partial<ChatRecorder>,
    telemetryService?: ChatTelemetry,
    { compressor, isForkedChat = false }: ChatOptions = {},
  ) {
    validateHistory(history);
    this.config = config;
    this.generationConfig = generationConfig;
    this.history = redactApprovedPlans(history);
    this.chatRecordingService = chatRecordingService;
    this.telemetryService = telemetryService;
    this.compressor = compressor;
    this.isForkedChat = isForkedChat;
    this.tokenCounts = new RouteTokenCounts(
      () => telemetryService?.getLastCachedContentTokenCount?.() ?? 0,
    );
  }

  /**
   * Asks the model and streams its answer. A call that finds another one running waits for it. Fails
   * with the provider's error, or with the abort; the history is in order either way.
   */
  sendMessageStream(
    model: string,
    request: SendRequest,
    promptId: string,
  ): AsyncGenerator<ChatEvent, void, void> {
    return sendMessage(this, model, request, promptId);
  }

  // History

  addHistory(content: Content): void {
    this.history.push(content);
    if (this.pendingPartialAssistantTurnIndex !== undefined || this.pendingPartialAssistantRecord) {
      logger.error(
        '[INVARIANT_VIOLATION] addHistory called while a partial-push marker is active — clearing it.',
      );
    }
    this.clearPartialMarker();
  }

  setHistory(history: readonly Content[]): void {
    this.history = [...history];
    this.clearPartialMarker();
  }

  /** A copy that the caller may change. Whoever only reads takes one of the others. */
  getHistory(curated = false): Content[] {
    return cloneContents(this.getView(curated));
  }

  getHistoryShallow(): readonly Content[] {
    return this.history;
  }

  getHistoryTailShallow(count: number, curated = false): readonly Content[] {
    return count > 0 ? this.getView(curated).slice(-count) : [];
  }

  getHistoryLength(): number {
    return this.history.length;
  }

  peekLastHistoryEntry(): Content | undefined {
    return this.history.at(-1);
  }

  truncateHistory(keepCount: number): void {
    const isShorter = keepCount < this.history.length;
    if (isShorter) {
      this.history = this.history.slice(0, Math.max(0, keepCount));
      this.tokenCounts.forgetBeyond(this.history.length);
      this.forgetLoadedSkills('truncateHistory');
    }
    this.clearPartialMarker();
  }

  /** What a failed request left behind, oldest first. */
  stripOrphanedUserEntriesFromHistory(): Content[] {
    let length = this.history.length;
    while (length > 0 && isOrphan(this.history[length - 1]!)) length--;
    const removed = this.history.splice(length);
    this.tokenCounts.forgetBeyond(length);
    if (removed.length > 0) this.forgetLoadedSkills('stripOrphanedUserEntries');
    this.clearPartialMarker();
    return removed;
  }

  /** The answer in the last turn of the model, if that turn has any text. */
  getLastModelMessageText(): string | undefined {
    const last = this.history.findLast(entry => entry.role === 'model');
    return joinAnswerText(last?.parts ?? []) || undefined;
  }

  /** The calls that have been answered, by id: a provider may send one of them again. */
  getHistoryToolCallFingerprints(): Map<string, string> {
    const answered = new Set<string>();
    const fingerprints = new Map<string, string>();
    for (const { role, parts = [] } of this.history) {
      for (const { functionCall, functionResponse } of parts) {
        if (role === 'user') {
          if (functionResponse?.id) answered.add(functionResponse.id);
        } else if (functionCall?.id && !fingerprints.has(functionCall.id)) {
          fingerprints.set(functionCall.id, getToolCallFingerprint(functionCall));
        }
      }
    }
    for (const id of fingerprints.keys()) if (!answered.has(id)) fingerprints.delete(id);
    return fingerprints;
  }

  getUserContentPushCount(): number {
    return this.userContentPushCount;
  }

  /** When the model has last answered, in milliseconds since 1970. */
  getLastCompletionTime(): number | undefined {
    return this.lastCompletionTime;
  }

  /** For a resumed session. */
  seedLastCompletionTime(time: number): void {
    if (Number.isFinite(time)) this.lastCompletionTime = time;
  }

  // Settings of the requests

  getGenerationConfig(): GenerateContentConfig {
    return this.generationConfig;
  }

  setSystemInstruction(text: string): void {
    this.generationConfig = { ...this.generationConfig, systemInstruction: text };
  }

  setTools(tools: ToolRecord[]): void {
    this.generationConfig = { ...this.generationConfig, tools };
  }

  setSessionStartContext(context: string): void {
    const text = context.trim();
    if (!text) return;
    const instruction = flattenSystemInstruction(this.generationConfig.systemInstruction);
    const base = stripTrailingSessionStartContextBlock(instruction);
    this.setSystemInstruction(appendSessionStartContextBlock(base, text));
  }

  /** Puts the context back after the instruction was built anew. */
  applySessionStartContext(context: string, source: string): void {
    logger.debug(`Applying the session start context of "${source}".`);
    this.setSessionStartContext(context);
  }

  // Sizes

  /** Replaces the figure for the current model, after the history itself has been replaced. */
  setLastPromptTokenCount(promptTokenCount: number, { isEstimated = false } = {}): void {
    this.seedTokenCounts(promptTokenCount, 0, isEstimated);
    this.tokenCounts.forgetOtherRoutes();
    this.telemetryService?.setLastPromptTokenCount(promptTokenCount);
  }

  /** For a history that no figure of a provider fits any more. A new conversation has none at all. */
  estimateHistoryAnew(): void {
    this.setLastPromptTokenCount(0);
    if (this.history.length <= getStartupContextLength(this.history)) return;
    this.setLastPromptTokenCount(this.estimatePromptTokens(), { isEstimated: true });
  }

  /** For a resumed session. What came after its last figures is estimated, like anything new. */
  seedResumeTokenCounts(
    promptCount: number,
    outputCount: number,
    isEstimated = false,
    historyLength = this.history.length,
  ): void {
    this.seedTokenCounts(promptCount, outputCount, isEstimated, historyLength);
  }

  retainCurrentTokenCounts(): void {
    this.tokenCounts.retainCurrent();
  }

  getTokenCounts(): Readonly<TokenCounts> {
    return this.tokenCounts.read(this.getCurrentRouteKey());
  }

  /** What the next request will hold: the provider's last count, and an estimate of what came since. */
  estimatePromptTokens(routeKey = this.getCurrentRouteKey(), newContentFactor = 1): number {
    const counts = this.tokenCounts.read(routeKey);
    const isCounted = counts.promptTokenCount > 0 && counts.historyLength <= this.history.length;
    if (isCounted) {
      const added = estimateContentTokens(this.history.slice(counts.historyLength));
      const known = counts.promptTokenCount + counts.outputTokenCount;
      return known + Math.ceil(added * newContentFactor);
    }
    const { systemInstruction, tools = [] } = this.generationConfig;
    return (
      estimateContextTextTokens(flattenSystemInstruction(systemInstruction)) +
      (tools.length > 0 ? estimateContextTextTokens(JSON.stringify(tools)) : 0) +
      estimateContentTokens(this.history)
    );
  }

  /** The history is replaced when, and only when, the status is `COMPRESSED`. */
  async tryCompress(
    trigger: CompressionTrigger,
    instructions?: string,
    signal?: AbortSignal,
    route?: ModelRoute,
  ): Promise<CompressionOutcome> {
    if (!this.compressor) return this.describeNoCompression();
    return this.compressor.compress(this, { trigger, instructions, signal, route });
  }

  /** The same by rules alone, at once and without asking a model. */
  compressFast(): FastCompressionOutcome {
    return this.compressor?.compressFast(this) ?? this.describeNoCompression();
  }

  recordCompression(payload: ChatCompressionPayload): void {
    this.record(recorder => recorder.recordChatCompression?.(payload));
  }

  // For the send loop

  /** A new turn of the user; calls that earlier turns left open are answered with it. */
  pushUserContent(parts: Part[], { goalContext, promptRecord }: SendRequest): void {
    this.history.push({ role: 'user', parts });
    this.userContentPushCount++;
    // Only now: before, the calls whose results just arrive would be answered twice.
    repairOrphanedToolUseTurns(this.history);
    if (!promptRecord) return;
    const { daemonPromptId, promptId, ...payload } = promptRecord;
    const hasPayload = Object.values(payload).some(value => value !== undefined);
    this.record(recorder =>
      recorder.recordUserMessage?.(
        parts,
        goalContext,
        hasPayload ? payload : undefined,
        daemonPromptId,
        promptId,
      ),
    );
    this.record(() => void recordDaemonSessionModelFromConfig(this.config));
  }

  getUsedToolCallIds(): Set<string> {
    const ids = new Set(this.givenToolCallIds);
    for (const { parts = [] } of this.history) {
      for (const { functionCall } of parts) if (functionCall?.id) ids.add(functionCall.id);
    }
    return ids;
  }

  /** A cut answer that is being continued. It is recorded when it is whole, or given up. */
  pushPartialAssistantTurn(parts: Part[], route: ModelRoute, request: SendRequest): void {
    this.pendingPartialAssistantTurnIndex = this.history.push({ role: 'model', parts }) - 1;
    this.pendingPartialAssistantRecord = describeTurn(route, request);
  }

  getPartialAnswerParts(): Part[] {
    return this.history[this.pendingPartialAssistantTurnIndex ?? -1]?.parts ?? [];
  }

  popPendingPartialAssistantTurn(): void {
    const index = this.pendingPartialAssistantTurnIndex;
    if (index !== undefined) {
      const role = this.history[index]?.role;
      if (role === 'model') this.history.splice(index, 1);
      else {
        const { length } = this.history;
        logger.warn(`[PARTIAL_POP] index=${index} history length=${length} role=${role ?? 'none'}`);
      }
    }
    this.clearPartialMarker();
  }

  /** Makes one turn of an answer and its continuation; what asked for the rest goes. */
  coalesceRecoveryPairs(pairCount: number): void {
    for (let pair = 0; pair < pairCount; pair++) {
      const [answer, prompt, continuation] = this.history.slice(-3);
      const isPair =
        answer?.role === 'model' && prompt?.role === 'user' && continuation?.role === 'model';
      if (!isPair) return;
      const parts = appendRecoveryContinuationParts(answer.parts, continuation.parts);
      this.history.splice(-3, 3, { ...answer, parts });
    }
  }

  /** Stores and records the model's turn, once it is final. */
  commitAssistantTurn(
    parts: Part[],
    route: ModelRoute,
    request: SendRequest,
    usage: UsageMetadata | undefined,
  ): void {
    const turn: Content = { role: 'model', parts };
    this.lastCompletionTime = Date.now();
    const index = this.pendingPartialAssistantTurnIndex;
    const pending = this.pendingPartialAssistantRecord;
    if (index !== undefined) this.history[index] = turn;
    else if (parts.length > 0) this.history.push(turn);
    this.clearPartialMarker();

    for (const { functionCall } of parts) {
      if (functionCall?.id) this.givenToolCallIds.add(functionCall.id);
    }
    if (usage?.promptTokenCount) {
      this.tokenCounts.update(route.key, {
        promptTokenCount: usage.promptTokenCount,
        promptTokenCountIsEstimated: false,
        outputTokenCount: getOutputTokenCount(usage),
        historyLength: this.history.length,
      });
    }
    const record = pending ?? describeTurn(route, request);
    const message = parts.map(toRecordedPart);
    this.record(recorder => recorder.recordAssistantTurn?.({ ...record, message, tokens: usage }));
  }

  /** Names the tools that are likely to have caused a refusal. Changes nothing but the message. */
  async maybeIncludeSchemaDepthContext(error: unknown): Promise<void> {
    if (!(error instanceof Error)) return;
    error.message += await buildSchemaDepthHint(error.message, this.config.getToolRegistry());
  }

  private getView(curated: boolean): readonly Content[] {
    return curated ? extractCuratedHistory(this.history) : this.history;
  }

  private clearPartialMarker(): void {
    this.pendingPartialAssistantTurnIndex = undefined;
    this.pendingPartialAssistantRecord = undefined;
  }

  private getCurrentRouteKey(): string {
    const settings = getRuntimeContentGenerator()?.contentGeneratorConfig;
    return this.config.getModelRouteIdentity(settings?.model, settings);
  }

  private seedTokenCounts(
    prompt: number,
    output: number,
    isEstimated: boolean,
    historyLength = this.history.length,
  ): void {
    this.tokenCounts.seed(this.getCurrentRouteKey(), {
      promptTokenCount: prompt,
      promptTokenCountIsEstimated: isEstimated,
      outputTokenCount: output,
      historyLength,
    });
  }

  private describeNoCompression(): CompressionOutcome {
    const originalTokenCount = this.estimatePromptTokens();
    return {
      originalTokenCount,
      newTokenCount: originalTokenCount,
      compressionStatus: CompressionStatus.NOOP,
      originalTokenCountIsEstimated: true,
    };
  }

  /** A skill whose text has left the history counts as not loaded. */
  forgetLoadedSkills(reason: string): void {
    if (this.isForkedChat) return;
    const skillTool = this.config.getToolRegistry()?.getTool(ToolNames.SKILL);
    if (skillTool && 'clearLoadedSkillTracking' in skillTool) {
      const { clearLoadedSkillTracking: clear } = skillTool;
      if (typeof clear === 'function') clear.call(skillTool, reason);
    }
  }

  /** A conversation goes on without its transcript. */
  private record(write: (recorder: Partial<ChatRecorder>) => void): void {
    if (!this.chatRecordingService) return;
    try {
      write(this.chatRecordingService);
    } catch (error) {
      logger.error('Recording a turn failed:', error);
    }
  }
}

const logger = createDebugLogger('CHAT');

function validateHistory(history: readonly Content[]): void {
  for (const { role } of history) {
    if (role !== 'user' && role !== 'model') {
      throw new Error(`Role must be user or model, but got ${role}.`);
    }
  }
}

function describeTurn(
  { model, contextWindow }: ModelRoute,
  { goalContext }: SendRequest,
): AssistantTurnRecord {
  return { model, goalContext, contextWindowSize: contextWindow };
}

/**
 * Reminders, and what stands beside a summary, stay: the next request needs them as much as the failed
 * one did.
 */
function isOrphan(entry: Content): boolean {
  const isOfEngine = isSystemReminderContent(entry) || isPostCompactAttachmentEntry(entry);
  return entry.role === 'user' && !isOfEngine;
}

/** The provider wants its signature back from a resumed session too. */
function toRecordedPart(part: Part): Part {
  const call = redactStructuredOutputArgsForRecording(part);
  if (!call) return part;
  const { thoughtSignature } = part;
  return thoughtSignature ? { ...call, thoughtSignature } : call;
}
