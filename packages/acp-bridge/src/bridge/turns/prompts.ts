/*
 * Admits prompts to a session, runs them one after another at the agent and settles what remains
 * after each. sendPrompt checks a prompt, adds it to the pending list and hangs runPrompt on the
 * session's promptTail; its caller gets whichever comes first, the turn's end or the withdrawal. A
 * prompt stays 'queued' until beginPrompt, and that state decides who handles an abort:
 * watchWithdrawal before, the cancel request of runPrompt after. When the last pending prompt
 * settles, mid-turn messages that no step took come back through sendPrompt. continueSession and
 * cancelSession work on the same entry.
 */
import { randomUUID } from 'node:crypto';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type { ChannelDeliveryTarget } from '../../client/channelDelivery.ts';
import { extractErrorMessage } from '../../errors/errorDetail.ts';
import { PromptQueueFullError, ServeError } from '../../errors/serveErrors.ts';
import { SESSION_EVENTS } from '../../events/eventTypes.ts';
import {
  PROMPT_CANCEL_METHOD,
  SERVE_CONTROL_EXT_METHODS,
  TODO_STOP_GUARD_QUEUE_RELEASE_METHOD,
} from '../../protocol/extMethods.ts';
import { DAEMON_META_KEYS, SESSION_META_KEYS } from '../../protocol/metaKeys.ts';
import {
  askAgent,
  type BridgeState,
  type ClientContext,
  isLive,
  requireSession,
} from '../bridgeState.ts';
import { schedulePromptSettledClose } from '../sessions/autoClose.ts';
import { findCloseOutcome } from '../sessions/closeState.ts';
import type { SessionEntry } from '../sessions/sessionEntries.ts';
import { takeUndrainedMessages } from './midTurnQueue.ts';
import type { PendingPrompt, PromptResult } from './pendingPrompt.ts';
import {
  assertContent,
  extractMediaBlocks,
  extractPromptText,
  removeOwnMeta,
  resolveContent,
} from './promptContent.ts';
import { broadcastPromptCancelledOnce, publishPromptTerminal } from './turnEnd.ts';

export interface PromptRequest {
  prompt: readonly unknown[];
  _meta?: unknown;
}

export interface PromptOptions extends ClientContext {
  promptId?: string | undefined;
  /** The agent has the answer delivered there. */
  channelDelivery?: { deliveryId: string; target: ChannelDeliveryTarget } | undefined;
  /** The agent goes on by itself; the prompt is empty. */
  continue?: boolean;
  /** A model has written the prompt, and may have been talked into "/approval-mode yolo". */
  isByAgent?: boolean;
  /** The prompt runs or waits in the queue. */
  onPromptAdmitted?: () => void;
}

/**
 * Sends a prompt when all earlier ones of its session have ended. Completes with the agent's answer;
 * clients learn of the end by exactly one event.
 */
