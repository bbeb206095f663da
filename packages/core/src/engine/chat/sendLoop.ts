/**
 * One exchange with a model: the request goes out, the answer comes in, and whatever the provider does
 * in between, the history afterwards is one that the next request can use.
 */
import { reportError } from '../../log/errorReporting.ts';
import { acquireSleepInhibitor } from '../../runtime/sleepInhibitor.ts';
import {
  ContentRetryEvent,
  ContentRetryFailureEvent,
  ProtocolTagSanitizedEvent,
} from '../../telemetry/events/conversationEvents.ts';
import {
  logContentRetry,
  logContentRetryFailure,
  logProtocolTagSanitized,
} from '../../telemetry/modelRequestLoggers.ts';
import { reportSafely } from '../../telemetry/reportSafely.ts';
import type { ChatEvent, RetryEvent } from '../client/turnEvents.ts';
import { InvalidStreamError } from '../content/content.ts';
import type { Part } from '../content/contentTypes.ts';
import { toParts } from '../content/parts.ts';
import { FinishReason } from '../contentGenerator/contentGenerator.ts';
import type { RetryBudget } from '../retry/retryLoop.ts';
import { AnswerTooLongError } from '../transport/answerLimits.ts';
import type { SendRequest } from './chatTypes.ts';
import { buildApiErrorReportContext } from './errorReportContext.ts';
import { IncomingAnswer } from './incomingAnswer.ts';
import type { LlmChat } from './llmChat.ts';
import { answerWithFallbacks } from './modelFallback.ts';
import { findModelRoute, type ModelRoute } from './modelRoute.ts';
import { PromptSize } from './promptSize.ts';
import { replaceRefusedFiles } from './refusedFiles.ts';
import { buildSchemaDepthHint } from './schemaDepthHint.ts';
import { classifyStreamError } from './streamFailures.ts';
import { withParts } from './toolCallResponses.ts';
import { takeOutWrittenCalls } from './writtenCalls.ts';

/**
 * As a generator it does nothing before the first event is asked for, not even enter the queue.
 * The finally block also runs when the reader leaves its loop early, so the queue and the sleep
 * hold are released then too.
 */
export async function* sendMessage(
  chat: LlmChat,
  model: string,
  request: SendRequest,
  promptId: string,
): AsyncGenerator<ChatEvent, void, void> {
  const leaveQueue = await chat.sendQueue.enter(request.config?.abortSignal);
  const sleepHold = acquireSleepInhibitor(chat.config, 'Tarn Code is streaming a model response');
  try {
    yield* new Exchange(chat, request, promptId).run(model);
  } finally {
    sleepHold.release();
    leaveQueue();
  }
}

/** After the first. */
const MAX_ATTEMPTS_AFTER_FAULTS = 2;

/**
 * Holds the state of a single exchange, so a new one is made for each message. An answer reaches
 * the history through commit, either whole from finish or as the text shown so far when run ends
 * without one.
 */
class Exchange {
  private readonly chat: LlmChat;
  private readonly request: SendRequest;
  private readonly promptId: string;
  private readonly signal: AbortSignal | undefined;
  private readonly message: Part[];
  private readonly promptSize: PromptSize;
  private readonly answer: IncomingAnswer;
  /** The way to the model whose answer it is. */
  private route: ModelRoute | undefined;
  /**
   * Tells the end of run whether a turn is stored already; without it an answer could be stored
   * twice.
   */
  private isCommitted = false;
  private hasCalls = false;

  constructor(chat: LlmChat, request: SendRequest, promptId: string) {
    this.chat = chat;
    this.request = request;
    this.promptId = promptId;
    this.signal = request.config?.abortSignal;
    this.message = toParts(request.message);
    this.promptSize = new PromptSize(chat, this.signal);
    this.answer = new IncomingAnswer(chat, request, promptId);
  }

  async *run(model: string): AsyncGenerator<ChatEvent, void, void> {
    const { chat, request, answer, signal } = this;
    // This stands before the push and outside the try block: a message that is too long leaves the
    // history untouched and isn't reported as a model error.
    if (request.promptRecord) await this.promptSize.assertFits(this.message, model);
    chat.pushUserContent(this.message, request);
    // A process that is killed must not have done what its session does not know of.
    const isRecorded = chat.waitForRecording();
    try {
      const route = await findModelRoute(chat.config, model);
      yield* this.promptSize.reduceNearLimit(route);
      // The write goes on while the route is looked up and the history shortened, and is awaited
      // only here, before the request goes out.
      await isRecorded;
      const answerOn = (way: ModelRoute) => this.answerOn(way);
      const takeBack = () => answer.takeBack();
      // Only an explicit false turns the fallbacks off; a request that leaves the setting out gets
      // them.
      if (request.allowFallback === false) yield* answerOn(route);
      else yield* answerWithFallbacks(chat.config, route, { answerOn, takeBack, signal });
      // Its calls run next. A disk may take its time, and an answer without any is complete.
      if (this.hasCalls) await chat.waitForRecording();
    } catch (error) {
      // This has to come before the finally block, which would otherwise store the text received
      // so far as a turn.
      if (error instanceof AnswerTooLongError) answer.takeBack();
      // An exchange that was aborted is no failure to report, but the error still goes to the
      // caller.
      if (!signal?.aborted) await this.report(error);
      throw error;
    } finally {
      // Also reached when the reader of the events just stops.
      if (!this.isCommitted) this.keepWhatWasShown();
    }
  }

