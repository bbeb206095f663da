import { join } from 'node:path';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import { sanitizeLogText } from '@tarn-code/core/utils/text/sanitizeText';
import { PairingStore } from './access/pairingStore.ts';
import { admit } from './access/preflight.ts';
import type {
  ChannelBridge,
  PermissionRequestEvent,
  PermissionResponse,
} from './bridge/channelBridge.ts';
import { parseCommand } from './commands/parseCommand.ts';
import { type CommandHost, SHARED_COMMANDS } from './commands/sharedCommands.ts';
import type { ChannelConfig, DispatchMode } from './config/channelConfig.ts';
import { GroupHistory } from './groups/groupHistory.ts';
import { describePairing } from './groups/pairingReplies.ts';
import { type ChannelEnvelope, getTarget } from './inbound/envelope.ts';
import type { LoopOutcome } from './loops/channelLoopScheduler.ts';
import type { ChannelLoop } from './loops/loopRecord.ts';
import { makePermissionPrompt } from './permissions/permissionPrompt.ts';
import {
  findOnceOption,
  isUserQuestion,
  makeRefusal,
  type PermissionAnswer,
  type PermissionQuestion,
  PermissionQuestions,
  readPermissionAnswer,
} from './permissions/permissionQuestions.ts';
import type { ResolvedSession, SessionRouter } from './routing/sessionRouter.ts';
import type { SessionTarget } from './routing/sessionTarget.ts';
import { toStateFileName } from './state/channelPaths.ts';
import { sanitizeSenderName } from './text/guards.ts';
import { makeBoundaryPrompt } from './turns/boundaryPrompt.ts';
import { OpenTurns, type TurnState } from './turns/openTurns.ts';
import { makePromptText } from './turns/promptText.ts';
import { type TurnHost, TurnRunner } from './turns/turnRunner.ts';

/** What the host of a channel gives it. */
export interface ChannelOptions {
  router: SessionRouter;
  /** Pending while the agent is being replaced. */
  waitForAgent: () => Promise<void> | undefined;
  /** Where the channel keeps its files: that of its workspace. */
  stateFolder: string;
  /** For the operator: what is wrong with the connection, and nothing when it is well again. */
  reportProblem: (text?: string) => void;
}

/** One chat channel. An adapter tells it what comes in, and sends what goes out. */
export abstract class ChannelBase implements TurnHost, CommandHost {
  readonly name: string;
  readonly openTurns: OpenTurns;
  protected readonly config: ChannelConfig;
  protected readonly options: ChannelOptions;
  private readonly turns: TurnRunner;
  private readonly pairing: PairingStore;
  private readonly groupHistory: GroupHistory;
  private readonly questions = new PermissionQuestions();
  private readonly boundaryPrompt: string;
  /** They have heard who they are and how to behave. */
  private readonly instructedSessions = new Set<string>();
  /** Messages of one conversation are prepared in their order. */
  private readonly lanes = new Map<string, Promise<void>>();
  /** The code that a group was told last. */
  private readonly announcedCodes = new Map<string, string>();
  private bridge: ChannelBridge;

  constructor(name: string, config: ChannelConfig, bridge: ChannelBridge, options: ChannelOptions) {
    this.name = name;
    this.config = config;
    this.bridge = bridge;
    this.options = options;
    this.turns = new TurnRunner(this);
    this.pairing = new PairingStore(name, options.stateFolder);
    this.groupHistory = new GroupHistory(config);
    this.openTurns = new OpenTurns(this.getStatePath('-turns.json'));
    this.boundaryPrompt = makeBoundaryPrompt(name, config);
  }

  // What an adapter does

  /** Gives the name by which the bot is known on its platform. From then on messages come. */
  abstract connect(signal: AbortSignal): Promise<string>;
  abstract disconnect(): Promise<void>;
  abstract sendThreadMessage(
    chatId: string,
    threadId: string | undefined,
    text: string,
  ): Promise<void>;

  startTyping(_chatId: string, _sessionId: string, _threadId?: string): void {}
  stopTyping(_chatId: string, _sessionId: string): void {}
  onResponseChunk(_chatId: string, _text: string, _sessionId: string): void {}

  /** What the agent should know of the platform. */
  protected defaultInstructions(): string | undefined {
    return undefined;
  }

  // What an adapter calls

