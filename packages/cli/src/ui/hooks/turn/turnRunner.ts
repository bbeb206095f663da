import type { Config } from '@tarn-code/core/config/config';
import type { LlmClient } from '@tarn-code/core/engine/client/llmClient';
import type { TurnOptions } from '@tarn-code/core/engine/client/turnOptions';
import type { Content, Part, PartUnion } from '@tarn-code/core/engine/content/contentTypes';
import { partToString, toParts } from '@tarn-code/core/engine/content/parts';
import type { CompletedToolCall } from '@tarn-code/core/engine/scheduler/toolCallRecords';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { createNextPromptId } from '@tarn-code/core/sessions/resume/turnState';
import { ToolNames } from '@tarn-code/core/tools/base/toolNames';
import type { ToolCallRequestInfo } from '@tarn-code/core/tools/base/toolTypes';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { t } from '../../../i18n/translate.ts';
import type { HistoryItemContent } from '../../history/historyItem.ts';
import type { HistoryManager } from '../../history/useHistoryManager.ts';
import { findSafeSplit } from '../../markdown/sourceBlocks.ts';
import type { BackgroundNotification, NotificationQueueOptions } from './notificationQueue.ts';
import { NotificationQueue } from './notificationQueue.ts';
import {
  buildWorkflowSteeringNotice,
  checkImageFormatsSupport,
  mentionsWorkflow,
  removeUnsupportedImages,
} from './promptContent.ts';
import { RetryCountdown } from './retryCountdown.ts';
import { prepareSteerInput, type SteerSource } from './steerInput.ts';
import {
  drainTeammates,
  settleBoundaryTeammates,
  type TeammateSource,
} from './teammateMessages.ts';
import type { ToolCallRunner } from './toolCallRunner.ts';
import { findUnansweredCalls, mapToDisplay, sharedGoalPermit } from './toolDisplay.ts';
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
  addItem: HistoryManager['addItem'];
  tools: ToolCallRunner;
  /** A prompt that was cancelled or blocked before it was answered belongs into the input again. */
  restorePrompt?: (text: string) => void;
  /** The list of earlier prompts, which such a prompt leaves. */
  promptLog?: { removeLastUserMessage: () => Promise<unknown> };
  /** Prompts that may reach the model while it works. */
  steering?: SteerSource;
  teammates?: TeammateSource;
  notifications?: NotificationQueueOptions;
  onGoalState?: (snapshot: unknown) => void;
}

interface RunningTurn extends TurnContext {
  abortController: AbortController;
  promptId: string;
  submission: TurnSubmission;
  /** What the last request said. */
  sentParts: Part[];
  batchCount: number;
  /** Its prompt stands in the input again. */
  isTakenBack: boolean;
}

/**
 * Leads a prompt through the engine: request, calls of tools, their results as the next request,
 * until the model asks for no more. One turn runs at a time; the next one waits for its end.
 */
export class TurnRunner {
  readonly screen: TurnScreen;
  private readonly options: TurnRunnerOptions;
  private readonly retry: RetryCountdown;
  private readonly notifications: NotificationQueue;
  private readonly nextPromptId: () => string;
  private turn: RunningTurn | undefined;
  private lastTurn: RunningTurn | undefined;
  /** Of everything that was begun so far. */
  private end: Promise<void> = Promise.resolve();
  private waitingCount = 0;

  constructor(options: TurnRunnerOptions) {
    this.options = options;
    this.screen = new TurnScreen({ addItem: options.addItem, findSafeSplit });
    this.retry = new RetryCountdown(items => this.screen.showRetry(items));
    this.notifications = new NotificationQueue(options.notifications);
    this.nextPromptId = createPromptIds(options.config);
  }

  isIdle(): boolean {
    return this.waitingCount === 0 && (!this.turn || this.turn.isCancelled);
  }

