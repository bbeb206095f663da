import type { Config } from '../../config/config.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { ConversationFinishedEvent } from '../../telemetry/events/conversationEvents.ts';
import { logConversationFinishedEvent } from '../../telemetry/loggers.ts';
import { reportSafely } from '../../telemetry/reportSafely.ts';
import { uiTelemetryService } from '../../telemetry/usage/uiTelemetry.ts';
import { FatalBudgetExceededError } from '../../utils/errors/fatalErrors.ts';
import type { FastCompressionOutcome } from '../chat/chatTypes.ts';
import { repairOrphanedToolUseTurns } from '../chat/historyRepair.ts';
import { LlmChat } from '../chat/llmChat.ts';
import { CompressionService } from '../compression/compressionService.ts';
import { CompressionStatus } from '../compression/compressionStatus.ts';
import { forgetEvictedReads } from '../compression/resultEviction.ts';
import type { Content, Part, PartUnion } from '../content/contentTypes.ts';
import { getStartupContextLength } from '../content/startupEntries.ts';
import { isSystemReminderContent, wrapSystemReminder } from '../content/systemReminderTags.ts';
import { LoopDetectionService } from '../loopDetection/loopDetectionService.ts';
import { noteFinishedToolCall, type ToolFailure } from '../loopDetection/repeatedToolCalls.ts';
import { FOLDER_CHANGE_MARK, getDirectoryContextString } from '../prompts/environmentContext.ts';
import { CompletedTools, getFileArgument } from './completedTools.ts';
import { ConversationOpening } from './conversationOpening.ts';
import { IdeContextReminder } from './ideContextReminder.ts';
import { MemoryPrefetch } from './memoryPrefetch.ts';
import { offerTools } from './offeredTools.ts';
import { PromptPlaces } from './promptPlaces.ts';
import { createPromptWork } from './promptWork.ts';
import { findRecentStart } from './recordedOpening.ts';
import { ReminderQueues } from './reminderQueues.ts';
import { restoreReads } from './restoreReads.ts';
import {
  type ResumeOutcome,
  readResumedConversation,
  restoreAttributionFromSession,
} from './resumeClient.ts';
import { buildMainSessionSystemInstruction } from './systemInstruction.ts';
import type { TurnEvent } from './turnEvents.ts';
import { runTurn } from './turnLoop.ts';
import type { SessionStartSource, TurnOptions } from './turnOptions.ts';
import { SESSION_TURN_POLICY, type TurnPolicy } from './turnPolicy.ts';

/**
 * Owns the main conversation of a session and whatever must stay in step with it: instructions,
 * offered tools, reminders, and the guards that end a turn which goes in circles.
 */
export class LlmClient {
  readonly config: Config;
  readonly policy: TurnPolicy;
  readonly reminders: ReminderQueues;
  readonly loopDetector: LoopDetectionService;
  readonly memories: MemoryPrefetch;
  readonly completedTools: CompletedTools;
  readonly ideContext: IdeContextReminder;
  readonly promptPlaces = new PromptPlaces();

  /** Answers of the model since the conversation began. */
  modelTurnCount = 0;
  /** Begins anew with each prompt. */
  work = createPromptWork();
  /** Answers that are being streamed. */
  openAnswers = 0;
  /** What hooks added to the last typed prompt, in case it is sent again. */
  lastHookContext: { promptId: string; context: string } | undefined;

  private readonly compressor = new CompressionService();
  private readonly opening: ConversationOpening;
  private chat: LlmChat | undefined;
  private resumeOutcome: ResumeOutcome | undefined;
  private promptSignal: AbortSignal | undefined;
  private stopRecordingCancel: (() => void) | undefined;

  constructor(config: Config, policy: TurnPolicy = SESSION_TURN_POLICY) {
    this.config = config;
    this.policy = policy;
    this.reminders = new ReminderQueues(config);
    this.opening = new ConversationOpening(config, this.reminders, () => this.chat);
    this.loopDetector = new LoopDetectionService(config);
    this.memories = new MemoryPrefetch(config);
    this.completedTools = new CompletedTools(config);
    this.ideContext = new IdeContextReminder(config);
  }

  // Life

  /**
   * Makes the conversation, with its earlier part if the session is resumed. The start-up entry and
   * the start hooks take their time; the first request waits for them, the user does not.
   */
  async initialize(): Promise<void> {
    this.config.getMemoryPressureMonitor()?.addCleanup('compact_history', async () => {
      // The model still works with what the tools of this turn have found.
      if (this.chat && !this.isTurnRunning()) await this.tryCompressChatFast();
    });
    await this.beginSession('startup');
  }