export async function sendPrompt(
  state: BridgeState,
  sessionId: string,
  request: PromptRequest,
  signal?: AbortSignal,
  options: PromptOptions = {},
): Promise<PromptResult> {
  const closeOutcome = findCloseOutcome(state, sessionId);
  // A close under way is waited for, so that requireSession judges by its result. From there to
  // the push into the list there is no further await: two calls can't both pass the checks for the
  // same id or the last free place.
  if (closeOutcome) await closeOutcome;
  const { entry, clientId } = requireSession(state, sessionId, options);
  assertContent(entry, request.prompt);
  // A client that has lost the answer asks again. Its prompt must not run twice.
  if (options.promptId !== undefined && isKnownPrompt(entry, options.promptId)) {
    throw new PromptIdInUseError(sessionId, options.promptId);
  }
  const limit = state.limits.maxPendingPromptsPerSession;
  // The count takes in the running prompt. With a limit of 5, one that runs and four that wait
  // make 5 >= 5, and the next is refused.
  if (entry.pendingPromptCount >= limit) {
    throw new PromptQueueFullError(limit, entry.pendingPromptCount, sessionId);
  }
  const prompt = createPendingPrompt(request, options.promptId, clientId);
  // Before its sender learns that it was taken: a daemon that is killed then can still tell of it.
  state.options.services?.promptLedger?.noteInFlight(sessionId, prompt.promptId);
  const hadToQueue = entry.pendingPromptList.length > 0;
  entry.pendingPromptCount++;
  entry.pendingPromptList.push(prompt);
  const abort = () => prompt.abortController.abort(signal?.reason);
  // A signal that is already aborted fires no event, so it is passed on by hand; watchWithdrawal
  // then finds the prompt's own signal aborted and rejects at once.
  if (signal?.aborted) abort();
  else signal?.addEventListener('abort', abort, { once: true });

  // It belongs to the request that has brought it, also after a long wait.
  const run = state.telemetry.captureContext();
  // The tail set below swallows failures, so this runs whether the prompt before ended well or
  // failed.
  const turn = entry.promptTail.then(() =>
    run(() => runPrompt(state, entry, prompt, request, options)),
  );
  const withdrawal = watchWithdrawal(state, entry, prompt);
  // A prompt that was withdrawn while it waited leaves the queue at once, but keeps its place in the chain.
  const outcome = Promise.race([turn, withdrawal]);
  turn.catch(() => {});
  // The chain follows the turn, not the outcome. Say A runs while B and C wait and B is withdrawn:
  // B's caller hears at once, but B's turn comes only after A and then fails at its first check.
  // Following the outcome, C would start beside A.
  entry.promptTail = turn.then(
    () => {},
    () => {},
  );
  options.onPromptAdmitted?.();
  state.options.onActivity?.();
  try {
    return await outcome;
  } catch (error) {
    noteForwardFailure(state, entry, prompt, error);
    throw error;
  } finally {
    signal?.removeEventListener('abort', abort);
    settlePrompt(state, entry, prompt, hadToQueue);
  }
}

function isKnownPrompt({ pendingPromptList, terminalTurnStatuses }: SessionEntry, id: string) {
  return terminalTurnStatuses.has(id) || pendingPromptList.some(({ promptId }) => promptId === id);
}

function createPendingPrompt(
  { prompt, _meta }: PromptRequest,
  promptId: string = randomUUID(),
  originatorClientId: string | undefined,
): PendingPrompt {
  const content = extractMediaBlocks(prompt);
  return {
    promptId,
    text: readText(_meta, DAEMON_META_KEYS.promptDisplayText) ?? extractPromptText(prompt),
    ...(content && { content }),
    queuedAt: Date.now(),
    state: 'queued',
    ...(originatorClientId !== undefined && { originatorClientId }),
    abortController: new AbortController(),
    removed: false,
    terminalPublished: false,
  };
}

/** Fails when the prompt is withdrawn before it runs. */
function watchWithdrawal(
  state: BridgeState,
  entry: SessionEntry,
  prompt: PendingPrompt,
): Promise<never> {
  const { signal } = prompt.abortController;
  return new Promise((_resolve, reject) => {
    const withdraw = () => {
      // While the files are being read the prompt still counts as queued. Once it runs, this
      // promise stays open for good, and the race in sendPrompt is decided by the turn alone.
      if (prompt.state !== 'queued') return;
      releaseTodoStopGuard(state, entry);
      publishPromptTerminal(state, entry, prompt, { kind: 'cancelled', neverRan: true });
      reject(signal.reason);
    };
    if (signal.aborted) withdraw();
    else signal.addEventListener('abort', withdraw, { once: true });
  });
}