  /**
   * Takes a message. When this returns, it is written down and won't be forgotten, so the adapter may move
   * its cursor. `prepare` fetches what belongs to the message; false means that there is nothing to answer.
   */
  receive(envelope: ChannelEnvelope, prepare?: () => Promise<boolean>): void {
    try {
      const question = this.questions.find(envelope);
      const answer = question && readPermissionAnswer(envelope.text);
      if (answer && question.member.senderId === envelope.senderId) {
        // He doesn't have to call the bot that has just asked him.
        envelope.isMentioned = true;
        envelope.bypassMessagePrefix = true;
      }
      const admission = admit(envelope, { config: this.config, pairing: this.pairing });
      if (admission.kind === 'overheard') this.groupHistory.record(envelope);
      else if (admission.kind === 'pairing') {
        const { subject, result } = admission;
        this.inBackground(envelope, () => this.tellPairing(envelope, subject, result));
      } else if (admission.kind === 'admitted' && answer) {
        this.inBackground(envelope, async () => {
          if (!(await this.answerQuestion(envelope, question, answer)))
            this.accept(envelope, prepare);
        });
      } else if (admission.kind === 'admitted') this.accept(envelope, prepare);
    } catch (error) {
      this.log(`a message could not be taken: ${getErrorMessage(error)}`);
    }
  }

  protected getStatePath(suffix: string): string {
    return join(this.options.stateFolder, toStateFileName(this.name, suffix));
  }

  /** As members have to type it here. */
  prefixedCommand(command: string): string {
    const { messagePrefix } = this.config;
    return messagePrefix ? `${messagePrefix} ${command}` : command;
  }

  protected log(text: string): void {
    writeStderrLineSafe(`[${sanitizeLogText(this.name, 64)}] ${sanitizeLogText(text, 1024)}`);
  }

  // What the host of the channel calls

  /** The chats of a service that was killed learn what became of their messages. */
  async tellInterrupted(): Promise<void> {
    const notices = new Map(
      this.openTurns.interrupted.map(turn => {
        const { chatId, threadId, state } = turn;
        return [JSON.stringify([chatId, threadId, state]), turn];
      }),
    );
    // Whatever becomes of the notices: a second start doesn't send them again.
    this.openTurns.forgetInterrupted();
    for (const { chatId, threadId, state } of notices.values()) {
      const text = INTERRUPTION_NOTICES[state];
      await this.sendThreadMessage(chatId, threadId, text).catch(error =>
        this.log(`a chat was not told of the interruption: ${getErrorMessage(error)}`),
      );
    }
  }

  /** Those whose turn still runs. */
  async tellEnd(): Promise<void> {
    const running = this.turns.listActive().filter(({ isDelivering }) => !isDelivering);
    await Promise.allSettled(
      running.map(({ envelope }) =>
        this.reply(envelope, 'I was switched off while I worked on this.').then(() =>
          this.openTurns.forget([envelope]),
        ),
      ),
    );
  }

  setBridge(bridge: ChannelBridge): void {
    this.bridge = bridge;
  }

  addAnswerText(sessionId: string, text: string): void {
    this.turns.addText(sessionId, text);
  }

  endAnswerPart(sessionId: string): void {
    this.turns.endPart(sessionId);
  }

  async dispatchBackgroundResponse(sessionId: string, text: string): Promise<void> {
    const target = this.options.router.getTarget(sessionId);
    if (!target || !text.trim()) return;
    await this.sendThreadMessage(target.chatId, target.threadId, text.trim());
  }

  /** For whom the agent works in the session just now. */
  findSpeaker(sessionId: string): SessionTarget | undefined {
    const active = this.turns.getActive(sessionId);
    return active && getTarget(active.envelope);
  }

  /** The prompt of a loop runs by itself, as long as its maker may talk to the agent. */
  async runLoop({ id, target, prompt }: ChannelLoop): Promise<LoopOutcome> {
    const envelope: ChannelEnvelope = {
      ...target,
      isGroup: target.isGroup ?? false,
      isMentioned: true,
      isReplyToBot: true,
      text: `This prompt runs by itself, as loop ${id}. Nobody is there to answer questions.\n\n${prompt}`,
      displayText: prompt,
      syntheticText: true,
      alreadyPrefixed: true,
    };
    const pairing = {
      isApproved: this.pairing.isApproved.bind(this.pairing),
      createSubjectRequest: () => ({ rejected: 'cap_reached' }) as const,
    };
    if (admit(envelope, { config: this.config, pairing }).kind !== 'admitted') {
      return { kind: 'forbidden' };
    }
    const session = await this.resolveSession(envelope);
    const timer = setTimeout(() => void this.turns.clear(session.sessionId), LOOP_TIMEOUT_MS);
    try {
      const text = await this.turns.runUnasked(session, envelope);
      return text === undefined ? { kind: 'busy' } : { kind: 'done', text };
    } finally {
      clearTimeout(timer);
    }
  }

