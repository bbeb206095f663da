import { randomUUID } from 'node:crypto';
import { AgentRequestError } from '@tarn-code/acp-bridge/errors/agentRequestError';
import { redactLogCredentials } from '@tarn-code/core/log/logRedaction';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import { sanitizeLogText } from '@tarn-code/core/utils/text/sanitizeText';
import type { ChannelBridge } from '../bridge/channelBridge.ts';
import { createChatPromptId } from '../bridge/promptIds.ts';
import type { DispatchMode } from '../config/channelConfig.ts';
import { type ChannelEnvelope, getTarget } from '../inbound/envelope.ts';
import type { OutputSegment } from '../replies/outputSegment.ts';
import type { CancellationReason, TaskLifecycleEvent } from '../replies/taskLifecycle.ts';
import type { ResolvedSession } from '../routing/sessionRouter.ts';
import type { SessionTarget } from '../routing/sessionTarget.ts';
import { sanitizeDisplayText } from '../text/guards.ts';
import type { OpenTurns, TurnState } from './openTurns.ts';
import { getDisplayText } from './promptText.ts';

/** What a turn needs of its channel. */
export interface TurnHost {
  readonly name: string;
  readonly dispatchMode: DispatchMode;
  readonly openTurns: Pick<OpenTurns, 'note' | 'mark' | 'forget'>;
  getBridge(): Pick<ChannelBridge, 'prompt' | 'cancelSession'>;
  /** Waits while the agent is being replaced. */
  resolveSession(envelope: ChannelEnvelope): Promise<ResolvedSession>;
  makePrompt(envelopes: readonly ChannelEnvelope[], sessionId: string): Promise<string>;
  /** What stands before the answers of this conversation. */
  getSourceLabel(envelope: ChannelEnvelope): string | undefined;
  /** In words that a chat may read. */
  tellFailure(envelope: ChannelEnvelope, text: string): Promise<void>;
  startTyping(chatId: string, sessionId: string, threadId?: string): void;
  stopTyping(chatId: string, sessionId: string): void;
  onResponseChunk(segment: OutputSegment, text: string, isNext: boolean): void;
  onResponseBoundary(segment: OutputSegment, text: string): Promise<void>;
  onResponseComplete(segment: OutputSegment, text: string): Promise<void>;
  /** Questions that were asked before may be out of sight, or out of mind. */
  noteSaid(target: SessionTarget): void;
  reportLifecycle(event: TaskLifecycleEvent): void;
  /** The agent may still have questions for its sender when the turn has ended. */
  notePrompt(promptId: string, envelope: ChannelEnvelope): void;
  /** The turn of the prompt is being cancelled, or all of them, so nobody answers for it any more. */
  endQuestions(sessionId: string, promptId?: string): void;
  /** Their chat could not be told how the turn has ended. */
  noteLost(envelopes: readonly ChannelEnvelope[], state: TurnState): void;
}

/** The turn that runs in a session. */
export interface ActivePrompt {
  envelope: ChannelEnvelope;
  /** All that are read together. */
  envelopes: readonly ChannelEnvelope[];
  isCancelled: boolean;
  /** The agent knows of it. */
  isAsked: boolean;
  promptId?: string;
  /** From now on it can't be cancelled. */
  isDelivering: boolean;
  /** Its chat doesn't know how it has ended. */
  isLost: boolean;
  /** Shared by all who ask for it at the same time. */
  cancelRequest: Promise<boolean> | undefined;
  /** What is said now. */
  segment: OutputSegment;
  /** What was said since the last question. */
  text: string;
  /** The chat has read something of this turn, so it may end without a word. */
  hasSpoken: boolean;
  /** Its last question was answered with no. */
  isRefused: boolean;
  /** What goes out, in its order. */
  sent: Promise<void>;
  done: Promise<void>;
  /** How it has ended. */
  answer: string;
  failure: unknown;
}

