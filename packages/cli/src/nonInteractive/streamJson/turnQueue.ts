/*
 * Runs the turns of a session strictly one at a time. Callers only leave work behind, as a user
 * message, a wish to continue the last turn, background news or a goal turn in the inbox, and then
 * call ensureProcessingStarted. That starts a single loop, whose promise doubles as the lock, and
 * the loop takes work until none is left or the queue is closed. Each turn has its own abort
 * controller, which interrupt reaches while the turn is active.
 */
import type { Config } from '@tarn-code/core/config/config';
import type { Conversation } from '@tarn-code/core/engine/conversation/conversation';
import { showWarnings } from '@tarn-code/core/engine/conversation/startSession';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { settleChatRecording } from '@tarn-code/core/sessions/recording/settleChatRecording';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import type { LoadedSettings } from '../../config/settings/settings.ts';
import type { StreamJsonOutputAdapter } from '../../programOutput/streamJsonOutputAdapter.ts';
import { classifyLastTurn } from '../../slashCommands/registry/lastTurn.ts';
import { BackgroundNews } from '../backgroundNews.ts';
import { describeError } from '../errorExits.ts';
import { type ApprovalService, type RunOptions, runNonInteractive } from '../runNonInteractive.ts';
import type { ContinuationAnswer } from './controlContext.ts';
import { extractUserMessageText, type InputMessage } from './inputReader.ts';

export interface TurnQueueOptions {
  config: Config;
  settings: LoadedSettings;
  conversation: Conversation;
  adapter: StreamJsonOutputAdapter;
  /** Done when the session has started. */
  ensureInitialized: () => Promise<void>;
  /** There when the program answers questions about tool calls. */
  getControlService: () => ApprovalService | undefined;
}

/** The turns of a session, one after the other: what the program says, and what follows by itself. */
export class TurnQueue {
  private readonly options: TurnQueueOptions;
  private readonly backgroundNews: BackgroundNews;
  private readonly userMessages: InputMessage[] = [];
  private pendingContinueTurn = false;
  /**
   * Set while the loop runs; undefined means that a new one may be started.
   */
  private processingPromise: Promise<void> | undefined;
  private activeTurnAbortController: AbortController | undefined;
  private isClosed = false;

  constructor(options: TurnQueueOptions) {
    this.options = options;
    this.backgroundNews = new BackgroundNews(() => this.ensureProcessingStarted());
  }

  /** From now on turns also begin by themselves. Gives a function that ends this. */
  followNews(): () => void {
    const { config, conversation } = this.options;
    // The inbox is watched as well, because a goal turn can appear there without any message from
    // the program.
    this.backgroundNews.follow(config);
    return conversation.inbox.subscribe(() => this.ensureProcessingStarted());
  }

  enqueueUserMessage(message: InputMessage): void {
    this.userMessages.push(message);
    this.ensureProcessingStarted();
  }

  /** Of the turn that runs. */
  getAbortSignal(): AbortSignal | undefined {
    return this.activeTurnAbortController?.signal;
  }

  interrupt(): void {
    // Between turns there is no controller, so an interrupt then does nothing and doesn't touch
    // queued messages.
    this.activeTurnAbortController?.abort();
  }

  async continueLastTurn(): Promise<ContinuationAnswer> {
    const { config, ensureInitialized } = this.options;
    // A failed start rejects here, before anything is promised to the program.
    await ensureInitialized();
    // While a turn runs there is nothing to continue, so the answer is "none" without a look at
    // the last turn.
    const interruption = this.activeTurnAbortController ? 'none' : classifyLastTurn(config);
    const accepted = interruption !== 'none';
    if (accepted) {
      this.pendingContinueTurn = true;
      this.ensureProcessingStarted();
    }
    return { accepted, interruption };
  }

  /** Nothing begins any more. */
  close(): void {
    // The running turn goes on; abort it with interrupt. Messages still in the queue stay there
    // unprocessed.
    this.isClosed = true;
    this.backgroundNews.stop();
  }

  async drainAll(): Promise<void> {
    // A loop, since the end of one run can start the next at once: with work left over,
    // processingPromise already holds a new promise when the await returns.
    while (this.processingPromise) await this.processingPromise;
  }