  /** Asks the member for whom the agent works. */
  async dispatchPermissionRequest(event: PermissionRequestEvent): Promise<void> {
    const { requestId, sessionId, options } = event;
    const once = findOnceOption(options);
    const active = this.turns.getActive(sessionId);
    // The model says in its answer what it couldn't do.
    if (active?.envelope.syntheticText) return this.respond(requestId, makeRefusal(options));
    if (once && isUserQuestion(event)) {
      await this.respond(requestId, { outcome: { outcome: 'selected', optionId: once.optionId } });
      return;
    }
    const member = active?.envelope ?? this.options.router.getTarget(sessionId);
    const text = once && makePermissionPrompt(event);
    if (!member || !text) {
      await this.sayInSession(sessionId, 'I would need an approval that is too long for a chat.');
      await this.respond(requestId, makeRefusal(options));
      return;
    }
    this.questions.add({ event, member, text, askedAt: Date.now() });
    await this.sayInSession(sessionId, text);
  }

  /** The question is answered, or has ended in another way. */
  async dispatchPermissionResolved(requestId: string): Promise<void> {
    const question = this.questions.take(requestId);
    if (!question || this.turns.isBeingCancelled(question.event.sessionId)) return;
    await this.sayInSession(question.event.sessionId, 'My question has ended without an answer.');
  }

  // What turns and commands need

  get dispatchMode(): DispatchMode {
    return this.config.dispatchMode;
  }

  getBridge(): ChannelBridge {
    return this.bridge;
  }

  async resolveSession(envelope: ChannelEnvelope): Promise<ResolvedSession> {
    await this.options.waitForAgent();
    return this.options.router.resolveSession(getTarget(envelope));
  }

  makePrompt(envelopes: readonly ChannelEnvelope[], sessionId: string): string {
    const isKnown = this.instructedSessions.has(sessionId);
    this.instructedSessions.add(sessionId);
    const introduction = [this.boundaryPrompt, this.defaultInstructions(), this.config.instructions]
      .filter(Boolean)
      .join('\n\n');
    const isShared = envelopes.some(envelope => this.isShared(getTarget(envelope)));
    const text = makePromptText(envelopes, isShared);
    const [first] = envelopes;
    const withHistory = first
      ? this.groupHistory.prepend(text, first, senderId => this.mayBeQuoted(senderId))
      : text;
    return isKnown ? withHistory : `${introduction}\n\n${withHistory}`;
  }

  reply({ chatId, threadId }: ChannelEnvelope, text: string): Promise<void> {
    return this.sendThreadMessage(chatId, threadId, text);
  }

  async beginAnew(envelope: ChannelEnvelope): Promise<void> {
    this.groupHistory.clear(envelope);
    const sessionId = this.options.router.removeSession(getTarget(envelope));
    if (sessionId === undefined) return;
    this.instructedSessions.delete(sessionId);
    await this.turns.clear(sessionId);
    this.bridge
      .discardSession(sessionId)
      .catch(error => this.log(`a session was not closed: ${getErrorMessage(error)}`));
  }

  async cancel(envelope: ChannelEnvelope): Promise<boolean> {
    const sessionId = this.options.router.getSession(getTarget(envelope));
    return sessionId !== undefined && this.turns.cancel(sessionId);
  }

  private accept(envelope: ChannelEnvelope, prepare: (() => Promise<boolean>) | undefined): void {
    const command = parseCommand(envelope.text)?.command;
    const handler = command === undefined ? undefined : SHARED_COMMANDS.get(command);
    if (handler) {
      this.inBackground(envelope, async () => {
        const isAllowed = this.mayRule(envelope);
        const answer = isAllowed ? await handler(envelope, this) : 'You may not do this here.';
        await this.reply(envelope, answer);
      });
      return;
    }
    // The service was killed after it had taken the message, and says so in the chat.
    if (!this.openTurns.note(envelope)) return;
    const lane = JSON.stringify([envelope.chatId, envelope.threadId]);
    const earlier = this.lanes.get(lane) ?? Promise.resolve();
    const work = earlier.then(() => this.route(envelope, prepare));
    this.lanes.set(lane, work);
    void work.then(() => {
      if (this.lanes.get(lane) === work) this.lanes.delete(lane);
    });
  }