type LifecycleKind =
  { type: 'started' | 'completed' | 'failed' } | { type: 'cancelled'; reason: CancellationReason };

interface CancelOptions {
  /** Messages that wait for their turn have it all the same. */
  keepsWaiting?: boolean;
  reason?: CancellationReason;
}

interface StopOptions extends CancelOptions {
  onHang?: () => void;
}

interface WaitingTurn {
  envelopes: ChannelEnvelope[];
  /** Of the agent, so nothing may stand before it. */
  isCommand: boolean;
  /** It is the first one after the earlier talk was lost. */
  isFresh: boolean;
}

/** The only place that prompts the sessions of a channel: one turn at a time in each. */
export class TurnRunner {
  private readonly host: TurnHost;
  private readonly active = new Map<string, ActivePrompt>();
  private readonly waiting = new Map<string, WaitingTurn[]>();

  constructor(host: TurnHost) {
    this.host = host;
  }

  getActive(sessionId: string): ActivePrompt | undefined {
    return this.active.get(sessionId);
  }

  isBeingCancelled(sessionId: string): boolean {
    const active = this.active.get(sessionId);
    return active?.isCancelled === true || active?.cancelRequest !== undefined;
  }

  /**
   * The service ends. Gives the turns that are cut off, whose chats have to be told. All that is not forgotten by
   * then, the next start tells: also messages that still wait for their turn.
   */
  endAll(): ActivePrompt[] {
    this.waiting.clear();
    const cutOff = [...this.active.values()].filter(
      ({ isDelivering, isCancelled }) => !isDelivering && !isCancelled,
    );
    for (const active of cutOff) {
      active.isLost = true;
      this.markCancelled(active, 'clear');
    }
    return cutOff;
  }

  /** Answers that are on their way. Whoever ends before the platform has taken them can't tell whether they arrived. */
  async waitForDeliveries(): Promise<void> {
    const delivering = [...this.active.values()].filter(({ isDelivering }) => isDelivering);
    await Promise.all(delivering.map(({ done }) => done));
  }

  /** Returns at once. The turn runs when those before it have ended. */
  submit(
    { sessionId, isFresh }: ResolvedSession,
    envelope: ChannelEnvelope,
    isCommand: boolean,
  ): void {
    const turn = { envelopes: [envelope], isCommand, isFresh };
    const active = this.active.get(sessionId);
    if (!active) return void this.start(sessionId, turn);
    const queue = this.waiting.get(sessionId) ?? [];
    this.waiting.set(sessionId, queue);
    const { dispatchMode } = this.host;
    const isSteering = dispatchMode === 'steer' && continues(active.envelope, envelope);
    const last = queue.at(-1);
    if (isSteering) {
      queue.unshift(turn);
      void this.cancel(sessionId, { keepsWaiting: true, reason: 'steer' });
    } else if (dispatchMode === 'collect' && last && canJoin(last, turn)) {
      last.envelopes.push(envelope);
    } else queue.push(turn);
  }

  /**
   * Whether the turn was stopped. What its writer has added meanwhile goes with it; others wrote for
   * themselves.
   */
  async cancel(
    sessionId: string,
    { keepsWaiting = false, reason = 'cancel_command' }: CancelOptions = {},
  ): Promise<boolean> {
    const active = this.active.get(sessionId);
    if (!active || active.isDelivering) return false;
    this.host.endQuestions(sessionId, active.promptId);
    // At once, or the agent would get the prompt meanwhile.
    if (!active.isAsked) this.markCancelled(active, reason);
    active.cancelRequest ??= active.isAsked
      ? this.host
          .getBridge()
          .cancelSession(sessionId)
          .catch(error => {
            this.log(`cancelSession failed for session=${sessionId}: ${getErrorMessage(error)}`);
            return false;
          })
      : Promise.resolve(true);
    const isStopped = await active.cancelRequest;
    if (!isStopped) active.cancelRequest = undefined;
    const isCurrent = this.active.get(sessionId) === active || active.isCancelled;
    if (!isStopped || active.isDelivering || !isCurrent) return false;
    this.markCancelled(active, reason);
    if (!keepsWaiting) this.drop(sessionId, turn => continues(active.envelope, turn.envelopes[0]));
    return true;
  }

