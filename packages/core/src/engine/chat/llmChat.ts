import { keepForWindow } from '../../config/sessionState.ts';
import type { SessionValues } from '../../config/values.ts';
import type { HookSystem } from '../../hooks/hookSystem.ts';
import { getRuntimeContentGenerator } from '../../runtime/asyncContexts.ts';
import type { SessionModelHost } from '../../sessions/recording/sessionModelRecord.ts';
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
import type { VisionConfig } from '../scheduler/toolResultImages.ts';
import { joinAnswerText } from './answerParts.ts';
import { redactApprovedPlans } from './approvedPlans.ts';
import type { ChatCompressor } from './chatCompressor.ts';
import type {
  ChatRecorder,
  ChatTelemetry,
  CompressionOutcome,
  CompressionTrigger,
  FastCompressionOutcome,
  SendRequest,
} from './chatTypes.ts';
import { extractCuratedHistory, repairOrphanedToolUseTurns } from './historyRepair.ts';
import type { ModelRoute } from './modelRoute.ts';
import { sendMessage } from './sendLoop.ts';
import { SendQueue } from './sendQueue.ts';
import {
  appendSessionStartContextBlock,
  flattenSystemInstruction,
  stripTrailingSessionStartContextBlock,
} from './sessionStartContext.ts';
import { cloneContents } from './toolCallIds.ts';
import { TurnRecording } from './turnRecording.ts';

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
    | 'getUserMemory'
    | 'getCompactionSettings'
    | 'getFileReadCacheDisabled'
    | 'getToolResultsKeepRecent'
    | 'getToolResultsThresholdMinutes'
  > &
  Pick<VisionConfig, 'getVisionBridge' | 'getDefaultVisionBridgeModel'> & {
    getHookSystem(): HookSystem | undefined;
  };

/**
 * One conversation with a model. The main session, editor sessions, subagents and forks each have
 * theirs. Only the main ones get a recorder and the interface's figures.
 */
export class LlmChat {
  readonly config: ChatConfig;
  readonly telemetryService: ChatTelemetry | undefined;
  readonly compressor: ChatCompressor | undefined;
  generationConfig: GenerateContentConfig;
  /** Oldest first, with everything that the curated view leaves out. Only the send loop writes here. */
  history: Content[];
  readonly sendQueue = new SendQueue();

