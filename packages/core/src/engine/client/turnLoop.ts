/**
 * One answer of the model and everything around it, in this order: hooks, limits, reminders,
 * memories, the answer itself, the guards against circles, and the hooks that may ask for more.
 */
import type { Config } from '../../config/config.ts';
import { buildContextUsage } from '../../hooks/hookContextUsage.ts';
import { getCurrentContextWindow } from '../../models/currentContextWindow.ts';
import { ApiCancelEvent, UserRetryEvent } from '../../telemetry/events/conversationEvents.ts';
import type { LoopType } from '../../telemetry/events/toolEvents.ts';
import { logUserRetry } from '../../telemetry/loggers.ts';
import { logApiCancel } from '../../telemetry/modelRequestLoggers.ts';
import { reportSafely } from '../../telemetry/reportSafely.ts';
import { waitForAbortable } from '../../utils/async/waitForAbortable.ts';
import { getErrorMessage, getErrorStatus } from '../../utils/errors/errors.ts';
import type { PromptRecord } from '../chat/chatTypes.ts';
import {
  duplicateProviderToolCallMessage,
  findRepeatedDuplicateProviderToolCall,
  readAnsweredCalls,
} from '../chat/toolCallIds.ts';
import { clearResultsAfterPause } from '../compression/resultEviction.ts';
import type { Content, Part, PartUnion } from '../content/contentTypes.ts';
import { toParts } from '../content/parts.ts';
import { wrapSystemReminder } from '../content/systemReminderTags.ts';
import type { UsageMetadata } from '../contentGenerator/contentGenerator.ts';
import { getFailureGuardMode } from '../loopDetection/failureGuardMode.ts';
import { reportFailureGuard } from '../loopDetection/failureGuardReport.ts';
import { describeLoop, formatLoopDetectedMessage } from '../loopDetection/loopTexts.ts';
import { findRepeatedFailureLoop } from '../loopDetection/repeatedToolCalls.ts';
import { getHeaderValue } from '../retry/retryDelay.ts';
import { projectActiveGoal } from './activeGoal.ts';
import { AnswerReader } from './answerReader.ts';
import type { LlmClient } from './llmClient.ts';
import { describePrompt, getHookContext, submitPrompt } from './promptSubmission.ts';
import { createPromptWork } from './promptWork.ts';
import type { ChatCompressedEvent, TurnEndEvent, TurnEvent } from './turnEvents.ts';
import { createMessageDisplay, fireLoopDetectedStopFailure } from './turnHooks.ts';
import type { TurnOptions } from './turnOptions.ts';

/**
 * Passes on the events of one Turn and turns whatever it throws into events, so a reader who goes
 * on to the end gets a closing turn_end instead of an exception. A reader who leaves early gets
 * the cleanup only.
 */
export async function* runTurn(
  client: LlmClient,
  message: PartUnion,
  signal: AbortSignal,
  options: TurnOptions,
): AsyncGenerator<TurnEvent, void, void> {
  const turn = new Turn(client, message, signal, options);
  let end: TurnEndEvent | undefined;
  // Taken before the turn adds anything. It is compared by identity later, to see whether the
  // history has a new last entry.
  const lastBefore = client.getHistoryShallow().at(-1);
  client.openAnswers++;
  try {
    end = yield* turn.run();
  } catch (error) {
    // The signal decides, not the kind of error: whatever is thrown after an abort counts as
    // cancelled.
    if (signal.aborted) {
      yield { type: 'cancelled' };
      end = { type: 'turn_end', reason: 'cancelled' };
    } else {
      const text = getErrorMessage(error);
      // Of the headers only this one is carried along, and without it the field stays undefined.
      const pause = getHeaderValue(error, 'retry-after');
      const failure = {
        message: text,
        status: getErrorStatus(error),
        headers: pause === undefined ? undefined : { 'retry-after': pause },
      };
      yield { type: 'error', value: { error: failure } };
      end = { type: 'turn_end', reason: 'error', message: text };
    }
  } finally {
    // Also reached when the reader of the events just stops.
    client.openAnswers--;
    // Does nothing once the request has put the message into the history. Otherwise the calls of
    // the previous answer would be left there without their results.
    turn.keepToolResults();
    if (signal.aborted) noteStoppedAnswer(client, lastBefore);
    // Memories may still come in time for the next request of this prompt.
    if (end?.reason !== 'tool_calls') {
      // After "tool_calls" the same prompt continues with a tool_results turn, so its memories and
      // signal must survive. A reader who left early has no end, which also counts as finished and
      // is passed on as "abandoned".
      client.memories.cancel(end?.reason ?? 'abandoned');
      client.forgetPromptSignal();
      client.recordStart();
    }
  }
  // Outside the try, so whoever sees turn_end finds the cleanup done and can start the next turn
  // at once.
  yield end;
}