  /** With what was said before, if the session is resumed. */
  private async beginSession(source: SessionStartSource): Promise<void> {
    const resumed = this.config.getResumedSessionData();
    if (!resumed) return this.begin([], source);
    const { history, tokenCounts, countedLength, outcome } = readResumedConversation(
      this.config,
      resumed,
    );
    this.resumeOutcome = outcome;
    this.opening.resume(findRecentStart(resumed.conversation.messages, this.config.getTargetDir()));
    if (outcome.notice) this.config.warnings.push(outcome.notice);
    await this.begin(history, 'resume', chat => {
      if (tokenCounts) {
        const { promptTokenCount, outputTokenCount, isEstimated } = tokenCounts;
        chat.seedTokenCounts(promptTokenCount, outputTokenCount, isEstimated, countedLength);
      }
      const { messages } = resumed.conversation;
      const lastAnswer = messages.findLast(({ type }) => type === 'assistant');
      if (lastAnswer) chat.seedLastCompletionTime(Date.parse(lastAnswer.timestamp));
      restoreAttributionFromSession(this.config, messages);
      this.completedTools.seedFromHistory(history);
    });
    await restoreReads(this.config, history);
  }

  /** For an agent whose instructions, tools and history its owner has put together. */
  startWith(chat: LlmChat): void {
    this.chat = chat;
  }

  isInitialized(): boolean {
    return this.chat !== undefined;
  }

  /** Tells the statistics how long the conversation was, once. */
  reportEnd(): void {
    if (this.modelTurnCount === 0) return;
    const event = new ConversationFinishedEvent(this.config.getApprovalMode(), this.modelTurnCount);
    this.modelTurnCount = 0;
    reportSafely(() => logConversationFinishedEvent(this.config, event));
  }

  /** Forgets the conversation and begins a new one. */
  async resetChat(source: SessionStartSource = 'clear'): Promise<void> {
    this.reportEnd();
    this.memories.cancel('chat_reset');
    this.resumeOutcome = undefined;
    this.opening.forgetHooks();
    this.lastHookContext = undefined;
    this.work = createPromptWork();
    this.loopDetector.reset('');
    this.completedTools.reset();
    this.forgetWhatHistoryHeld('resetChat');
    uiTelemetryService.setLastPromptTokenCount(0);
    this.config.getMemoryPressureMonitor()?.resetForNewSession();
    await this.beginSession(source);
  }

  getChat(): LlmChat {
    if (!this.chat) throw new Error('The conversation has not been started yet.');
    return this.chat;
  }

  /**
   * Done when instructions and first entry are complete and the start hooks have run. Whoever sends
   * through the chat itself waits for this first.
   */
  waitForStart(): Promise<void> {
    return this.opening.completion;
  }

  /** For the next one who opens the session. A session in which nothing was said leaves no trace. */
  recordStart(): void {
    this.opening.record();
  }

  // Turns

  /**
   * Streams one answer of the model. Its calls are run by the caller, who then sends their results
   * the same way. The last event is always `turn_end`.
   */
  sendMessageStream(
    parts: PartUnion,
    signal: AbortSignal,
    options: TurnOptions,
  ): AsyncGenerator<TurnEvent, void, void> {
    // What was left without an answer stays before the new input: the user has said it.
    this.resumeOutcome = undefined;
    this.recordCancel(signal, options.promptId);
    return runTurn(this, parts, signal, options);
  }

  /** The next turn learns that nothing has broken. One signal serves a whole prompt. */
  private recordCancel(signal: AbortSignal, promptId: string): void {
    if (this.promptSignal === signal) return;
    this.promptSignal = signal;
    const record = () => {
      // Some end the signal's life when all is done.
      if (!this.isTurnRunning()) return;
      const { reason } = signal;
      const isLimit = reason instanceof FatalBudgetExceededError;
      this.recordCancelled(promptId, isLimit ? reason.message : undefined);
    };
    signal.addEventListener('abort', record, { once: true });
    this.stopRecordingCancel = () => signal.removeEventListener('abort', record);
  }

  /** The user has ended the turn, or a limit that the user has set. */
  recordCancelled(promptId: string, stopReason?: string): void {
    this.config.getChatRecordingService()?.recordTurnResult({
      promptId,
      state: 'cancelled',
      endedAt: Date.now(),
      ...(stopReason && { stopReason }),
    });
  }

  /** The prompt has its last answer. A signal that lives longer would keep the whole conversation. */
  forgetPromptSignal(): void {
    this.stopRecordingCancel?.();
    this.stopRecordingCancel = undefined;
    this.promptSignal = undefined;
  }

