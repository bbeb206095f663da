import type { Config } from '@tarn-code/core/config/config';
import type { Part, PartUnion } from '@tarn-code/core/engine/content/contentTypes';
import { partToString, toParts } from '@tarn-code/core/engine/content/parts';
import type {
  Conversation,
  ConversationEnd,
  ConversationEvent,
  PromptRequest,
  RunningPrompt,
} from '@tarn-code/core/engine/conversation/conversation';
import { checkImageFormatsSupport } from '@tarn-code/core/engine/conversation/promptParts';
import { showWarnings } from '@tarn-code/core/engine/conversation/startSession';
import { TurnFollower } from '@tarn-code/core/engine/conversation/turnFollower';
import type { ToolCall } from '@tarn-code/core/engine/scheduler/toolCallRecords';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import type { ToolCallResponseInfo } from '@tarn-code/core/tools/base/toolTypes';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { getOwnCommand } from '@tarn-code/core/utils/process/ownCommand';
import { t } from '../../i18n/translate.ts';
import type { HistoryItemContent } from '../history/historyItem.ts';
import type { HistoryManager } from '../history/historyStore.ts';
import { findSafeSplit } from '../markdown/sourceBlocks.ts';
import { RetryCountdown } from './retryCountdown.ts';
import type { ToolCallStore } from './toolCallStore.ts';
import { mapToDisplay } from './toolDisplay.ts';
import {
  handleTurnEvent,
  onTurnCancelled,
  onTurnError,
  type TurnContext,
} from './turnEventHandlers.ts';
import { TurnScreen } from './turnScreen.ts';
import type { TurnSubmission } from './turnStore.ts';

export interface TurnRunnerOptions {
  config: Config;
  conversation: Conversation;
  addItem: HistoryManager['addItem'];
  /** The prompt of a command, which stands in the history already. */
  markCommandAsPrompt?: (command: string, promptId: string) => void;
  tools: ToolCallStore;
  /** A prompt that was cancelled or blocked before it was answered belongs into the input again. */
  restorePrompt?: (text: string) => void;
  /** The list of earlier prompts, which such a prompt leaves. */
  promptLog?: { removeLastUserMessage: () => Promise<unknown> };
  onGoalState?: (snapshot: unknown) => void;
  /** What the user has sent comes before turns that nobody has typed. */
  hasUserSentMore?: () => boolean;
}

interface RunningTurn extends TurnContext {
  promptId?: string;
  abortController: AbortController;
  submission: TurnSubmission;
  /** There once the conversation works on it. */
  prompt: RunningPrompt | undefined;
  follower: TurnFollower;
  batchCount: number;
  /** Its prompt stands in the input again. */
  isTakenBack: boolean;
}

/** Shows the conversation's work on each prompt. One is shown at a time; the next waits for its end. */
export class TurnRunner {
  readonly screen: TurnScreen;
  private readonly options: TurnRunnerOptions;
  private readonly retry: RetryCountdown;
  private turn: RunningTurn | undefined;
  private lastTurn: RunningTurn | undefined;
  /** Whose calls run; after a cancel another one may be shown already. */
  private callingTurn: RunningTurn | undefined;
  /** Of everything that was begun so far. */
  private end: Promise<void> = Promise.resolve();
  private waitingCount = 0;

  constructor(options: TurnRunnerOptions) {
    this.options = options;
    this.screen = new TurnScreen({ addItem: options.addItem, findSafeSplit });
    this.retry = new RetryCountdown(items => this.screen.showRetry(items));
    options.tools.state.subscribe(() => {
      const state = options.tools.state.get();
      if (this.callingTurn?.isCancelled || state.calls.length === 0) return;
      this.screen.showTools(mapToDisplay(state.calls, state));
    });
  }

  readonly isIdle = (): boolean => this.waitingCount === 0 && (!this.turn || this.turn.isCancelled);

  /** Ends when everything that follows from the prompt has ended. Never fails. */
  submitTurn(content: PartUnion, submission: TurnSubmission = {}): Promise<void> {
    const { type = 'prompt', submittedPrompt, attachmentReferences, onAccepted } = submission;
    const { workAhead } = submission;
    const given = toParts(content);
    return this.enqueue(
      () => {
        this.screen.commitRetry();
        const turn = this.startTurn(submission);
        turn.promptId = this.options.conversation.nextPromptId();
        if (submittedPrompt !== undefined && submission.items?.length === 0) {
          this.options.markCommandAsPrompt?.(submittedPrompt, turn.promptId);
        }
        const { unsupportedMimeTypes } = checkImageFormatsSupport(given);
        this.screen.showPrompt(
          [
            ...getPromptItems(given, submission).map(item => markPrompt(item, turn.promptId)),
            ...warnAboutImages(unsupportedMimeTypes),
          ],
          turn.promptTime,
        );
        return turn;
      },
      turn =>
        this.converse(turn, {
          parts: given,
          promptId: turn.promptId,
          kind: type === 'prompt' ? 'prompt' : 'automatic',
          ...(submittedPrompt !== undefined &&
            submittedPrompt !== partToString(given) && { displayText: submittedPrompt }),
          ...(attachmentReferences && { attachmentReferences }),
          ...(onAccepted && { onAccepted }),
          ...(workAhead && { workAhead }),
        }),
    );
  }