  /**
   * Ends what goes on in a session, however the agent takes it. One that hangs is not waited for. Then the
   * session is of no use any more, and `onHang` has to give it up before the next message has its turn.
   */
  async stopTurn(
    sessionId: string,
    { keepsWaiting = false, reason = 'clear', onHang }: StopOptions = {},
  ): Promise<void> {
    if (!keepsWaiting) this.drop(sessionId, () => true);
    const active = this.active.get(sessionId);
    if (!active) return;
    this.host.endQuestions(sessionId);
    this.markCancelled(active, reason);
    this.host
      .getBridge()
      .cancelSession(sessionId)
      .catch(error =>
        this.log(
          `cancelSession failed for session=${sessionId} (clear/await): ${getErrorMessage(error)}`,
        ),
      );
    await settleInTime(active.done, CLEAR_CANCEL_TIMEOUT_MS);
    if (this.active.get(sessionId) !== active) return;
    onHang?.();
    this.host.stopTyping(active.envelope.chatId, sessionId);
    this.finish(sessionId, active, active.envelopes);
  }

  addText(sessionId: string, text: string, isNext = false): void {
    const active = this.active.get(sessionId);
    if (!active || active.isCancelled) return;
    active.text += text;
    this.host.onResponseChunk(active.segment, text, isNext);
  }

  /** What was said before a question is read before it. */
  endPart(sessionId: string): void {
    const active = this.active.get(sessionId);
    const text = active?.text.trim();
    if (!active || !text) return;
    const { segment } = active;
    active.text = '';
    active.segment = { ...segment, segmentId: randomUUID() };
    const send = () => this.host.onResponseBoundary(segment, text);
    this.sendInOrder(sessionId, () => this.say(segment, send)).catch(error =>
      this.log(`a part of an answer is lost: ${getErrorMessage(error)}`),
    );
  }

  /** Behind all that the turn has said so far, when one runs. Fails when it did not arrive. */
  async sendInOrder(sessionId: string, send: () => Promise<void>): Promise<void> {
    const active = this.active.get(sessionId);
    if (!active) return send();
    if (active.isCancelled) return;
    active.hasSpoken = true;
    const sending = active.sent.then(send);
    active.sent = sending.catch(() => {});
    return sending;
  }

  /** The chat has answered a question, and wants to hear of the end. */
  noteAnswer(sessionId: string, isAllowed: boolean): void {
    const active = this.active.get(sessionId);
    if (active) Object.assign(active, { hasSpoken: false, isRefused: !isAllowed });
  }

  /** Also while messages still wait for their turn. */
  isBusy(sessionId: string): boolean {
    return this.active.has(sessionId) || this.waiting.has(sessionId);
  }

  /** Never fails. Gives whether the chat was told. */
  async reportFailure(envelope: ChannelEnvelope, error: unknown): Promise<boolean> {
    this.log(`a message could not be answered: ${getErrorMessage(error)}`);
    try {
      await this.host.tellFailure(envelope, describeFailure(error));
      return true;
    } catch (replyError) {
      this.log(`its chat was not told: ${getErrorMessage(replyError)}`);
      return false;
    }
  }

  /** Runs a prompt that nobody has just written, and gives the answer. Nothing when the session is at work. */
  async runUnasked(
    { sessionId, isFresh }: ResolvedSession,
    envelope: ChannelEnvelope,
  ): Promise<string | undefined> {
    if (this.active.has(sessionId)) return undefined;
    // When the service is killed meanwhile, the chat learns of it.
    this.host.openTurns.note(envelope);
    const active = this.start(sessionId, { envelopes: [envelope], isCommand: false, isFresh });
    await active?.done;
    if (active?.failure) throw active.failure;
    if (active?.isCancelled) throw new Error('It was stopped.');
    return active?.answer;
  }