  /** Begins anew as often as it makes sense. All attempts count together. */
  private async *answerOn(route: ModelRoute): AsyncGenerator<ChatEvent, void, void> {
    // Set again for each model that is tried, so text kept after a failure is stored under the
    // model that was tried last.
    this.route = route;
    // Made once per call, outside the loop: a new start on the same route goes on counting, while
    // a fallback route gets a fresh budget.
    const budget: RetryBudget = { attempts: 0 };
    let previousFailure: unknown;
    let faults = 0;
    for (;;) {
      try {
        // With a limit of 2 the tries begin with 0, 1 and 2 faults, and the third is the last. If
        // that fails too, the count becomes 3 and the error is thrown.
        const isLastTry = faults === MAX_ATTEMPTS_AFTER_FAULTS;
        yield* this.answer.receive({ route, budget, previousFailure, isLastTry });
        yield* this.finish(route);
        return;
      } catch (error) {
        // Cleared first, so that only a failure in mid-stream is handed to the next attempt. After
        // a fault or a shortened history the next one starts without it.
        previousFailure = undefined;
        // Comes before all other cases, since an abort may look like a broken stream and must not
        // start another attempt.
        if (this.signal?.aborted) throw error;
        const { kind } = classifyStreamError(error);
        if (error instanceof InvalidStreamError) {
          faults++;
          this.logFault(error, faults, route);
          if (faults > MAX_ATTEMPTS_AFTER_FAULTS) throw error;
          yield this.startAnew();
        } else if (kind === 'context_length' || kind === 'payload_too_large') {
          // A refusal that came before any piece of the answer needs no retry event, as there is
          // nothing to take back.
          if (!this.answer.isEmpty) yield this.startAnew();
          // Throws the refusal when nothing more can be done, which ends this loop. The refusals
          // are counted for the whole exchange, not per route: a second one for the context length
          // is thrown even if the first came from another model.
          yield* this.promptSize.reduceAfterRefusal(route, kind, error);
        } else if (this.leaveOutRefusedFiles(error)) {
          if (!this.answer.isEmpty) yield this.startAnew();
        } else if (this.answer.isStreaming) {
          // The retry loop judges it, and waits or gives up.
          previousFailure = error;
        } else throw error;
      }
    }
  }

  /** Each time something is gone, so this comes to an end. */
  private leaveOutRefusedFiles(error: unknown): boolean {
    const history = replaceRefusedFiles(this.chat.getHistoryShallow(), error);
    if (history) this.chat.setHistory(history);
    return history !== undefined;
  }

  /**
   * Every caller has to yield the event this returns; otherwise the answer is emptied here while
   * the reader still holds the old pieces.
   */
  private startAnew(): RetryEvent {
    this.answer.takeBack();
    return { type: 'retry', isContinuation: false };
  }

  /**
   * The count includes the current fault, so 1 and 2 are logged as retries and 3 as the final
   * failure.
   */
  private logFault(fault: InvalidStreamError, count: number, { model }: ModelRoute): void {
    const { config } = this.chat;
    reportSafely(() => {
      if (count > MAX_ATTEMPTS_AFTER_FAULTS) {
        logContentRetryFailure(config, new ContentRetryFailureEvent(count, fault.type, model));
      } else logContentRetry(config, new ContentRetryEvent(count, fault.type, 0, model));
    });
  }

  /**
   * Some models write their calls as text. Such calls are taken out, stored as real ones behind
   * the remaining text, and sent to the reader in an extra chunk, because the stream itself did
   * not hold them as calls.
   */
  private *finish(route: ModelRoute): Generator<ChatEvent, void, void> {
    const { parts } = this.answer;
    const written = takeOutWrittenCalls(parts, this.answer.listOfferedTools());
    if (!written) {
      this.commit(parts, route);
      return;
    }
    const { calls, rest } = written;
    this.logSanitizedMarkup(calls.length, route);
    // Stored before the chunk is yielded: a reader that stops at that chunk would otherwise leave
    // the history without the calls it has just received.
    this.commit([...rest, ...calls], route);
    const value = withParts({ candidates: [{ finishReason: FinishReason.STOP }] }, calls);
    yield { type: 'chunk', value };
  }

  private logSanitizedMarkup(toolCallCount: number, { model }: ModelRoute): void {
    const { chat, promptId } = this;
    const details = { model, promptId, tagName: 'invoke', toolCallCount };
    reportSafely(() =>
      logProtocolTagSanitized(chat.config, new ProtocolTagSanitizedEvent(details)),
    );
  }

  private commit(parts: Part[], route: ModelRoute): void {
    // Set before the turn is handed over, so if that throws, the end of run doesn't try to store a
    // second one.
    this.isCommitted = true;
    this.hasCalls = parts.some(({ functionCall }) => functionCall);
    const { usage, storedTurn } = this.answer;
    this.chat.commitAssistantTurn(parts, route, this.request, usage, storedTurn);
  }

  /**
   * Keeps the text alone, without calls, so no call from a broken answer waits for a result.
   * Nothing is stored when only blanks came, or when the failure came before any route was tried.
   */
  private keepWhatWasShown(): void {
    const text = this.answer.closeEarly();
    if (this.route && text.trim() !== '') this.commit([{ text }], this.route);
  }

  private async report(error: unknown): Promise<void> {
    const { chat, message } = this;
    if (error instanceof Error) {
      // Changes the error itself, which run throws on afterwards, so the caller's message carries
      // the hint as well. The hint is empty unless the message looks like a schema refusal and a
      // cyclic tool is found.
      error.message += await buildSchemaDepthHint(error.message, chat.config.getToolRegistry());
    }
    await reportError(
      error,
      'Error when talking to the model',
      buildApiErrorReportContext(chat, message),
      'chat',
      { contextAlreadySummarized: true },
    );
  }
}