  /** The next session has failed prompts of its own. */
  leaveSession(): void {
    this.lastTurn = undefined;
    this.screen.clearRetry();
  }

  /** Sends again what failed, or ends the wait for the next attempt. False when there is neither. */
  retryLastPrompt(): boolean {
    if (this.retry.skip()) return true;
    const { lastTurn } = this;
    if (!this.isIdle()) return false;
    if (!lastTurn) return this.continueResumedTurn();
    const { prompt } = lastTurn;
    if (!this.screen.state.get().canRetry || !prompt) return false;
    const { conversation } = this.options;
    void this.enqueue(
      () => {
        this.screen.clearRetry();
        return this.startTurn(lastTurn.submission);
      },
      turn =>
        this.converse(turn, {
          kind: 'retry',
          promptId: prompt.id,
          parts: () => conversation.takeFailedInput(prompt),
        }),
    );
    return true;
  }

  /** What was not answered when the session was left stands in the history and on the screen. */
  private continueResumedTurn(): boolean {
    const parts = this.options.config.getLlmClient()?.takeUnansweredInput();
    if (!parts) return false;
    const kind = parts.some(part => part.functionResponse) ? 'tool_results' : 'retry';
    void this.enqueue(
      () => this.startTurn({}),
      turn => this.converse(turn, { parts, kind }),
    );
    return true;
  }

  /** Runs a call that a command asks for. The user sees the result; the model is not told. */
  async runClientTool(name: string, args: Record<string, unknown>): Promise<ToolCallResponseInfo> {
    let response: ToolCallResponseInfo | undefined;
    await this.enqueue(
      () => this.startTurn({}),
      async turn => {
        const { signal } = turn.abortController;
        const call = await this.options.conversation.runClientTool(name, args, signal, event =>
          this.take(event, turn),
        );
        response = call.response;
      },
    );
    if (!response) throw new Error(t('Command cancelled.'));
    return response;
  }

  /** The screen shows the end at once; tools and engine need a moment. False when nothing runs. */
  cancelOngoingRequest(): boolean {
    const { turn, screen } = this;
    if (!turn || turn.isCancelled) return false;
    if (turn.submission.submittedPrompt !== undefined && screen.takePromptBack()) {
      screen.dropAnswer();
      this.givePromptBack(turn);
    }
    onTurnCancelled(turn);
    turn.abortController.abort();
    return true;
  }

  /** Opens a turn for what waits to be told, when nothing else is under way. */
  readonly deliverNews = (): void => {
    if (!this.isIdle() || this.options.hasUserSentMore?.()) return;
    const news = this.options.conversation.inbox.takeForNextTurn();
    if (news.length === 0) return;
    const items = news.map(
      ({ displayText }) => ({ type: 'notification', text: displayText }) as const,
    );
    void this.enqueue(
      () => {
        this.screen.commitRetry();
        const turn = this.startTurn({ type: 'automatic', items });
        this.screen.showPrompt(items, turn.promptTime);
        return turn;
      },
      turn => this.converse(turn, { parts: [], news, kind: 'automatic' }),
    );
  };

  /** For what changes the conversation as a whole. A turn that would begin meanwhile waits for its end. */
  async runBetweenTurns(change: () => Promise<void>): Promise<void> {
    if (!this.isIdle()) {
      throw new Error(t('The session can only be changed when the agent is not working.'));
    }
    const changed = this.end.then(change);
    this.end = changed.catch(() => {});
    this.waitingCount++;
    try {
      await changed;
    } finally {
      this.waitingCount--;
      this.deliverNews();
    }
  }

  dispose(): void {
    if (this.turn) {
      this.turn.isCancelled = true;
      this.turn.abortController.abort();
    }
    this.retry.stop();
    this.screen.dispose();
    this.options.tools.dispose();
  }

  // Life of a turn

  /** `begin` shows the turn, as soon as no other one is shown; `work` waits for the end of the last. */
  private enqueue(
    begin: () => RunningTurn,
    work: (turn: RunningTurn) => Promise<void>,
  ): Promise<void> {
    const begun = this.isIdle() ? begin() : undefined;
    if (!begun) this.waitingCount++;
    const run = async () => {
      if (!begun) this.waitingCount--;
      const turn = begun ?? begin();
      try {
        if (!turn.isCancelled) await work(turn);
      } catch (error) {
        if (!turn.isCancelled) onTurnError({ error: { message: getErrorMessage(error) } }, turn);
      }
      await this.finishTurn(turn);
    };
    this.end = this.end.then(run);
    return this.end;
  }

  private startTurn(submission: TurnSubmission): RunningTurn {
    const { config, onGoalState } = this.options;
    const { type = 'prompt', modelOverride } = submission;
    this.turn = {
      config,
      type,
      submission,
      onGoalState,
      ...(modelOverride && { modelOverride }),
      screen: this.screen,
      retry: this.retry,
      promptTime: Date.now(),
      abortController: new AbortController(),
      prompt: undefined,
      isCancelled: false,
      isTakenBack: false,
      follower: new TurnFollower(),
      batchCount: 0,
    };
    this.screen.setCanRetry(false);
    this.screen.setResponding(true);
    return this.turn;
  }