async function runPrompt(
  state: BridgeState,
  entry: SessionEntry,
  prompt: PendingPrompt,
  request: PromptRequest,
  options: PromptOptions,
): Promise<PromptResult> {
  const { signal } = prompt.abortController;
  // A prompt withdrawn while it waited ends here. Its terminal is out already, so it leaves before
  // the try that would tell of an error.
  signal.throwIfAborted();
  const { blocks, references } = await resolveContent(entry, request.prompt);
  // Reading the files takes time: the prompt may have been withdrawn or the session ended
  // meanwhile. No await lies between these checks and beginPrompt, so what they find still holds
  // there.
  signal.throwIfAborted();
  if (!isLive(state, entry)) throw new SessionEndedError(entry.sessionId);
  beginPrompt(state, entry, prompt);
  publishPromptContent(entry, prompt, request);

  const { sessionId, channel } = entry;
  const { promptId, originatorClientId } = prompt;
  const cancel = () => {
    // The agent ends with its daemon. A question that stands open then is not to count as declined.
    if (state.shuttingDown) return;
    askAgent(state, channel, PROMPT_CANCEL_METHOD, { sessionId, promptId }).catch(() => {});
  };
  // Takes over from watchWithdrawal, which ignores aborts once the state is 'running'. The abort
  // only asks the agent to stop; the turn still lasts until the request below is answered.
  signal.addEventListener('abort', cancel, { once: true });
  // Starts only now, so the time in the queue and the reading of files don't count.
  const deadline = startDeadline(state, entry, prompt);
  const shown = readText(request._meta, DAEMON_META_KEYS.promptDisplayText);
  try {
    // The client's meta is spread first, so the bridge's own entries win over equal names. The
    // display text was read from the unfiltered meta and is put back by name.
    const params = {
      sessionId,
      prompt: blocks,
      _meta: {
        ...removeOwnMeta(request._meta),
        ...(shown !== undefined && { [DAEMON_META_KEYS.promptDisplayText]: shown }),
        ...(references && { [DAEMON_META_KEYS.attachmentReferences]: references }),
        [DAEMON_META_KEYS.invocation]: { sessionId, promptId, originatorClientId },
        ...(options.channelDelivery && {
          [DAEMON_META_KEYS.channelDelivery]: options.channelDelivery,
        }),
        ...(options.continue && { [SESSION_META_KEYS.continuation]: true }),
        ...(options.isByAgent && { [DAEMON_META_KEYS.writtenByAgent]: true }),
      },
    };
    const { telemetry } = state;
    const result = await telemetry.withSpan('prompt.dispatch', { 'session.id': sessionId }, () =>
      channel.child.request<PromptResult>('session/prompt', telemetry.injectPromptContext(params)),
    );
    // An answer that comes after the deadline is dropped: clients have already been told that the
    // prompt failed, and the caller must hear the same.
    if (deadline.isOver())
      throw new PromptDeadlineExceededError(state.limits.promptDeadlineMs ?? 0);
    publishPromptTerminal(state, entry, prompt, { kind: 'complete', result });
    return result;
  } catch (error) {
    const code = readText(error, 'code');
    const message = extractErrorMessage(error);
    publishPromptTerminal(state, entry, prompt, {
      kind: 'error',
      error: { message, ...(code !== undefined && { code }) },
      _meta: readMember(readMember(error, 'data'), '_meta'),
    });
    throw error;
  } finally {
    deadline.end();
    signal.removeEventListener('abort', cancel);
    settleActivePromptState(state, entry, promptId);
  }
}

/**
 * Marks the prompt as the session's active one. Once these fields are set, cancelSession addresses
 * the agent instead of the pending list, and an abort no longer counts as a withdrawal.
 */
function beginPrompt(state: BridgeState, entry: SessionEntry, prompt: PendingPrompt): void {
  prompt.state = 'running';
  prompt.startedAt = Date.now();
  entry.lastTurnAt = prompt.startedAt;
  entry.promptActive = true;
  state.activePromptCounter++;
  entry.activePromptId = prompt.promptId;
  if (prompt.originatorClientId === undefined) delete entry.activePromptOriginatorClientId;
  else entry.activePromptOriginatorClientId = prompt.originatorClientId;
  // Else only the first cancel of a session would ever be told.
  entry.cancelBroadcastWithoutPrompt = false;
  delete entry.todoStopGuardAwaitingQueuedPromptOwnerPromptId;
}

