/*
 * Carries one prompt from the client's request to its response. `runPromptTurn` opens the
 * recording, lets `answer` do the work, then settles the recording, schedules a delivery to a
 * channel, flushes the transcript and builds the `_meta` of the response. `answer` picks one of
 * three ways: going on with an interrupted turn, running a slash command, or reading the blocks as
 * a message. Whatever is meant for the model ends in `session.continuation.run`. An abort at any
 * stage comes out as a cancelled response instead of an error.
 */
import {
  type ContentBlock,
  type PromptRequest,
  type PromptResponse,
  RequestError,
} from '@agentclientprotocol/sdk';
import {
  BRANCH_POINT_META_KEY,
  DAEMON_META_KEYS,
  SESSION_META_KEYS,
} from '@tarn-code/acp-bridge/protocol/metaKeys';
import type { Config } from '@tarn-code/core/config/config';
import { toParts } from '@tarn-code/core/engine/content/parts';
import { readMessage } from '@tarn-code/core/engine/conversation/userMessage';
import type { InvocationContext } from '@tarn-code/core/runtime/asyncContexts';
import { waitForAbortable } from '@tarn-code/core/utils/async/waitForAbortable';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { isSlashCommand } from '../../slashCommands/model/matchSlashCommand.ts';
import { takeInterruptedTurn } from '../../slashCommands/registry/lastTurn.ts';
import type { HeadlessPrompt } from '../../slashCommands/registry/runHeadlessSlashCommand.ts';
import { internalError, invalidParams, toRequestError } from '../requestErrors.ts';
import { getOpenQuestions } from '../restore/replayHistory.ts';
import type { Session } from './acpSession.ts';
import { readDaemonAttachmentReferences } from './daemon/attachmentReferences.ts';
import { parsePromptChannelDelivery, scheduleChannelDelivery } from './daemon/channelDelivery.ts';
import { showNotices, toMessageWithReferences, toUserMessage } from './promptContent.ts';
import { beginTurnRecording } from './turnRecording.ts';
import type { FinishedTurn } from './turnRun.ts';

/** Answers one prompt of the client. */
export async function runPromptTurn(
  session: Session,
  request: PromptRequest,
  signal: AbortSignal,
  invocation?: InvocationContext,
): Promise<PromptResponse> {
  const { config } = session;
  // Read before the recording begins: if this throws, no turn is left begun without an end.
  const delivery = parsePromptChannelDelivery(request);
  const settle = beginTurnRecording(config, request, invocation);
  try {
    const turn = signal.aborted ? CANCELLED : await answer(session, request, signal, invocation);
    const { stopReason, finalText } = turn;
    settle?.({
      state: stopReason === 'cancelled' ? 'cancelled' : 'completed',
      stopReason,
      finalText,
    });
    // What the model could still say is an answer, too.
    const isAnswered = stopReason === 'end_turn' || stopReason === 'max_tokens';
    if (delivery && isAnswered) {
      scheduleChannelDelivery(session, delivery, finalText, { promptId: invocation?.promptId });
    }
    // The flush has to end before the response is built, because the ids in `_meta` are passed on
    // only once the transcript is saved. Without a recorder `isSaved` is undefined, which counts
    // as not saved.
    const recorder = config.getChatRecordingService();
    // The work is done in any case. When it could not be saved, the user has been told.
    const isSaved = await recorder?.flush().then(
      () => true,
      () => false,
    );
    // Taken whatever the outcome, but passed on only for a turn that was answered and saved.
    const branchPoint = recorder?.takeBranchPoint();
    const _meta = {
      ...(isSaved && invocation && takeTurnStart(config)),
      ...(isAnswered && isSaved && branchPoint && { [BRANCH_POINT_META_KEY]: branchPoint }),
    };
    return { stopReason, ...(Object.keys(_meta).length > 0 && { _meta }) };
  } catch (error) {
    // Once the signal is aborted, any error counts as the cancellation, whatever its own message
    // says.
    if (signal.aborted) {
      settle?.({ state: 'cancelled' });
      const _meta = invocation && takeTurnStart(config);
      return { stopReason: 'cancelled', ...(_meta && { _meta }) };
    }
    settle?.({ state: 'error', error });
    const failure = toRequestError(error);
    // Only a daemon's prompt gets the start of its turn along with the error. Elsewhere the
    // original error goes on untouched.
    if (!invocation || !(failure instanceof RequestError)) throw error;
    const { code, message, data } = failure;
    // Fields can be kept beside `_meta` only if the data is an object, so data of another kind is
    // left out.
    const fields = isRecord(data) ? data : {};
    throw new RequestError(code, message, { ...fields, _meta: takeTurnStart(config) });
  }
}

/** For the `_meta` of its end. Live updates name no records, so clients of a daemon page back from this one. */
export function takeTurnStart(
  config: Pick<Config, 'getChatRecordingService'>,
): Record<string, string> | undefined {
  const recordId = config.getChatRecordingService()?.takeTurnStart();
  return recordId === undefined ? undefined : { [SESSION_META_KEYS.recordId]: recordId };
}

/** For one that was cancelled before its turn came: only a daemon may still ask what became of it. */
export function dropPrompt(
  config: Config,
  request: PromptRequest,
  invocation: InvocationContext | undefined,
): PromptResponse {
  // Begun and settled in one step, since `answer` never runs for this prompt.
  beginTurnRecording(config, request, invocation)?.({ state: 'cancelled' });
  return { stopReason: 'cancelled' };
}

const CANCELLED: FinishedTurn = { stopReason: 'cancelled', finalText: '' };