  /**
   * Takes out of the history what the model has not answered when the session was left, for a front
   * end that sends it again. Nothing when there is no such thing, or when the history has gaps.
   */
  takeUnansweredInput(): Part[] | undefined {
    const unanswered = this.resumeOutcome?.unanswered;
    if (!this.hasUnansweredInput()) return undefined;
    this.resumeOutcome = undefined;
    this.stripOrphanedUserEntriesFromHistory();
    return unanswered;
  }

  /** Whether `takeUnansweredInput` has something to give. */
  hasUnansweredInput(): boolean {
    const { kind, unanswered = [] } = this.resumeOutcome ?? {};
    return unanswered.length > 0 && kind !== 'degraded_history';
  }

  /** From a prompt to its last answer, also while tools run. */
  isTurnRunning(): boolean {
    if (this.openAnswers > 0) return true;
    const last = this.getHistoryShallow().at(-1);
    return last?.role === 'model' && (last.parts ?? []).some(part => part.functionCall);
  }

  /** Told by the scheduler of every call of this conversation. */
  recordCompletedToolCall(
    name: string,
    args?: Record<string, unknown>,
    failure?: ToolFailure,
  ): void {
    this.completedTools.record(name, args);
    noteFinishedToolCall(this.work.toolFailures, name, args, failure);
    const file = getFileArgument(args);
    if (file && !failure) {
      this.config.getConditionalRules()?.noteFile(file, this.config.getTargetDir());
    }
  }

  // History

  addHistory(content: Content): void {
    this.getChat().addHistory(content);
  }

  setHistory(history: readonly Content[]): void {
    const chat = this.getChat();
    chat.setHistory(history);
    chat.forgetLoadedSkills('setHistory');
    this.promptPlaces.forget();
    this.forgetWhatHistoryHeld('setHistory');
  }

  /** A copy. For reading alone one of the others is cheaper. */
  getHistory(curated = false): Content[] {
    return this.chat?.getHistory(curated) ?? [];
  }

  getHistoryShallow(): readonly Content[] {
    return this.chat?.getHistoryShallow() ?? [];
  }

  getHistoryTail(count: number, curated = false): readonly Content[] {
    return this.chat?.getHistoryTailShallow(count, curated) ?? [];
  }

  /** What an agent that forks off this conversation may see: all that has been said so far. */
  getHistoryForForkWindow(): readonly Content[] {
    const history = this.getHistory(true);
    return history.length > getStartupContextLength(history) ? history : [];
  }

  getHistoryFunctionResponseIds(): Set<string> {
    const parts = this.getHistoryShallow().flatMap(entry => entry.parts ?? []);
    return new Set(parts.flatMap(part => part.functionResponse?.id ?? []));
  }

  getLastModelMessageText(): string | undefined {
    return this.chat?.getLastModelMessageText();
  }

  /** Takes back what a failed or cancelled prompt left at the end, and gives it, oldest first. */
  stripOrphanedUserEntriesFromHistory(): Content[] {
    const chat = this.getChat();
    const before = chat.getHistoryLength();
    const removed = chat.stripOrphanedUserEntriesFromHistory();
    const after = chat.getHistoryLength();
    if (after < before) {
      const cause = `stripOrphanedUserEntriesFromHistory(prev=${before}, new=${after})`;
      // Beside a typed text, an entry may hold files. Without any, what was read is still there.
      if (removed.every(isTypedText)) this.forgetWhatWasSaid();
      else this.forgetWhatHistoryHeld(cause);
    }
    return removed;
  }

  truncateHistory(keepCount: number): void {
    const chat = this.getChat();
    const before = chat.getHistoryLength();
    chat.truncateHistory(keepCount);
    const after = chat.getHistoryLength();
    if (after < before) {
      const cause = `truncateHistory(keep=${keepCount}, prev=${before}, new=${after})`;
      this.forgetWhatHistoryHeld(cause);
      // Else the model may still read that it must plan, and not that the user has ended that.
      const { version } = this.config.getManualPlanExitNoticeEventState();
      this.config.restorePendingManualPlanExitNotice(version);
    }
  }

  /** Whatever comes next finds each call of the last answer answered with what has become of it. */
  closeOpenCalls(reason: string): void {
    const last = this.getHistoryShallow().at(-1);
    if (last?.role !== 'model' || !last.parts?.some(part => part.functionCall)) return;
    const history = [...this.getHistoryShallow()];
    const { injected } = repairOrphanedToolUseTurns(history, reason);
    if (injected.length > 0) this.getChat().setHistory(history);
  }