  private readonly isForkedChat: boolean;
  private readonly recording: TurnRecording;
  private readonly newReminders: Content[] = [];
  private readonly tokenCounts: RouteTokenCounts;
  private lastCompletionTime: number | undefined;
  private userContentPushCount = 0;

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
    this.recording = new TurnRecording(config, chatRecordingService);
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
  }

  /** For what the model is told beside the message that comes next, with which it is recorded. */
  addReminder(text: string): void {
    const entry: Content = { role: 'user', parts: [{ text }] };
    this.addHistory(entry);
    this.newReminders.push(entry);
  }

  setHistory(history: readonly Content[]): void {
    this.history = [...history];
    this.tokenCounts.forgetBeyond(history.length);
  }

  /** A copy that the caller may change. For reading alone one of the others is cheaper. */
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
    if (keepCount >= this.history.length) return;
    this.history = this.history.slice(0, Math.max(0, keepCount));
    this.tokenCounts.forgetBeyond(this.history.length);
    this.forgetLoadedSkills('truncateHistory');
  }

  /** What a failed request left behind, oldest first. */
  stripOrphanedUserEntriesFromHistory(): Content[] {
    let length = this.history.length;
    while (length > 0 && isOrphan(this.history[length - 1]!)) length--;
    const removed = this.history.splice(length);
    this.tokenCounts.forgetBeyond(length);
    if (removed.length > 0) this.forgetLoadedSkills('stripOrphanedUserEntries');
    return removed;
  }

  /** The answer in the last turn of the model, if that turn has any text. */
  getLastModelMessageText(): string | undefined {
    const last = this.history.findLast(entry => entry.role === 'model');
    return joinAnswerText(last?.parts ?? []) || undefined;
  }

  /** A turn sees by it whether its message has reached the history. */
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

  /** What the start hooks have said stands at the end of the instruction, once. */
  setSessionStartContext(context: string): void {
    const text = context.trim();
    if (!text) return;
    const instruction = flattenSystemInstruction(this.generationConfig.systemInstruction);
    const base = stripTrailingSessionStartContextBlock(instruction);
    this.setSystemInstruction(appendSessionStartContextBlock(base, text));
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

  /** What came after these figures is estimated, like anything new. */
  seedTokenCounts(
    promptTokenCount: number,
    outputTokenCount: number,
    promptTokenCountIsEstimated = false,
    historyLength = this.history.length,
  ): void {
    this.tokenCounts.seed(this.getCurrentRouteKey(), {
      promptTokenCount,
      promptTokenCountIsEstimated,
      outputTokenCount,
      historyLength,
    });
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
    this.newReminders.length = 0;
    this.recording.recordCompression(payload);
  }

  // For the send loop

  /** Done when all that was said is in the transcript, or can't get there. */
  waitForRecording(): Promise<void> {
    return this.recording.settle();
  }

  /** A new turn of the user; calls that earlier turns left open are answered with it. */
  pushUserContent(parts: Part[], request: SendRequest): void {
    // Some may have been taken back with a prompt.
    const reminders = this.newReminders.splice(0).filter(entry => this.history.includes(entry));
    this.history.push({ role: 'user', parts });
    this.userContentPushCount++;
    // Only now: before, the calls whose results just arrive would be answered twice.
    repairOrphanedToolUseTurns(this.history);
    this.recording.recordPrompt(parts, request);
    this.recording.recordReminders(reminders);
  }

  /**
   * Those of turns that have left the history too: transcripts and views still show them. Agents share the
   * set with their session, since its user answers the questions of all their calls. New ids go into it.
   */
  getUsedToolCallIds(): Set<string> {
    const { ids } = givenCallIdsOf(this.config);
    for (const { parts = [] } of this.history) {
      for (const { functionCall } of parts) if (functionCall?.id) ids.add(functionCall.id);
    }
    return ids;
  }

  /** Stores and records the model's turn, once it is final. */
  commitAssistantTurn(
    parts: Part[],
    route: ModelRoute,
    request: SendRequest,
    usage: UsageMetadata | undefined,
    /** What of it the history holds already. */
    beginning?: Content,
  ): void {
    const turn: Content = { role: 'model', parts };
    this.lastCompletionTime = Date.now();
    const place = beginning ? this.history.lastIndexOf(beginning) : -1;
    if (place >= 0) this.history[place] = turn;
    else if (parts.length > 0) this.history.push(turn);

    if (usage?.promptTokenCount) {
      this.tokenCounts.update(route.key, {
        promptTokenCount: usage.promptTokenCount,
        promptTokenCountIsEstimated: false,
        outputTokenCount: getOutputTokenCount(usage),
        historyLength: this.history.length,
      });
    }
    this.recording.recordAnswer(parts, route, request, usage);
  }

  private getView(curated: boolean): readonly Content[] {
    return curated ? extractCuratedHistory(this.history) : this.history;
  }

  private getCurrentRouteKey(): string {
    const settings = getRuntimeContentGenerator()?.contentGeneratorConfig;
    return this.config.getModelRouteIdentity(settings?.model, settings);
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
}

const givenCallIdsOf = keepForWindow(() => ({ ids: new Set<string>() }));

function validateHistory(history: readonly Content[]): void {
  for (const { role } of history) {
    if (role !== 'user' && role !== 'model') {
      throw new Error(`Role must be user or model, but got ${role}.`);
    }
  }
}

/**
 * Reminders, and what stands beside a summary, stay: the next request needs them as much as the failed
 * one did.
 */
function isOrphan(entry: Content): boolean {
  const isOfEngine = isSystemReminderContent(entry) || isPostCompactAttachmentEntry(entry);
  return entry.role === 'user' && !isOfEngine;
}