function settleActivePromptState(state: BridgeState, entry: SessionEntry, promptId: string): void {
  if (entry.activePromptId !== promptId) return;
  delete entry.activePromptId;
  delete entry.activePromptOriginatorClientId;
  // beginPrompt raised the counter together with promptActive. Lowering it only while the flag
  // stands keeps one prompt from being subtracted twice.
  if (!entry.promptActive) return;
  entry.promptActive = false;
  state.activePromptCounter--;
  entry.sessionLastSeenAt = Date.now();
  entry.lastTurnAt = entry.sessionLastSeenAt;
  state.options.onActivity?.();
}

/** The agent doesn't repeat what its client has said, so the other clients learn it here. */
function publishPromptContent(
  entry: SessionEntry,
  { promptId, originatorClientId }: PendingPrompt,
  { prompt, _meta }: PromptRequest,
): void {
  // With a display text, it stands for all text blocks together, and the other blocks keep their
  // order. A prompt of text, image, text is shown as the display text and the image. The empty
  // prompt of a continuation publishes nothing.
  const shown = readText(_meta, DAEMON_META_KEYS.promptDisplayText);
  const blocks =
    shown === undefined
      ? prompt
      : [
          { type: 'text', text: shown },
          ...prompt.filter(block => readText(block, 'type') !== 'text'),
        ];
  for (const content of blocks) {
    entry.events.publish({
      type: SESSION_EVENTS.update,
      data: {
        sessionId: entry.sessionId,
        update: { sessionUpdate: 'user_message_chunk', content },
      },
      promptId,
      ...(originatorClientId !== undefined && { originatorClientId }),
    });
  }
}

function startDeadline(state: BridgeState, entry: SessionEntry, prompt: PendingPrompt) {
  const { promptDeadlineMs } = state.limits;
  let isOver = false;
  const timer =
    promptDeadlineMs === undefined
      ? undefined
      : setTimeout(() => {
          // The flag is set before the abort, and the deadline's error is told before it too: the
          // abort makes runPrompt ask the agent to cancel, and the answer to that must find the
          // end already told.
          isOver = true;
          const error = new PromptDeadlineExceededError(promptDeadlineMs);
          publishPromptTerminal(state, entry, prompt, { kind: 'error', error });
          prompt.abortController.abort(error);
        }, promptDeadlineMs).unref();
  return { isOver: () => isOver, end: () => clearTimeout(timer) };
}

function noteForwardFailure(
  state: BridgeState,
  entry: SessionEntry,
  prompt: PendingPrompt,
  error: unknown,
): void {
  const { sessionId } = entry;
  if (error instanceof PromptDeadlineExceededError) return;
  if (prompt.state === 'queued') {
    state.log(`sendPrompt: queued prompt removed before agent forward for session ${sessionId}`);
    return;
  }
  // The agent has said what was wrong; clients have read it in `turn_error`.
  if (readText(readMember(error, 'data'), 'errorKind') !== undefined) return;
  state.log(`sendPrompt: forward failed for session ${sessionId}: ${extractErrorMessage(error)}`);
  broadcastPromptCancelledOnce(state, entry, prompt, 'forward_failed');
}

function settlePrompt(
  state: BridgeState,
  entry: SessionEntry,
  prompt: PendingPrompt,
  hadToQueue: boolean,
): void {
  // Not in the list any more when removePendingPrompt took it out while it waited. The flag covers
  // one removed while it ran: it is still listed here, but its leaving has been told.
  const index = entry.pendingPromptList.indexOf(prompt);
  if (index >= 0) {
    entry.pendingPromptList.splice(index, 1);
    if (hadToQueue && !prompt.removed) {
      // One that its sender has withdrawn never ran.
      publishPromptLeft(entry, prompt, prompt.state === 'queued' ? 'removed' : 'completed');
    }
  }
  const isLast = entry.pendingPromptCount === 1;
  entry.pendingPromptCount--;
  if (!isLast || entry.closing || !isLive(state, entry)) return;
  // The count must be down first: with a limit of 1, a promoted message would find 1 >= 1 and be
  // refused. It also comes before the scheduled close, since sendPrompt, with no close under way,
  // counts the promoted prompt before it first waits.
  promoteMidTurnMessages(state, entry);
  schedulePromptSettledClose(state, entry);
}