  /** For the end: the program has been promised a turn, and reads one result for it. */
  async abandonContinuation(): Promise<void> {
    if (!this.pendingContinueTurn) return;
    // Cleared before waiting, so a second call can't report the same continuation twice.
    this.pendingContinueTurn = false;
    await this.emitErrorResult('Continuation abandoned: session shut down before it ran');
  }

  async emitErrorResult(error: unknown): Promise<void> {
    // The recording is settled before the result goes out, because a program may act as soon as it
    // reads the result.
    await settleChatRecording(this.options.config);
    const errorMessage = typeof error === 'string' ? error : getErrorMessage(error);
    this.options.adapter.emitResult({
      isError: true,
      errorMessage,
      numTurns: 0,
      durationMs: 0,
      apiDurationMs: 0,
    });
  }

  private ensureProcessingStarted(): void {
    if (this.processingPromise || this.isClosed || !this.hasQueuedWork()) return;
    this.processingPromise = this.drain()
      .catch(error => log.error('The queue was left early:', error))
      .finally(() => {
        this.processingPromise = undefined;
        // Work may have come after the loop looked for the last time, when the old promise still
        // kept callers from starting a new one.
        this.ensureProcessingStarted();
      });
  }

  private hasQueuedWork(): boolean {
    return (
      this.pendingContinueTurn ||
      this.userMessages.length > 0 ||
      !this.backgroundNews.isEmpty() ||
      this.options.conversation.inbox.hasGoalTurn()
    );
  }

  private async drain(): Promise<void> {
    while (this.hasQueuedWork() && !this.isClosed) {
      // Told before each turn, so the program learns of started and changed tasks ahead of the
      // output that follows.
      this.backgroundNews.tellProgram(this.options.adapter);
      // A continuation goes before user messages, and these before goal turns. With a continuation
      // and two messages waiting, the order is continuation, first message, second message, then
      // the goal.
      if (this.pendingContinueTurn) {
        this.pendingContinueTurn = false;
        await this.runTurn('', { continueLastTurn: true });
        continue;
      }
      const message = this.userMessages.shift();
      if (message) await this.processUserMessage(message);
      else await this.goOnWithGoal();
    }
  }

  private async goOnWithGoal(): Promise<void> {
    const news = this.options.conversation.inbox.takeGoalTurn();
    // An empty list begins no turn, and the loop checks again whether work is left.
    if (news.length > 0) await this.runTurn('', { news });
  }

  private async processUserMessage(message: InputMessage): Promise<void> {
    const text = extractUserMessageText(message);
    // A message with no text, or with an empty one, begins no turn and so gets no result either.
    if (text) await this.runTurn(text);
    else log.debug('A user message without text is skipped.');
  }

  /** Whatever becomes of it, the program reads one result. */
  private async runTurn(
    text: string,
    opening: Partial<Pick<RunOptions, 'continueLastTurn' | 'news'>> = {},
  ): Promise<void> {
    const { config, settings, conversation, adapter, ensureInitialized } = this.options;
    // From here on an interrupt counts, also while the session still starts.
    const abortController = new AbortController();
    this.activeTurnAbortController = abortController;
    try {
      await ensureInitialized();
    } catch (error) {
      // The controller is dropped by hand here, as the finally block below belongs to the second
      // try. The start is not tried again: later messages meet the same rejected promise and get
      // an error result each.
      this.activeTurnAbortController = undefined;
      return this.emitErrorResult(describeError(error, config));
    }
    // Read after the start, and for each turn, because the service may have been created since the
    // queue was built.
    const controlService = this.options.getControlService();
    try {
      await runNonInteractive(config, settings, text, conversation.nextPromptId(), {
        adapter,
        conversation,
        abortController,
        recoverableCancellation: true,
        ...opening,
        ...(controlService && { controlService }),
      });
    } catch (error) {
      // Not thrown on, so the loop continues with the next message.
      log.error('A turn has failed:', error);
    } finally {
      this.activeTurnAbortController = undefined;
      showWarnings(config, writeStderrLine);
    }
  }
}

const log = createDebugLogger('STREAM_JSON');