  /** Ends when everything that follows from the prompt has ended. Never fails. */
  submitTurn(content: PartUnion, submission: TurnSubmission = {}): Promise<void> {
    const { type = 'prompt' } = submission;
    const given = toParts(content);
    return this.enqueue(
      () => {
        this.screen.commitRetry();
        const turn = this.startTurn(this.nextPromptId(), submission);
        const { unsupportedMimeTypes } = checkImageFormatsSupport(given);
        this.screen.showPrompt(
          [...getPromptItems(given, submission), ...warnAboutImages(unsupportedMimeTypes)],
          turn.promptTime,
        );
        return turn;
      },
      turn =>
        this.converse(turn, this.prepareParts(given, submission), {
          kind: type === 'prompt' ? 'prompt' : 'automatic',
          ...(submission.submittedPrompt !== undefined &&
            submission.submittedPrompt !== partToString(given) && {
              displayText: submission.submittedPrompt,
            }),
          ...(submission.attachmentReferences && {
            attachmentReferences: submission.attachmentReferences,
          }),
          ...(submission.onAccepted && { onAccepted: submission.onAccepted }),
        }),
    );
  }

  /** Sends again what failed, or ends the wait for the next attempt. False when there is neither. */
  retryLastPrompt(): boolean {
    if (this.retry.skip()) return true;
    const { lastTurn } = this;
    if (!this.isIdle()) return false;
    if (!lastTurn) return this.continueResumedTurn();
    if (!this.screen.state.get().canRetry) return false;
    void this.enqueue(
      () => {
        this.screen.clearRetry();
        return this.startTurn(lastTurn.promptId, lastTurn.submission);
      },
      turn => {
        // What the failed attempt left behind is what has to be said again.
        const left = this.getClient().stripOrphanedUserEntriesFromHistory();
        const parts = left.flatMap(entry => entry.parts ?? []);
        return this.converse(turn, parts.length > 0 ? parts : lastTurn.sentParts, {
          kind: 'retry',
        });
      },
    );
    return true;
  }

  /** What was not answered when the session was left stands in the history and on the screen. */
  private continueResumedTurn(): boolean {
    const left = this.options.config.getLlmClient()?.takeUnansweredInput();
    if (!left) return false;
    const kind = left.some(part => part.functionResponse) ? 'tool_results' : 'retry';
    void this.enqueue(
      () => this.startTurn(this.nextPromptId(), {}),
      turn => this.converse(turn, left, { kind }),
    );
    return true;
  }