/** What was shown of it stays, and would look like all there was to say. */
function noteStoppedAnswer(client: LlmClient, lastBefore: Content | undefined): void {
  const last = client.getHistoryShallow().at(-1);
  if (last === lastBefore || last?.role !== 'model') return;
  // The results of open calls have to follow directly, and a note would stand in their place.
  if (last.parts?.some(part => part.functionCall)) return;
  const text = wrapSystemReminder('The user stopped this answer before it was finished.');
  const parts = [{ text }];
  client.addHistory({ role: 'user', parts });
  // The session may be left now, and the answer looks as complete when it is resumed.
  client.config.getChatRecordingService()?.recordNotification(parts);
}

/**
 * The check comes before the reason is added, so eight reasons send the agent back and the ninth
 * refusal ends the turn. The list belongs to client.work, so the count goes on through the
 * tool_results turns of a prompt.
 */
const MAX_STOP_HOOK_BLOCKS = 8;

class Turn {
  private readonly client: LlmClient;
  private readonly config: Config;
  private readonly given: PartUnion;
  private message: Part[] = [];
  private readonly signal: AbortSignal;
  private readonly options: TurnOptions;
  /**
   * From the latest answer that reported any; an answer without usage doesn't erase it.
   */
  private usage: UsageMetadata | undefined;
  /**
   * True once the message is in the history, whether through a request or through keepToolResults.
   * It prevents a second copy.
   */
  private isInHistory = false;
  private isCut = false;

  constructor(client: LlmClient, given: PartUnion, signal: AbortSignal, options: TurnOptions) {
    this.client = client;
    this.config = client.config;
    this.given = given;
    this.signal = signal;
    this.options = options;
  }

  /**
   * Each step may end the turn before the model is asked, by returning an end or by throwing on
   * abort. Only the last step sends requests.
   */
  async *run(): AsyncGenerator<TurnEvent, TurnEndEvent, void> {
    const { client, options, signal } = this;
    // Must come before the first check that can throw: keepToolResults reads this field during
    // cleanup and would find it empty, and the tool results would be lost.
    this.message = toParts(this.given);
    signal.throwIfAborted();
    if (options.kind === 'tool_results') this.noteToolResults();
    else this.beginWork();
    await waitForAbortable(client.waitForStart(), signal);

    if (options.kind === 'prompt' && client.policy.hasUser) {
      const refusal = await submitPrompt(client, this.message, options, signal);
      // Ends the turn before hook context, reminders or a request. An undefined refusal means that
      // the prompt was accepted.
      if (refusal !== undefined) return this.end('blocked', refusal);
    }
    const hookContext = getHookContext(client, this.message, options);
    if (hookContext) this.message.push({ text: hookContext });
    if (this.hasReachedLimit()) return yield* this.stopAtLimit();
    const failureLoop = findRepeatedFailureLoop(client.work.toolFailures);
    if (failureLoop && getFailureGuardMode(this.config) === 'enforce') {
      reportFailureGuard(client.work.toolFailures, 'stop', options.promptId);
      client.loopDetector.report(failureLoop);
      // Has to precede stopLoop, which closes open calls as not run. These calls did run, and
      // their results are in the message.
      this.keepToolResults();
      return yield* this.stopLoop(failureLoop);
    }

    if (options.kind !== 'tool_results') await clearResultsAfterPause(client.getChat());
    if (client.policy.hasUser) yield* this.describeGoal();
    // Noted before the reminders are added, so the place lies ahead of them and of the prompt.
    if (options.kind === 'prompt')
      client.promptPlaces.note(options.promptId, client.getHistoryShallow());
    await client.policy.addReminders(client, client.work, options);
    // Collecting reminders can take a while. After an abort no request goes out, though reminders
    // already added stay in the history.
    signal.throwIfAborted();
    return yield* this.answer(this.message, describePrompt(client, options));
  }