  /** Never fails: one uncaught failure would end all channels. */
  private async route(
    envelope: ChannelEnvelope,
    prepare: (() => Promise<boolean>) | undefined,
  ): Promise<void> {
    try {
      if (prepare && !(await prepare())) return this.openTurns.forget([envelope]);
      const session = await this.resolveSession(envelope);
      this.turns.submit(session, envelope, this.isAgentCommand(envelope.text, session.sessionId));
    } catch (error) {
      this.openTurns.forget([envelope]);
      await this.turns.reportFailure(envelope, error);
    }
  }

  /** True when nothing is left of the message. */
  private async answerQuestion(
    envelope: ChannelEnvelope,
    question: PermissionQuestion,
    { isAllowed, instead }: PermissionAnswer,
  ): Promise<boolean> {
    const { event, member, text } = question;
    if (member.senderId !== envelope.senderId) {
      const name = sanitizeSenderName(member.senderName ?? member.senderId);
      await this.reply(envelope, `Only ${name} can answer this.`);
      return true;
    }
    // He was still answering something else.
    if (Date.now() - question.askedAt < READING_MS) {
      question.askedAt = 0;
      await this.reply(envelope, text);
      return true;
    }
    this.questions.take(event.requestId);
    const once = findOnceOption(event.options);
    await this.respond(
      event.requestId,
      isAllowed && once
        ? { outcome: { outcome: 'selected', optionId: once.optionId } }
        : makeRefusal(event.options),
    );
    envelope.text = instead;
    envelope.displayText = instead;
    return instead === '';
  }

  private async respond(requestId: string, response: PermissionResponse): Promise<void> {
    await this.bridge.respondToPermission(requestId, response);
  }

  private async sayInSession(sessionId: string, text: string): Promise<void> {
    if (!this.turns.say(sessionId, text)) await this.dispatchBackgroundResponse(sessionId, text);
  }

  private isAgentCommand(text: string, sessionId: string): boolean {
    const command = parseCommand(text)?.command;
    return this.bridge
      .getCommands(sessionId)
      .some(({ name, altNames }) => name === command || altNames?.includes(command ?? ''));
  }

  private async tellPairing(
    envelope: ChannelEnvelope,
    subject: 'user' | 'group',
    result: Parameters<typeof describePairing>[2],
  ): Promise<void> {
    const { chatId } = envelope;
    const code = 'code' in result ? result.code : undefined;
    // A member is told each time he asks, a group once.
    const isTold =
      subject === 'group' && code !== undefined && this.announcedCodes.get(chatId) === code;
    if (isTold) return;
    await this.reply(envelope, describePairing(this.name, subject, result));
    if (code !== undefined) this.announcedCodes.set(chatId, code);
  }

  private inBackground(envelope: ChannelEnvelope, work: () => Promise<void>): void {
    work().catch(error => {
      this.log(`${envelope.chatId} got no answer: ${getErrorMessage(error)}`);
    });
  }

  private isShared({ isGroup }: SessionTarget): boolean {
    const { sessionScope } = this.config;
    return sessionScope === 'single' || (sessionScope !== 'user' && isGroup === true);
  }

  /** Whether the member may stop or end what others work on, too. */
  private mayRule(envelope: ChannelEnvelope): boolean {
    const { allowedUsers } = this.config;
    if (allowedUsers.length === 0 || !this.isShared(getTarget(envelope))) return true;
    return allowedUsers.includes(envelope.senderId);
  }

  private mayBeQuoted(senderId: string): boolean {
    const { senderPolicy, groupPolicy, allowedUsers } = this.config;
    if (senderPolicy === 'open' || groupPolicy === 'pairing') return true;
    return (
      allowedUsers.includes(senderId) || this.pairing.isApproved({ type: 'user', id: senderId })
    );
  }
}

const INTERRUPTION_NOTICES: Readonly<Record<TurnState, string>> = {
  waiting: 'I was interrupted before I could read your last message. Please send it again.',
  working: 'I was interrupted while I worked on this. Write "go on", and I continue.',
  answering: 'My last answer may not have arrived.',
};

/** Nobody reads a question faster. */
const READING_MS = 2_000;
const LOOP_TIMEOUT_MS = 5 * 60_000;