async function answer(
  session: Session,
  { prompt, _meta }: PromptRequest,
  signal: AbortSignal,
  invocation: InvocationContext | undefined,
): Promise<FinishedTurn> {
  const { config, messages } = session;
  // The id of the invocation wins over the one in the request's `_meta`.
  const daemonPromptId = invocation?.promptId ?? readText(_meta, DAEMON_META_KEYS.promptId);
  const common = { signal, ...(daemonPromptId !== undefined && { daemonPromptId }) };
  // An empty prompt with this flag means "go on". Tool calls that still wait for an answer come
  // first; only without them is the interrupted turn taken up. An empty prompt without the flag is
  // read like any other.
  if (prompt.length === 0 && readMember(_meta, SESSION_META_KEYS.continuation) === true) {
    const openCalls = getOpenQuestions(session);
    if (openCalls.length > 0) {
      const request = { ...common, kind: 'tool_results', parts: [], openCalls } as const;
      return session.continuation.run(request);
    }
    const { content, turnKind } = takeInterruptedTurn(config);
    return session.continuation.run({
      ...common,
      parts: toParts(content),
      ...(turnKind && { kind: turnKind }),
    });
  }
  // Text that an agent wrote is never run as a command, even if it begins like one.
  const isByAgent = readMember(_meta, DAEMON_META_KEYS.writtenByAgent) === true;
  const command = isByAgent ? undefined : readCommand(prompt);
  const result = command === undefined ? undefined : await runCommand(session, command, signal);
  // Told before the turn goes on, and also when the command was cancelled, as it may already have
  // changed the mode or the model.
  if (result) await session.choices.tellOwnChanges();
  if (result?.kind === 'answer') {
    return signal.aborted ? CANCELLED : { stopReason: 'end_turn', finalText: result.text };
  }
  // If the content is the very text of the command, there is nothing to put in its place, and the
  // prompt goes on below as an ordinary message.
  if (result && result.content !== command) {
    const { content, turnKind, modelOverride, onAccepted, onComplete } = result;
    try {
      // The `await` matters: without it, `onComplete` would run as soon as the turn had begun, not
      // after its end.
      return await session.continuation.run({
        ...common,
        parts: toParts(content),
        displayText: command,
        ...(turnKind && { kind: turnKind }),
        ...(modelOverride && { model: modelOverride }),
        ...(onAccepted && { onAccepted }),
      });
    } finally {
      // Runs after a failed or cancelled turn, too.
      await onComplete?.();
    }
  }
  // The prompt may need their tools, but a server that never answers must not keep the user waiting.
  const patience = AbortSignal.any([signal, AbortSignal.timeout(TOOL_SERVERS_TIMEOUT_MS)]);
  // When only the ten seconds are over, `signal` is not aborted, so `throwIfAborted` does nothing
  // and the prompt goes on without the missing servers. When the user cancels, it throws.
  await waitForAbortable(config.waitForMcpReady(), patience).catch(() => signal.throwIfAborted());
  const references = readDaemonAttachmentReferences(
    readMember(_meta, DAEMON_META_KEYS.attachmentReferences),
  );
  const message = references
    ? toMessageWithReferences(prompt, references, config)
    : toUserMessage(prompt, config.getTargetDir());
  // In a chat, the prompt holds more than its member has written.
  const shown = readText(_meta, DAEMON_META_KEYS.promptDisplayText);
  // Changes only what is shown; the model still gets the whole `text`.
  if (shown !== undefined) message.displayText = shown;
  const { request, notices } = await readMessage({ ...message, isByAgent }, config, signal).catch(
    error => {
      // A cancellation keeps its own reason here instead of being wrapped as an internal error.
      signal.throwIfAborted();
      throw internalError(getErrorMessage(error));
    },
  );
  // Shown before the check for emptiness, so the user still reads the notices when nothing is left
  // to send.
  await showNotices(notices, messages);
  if (request.parts.length === 0) throw invalidParams('The prompt is empty.');
  return session.continuation.run({ ...common, ...request });
}

const TOOL_SERVERS_TIMEOUT_MS = 10_000;

/** Files and pictures beside it make a prompt of anything. */
function readCommand(prompt: readonly ContentBlock[]): string | undefined {
  // Exactly one text block counts. The trimmed text is returned, so blanks around a command don't
  // matter, and `answer` compares the result with this same trimmed text.
  const [block] = prompt;
  if (prompt.length !== 1 || block?.type !== 'text') return undefined;
  const text = block.text.trim();
  return isSlashCommand(text) ? text : undefined;
}

/**
 * An `answer` ends the turn without the model; the other kind holds content to send to it.
 */
type CommandResult = { kind: 'answer'; text: string } | HeadlessPrompt;

async function runCommand(
  { config, settings, conversation, messages, approvals }: Session,
  text: string,
  signal: AbortSignal,
): Promise<CommandResult> {
  const { runHeadlessSlashCommand } = await import(
    '../../slashCommands/registry/runHeadlessSlashCommand.ts'
  );
  const result = await runHeadlessSlashCommand(text, config, signal, {
    settings,
    conversation,
    mode: 'acp',
    // Tool calls that the command makes itself go through the session's approvals, under the
    // signal of the prompt.
    onCallEvent: event => {
      if (event.type === 'calls_changed') approvals.take(event.calls, signal);
    },
    onNotice: notice => void messages.emitSlashCommandOutput(`${notice}\n\n`),
  });
  // Sent here, so `answer` only has to return the text as `finalText`. An empty one sends nothing.
  if (result.kind === 'answer' && result.text) await messages.emitSlashCommandOutput(result.text);
  return result;
}