  private async say({ target }: OutputSegment, send: () => Promise<void>): Promise<void> {
    await send().finally(() => this.host.noteSaid(target));
  }

  private start(sessionId: string, turn: WaitingTurn): ActivePrompt | undefined {
    const [envelope] = turn.envelopes;
    if (!envelope) return undefined;
    const active: ActivePrompt = {
      envelope,
      envelopes: turn.envelopes,
      isCancelled: false,
      isAsked: false,
      isDelivering: false,
      isLost: false,
      cancelRequest: undefined,
      segment: this.openSegment(sessionId, envelope),
      text: '',
      hasSpoken: false,
      isRefused: false,
      sent: Promise.resolve(),
      done: Promise.resolve(),
      answer: '',
      failure: undefined,
    };
    this.active.set(sessionId, active);
    active.done = this.run(sessionId, active, turn).finally(() =>
      this.finish(sessionId, active, turn.envelopes),
    );
    return active;
  }

  /** Never fails. */
  private async run(sessionId: string, active: ActivePrompt, turn: WaitingTurn): Promise<void> {
    const { host } = this;
    const { envelopes } = turn;
    const { envelope } = active;
    const { chatId, threadId } = envelope;
    host.startTyping(chatId, sessionId, threadId);
    this.report(active, { type: 'started' });
    try {
      const answer = await this.ask(sessionId, active, turn);
      await active.sent;
      // The agent may answer before it says that it was cancelled.
      if (active.cancelRequest) await settleInTime(active.cancelRequest, CLEAR_CANCEL_TIMEOUT_MS);
      if (active.isCancelled) return;
      active.isDelivering = true;
      active.answer = answer;
      host.openTurns.mark(envelopes, 'answering');
      const { segment } = active;
      if (answer) await this.say(segment, () => host.onResponseComplete(segment, answer));
      this.report(active, { type: 'completed' });
    } catch (error) {
      active.failure = error;
      const { isDelivering, isCancelled } = active;
      if (isDelivering) this.log(`an answer did not go out: ${getErrorMessage(error)}`);
      const isTold = isDelivering
        ? false
        : isCancelled || (await this.reportFailure(envelope, error));
      if (!isTold) {
        active.isLost = true;
        host.noteLost(envelopes, isDelivering ? 'answering' : 'working');
      }
      if (!active.isCancelled) this.report(active, { type: 'failed' });
    } finally {
      host.stopTyping(chatId, sessionId);
    }
  }

  private async ask(
    sessionId: string,
    active: ActivePrompt,
    { envelopes, isCommand, isFresh }: WaitingTurn,
  ): Promise<string> {
    const { host } = this;
    // The agent may have been replaced while the turn waited.
    const resolved = await host.resolveSession(active.envelope);
    if (active.isCancelled) return '';
    if (resolved.sessionId !== sessionId) {
      throw new Error('Our conversation began anew before I came to this. Please write it again.');
    }
    const [first] = envelopes;
    const text =
      isCommand && first ? first.text.trim() : await host.makePrompt(envelopes, sessionId);
    if (active.isCancelled) return '';
    const images = envelopes.flatMap(envelope => envelope.images ?? []);
    const promptId = createChatPromptId();
    active.isAsked = true;
    active.promptId = promptId;
    host.notePrompt(promptId, active.envelope);
    host.openTurns.mark(envelopes, 'working', { sessionId, promptId });
    const answer = await host.getBridge().prompt(sessionId, text, {
      promptId,
      displayText: getDisplayText(envelopes),
      ...(images.length > 0 && { images }),
    });
    const said = answer.text.trim();
    const note = isFresh ? 'Our earlier conversation is lost, so I began a new one.\n\n' : '';
    return note + (said || (active.hasSpoken ? '' : describeSilentEnd(active, answer.stopReason)));
  }