/** What no step of the last turn has taken goes on as a prompt of its sender. */
export function promoteMidTurnMessages(state: BridgeState, entry: SessionEntry): void {
  // takeUndrainedMessages empties the queue and joins neighbours of the same sender where they
  // fit, so each round is one prompt. The loop doesn't wait for a prompt to end; sendPrompt queues
  // them in this order.
  for (const { request, originatorClientId, isByAgent } of takeUndrainedMessages(entry)) {
    // The sender may have left meanwhile. What was accepted is still said.
    const isThere = originatorClientId !== undefined && entry.clientIds.has(originatorClientId);
    const options = { isByAgent, ...(isThere && { clientId: originatorClientId }) };
    sendPrompt(state, entry.sessionId, request, undefined, options).catch(error =>
      state.log(
        `a message typed during a turn of ${entry.sessionId} was not sent: ${extractErrorMessage(error)}`,
      ),
    );
  }
}

function publishPromptLeft(
  { events, sessionId }: SessionEntry,
  { promptId, originatorClientId }: PendingPrompt,
  state: 'completed' | 'removed',
): void {
  events.publish({
    type: SESSION_EVENTS.pendingPromptCompleted,
    promptId,
    data: { sessionId, promptId, state },
    ...(originatorClientId !== undefined && { originatorClientId }),
  });
}

/** After a turn the agent may wait for a prompt that is now withdrawn. */
function releaseTodoStopGuard(state: BridgeState, entry: SessionEntry): void {
  const promptId = entry.todoStopGuardAwaitingQueuedPromptOwnerPromptId;
  // The withdrawn prompt is aborted by now and doesn't count. While another one waits, nothing is
  // released here, and the field stays until beginPrompt clears it.
  const hasAnother = entry.pendingPromptList.some(
    each => each.state === 'queued' && !each.abortController.signal.aborted,
  );
  if (promptId === undefined || hasAnother) return;
  delete entry.todoStopGuardAwaitingQueuedPromptOwnerPromptId;
  const { sessionId, channel } = entry;
  askAgent(state, channel, TODO_STOP_GUARD_QUEUE_RELEASE_METHOD, { sessionId, promptId }).catch(
    error =>
      state.log(
        `Todo Stop Guard queued-prompt release failed for ${JSON.stringify(sessionId)}: ${extractErrorMessage(error)}`,
      ),
  );
}

export function getPendingPrompts(state: BridgeState, sessionId: string, context: ClientContext) {
  const { entry } = requireSession(state, sessionId, context);
  // A running prompt can be hidden while it is still in the list: one that was removed, or one
  // past its deadline whose answer from the agent is still to come.
  return entry.pendingPromptList
    .filter(prompt => !prompt.removed && !prompt.terminalPublished)
    .map(({ promptId, text, content, queuedAt, state: promptState, originatorClientId }) => ({
      promptId,
      text,
      ...(content && { content }),
      queuedAt,
      state: promptState,
      ...(originatorClientId !== undefined && { originatorClientId }),
    }));
}