  /** Runs a call that a command asks for. The user sees the result; the model is not told. */
  runClientTool(name: string, args: Record<string, unknown>): Promise<void> {
    return this.enqueue(
      () => this.startTurn(this.nextPromptId(), {}),
      async turn => {
        const { promptId } = turn;
        const callId = `${name}-${promptId}`;
        await this.runCalls(turn, [
          { callId, name, args, isClientInitiated: true, prompt_id: promptId },
        ]);
      },
    );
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

  /** False when there was no place for it. */
  admitBackgroundNotification(notification: BackgroundNotification): boolean {
    const isAdmitted = this.notifications.admit(notification);
    if (isAdmitted && this.isIdle()) this.deliverNotifications();
    return isAdmitted;
  }

  dispose(): void {
    if (this.turn) {
      this.turn.isCancelled = true;
      this.turn.abortController.abort();
    }
    this.retry.stop();
    this.screen.dispose();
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

  private startTurn(promptId: string, submission: TurnSubmission): RunningTurn {
    const { config, onGoalState } = this.options;
    const { type = 'prompt', modelOverride } = submission;
    this.turn = {
      ...{ config, type, promptId, submission, onGoalState },
      ...(modelOverride && { modelOverride }),
      screen: this.screen,
      retry: this.retry,
      promptTime: Date.now(),
      abortController: new AbortController(),
      isCancelled: false,
      isTakenBack: false,
      calls: [],
      sentParts: [],
      batchCount: 0,
    };
    this.screen.setCanRetry(false);
    this.screen.setResponding(true);
    return this.turn;
  }

  private async finishTurn(turn: RunningTurn): Promise<void> {
    if (turn.isTakenBack) this.forgetPrompt(turn);
    try {
      await turn.submission.onComplete?.();
    } catch (error) {
      logger.error('What follows a turn failed:', error);
    }
    this.lastTurn = turn;
    // After a cancel the next turn may stand here already.
    if (this.turn !== turn) return;
    this.turn = undefined;
    if (!turn.isCancelled) this.screen.setResponding(false);
    if (this.isIdle()) this.deliverNotifications();
  }

  private async converse(
    turn: RunningTurn,
    firstParts: Part[],
    firstOptions: Omit<TurnOptions, 'promptId'>,
  ): Promise<void> {
    // Without its transcript the session could not be resumed, so it does not go on.
    try {
      await this.options.config.assertCanStartTurn();
    } catch (error) {
      this.refuseUnsavedTurn(turn, error);
      return;
    }
    let parts: Part[] | undefined = firstParts;
    let options = firstOptions;
    while (parts) {
      await this.request(turn, parts, options);
      const calls = turn.calls.splice(0);
      if (calls.length === 0) return;
      parts = await this.prepareResults(turn, await this.runCalls(turn, calls));
      options = { kind: 'tool_results' };
    }
  }

  private async request(
    turn: RunningTurn,
    parts: Part[],
    options: Omit<TurnOptions, 'promptId'>,
  ): Promise<void> {
    const { abortController, promptId, submission, modelOverride } = turn;
    turn.sentParts = parts;
    const events = this.getClient().sendMessageStream(parts, abortController.signal, {
      ...options,
      promptId,
      ...(modelOverride && { model: modelOverride }),
      ...(submission.goalContext && { goalContext: submission.goalContext }),
    });
    for await (const event of events) {
      handleTurnEvent(event, turn);
      if (event.type === 'turn_end' && event.reason === 'blocked' && !turn.isCancelled) {
        this.showRefusal(turn, {
          type: 'user_prompt_submit_blocked',
          reason: event.message ?? '',
        });
      }
    }
  }

  private getClient(): LlmClient {
    const client = this.options.config.getLlmClient();
    if (!client) throw new Error(t('The session has no model yet.'));
    return client;
  }

  // Tools

  private async runCalls(
    turn: RunningTurn,
    requests: ToolCallRequestInfo[],
  ): Promise<CompletedToolCall[]> {
    const { tools } = this.options;
    const batchId = `${turn.promptId}-${++turn.batchCount}`;
    const stopFollowing = tools.state.subscribe(() => {
      const state = tools.state.get();
      if (turn.isCancelled || state.calls.length === 0) return;
      this.screen.showTools(mapToDisplay(state.calls, state));
    });
    try {
      return await tools.run(requests, turn.abortController.signal, batchId, calls => {
        // The cancel has shown the group for the last time.
        if (!turn.isCancelled) this.screen.commitTools(mapToDisplay(calls, { batchId }));
      });
    } finally {
      stopFollowing();
    }
  }

  /** Gives the next request, or nothing when the turn ends here. The model's history is complete then. */
  private async prepareResults(
    turn: RunningTurn,
    calls: readonly CompletedToolCall[],
  ): Promise<Part[] | undefined> {
    const client = this.getClient();
    const open = findUnansweredCalls(calls, client.getHistoryFunctionResponseIds());
    if (open.length === 0) return undefined;
    const parts = open.flatMap(({ response }) => response.responseParts);
    const keepForLater = () => client.addHistory({ role: 'user', parts });
    // Whoever refuses everything wants to say something himself.
    if (turn.isCancelled || open.every(({ status }) => status === 'cancelled')) {
      keepForLater();
      return undefined;
    }
    try {
      sharedGoalPermit(open.map(({ request }) => request.goalContext));
    } catch (error) {
      keepForLater();
      throw error;
    }
    const added = await this.collectAdditions(turn);
    if (!turn.isCancelled) return [...parts, ...added];
    keepForLater();
    return undefined;
  }

  /** What others have to say to the model joins the results of its tools. */
  private async collectAdditions(turn: RunningTurn): Promise<Part[]> {
    const { steering, teammates, config } = this.options;
    const { signal } = turn.abortController;
    const steer = steering && (await prepareSteerInput(steering.take(), signal, steering));
    const drain = drainTeammates(teammates);
    const isAccepted = !turn.isCancelled;
    if (isAccepted) steer?.accept();
    else steer?.restore();
    if (teammates && drain) {
      settleBoundaryTeammates(drain, isAccepted, teammates, (parts, displayText) =>
        config
          .getChatRecordingService()
          ?.recordNotification(parts, displayText, undefined, turn.submission.goalContext),
      );
    }
    const messages = drain?.entries.map(({ modelText }): Part => ({ text: modelText })) ?? [];
    return [...(steer?.parts ?? []), ...messages];
  }

  // Prompts that come and go

  private prepareParts(given: readonly Part[], submission: TurnSubmission): Part[] {
    const parts = removeUnsupportedImages(given);
    const typed = submission.submittedPrompt ?? partToString(parts);
    const hasWorkflows = this.options.config
      .getToolRegistry()
      ?.getAllToolNames()
      .includes(ToolNames.WORKFLOW);
    if (!hasWorkflows || !mentionsWorkflow(typed)) return parts;
    return [...parts, { text: buildWorkflowSteeringNotice() }];
  }

  private refuseUnsavedTurn(turn: RunningTurn, error: unknown): void {
    // The writer may only say that it can't write any more.
    const cause = error instanceof Error && error.cause ? error.cause : error;
    const command = `tarn --resume ${this.options.config.getSessionId()}`;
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

  /** The model must not find a prompt that the user has taken back. What came before it stays. */
  private forgetPrompt({ sentParts }: RunningTurn): void {
    const { config } = this.options;
    const client = config.getLlmClient();
    const texts = new Set(sentParts.flatMap(({ text }) => text ?? []));
    const isPrompt = ({ parts }: Content) =>
      parts?.some(({ text }) => text !== undefined && texts.has(text)) ?? false;
    const left = client?.stripOrphanedUserEntriesFromHistory() ?? [];
    for (const entry of left) if (!isPrompt(entry)) client?.addHistory(entry);
    if (!left.some(isPrompt)) return;
    // Else it would be back as soon as the session is resumed.
    config
      .getChatRecordingService()
      ?.forgetLastTurns(1)
      .catch(error => logger.warn('A prompt could not be taken out of the session:', error));
  }

  private deliverNotifications(): void {
    const notifications = this.notifications.takeAll();
    if (notifications.length === 0) return;
    const recorder = this.options.config.getChatRecordingService();
    for (const { modelText, displayText } of notifications) {
      recorder?.recordNotification([{ text: modelText }], displayText);
    }
    void this.submitTurn(
      notifications.map(({ modelText }) => ({ text: modelText })),
      {
        type: 'automatic',
        items: notifications.map(({ displayText }) => ({
          type: 'notification',
          text: displayText,
        })),
      },
    );
  }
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

/** Goes on counting where a resumed session ended. */
function createPromptIds(config: Pick<Config, 'getSessionId' | 'getResumedSessionData'>) {
  let sessionId: string | undefined;
  let last = '';
  return (): string => {
    if (sessionId === config.getSessionId()) {
      last = last.replace(/\d+$/, number => String(Number(number) + 1));
    } else {
      sessionId = config.getSessionId();
      last = createNextPromptId(sessionId, config.getResumedSessionData());
    }
    return last;
  };
}

const logger = createDebugLogger('TURN_STREAM');