  // Before the request

  private beginWork(): void {
    // Runs for every kind except tool_results. New work and a reset detector mean that failures,
    // stop hook reasons and loop counts add up over one prompt and don't reach into the next.
    const { client, config, options } = this;
    const { kind, promptId, continuedPromptId } = options;
    client.work = createPromptWork();
    client.loopDetector.reset(promptId);
    if (kind === 'prompt') config.startActiveTodoWorkChain(promptId);
    if (kind === 'retry') {
      reportSafely(() => logUserRetry(config, new UserRetryEvent(promptId)));
    }
    // A prompt that goes on with news keeps its todo list.
    if (kind === 'automatic' && continuedPromptId !== promptId) {
      config.startAutomaticActiveTodoWorkChain(promptId, continuedPromptId);
    }
  }

  private noteToolResults(): void {
    // One batch is one tool_results turn, however many results it brings. A result without an id
    // can't be matched to its call and is not passed to the detector.
    this.client.work.toolFailures.batches++;
    for (const part of this.message) {
      const id = part.functionResponse?.id;
      if (id) this.client.loopDetector.addToolResult(id, [part]);
    }
  }

  private hasReachedLimit(): boolean {
    const limit = this.client.policy.getMaxTurns(this.config);
    // A negative limit means none, and 0 stops before the first request. With a limit of 3 the
    // counts 0, 1 and 2 pass, and the turn stops at 3.
    return limit >= 0 && this.client.modelTurnCount >= limit;
  }

  private *stopAtLimit(): Generator<TurnEvent, TurnEndEvent, void> {
    yield { type: 'limit_reached', value: 'max_session_turns' };
    return this.end(
      'limit',
      `The limit of ${this.client.policy.getMaxTurns(this.config)} turns is reached.`,
    );
  }

  /** The tools did run: the next turn must know it, also when no request went out. */
  keepToolResults(): void {
    // Without a tool result there is nothing to save: a prompt that was never sent is not added
    // here.
    if (this.isInHistory || !this.message.some(part => part.functionResponse)) return;
    this.isInHistory = true;
    this.client.addHistory({ role: 'user', parts: this.message });
  }

  private *describeGoal(): Generator<TurnEvent, void, void> {
    const snapshot = this.config.getGoalRuntime()?.getSnapshot();
    if (!snapshot?.goal) return;
    yield { type: 'goal_state', value: snapshot };
    yield { type: 'active_goal', value: projectActiveGoal(snapshot) };
  }

  // The answer