  private openSegment(sessionId: string, envelope: ChannelEnvelope): OutputSegment {
    const { messageId } = envelope;
    const sourceLabel = this.host.getSourceLabel(envelope);
    return {
      segmentId: randomUUID(),
      runId: randomUUID(),
      sessionId,
      target: getTarget(envelope),
      ...(messageId !== undefined && { messageId }),
      ...(sourceLabel !== undefined && { sourceLabel }),
    };
  }

  /** Told once, whatever has cancelled it first. */
  private markCancelled(active: ActivePrompt, reason: CancellationReason): void {
    if (active.isCancelled) return;
    active.isCancelled = true;
    this.report(active, { type: 'cancelled', reason });
  }

  private report({ segment }: ActivePrompt, event: LifecycleKind): void {
    const { runId, sessionId, target, messageId } = segment;
    const run = { runId, sessionId, target, ...(messageId !== undefined && { messageId }) };
    this.host.reportLifecycle({ ...run, ...event });
  }

  private finish(
    sessionId: string,
    active: ActivePrompt,
    envelopes: readonly ChannelEnvelope[],
  ): void {
    if (!active.isLost) this.host.openTurns.forget(envelopes);
    if (this.active.get(sessionId) !== active) return;
    this.active.delete(sessionId);
    const queue = this.waiting.get(sessionId);
    const next = queue?.shift();
    if (!queue?.length) this.waiting.delete(sessionId);
    if (next) this.start(sessionId, next);
  }

  private drop(sessionId: string, isDropped: (turn: WaitingTurn) => boolean): void {
    const queue = this.waiting.get(sessionId) ?? [];
    this.host.openTurns.forget(queue.filter(isDropped).flatMap(({ envelopes }) => envelopes));
    const others = queue.filter(turn => !isDropped(turn));
    if (others.length > 0) this.waiting.set(sessionId, others);
    else this.waiting.delete(sessionId);
  }

  private log(text: string): void {
    writeStderrLineSafe(`[${sanitizeLogText(this.host.name, 64)}] ${sanitizeLogText(text, 1024)}`);
  }
}

/** The timer keeps no process alive. */
async function settleInTime(promise: Promise<unknown>, limitMs: number): Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<void>(resolve => {
    timer = setTimeout(resolve, limitMs).unref();
  });
  await Promise.race([promise, late]);
  clearTimeout(timer);
}

/** Joined, the words of one member would run with the rights of another, or be answered elsewhere. */
function canJoin(waiting: WaitingTurn, next: WaitingTurn): boolean {
  if (waiting.isCommand || next.isCommand) return false;
  return waiting.envelopes.every(envelope => continues(envelope, next.envelopes[0]));
}

function continues(earlier: ChannelEnvelope, later: ChannelEnvelope | undefined): boolean {
  return (
    later !== undefined &&
    earlier.senderId === later.senderId &&
    earlier.chatId === later.chatId &&
    earlier.threadId === later.threadId &&
    !earlier.images?.length &&
    !later.images?.length
  );
}

function describeSilentEnd({ isRefused }: ActivePrompt, stopReason: string): string {
  if (isRefused) return 'Then I leave it at that.';
  return stopReason === 'cancelled' ? 'The work was stopped.' : 'Done.';
}

function describeFailure(error: unknown): string {
  if (error instanceof AgentRequestError && error.code === 'sign_in_required') {
    return 'The agent is not signed in. Its operator has to start `tarn` on its machine and sign in.';
  }
  return sanitizeDisplayText(redactLogCredentials(getErrorMessage(error)), 500) || 'It has failed.';
}

const CLEAR_CANCEL_TIMEOUT_MS = 10_000;