export function removePendingPrompt(
  state: BridgeState,
  sessionId: string,
  promptId: string,
  context: ClientContext = {},
): { removed: boolean } {
  const { entry } = requireSession(state, sessionId, context);
  const prompt = entry.pendingPromptList.find(each => each.promptId === promptId);
  if (!prompt || prompt.removed) return { removed: false };
  state.log(
    `[pending-prompt] session=${sessionId} removing promptId=${promptId} state=${prompt.state}`,
  );
  // Set before the abort below, which leads to settlePrompt: for a running prompt that must find
  // the flag, or clients would hear twice that it left.
  prompt.removed = true;
  if (prompt.state === 'queued') {
    entry.pendingPromptList.splice(entry.pendingPromptList.indexOf(prompt), 1);
  }
  publishPromptLeft(entry, prompt, 'removed');
  prompt.abortController.abort(new DOMException('Prompt removed by user', 'AbortError'));
  return { removed: true };
}

/** Asks the agent whether it has more to do by itself, and lets it. */
export async function continueSession(
  state: BridgeState,
  sessionId: string,
  context: ClientContext & { promptId?: string | undefined } = {},
): Promise<object> {
  const { entry } = requireSession(state, sessionId, context);
  const decision = await askAgent<unknown>(
    state,
    entry.channel,
    SERVE_CONTROL_EXT_METHODS.sessionContinue,
    { sessionId },
    { timeoutMs: state.limits.sessionControlTimeoutMs },
  );
  if (!isRecord(decision) || decision['accepted'] !== true) {
    return isRecord(decision) ? decision : { accepted: false };
  }
  // Asked for again, because the session may have ended while the agent was deciding.
  const { events } = requireSession(state, sessionId, context).entry;
  // Read before sendPrompt starts the turn, so a client that subscribes from this id misses none
  // of its first events.
  const { lastEventId, epoch: eventEpoch } = events;
  const { clientId, promptId } = context;
  const request = { prompt: [] };
  sendPrompt(state, sessionId, request, undefined, { clientId, promptId, continue: true }).catch(
    error =>
      state.log(
        `continueSession: continuation turn failed for ${sessionId}: ${extractErrorMessage(error)}`,
      ),
  );
  return { ...decision, ...(promptId !== undefined && { promptId }), lastEventId, eventEpoch };
}

/** Stops the turn that runs. Any client may do that. */
export function cancelSession(
  state: BridgeState,
  sessionId: string,
  context: ClientContext = {},
): void {
  const { entry, clientId } = requireSession(state, sessionId, context);
  // The next prompt may wait for its files, and the agent doesn't know it yet.
  const next = entry.activePromptId === undefined ? entry.pendingPromptList[0] : undefined;
  // The abort makes watchWithdrawal tell the end of a prompt the agent has never seen. With an
  // active prompt or an empty list, the agent itself is notified.
  if (next) next.abortController.abort(new DOMException('Prompt cancelled', 'AbortError'));
  else entry.channel.child.notify('session/cancel', { sessionId });
  broadcastPromptCancelledOnce(state, entry, {
    promptId: entry.activePromptId ?? next?.promptId,
    originatorClientId: clientId,
  });
}

/**
 * Used twice for one prompt: startDeadline hands it to clients as the error of the turn, and
 * runPrompt throws it to the caller. noteForwardFailure knows it by its class.
 */
export class PromptDeadlineExceededError extends ServeError {
  override readonly name = 'PromptDeadlineExceededError';

  constructor(deadlineMs: number) {
    super(`The prompt was not answered within ${deadlineMs}ms.`, {
      status: 504,
      code: 'prompt_deadline_exceeded',
      fields: { deadlineMs },
    });
  }
}

class SessionEndedError extends ServeError {
  override readonly name = 'SessionEndedError';

  constructor(sessionId: string) {
    super(`Session ${sessionId} has ended before the prompt could run.`, {
      status: 404,
      code: 'session_not_found',
      fields: { sessionId },
    });
  }
}

class PromptIdInUseError extends ServeError {
  override readonly name = 'PromptIdInUseError';

  constructor(sessionId: string, promptId: string) {
    super(`Session ${sessionId} already has the prompt ${promptId}. Follow its turn instead.`, {
      status: 409,
      code: 'prompt_id_in_use',
      fields: { sessionId, promptId },
    });
  }
}