  /** Goes on in the same stream as long as hooks don't let the agent stop. */
  private async *answer(
    message: Part[],
    promptRecord: PromptRecord | undefined,
  ): AsyncGenerator<TurnEvent, TurnEndEvent, void> {
    const { work } = this.client;
    // Each round is one request. Calls, loops and errors end the turn in askModel; only an answer
    // without calls gets to the stop hook, whose reason then becomes the next message.
    for (;;) {
      const end = yield* this.askModel(message, promptRecord);
      if (end) return end;
      const reason = await this.askStopHook();
      if (reason === undefined) return this.end('answered');
      if (work.stopHookReasons.length >= MAX_STOP_HOOK_BLOCKS) {
        const message = `Stop hooks have sent the agent back ${MAX_STOP_HOOK_BLOCKS} times in a row. It stops now; the last reason was: ${reason}`;
        return { ...this.end('answered', message), isStoppedByHooks: true };
      }
      // Needed in here too, since each round raises the count and a single turn can pass the
      // limit. The reason is not added to the list in that case.
      if (this.hasReachedLimit()) return yield* this.stopAtLimit();
      work.stopHookReasons.push(reason);
      // The first time back is not announced. From the second on, the event carries a copy,
      // because the list keeps growing.
      if (work.stopHookReasons.length > 1) {
        yield { type: 'stop_hook_loop', value: [...work.stopHookReasons] };
      }
      // Front ends take what follows for the same answer.
      if (this.client.getLastModelMessageText()) yield { type: 'content', value: '\n\n' };
      // Only the feedback is sent, as the earlier message is in the history since the first round.
      message = [{ text: wrapSystemReminder(`Stop hook feedback:\n${reason}`) }];
      // Not as a prompt: no user has typed it.
      promptRecord = undefined;
      this.config.getChatRecordingService()?.recordNotification(message);
    }
  }

  /** Gives the end of the turn, or nothing when the model has no more calls. */
  private async *askModel(
    message: Part[],
    promptRecord: PromptRecord | undefined,
  ): AsyncGenerator<TurnEvent, TurnEndEvent | undefined, void> {
    const { client, config, options, signal } = this;
    const { promptId, goalContext } = options;
    const chat = client.getChat();
    // The history is passed as a function, so the reader can look at it when it needs the answered
    // calls and not only as it is now.
    const reader = new AnswerReader(options, () => readAnsweredCalls(chat.getHistoryShallow()));
    const display = client.policy.hasUser ? createMessageDisplay(config, signal) : undefined;
    client.loopDetector.startAnswer();
    // Compared after the stream: a higher count means that the chat has taken the message into its
    // history, even if the request failed later.
    const pushCount = chat.getUserContentPushCount();
    let isRepeating = false;
    try {
      const request = { message, config: { abortSignal: signal }, goalContext, promptRecord };
      for await (const event of chat.sendMessageStream(this.getModel(), request, promptId)) {
        if (event.type === 'chunk') {
          for (const piece of reader.read(event.value)) {
            yield piece;
            // Other pieces reach neither the display hooks nor the text check; finished thoughts
            // are checked in judgeAnswer.
            if (piece.type !== 'content') continue;
            display?.push(piece.value);
            // Once it is true, no more text is fed in. The remaining pieces of the chunk are still
            // passed on, then the break closes the stream.
            isRepeating ||= client.loopDetector.addText(piece.value);
          }
          if (isRepeating) break;
        } else if (event.type === 'compressed') {
          await client.noteCompression(signal);
          yield describeCompression(event);
        } else if (event.type === 'calls_begun') {
          yield event;
        } else {
          const isNewAnswer = event.type === 'model_fallback' || !event.isContinuation;
          // The model starts over, so text, display and loop check must forget the broken attempt;
          // otherwise the repeated beginning could look like a loop. A continuation keeps them,
          // since its text joins what is there.
          if (isNewAnswer) {
            reader.restart();
            display?.restart();
            client.loopDetector.startAnswer();
          }
          yield event;
        }
      }
    } finally {
      // It may have been stopped while it waited for another request.
      this.isInHistory ||= chat.getUserContentPushCount() > pushCount;
      display?.finish();
      if (signal.aborted) this.reportCancel();
    }
    // Not reached when the stream throws, so failed requests don't count towards the limit. An
    // answer broken off for repeating does count.
    client.modelTurnCount++;
    yield* reader.endThought();
    this.usage = reader.usage ?? this.usage;
    this.isCut = reader.isCut;
    return yield* this.judgeAnswer(reader, isRepeating);
  }

  private reportCancel(): void {
    const { config, options } = this;
    const event = new ApiCancelEvent(this.getModel(), options.promptId, config.getAuthType());
    reportSafely(() => logApiCancel(config, event));
  }

