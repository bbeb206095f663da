import { AgentRequestError } from '@tarn-code/acp-bridge/errors/agentRequestError';
import { redactLogCredentials } from '@tarn-code/core/log/logRedaction';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import { sanitizeLogText } from '@tarn-code/core/utils/text/sanitizeText';
import type { ChannelBridge } from '../bridge/channelBridge.ts';
import type { DispatchMode } from '../config/channelConfig.ts';
import type { ChannelEnvelope } from '../inbound/envelope.ts';
import type { ResolvedSession } from '../routing/sessionRouter.ts';
import { sanitizeDisplayText } from '../text/guards.ts';
import type { OpenTurns } from './openTurns.ts';
import { getDisplayText } from './promptText.ts';

/** What a turn needs of its channel. */
export interface TurnHost {
  readonly name: string;
  readonly dispatchMode: DispatchMode;
  readonly openTurns: Pick<OpenTurns, 'mark' | 'forget'>;
  getBridge(): Pick<ChannelBridge, 'prompt' | 'cancelSession'>;
  /** Waits while the agent is being replaced. */
  resolveSession(envelope: ChannelEnvelope): Promise<ResolvedSession>;
  makePrompt(envelopes: readonly ChannelEnvelope[], sessionId: string): string;
  reply(envelope: ChannelEnvelope, text: string): Promise<void>;
  startTyping(chatId: string, sessionId: string, threadId?: string): void;
  stopTyping(chatId: string, sessionId: string): void;
  onResponseChunk(chatId: string, text: string, sessionId: string): void;
}

/** The turn that runs in a session. */
export interface ActivePrompt {
  envelope: ChannelEnvelope;
  isCancelled: boolean;
  /** From now on it can't be cancelled. */
  isDelivering: boolean;
  /** The answer did not go out. The next start tells the chat. */
  isLost: boolean;
  /** Shared by all who ask for it at the same time. */
  cancelRequest: Promise<boolean> | undefined;
  /** What was said since the last question. */
  text: string;
  /** The chat has read something of this turn, so it may end without a word. */
  hasSpoken: boolean;
  /** What goes out, in its order. */
  sent: Promise<void>;
  done: Promise<void>;
  /** How it has ended. */
  answer: string;
  failure: unknown;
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