  /** Shortens the history by rules alone, without asking a model. */
  async tryCompressChatFast(): Promise<FastCompressionOutcome> {
    const outcome = this.getChat().compressFast();
    if (outcome.compressionStatus !== CompressionStatus.COMPRESSED) return outcome;
    await forgetEvictedReads(this.config, outcome.microcompactMeta?.evictedReadPaths ?? []);
    this.config.getConditionalRules()?.forgetDelivered();
    this.ideContext.forceFull();
    return outcome;
  }

  /**
   * A summary has taken the place of the older conversation. Whoever asks the chat itself for one
   * calls this afterwards. Which files the model still sees, the chat has noted already.
   */
  async noteCompression(signal?: AbortSignal): Promise<void> {
    this.promptPlaces.forget();
    this.forgetWhatWasSaid();
    this.opening.noteCompression();
    await this.opening.runHooks('compact', signal);
  }

  // Instructions and tools

  refreshSystemInstruction(): Promise<void> {
    return this.opening.refreshInstruction();
  }

  setTools(): Promise<void> {
    return offerTools(this.config, () => this.chat, this.reminders);
  }

  // What the model knows of its surroundings

  /** Tells everything of the start as it is now, where a cut has taken away what was told since. */
  async refreshStartupContextReminder(): Promise<void> {
    await this.waitForStart();
    if (!this.reminders.areKnownFrom(this.getHistoryShallow()))
      await this.opening.refreshFirstEntry();
  }

  async addWorkingDirectoryChangedContext(from: string, to: string): Promise<void> {
    if (!this.chat) return;
    await this.waitForStart();
    this.opening.forgetGitStatus();
    // One of the same name may be another there, or have left its files behind.
    this.chat.forgetLoadedSkills('another folder');
    await this.refreshSystemInstruction();
    await this.addDirectoryContext(
      `${FOLDER_CHANGE_MARK} from ${from} to ${to} via /cd. The startup directory context above is stale. All tool calls and relative paths now resolve from ${to}.`,
    );
  }

  /** For a history that may end before the session came to where it is. True if it did. */
  async repeatWorkingDirectory(): Promise<boolean> {
    const { startDirectory } = this.opening;
    const directory = this.config.getTargetDir();
    const lastMove = this.getHistoryShallow()
      .filter(isSystemReminderContent)
      .flatMap(({ parts = [] }) => parts.flatMap(({ text }) => text ?? []))
      .findLast(text => text.includes(FOLDER_CHANGE_MARK));
    const isKnown = lastMove
      ? lastMove.includes(` resolve from ${directory}.`)
      : startDirectory === undefined || startDirectory === directory;
    if (isKnown) return false;
    const warning = startDirectory === directory ? '' : ` Use no paths in ${startDirectory}.`;
    await this.addDirectoryContext(
      `${FOLDER_CHANGE_MARK} since then, and was not taken back with the conversation. All tool calls and relative paths resolve from ${directory}.${warning}`,
    );
    return true;
  }

  /**
   * A reminder, so that it stays when a prompt that failed is taken back, and nobody who counts the
   * user's prompts counts it.
   */
  async addDirectoryContext(notice?: string): Promise<void> {
    await this.waitForStart();
    const context = await getDirectoryContextString(this.config);
    this.addReminder(wrapSystemReminder([notice, context].filter(Boolean).join('\n\n')));
  }

  addReminder(text: string): void {
    this.getChat().addReminder(text);
  }

  private async begin(
    history: readonly Content[],
    source: SessionStartSource,
    restore?: (chat: LlmChat) => void,
  ): Promise<void> {
    const { config } = this;
    this.chat = new LlmChat(
      config,
      {},
      history,
      config.getChatRecordingService(),
      uiTelemetryService,
      { compressor: this.compressor },
    );
    this.chat.forgetLoadedSkills('new conversation');
    restore?.(this.chat);
    // Fails when the user's own instructions can't be read. The state of the repository comes later.
    this.chat.setSystemInstruction(buildMainSessionSystemInstruction(config));
    await this.setTools();
    this.opening.begin(this.chat, source);
  }

  /** What was kept because the history shows it would now be wrong. */
  private forgetWhatHistoryHeld(cause: string): void {
    logger.debug(`[FILE_READ_CACHE] clear after ${cause}`);
    this.config.getFileReadCache().clear();
    this.forgetWhatWasSaid();
  }

  private forgetWhatWasSaid(): void {
    this.config.getCronScheduler()?.noteCompression();
    this.config.getTrustedUserAnswers()?.clear();
    if (this.policy.hasUser) this.config.getMemoryManager()?.forgetDelivered();
    this.config.getConditionalRules()?.forgetDelivered();
    this.ideContext.forceFull();
  }
}

function isTypedText({ parts = [] }: Content): boolean {
  return parts.length === 1 && parts[0]?.text !== undefined;
}

const logger = createDebugLogger('CLIENT');