  /** Hands the calls on, unless they go in circles: then none of them is run. */
  private async *judgeAnswer(
    { calls, finishedThoughts }: AnswerReader,
    isRepeating: boolean,
  ): AsyncGenerator<TurnEvent, TurnEndEvent | undefined, void> {
    const { loopDetector, work } = this.client;
    // Checking has side effects, as the detector remembers what it is given, and it ends at the
    // first hit. All calls are checked before one is handed out, so a loop found at the last call
    // still keeps the first from running.
    const isLoop =
      isRepeating ||
      finishedThoughts.some(thought => loopDetector.addThought(thought)) ||
      calls.some(({ name, args, callId }) => loopDetector.addToolCall({ name, args }, callId));
    const loopType = loopDetector.getLastLoopType();
    if (isLoop && loopType) return yield* this.stopLoop(loopType);

    const getProviderId = (call: (typeof calls)[number]) => call.providerCallId ?? call.callId;
    const repeated = findRepeatedDuplicateProviderToolCall(
      calls,
      getProviderId,
      call => call.isReplay === true,
      work.answeredAsDuplicate,
    );
    if (repeated) {
      const message = duplicateProviderToolCallMessage(getProviderId(repeated));
      // The calls are in the history already and need an answer there, since none of them will be
      // run.
      this.client.closeOpenCalls(message);
      yield { type: 'error', value: { error: { message } } };
      return this.end('error', message);
    }
    // Tells answer() that the model considers itself done, which brings in the stop hook.
    if (calls.length === 0) return undefined;

    // Waited for before the first call goes out, because the reader may run a call as soon as it
    // gets it.
    await work.snapshot;
    for (const call of calls) {
      // Remembered in the work of the prompt, so a later answer that repeats the same id can be
      // recognized above.
      if (call.isReplay) work.answeredAsDuplicate.add(getProviderId(call));
      yield { type: 'tool_call', value: call };
    }
    return this.end('tool_calls');
  }

  // The end

  private *stopLoop(type: LoopType): Generator<TurnEvent, TurnEndEvent, void> {
    // Without this the history would keep calls that have no result. The description tells the
    // model why.
    this.client.closeOpenCalls(`This call was not run. ${describeLoop(type)}`);
    fireLoopDetectedStopFailure(this.config, type);
    yield { type: 'loop_stopped', value: type };
    return this.end('loop', formatLoopDetectedMessage(type));
  }

  private async askStopHook(): Promise<string | undefined> {
    const { client, config, signal } = this;
    // Checked on both sides of the hook: an aborted turn should not start one, and a reason that
    // arrives after the abort must not lead to another request.
    signal.throwIfAborted();
    const input = {
      stop_hook_active: client.work.stopHookReasons.length > 0,
      last_assistant_message: client.getLastModelMessageText() ?? '',
      ...buildContextUsage(
        getCurrentContextWindow(config),
        client.getChat().getTokenCounts().promptTokenCount,
      ),
    };
    const reason = await client.policy.askBeforeStop(config, input, signal);
    signal.throwIfAborted();
    return reason;
  }

  /**
   * Not a mere builder: "answered" also records a branch checkpoint, so it should be called once,
   * when the turn really ends. Empty fields are left out, and isCut appears only on an answered
   * turn.
   */
  private end(reason: TurnEndEvent['reason'], message?: string): TurnEndEvent {
    const { usage } = this;
    const isAnswered = reason === 'answered';
    if (isAnswered) this.config.getChatRecordingService()?.recordBranchCheckpoint();
    return {
      type: 'turn_end',
      reason,
      ...(message && { message }),
      ...(isAnswered && this.isCut && { isCut: true }),
      ...(usage && { usage }),
    };
  }

  private getModel(): string {
    return this.options.model ?? this.config.getModel();
  }
}

/**
 * Drops the status and passes the other fields of info on, together with the trigger and the
 * warning.
 */
function describeCompression({ info, triggerReason, warning }: ChatCompressedEvent): TurnEvent {
  const { compressionStatus: _, ...counts } = info;
  return { type: 'compressed', value: { ...counts, triggerReason, warning } };
}