  listActive(): ActivePrompt[] {
    return [...this.active.values()];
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
      void this.cancel(sessionId, { keepsWaiting: true });
    } else if (dispatchMode === 'collect' && last && canJoin(last, turn)) {
      last.envelopes.push(envelope);
    } else queue.push(turn);
  }

  /**
   * Whether the turn was stopped. What its writer has added meanwhile goes with it; others wrote for
   * themselves.
   */
  async cancel(sessionId: string, { keepsWaiting = false } = {}): Promise<boolean> {
    const active = this.active.get(sessionId);
    if (!active) return false;
    if (active.isDelivering) return false;
    active.cancelRequest ??= this.host
      .getBridge()
      .cancelSession(sessionId)
      .catch(error => {
        this.log(`cancelSession failed for session=${sessionId}: ${getErrorMessage(error)}`);
        return false;
      });
    const isStopped = await active.cancelRequest;
    if (!isStopped) active.cancelRequest = undefined;
    const isCurrent = this.active.get(sessionId) === active || active.isCancelled;
    if (!isStopped || active.isDelivering || !isCurrent) return false;
    active.isCancelled = true;
    if (!keepsWaiting) this.drop(sessionId, turn => continues(active.envelope, turn.envelopes[0]));
    return true;
  }

  /** Ends all that goes on in a session that is given up. An agent that hangs is not waited for. */
  async clear(sessionId: string): Promise<void> {
    this.drop(sessionId, () => true);
    const active = this.active.get(sessionId);
    if (!active) return;
    active.isCancelled = true;
    this.host
      .getBridge()
      .cancelSession(sessionId)
      .catch(error =>
        this.log(
          `cancelSession failed for session=${sessionId} (clear/await): ${getErrorMessage(error)}`,
        ),
      );
    let timer: NodeJS.Timeout | undefined;
    const late = new Promise<void>(resolve => {
      timer = setTimeout(resolve, CLEAR_CANCEL_TIMEOUT_MS).unref();
    });
    await Promise.race([active.done, late]);
    clearTimeout(timer);
    if (this.active.get(sessionId) !== active) return;
    this.host.stopTyping(active.envelope.chatId, sessionId);
    this.finish(sessionId, active, [active.envelope]);
  }

  addText(sessionId: string, text: string): void {
    const active = this.active.get(sessionId);
    if (!active || active.isCancelled) return;
    active.text += text;
    this.host.onResponseChunk(active.envelope.chatId, text, sessionId);
  }

  /** What was said before a question is read before it. */
  endPart(sessionId: string): void {
    const active = this.active.get(sessionId);
    if (!active) return;
    this.send(active, active.text);
    active.text = '';
  }

  /** Words of the channel itself that belong to a running turn. False when there is none. */
  say(sessionId: string, text: string): boolean {
    const active = this.active.get(sessionId);
    if (active) this.send(active, text);
    return active !== undefined;
  }

  /** Never fails. */
  async reportFailure(envelope: ChannelEnvelope, error: unknown): Promise<void> {
    this.log(`a message could not be answered: ${getErrorMessage(error)}`);
    await this.host
      .reply(envelope, describeFailure(error))
      .catch(replyError => this.log(`its chat was not told: ${getErrorMessage(replyError)}`));
  }

  /** Runs a prompt that nobody has just written, and gives the answer. Nothing when the session is at work. */
  async runUnasked(
    { sessionId, isFresh }: ResolvedSession,
    envelope: ChannelEnvelope,
  ): Promise<string | undefined> {
    if (this.active.has(sessionId)) return undefined;
    const active = this.start(sessionId, { envelopes: [envelope], isCommand: false, isFresh });
    await active?.done;
    if (active?.failure) throw active.failure;
    if (active?.isCancelled) throw new Error('It was stopped.');
    return active?.answer;
  }

  private start(sessionId: string, turn: WaitingTurn): ActivePrompt | undefined {
    const [envelope] = turn.envelopes;
    if (!envelope) return undefined;
    const active: ActivePrompt = {
      envelope,
      isCancelled: false,
      isDelivering: false,
      isLost: false,
      cancelRequest: undefined,
      text: '',
      hasSpoken: false,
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
    try {
      const answer = await this.ask(sessionId, active, turn);
      await active.sent;
      if (active.isCancelled) return;
      active.isDelivering = true;
      active.answer = answer;
      host.openTurns.mark(envelopes, 'answering');
      if (answer) await host.reply(envelope, answer);
    } catch (error) {
      active.failure = error;
      active.isLost = active.isDelivering;
      if (active.isLost) this.log(`an answer did not go out: ${getErrorMessage(error)}`);
      else if (!active.isCancelled) await this.reportFailure(envelope, error);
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
    const text = isCommand && first ? first.text.trim() : host.makePrompt(envelopes, sessionId);
    const images = envelopes.flatMap(envelope => envelope.images ?? []);
    host.openTurns.mark(envelopes, 'working');
    const answer = await host.getBridge().prompt(sessionId, text, {
      displayText: getDisplayText(envelopes),
      ...(images.length > 0 && { images }),
    });
    const said = answer.text.trim();
    const note = isFresh ? 'Our earlier conversation is lost, so I began a new one.\n\n' : '';
    return note + (said || (active.hasSpoken ? '' : describeSilentEnd(answer.stopReason)));
  }

  private send(active: ActivePrompt, text: string): void {
    if (!text.trim() || active.isCancelled) return;
    active.hasSpoken = true;
    active.sent = active.sent
      .then(() => this.host.reply(active.envelope, text.trim()))
      .catch(error => this.log(`a part of an answer is lost: ${getErrorMessage(error)}`));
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

function describeSilentEnd(stopReason: string): string {
  return stopReason === 'cancelled' ? 'The work was stopped.' : 'Done.';
}

function describeFailure(error: unknown): string {
  if (error instanceof AgentRequestError && error.code === 'sign_in_required') {
    return 'The agent is not signed in. Its operator has to start `tarn` on its machine and sign in.';
  }
  return sanitizeDisplayText(redactLogCredentials(getErrorMessage(error)), 500) || 'It has failed.';
}

const CLEAR_CANCEL_TIMEOUT_MS = 10_000;
