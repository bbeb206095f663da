import type { Config } from '@tarn-code/core/config/config';
import { partToString, toParts } from '@tarn-code/core/engine/content/parts';
import { wrapSystemReminder } from '@tarn-code/core/engine/content/systemReminderTags';
import type { Conversation, PromptRequest } from '@tarn-code/core/engine/conversation/conversation';
import type { InboxEntry } from '@tarn-code/core/engine/conversation/inbox';
import { TURN_TEXTS } from '@tarn-code/core/engine/conversation/turnTexts';
import { readMessage } from '@tarn-code/core/engine/conversation/userMessage';
import type { ToolCall } from '@tarn-code/core/engine/scheduler/toolCallRecords';
import { registerLastWords } from '@tarn-code/core/runtime/exitCleanup';
import { settleChatRecording } from '@tarn-code/core/sessions/recording/settleChatRecording';
import { ToolNames } from '@tarn-code/core/tools/base/toolNames';
import { writeAtOnce, writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import type { LoadedSettings } from '../config/settings/settings.ts';
import { describeSessionRefusal } from '../diagnostics/sessionRefusal.ts';
import type { BaseJsonOutputAdapter } from '../programOutput/baseJsonOutputAdapter.ts';
import { isSlashCommand } from '../slashCommands/model/matchSlashCommand.ts';
import { takeInterruptedTurn } from '../slashCommands/registry/lastTurn.ts';
import type {
  HeadlessCommandResult,
  HeadlessPrompt,
} from '../slashCommands/registry/runHeadlessSlashCommand.ts';
import { createMissingValueError } from './errorExits.ts';
import { limitTime } from './runBudget.ts';
import { describeEnd, describeFailure, describeStop, throwIfStopped } from './runFailures.ts';
import { RunOutput } from './runOutput.ts';
import {
  emitNonInteractiveFinalMessage,
  readSessionFigures,
  stopBackgroundTasks,
} from './runResult.ts';
import { describeSessionOnce } from './sessionDescription.ts';

export interface RunOptions {
  adapter: BaseJsonOutputAdapter;
  /** The one of the session, made for runs without a user. */
  conversation: Conversation;
  /** Cancels the run. */
  abortController?: AbortController;
  /** Called once it is certain that the prompt needs a model, for runs that have not signed in. */
  signIn?: () => Promise<void>;
  /** What was piped in beside the input. A stranger may have written it, so it commands nothing. */
  pipedText?: string;
  /** The input is no command, whatever it begins with. */
  isPlainText?: boolean;
  /** There when a program answers the questions about tool calls. */
  controlService?: ApprovalService;
  /** A cancelled run ends with `TurnInterruptedError`, after which the session goes on. */
  recoverableCancellation?: boolean;
  /** There is no new input: what the model has not answered yet is sent again. */
  continueLastTurn?: boolean;
  /** There is no new input: these open the turn. */
  news?: readonly InboxEntry[];
}

export interface ApprovalService {
  /** For the calls of one answer; told of each change. */
  getToolCallUpdateCallback(): (calls: readonly ToolCall[]) => void;
}

/**
 * Works through one prompt until the model asks for no more tools. Whatever happens, the adapter gets
 * exactly one result. Gives the exit code; a failure is thrown. The process goes on in either case.
 */
export async function runNonInteractive(
  config: Config,
  settings: LoadedSettings,
  input: string,
  promptId: string,
  options: RunOptions,
): Promise<number> {
  const { adapter, conversation, abortController = new AbortController(), signIn } = options;
  const { signal } = abortController;
  const startTime = Date.now();
  const stopClock = limitTime(config.getMaxWallTimeSeconds(), abortController);
  const askProgram = options.controlService?.getToolCallUpdateCallback();
  const output = new RunOutput(config, adapter, signal, askProgram);
  const leaveAgents = output.followAgents();
  let onComplete: (() => unknown) | undefined;
  const emitFailure = (failure: unknown) =>
    adapter.emitResult({
      isError: true,
      durationMs: Date.now() - startTime,
      apiDurationMs: output.turn.totalAnswerMs,
      numTurns: output.turn.answerCount,
      errorMessage: describeFailure(failure, config),
      ...readSessionFigures(config),
    });
  const forgetLastWords = registerLastWords(() =>
    writeAtOnce(() => {
      output.close();
      emitFailure(describeStop(signal));
    }),
  );
  try {
    await config.assertCanStartTurn().catch(error => {
      throw describeSessionRefusal(error, config.getSessionId());
    });
    await describeSessionOnce(config, adapter);
    let { news = [] } = options;
    const prompt = await readPrompt(config, settings, input, options, signal, output);
    throwIfStopped(signal);
    if (prompt.kind === 'answer' && !prompt.isError) news = conversation.takeOwedNews();
    if (prompt.kind === 'answer' && news.length === 0) {
      const { text, isError } = prompt;
      const settle = async () => {
        await settleChatRecording(config);
        forgetLastWords();
      };
      await emitNonInteractiveFinalMessage(text, isError, adapter, config, startTime, settle);
      if (isError && config.getOutputFormat() === 'text') writeStderrLine(text);
      return isError ? 1 : 0;
    }
    if (prompt.kind === 'prompt') onComplete = prompt.onComplete;
    await signIn?.();
    const goalRun = await followGoal(config, conversation);
    const maxToolCalls = config.getMaxToolCalls();
    const ask = (request: Omit<PromptRequest, 'signal'>) =>
      conversation.run(
        {
          signal,
          ...request,
          ...(maxToolCalls >= 0 && { maxToolCalls }),
          isDone: calls => output.takeStructuredResult(calls),
        },
        event => output.take(event),
      );
    const lacksValue = () => config.getJsonSchema() && output.structuredResult === undefined;
    let end = await ask({
      promptId,
      ...(prompt.kind === 'prompt' && news.length === 0
        ? describePrompt(prompt, input, options, config)
        : { kind: 'automatic' as const, parts: [], news }),
    });
    if (end.reason === 'finished') output.takeWrittenValue();
    if (end.reason === 'finished' && lacksValue() && !signal.aborted) {
      // Models like to answer in words, and have found out everything already.
      end = await ask({ kind: 'automatic', parts: [{ text: HAND_IN }] });
      if (end.reason === 'finished') output.takeWrittenValue();
    }
    throwIfStopped(signal);
    if (end.reason !== 'finished') throw describeEnd(end, output.turn.failure, config);
    if (end.message) writeStderrLine(end.message);
    if (lacksValue()) throw createMissingValueError();
    // The value that was asked for is there, and whatever still runs beside it has lost its purpose.
    const hasValue = output.structuredResult !== undefined;
    if (hasValue) await stopBackgroundTasks(config);
    const goal = await goalRun?.end();
    // Whoever has read the result can rely on the transcript, whatever happens to this process.
    await settleChatRecording(config);
    const answer = [output.answer, goal?.text].filter(Boolean).join('\n\n');
    // A program that asked for a value has got it, whatever has become of the goal and of the last words.
    const isCut = !hasValue && end.isCut === true;
    if (isCut) writeStderrLine(TURN_TEXTS.cutAnswer);
    const isError = isCut || (!hasValue && goal?.isMet === false);
    forgetLastWords();
    adapter.emitResult({
      isError,
      ...(isError && { errorMessage: isCut ? TURN_TEXTS.cutAnswer : answer }),
      durationMs: Date.now() - startTime,
      apiDurationMs: output.turn.totalAnswerMs,
      numTurns: output.turn.answerCount,
      ...readSessionFigures(config),
      ...(hasValue ? { structuredResult: output.structuredResult } : { summary: answer }),
    });
    return isError ? 1 : 0;
  } catch (error) {
    const failure = signal.aborted ? describeStop(signal, options.recoverableCancellation) : error;
    output.close();
    await settleChatRecording(config);
    forgetLastWords();
    emitFailure(failure);
    throw failure;
  } finally {
    stopClock();
    leaveAgents();
    await onComplete?.();
    await adapter.waitForOutput();
  }
}

const VALUE_WANTED = `A program reads your answer. When the task is done, hand it in with the tool ${ToolNames.STRUCTURED_OUTPUT}; a text is not read.`;
const HAND_IN = `Your answer was not read. Hand it in with the tool ${ToolNames.STRUCTURED_OUTPUT}.`;

async function readPrompt(
  config: Config,
  settings: LoadedSettings,
  input: string,
  { conversation, continueLastTurn, news, isPlainText = false, pipedText = '', signIn }: RunOptions,
  signal: AbortSignal,
  output: RunOutput,
): Promise<HeadlessCommandResult> {
  if (news) return { kind: 'prompt', content: [] };
  if (continueLastTurn) return takeInterruptedTurn(config);
  if (!isPlainText && isSlashCommand(input)) {
    const { runHeadlessSlashCommand } = await import(
      '../slashCommands/registry/runHeadlessSlashCommand.ts'
    );
    const result = await runHeadlessSlashCommand(input, config, signal, {
      settings,
      conversation,
      signIn,
      pipedText,
      onCallEvent: event => output.take(event),
    });
    // Some texts only look like a command, and come back as they were.
    if (result.kind !== 'prompt' || result.content !== input) return result;
  }
  const { request, notices } = await readMessage({ text: input }, config, signal);
  config.warnings.push(...notices.map(({ text }) => text));
  const {
    parts: [typed, ...files],
    onAccepted,
  } = request;
  // No "@" in it names a file.
  const text = [pipedText, typed?.text].filter(Boolean).join('\n\n');
  const content = [{ text }, ...files];
  return { kind: 'prompt', content, ...(onAccepted && { onAccepted }) };
}

function describePrompt(
  { content, turnKind, modelOverride, onAccepted }: HeadlessPrompt,
  input: string,
  { continueLastTurn }: RunOptions,
  config: Config,
): Omit<PromptRequest, 'signal'> {
  const reminders = config.getJsonSchema() ? [{ text: wrapSystemReminder(VALUE_WANTED) }] : [];
  const isTyped = partToString(content) === input && reminders.length === 0;
  return {
    kind: turnKind ?? 'prompt',
    parts: [...toParts(content), ...reminders],
    ...(!isTyped && !continueLastTurn && { displayText: input }),
    ...(modelOverride && { model: modelOverride }),
    ...(onAccepted && { onAccepted }),
  };
}

/** For a run that ends with its work or with a value; other sessions keep their goal. */
async function followGoal(config: Config, { endsWithWork }: Conversation) {
  const endsGoal = endsWithWork || config.getJsonSchema() !== undefined;
  const goal = endsGoal ? config.getGoalRuntime()?.getSnapshot().goal : undefined;
  if (goal?.status !== 'active') return undefined;
  const { endGoalRun } = await import('@tarn-code/core/goals/goalTurns');
  return { end: () => endGoalRun(config) };
}