  private async finishTurn(turn: RunningTurn): Promise<void> {
    if (turn.isTakenBack && turn.prompt) this.options.conversation.forgetPrompt(turn.prompt);
    try {
      await turn.submission.onComplete?.();
    } catch (error) {
      logger.error('What follows a turn failed:', error);
    }
    this.lastTurn = turn;
    this.showNewWarnings();
    // After a cancel the next turn may stand here already.
    if (this.turn !== turn) return;
    this.turn = undefined;
    if (!turn.isCancelled) this.screen.setResponding(false);
    this.deliverNews();
  }

  private async converse(turn: RunningTurn, request: Omit<PromptRequest, 'signal'>): Promise<void> {
    const { modelOverride: model, submission, abortController } = turn;
    const { goalContext } = submission;
    const end = await this.options.conversation.run(
      {
        ...request,
        signal: abortController.signal,
        ...(model && { model }),
        ...(goalContext && { goalContext }),
      },
      (event, prompt) => {
        turn.prompt = prompt;
        this.take(event, turn);
      },
    );
    if (!turn.isCancelled) this.showEnd(turn, end);
  }

  private take(event: ConversationEvent, turn: RunningTurn): void {
    const { tools } = this.options;
    const change = turn.follower.take(event);
    switch (event.type) {
      case 'request':
      // They stand in the history already, or are shown as the prompt of this turn.
      case 'news':
        return;
      case 'calls_changed':
      case 'call_output':
      case 'calls_finished': {
        this.callingTurn = turn;
        const batchId = `${turn.prompt?.id ?? 'command'}-${turn.batchCount + 1}`;
        if (event.type === 'calls_finished') {
          turn.batchCount++;
          // The cancel has shown the group for the last time.
          if (!turn.isCancelled) this.screen.commitTools(mapToDisplay(event.calls, { batchId }));
        }
        tools.take(event, batchId);
        if (event.type === 'calls_finished') this.showNewWarnings();
        // The user may have to know it for his answer. What he is asked about stays on the screen.
        if (event.type === 'calls_changed' && event.calls.some(isWaiting)) {
          this.showNewWarnings(this.options.addItem);
        }
        return;
      }
      default:
        handleTurnEvent(event, turn, change);
    }
  }

  /** Such as where the pictures of a tool went: below the calls, and before the answer to them. */
  private showNewWarnings(
    addItem: (item: HistoryItemContent) => unknown = item => this.screen.addItem(item),
  ): void {
    showWarnings(this.options.config, text => void addItem({ type: 'warning', text }));
  }

  private showEnd(turn: RunningTurn, end: ConversationEnd): void {
    if (end.reason === 'blocked') {
      this.showRefusal(turn, { type: 'user_prompt_submit_blocked', reason: end.message });
    } else if (end.reason === 'unsaved') this.refuseUnsavedTurn(turn, end.error);
  }

  // Prompts that come and go

  private refuseUnsavedTurn(turn: RunningTurn, error: unknown): void {
    // The writer may only say that it can't write any more.
    const cause = error instanceof Error && error.cause ? error.cause : error;
    const command = `${getOwnCommand()} --resume ${this.options.config.getSessionId()}`;
    this.showRefusal(turn, {
      type: 'error',
      text: getErrorMessage(cause),
      hint: `${t('To continue this session, run')} ${command}`,
    });
  }

  private showRefusal(turn: RunningTurn, refusal: HistoryItemContent): void {
    const { screen } = this;
    if (turn.submission.submittedPrompt !== undefined && screen.takePromptBack()) {
      this.givePromptBack(turn);
    }
    screen.addItem(refusal);
  }

  private givePromptBack(turn: RunningTurn): void {
    const { restorePrompt, promptLog } = this.options;
    turn.isTakenBack = true;
    restorePrompt?.(turn.submission.submittedPrompt ?? '');
    promptLog
      ?.removeLastUserMessage()
      .catch(error => logger.warn('A prompt could not be taken out of the log:', error));
  }
}

function markPrompt(item: HistoryItemContent, promptId: string | undefined): HistoryItemContent {
  return item.type === 'user' && promptId ? { ...item, promptId } : item;
}

function getPromptItems(
  parts: readonly Part[],
  { items, submittedPrompt }: TurnSubmission,
): readonly HistoryItemContent[] {
  return items ?? [{ type: 'user', text: submittedPrompt ?? partToString([...parts]) }];
}

function warnAboutImages(types: readonly string[]): HistoryItemContent[] {
  if (types.length === 0) return [];
  const text = t('The model does not take pictures of this type, so they are left out: {{types}}', {
    types: [...new Set(types)].join(', '),
  });
  return [{ type: 'warning', text }];
}

const isWaiting = ({ status }: ToolCall) => status === 'awaiting_approval';

const logger = createDebugLogger('TURN_STREAM');
