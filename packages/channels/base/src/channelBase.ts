/*
 * Carries chat messages to agent sessions and brings back what the agent says. `receive` decides
 * synchronously whether a message is an answer, a command or a prompt; a prompt is noted in
 * `openTurns`, queued by chat and thread, routed to a session and submitted to the turn runner.
 * The agent's output comes in by session id and leaves through the adapter's sending methods. The
 * turn runner, permission desk, memory flow and side questions use this object as their host.
 * `tellInterrupted` settles turns left by an earlier service, `tellEnd` those cut off now.
 */
import { join } from 'node:path';
import { ApprovalMode } from '@tarn-code/core/config/approvalMode';
import { delay } from '@tarn-code/core/utils/async/skippableDelay';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import { sanitizeLogText } from '@tarn-code/core/utils/text/sanitizeText';
import { PairingStore } from './access/pairingStore.ts';
import { admit, isKnownGroup, isKnownSender, mayBeOverheard } from './access/preflight.ts';
import { isAuthorizedForSharedSession, isSharedSession } from './access/sharedSessions.ts';
import type {
  AgentCommand,
  ChannelBridge,
  PermissionRequestEvent,
  PermissionResolvedEvent,
  ToolCallEvent,
} from './bridge/channelBridge.ts';
import { ChannelAdapter } from './channelAdapter.ts';
import { type ChannelCommand, type CommandHost, CommandTable } from './commands/commandTable.ts';
import { parseCommand } from './commands/parseCommand.ts';
import { registerSharedCommands } from './commands/registerSharedCommands.ts';
import type { ChannelConfig, DispatchMode } from './config/channelConfig.ts';
import { ObservedContactStore, type ObservedContacts } from './contacts/observedContactStore.ts';
import { ChannelContacts } from './contacts/observedContacts.ts';
import { GroupHistory } from './groups/groupHistory.ts';
import { describePairing } from './groups/pairingReplies.ts';
import { type ChannelEnvelope, getTarget } from './inbound/envelope.ts';
import type { LoopOutcome } from './loops/channelLoopScheduler.ts';
import type { LoopController } from './loops/loopController.ts';
import type { ChannelLoop } from './loops/loopRecord.ts';
import { makeLoopEnvelope, runUnattendedPrompt } from './loops/loopRunner.ts';
import { giveFilesToSession } from './media/chatFiles.ts';
import { MemoryFlow } from './memory/memoryFlow.ts';
import { NamedSessionManager } from './namedSessions/namedSessionManager.ts';
import { TaskRegistryFile } from './namedSessions/registryFile.ts';
import type { AskedMember } from './permissions/pendingPermissions.ts';
import { type PermissionLocale, readPermissionLocale } from './permissions/permissionCopy.ts';
import {
  isForSomebodyElse,
  type MemberAnswer,
  PermissionDesk,
} from './permissions/permissionDesk.ts';
import { SideQuestions } from './replies/sideQuestions.ts';
import { createSourceLabel } from './replies/sourceLabels.ts';
import {
  cutToolCall,
  emitTaskLifecycle,
  type TaskLifecycleEvent,
} from './replies/taskLifecycle.ts';
import type { ResolvedSession, SessionRouter } from './routing/sessionRouter.ts';
import type { SessionTarget } from './routing/sessionTarget.ts';
import { toStateFileName } from './state/channelPaths.ts';
import { makeBoundaryPrompt } from './turns/boundaryPrompt.ts';
import { tellLater } from './turns/lostAnswers.ts';
import { type OpenTurn, OpenTurns, type TurnState } from './turns/openTurns.ts';
import { PromptWriter } from './turns/promptWriter.ts';
import { type TurnHost, TurnRunner } from './turns/turnRunner.ts';
import type { WebhookChannel } from './webhooks/webhookTasks.ts';

/** What the host of a channel gives it. */
export interface ChannelOptions {
  router: SessionRouter;
  /** Pending while the agent is being replaced. */
  waitForAgent: () => Promise<void> | undefined;
  /** Where the channel keeps its files: that of its workspace. */
  stateFolder: string;
  /** For the operator: what is wrong with the connection, and nothing when it is well again. */
  reportProblem: (text?: string) => void;
  /** Nothing when no prompt of this channel may run by itself. */
  loops?: LoopController;
}

/** One chat channel. An adapter tells it what comes in, and sends what goes out. */
export abstract class ChannelBase
  extends ChannelAdapter
  implements TurnHost, CommandHost, WebhookChannel
{
  readonly name: string;
  readonly openTurns: OpenTurns;
  readonly config: ChannelConfig;
  readonly locale: PermissionLocale;
  readonly stateFolder: string;
  readonly memory: MemoryFlow;
  readonly loops: LoopController | undefined;
  readonly tasks: NamedSessionManager | undefined;
  readonly commands = new CommandTable();
  protected readonly options: ChannelOptions;
  private readonly turns: TurnRunner;
  private readonly pairing: PairingStore;
  private readonly groupHistory: GroupHistory;
  private readonly permissions: PermissionDesk;
  private readonly sideQuestions: SideQuestions;
  private readonly contacts: ChannelContacts;
  private readonly prompts: PromptWriter;
  /** Messages of one conversation are prepared in their order. */
  private readonly lanes = new Map<string, Promise<void>>();
  /** They go to the task whose question they answer, whichever is active. */
  private readonly boundMessages = new WeakSet<ChannelEnvelope>();
  /** Sessions that began anew, whose chats don't know it yet. */
  private readonly lostTalks = new Set<string>();
  /** The code that a group was told last. */
  private readonly announcedCodes = new Map<string, string>();
  /** Of the last prompts, by their ids. */
  private readonly senders = new Map<string, ChannelEnvelope>();
  /**
   * Replaced by `setBridge` when a new agent takes over, so read it at the moment of use and don't
   * keep a copy across an await.
   */
  private bridge: ChannelBridge;
  /**
   * Set once by `tellEnd` and not reset. From then on recovered answers and late notices are held
   * back, and their records stay for the next start.
   */
  private isEnding = false;

  constructor(name: string, config: ChannelConfig, bridge: ChannelBridge, options: ChannelOptions) {
    super();
    this.name = name;
    this.config = config;
    this.bridge = bridge;
    this.options = options;
    this.locale = readPermissionLocale(config.locale);
    this.stateFolder = options.stateFolder;
    this.loops = options.loops;
    this.turns = new TurnRunner(this);
    this.permissions = new PermissionDesk(this);
    this.memory = new MemoryFlow(this);
    this.sideQuestions = new SideQuestions(this);
    this.pairing = new PairingStore(name, options.stateFolder);
    // `getStatePath` reads `name` and `options`, so both have to be set before this step.
    const historyPath = this.getStatePath('-history.jsonl');
    this.groupHistory = new GroupHistory(config, historyPath, text => this.log(text));
    // This file name, unlike those of history and turns, doesn't contain the channel's name:
    // channels with the same state folder use the same contacts file.
    const seen = new ObservedContactStore(join(options.stateFolder, CONTACTS_FILE));
    this.contacts = new ChannelContacts(seen, name, text => this.log(text));
    this.openTurns = new OpenTurns(this.getStatePath('-turns.json'), envelope =>
      this.onMessageSettled(envelope),
    );
    const { memory, groupHistory, pairing } = this;
    // Handed over as a function and not as its result, because it calls `defaultInstructions`,
    // which an adapter may override and whose own fields aren't set while this constructor runs.
    const introduce = () => this.introduce();
    this.prompts = new PromptWriter({ config, memory, groupHistory, pairing, introduce });
    if (config.multiSession) this.tasks = this.openTasks();
    registerSharedCommands(this.commands);
  }

  // What an adapter calls

  /**
   * Takes a message. When this returns, it is written down and won't be forgotten, so the adapter may move
   * its cursor. `prepare` fetches what belongs to the message; false means that there is nothing to answer.
   * Gives whether the agent gets to read it: that is not so for commands, answers, and what nobody meant for it.
   */
  receive(envelope: ChannelEnvelope, prepare?: () => Promise<boolean>): boolean {
    // An exception must not reach the adapter. It is logged, and the chat gets an apology if the
    // message was meant for the bot.
    try {
      this.permissions.noteMessage(envelope);
      const answer = this.readAnswer(envelope);
      // A recognised answer counts as asked for, except an unclear one that no question called
      // for. Without an answer, the message still counts when the memory waits for one and it
      // isn't addressed to somebody else.
      const isAsked = answer
        ? answer.kind !== 'unclear' || answer.isAsked
        : !isForSomebodyElse(envelope) && this.memory.isAnswer(envelope);
      if (isAsked) {
        // He doesn't have to call the bot that has just asked him.
        envelope.isMentioned = true;
        // Admission would otherwise look for the channel's prefix, and a bare "yes" to the bot's
        // question would be turned away.
        envelope.bypassMessagePrefix = true;
      }
      const gatekeeper = { config: this.config, pairing: this.pairing };
      const admission = admit(envelope, gatekeeper);
      if (admission.kind === 'overheard') {
        // Not answered, but kept as the group's history, from which later prompts can draw.
        this.groupHistory.record(envelope, () => mayBeOverheard(envelope, gatekeeper));
      } else if (admission.kind === 'pairing') {
        const { subject, result } = admission;
        this.inBackground(envelope, () => this.tellPairing(envelope, subject, result));
      }
      if (admission.kind !== 'admitted') return false;
      this.contacts.record(envelope);
      // Only now is it without the prefix of the channel.
      const taken = answer ?? this.readAnswer(envelope);
      if (!taken) return this.accept(envelope, prepare);
      // `receive` gives false here even if the member wrote something new instead of an answer.
      // `takeAnswer` then passes that text to `accept` by itself.
      this.inBackground(envelope, () => this.takeAnswer(envelope, taken, prepare));
    } catch (error) {
      this.log(`a message could not be taken: ${getErrorMessage(error)}`);
      const { isGroup, isMentioned, isReplyToBot, isFromBot } = envelope;
      // A group message that neither mentions the bot nor replies to it gets no apology, and one
      // from another bot gets none either, so two bots can't keep apologising to each other.
      const isForBot = !isFromBot && (!isGroup || isMentioned || isReplyToBot);
      if (isForBot) this.inBackground(envelope, () => this.reply(envelope, NOT_TAKEN));
    }
    return false;
  }

  /** Beside those that every channel has. */
  protected registerCommand(command: ChannelCommand): void {
    this.commands.register(command);
  }

  /** Whom the channel has seen, for platforms that tell only ids. */
  protected listObservedContacts(): ObservedContacts | undefined {
    return this.contacts.list();
  }

  /** For adapters that recover turns: the answer to a message of a killed service, if its agent has lived on. */
  protected recoverAnswer(envelope: ChannelEnvelope): Promise<string | undefined> | undefined {
    const turn = this.openTurns.findInterrupted(envelope);
    return turn && this.askForAnswer(turn);
  }

  /** For adapters that keep what a stranger asks until the operator has let him in. */
  protected isKnownSender(senderId: string): boolean {
    return isKnownSender(senderId, this.config, this.pairing);
  }

  /** A group to which the operator has said yes, where groups need that. */
  protected isKnownGroup(chatId: string): boolean {
    return isKnownGroup(chatId, this.config, this.pairing);
  }

  protected getStatePath(suffix: string): string {
    return join(this.options.stateFolder, toStateFileName(this.name, suffix));
  }

  prefixedCommand(command: string): string {
    const { messagePrefix } = this.config;
    return messagePrefix ? `${messagePrefix} ${command}` : command;
  }

  /**
   * Cleans both parts itself, so callers can pass raw error messages and chat ids.
   */
  log(text: string): void {
    writeStderrLineSafe(`[${sanitizeLogText(this.name, 64)}] ${sanitizeLogText(text, 1024)}`);
  }

  // What the host of the channel calls

  /** The chats of a service that was killed learn what became of their messages. */
  async tellInterrupted(): Promise<void> {
    // The adapter goes on with these messages itself, so no notice is sent.
    if (this.recoversTurns) return this.openTurns.forgetInterrupted();
    const working = new Map<string, OpenTurn[]>();
    const lost: OpenTurn[] = [];
    // Several messages can share one prompt and so one answer. With messages A and B under prompt
    // p1 and C without a prompt, `working` holds one group of two, and C is lost.
    for (const turn of this.openTurns.interrupted) {
      const { state, prompt } = turn;
      // Only a turn at work can be recovered: a waiting one had not been read by the agent, and
      // the answer of an answering one may be in the chat already.
      if (state !== 'working' || !prompt || !this.bridge.recoverAnswer) lost.push(turn);
      else working.set(prompt.promptId, [...(working.get(prompt.promptId) ?? []), turn]);
    }
    // Whatever becomes of the notices: a second start doesn't send them again.
    this.openTurns.forgetInterrupted(lost);
    // Side by side, so that an agent still busy with one answer doesn't hold up the notices and
    // the other recoveries.
    await Promise.all([
      this.tellLost(lost),
      ...[...working.values()].map(turns => this.recoverTurn(turns)),
    ]);
  }

  /** The agent has lived on. Its answer arrives, once. */
  private async recoverTurn(turns: readonly OpenTurn[]): Promise<void> {
    // All turns of the group belong to one prompt, so the first one names the chat for them all.
    const [turn] = turns;
    if (!turn) return;
    const answer = await this.askForAnswer(turn);
    // Whoever was told to end meanwhile leaves it to the next start.
    if (this.isEnding) return;
    // Forgotten before the answer is sent: if sending fails, that is logged, and the next start
    // doesn't try again.
    this.openTurns.forgetInterrupted(turns);
    const text = answer?.trim();
    // An answer that couldn't be fetched and an empty one are treated alike: the chat gets the
    // ordinary notice of interruption.
    if (!text) return this.tellLost(turns);
    await this.sendThreadMessage(turn.chatId, turn.threadId, text).catch(error =>
      this.log(`a recovered answer did not arrive: ${getErrorMessage(error)}`),
    );
    this.noteSaid(turn);
  }

  /** Nothing when no agent could have lived on. */
  private askForAnswer({ prompt }: OpenTurn): Promise<string | undefined> | undefined {
    // A failed recovery becomes undefined, the same as no answer, so `recoverTurn` needs no error
    // path of its own.
    return (
      prompt &&
      this.bridge.recoverAnswer?.(prompt.sessionId, prompt.promptId).catch(error => {
        this.log(`an answer could not be recovered: ${getErrorMessage(error)}`);
        return undefined;
      })
    );
  }

  private async tellLost(turns: readonly OpenTurn[]): Promise<void> {
    // One notice for each chat, thread and state. Five waiting messages of a chat give one notice;
    // a waiting and a working one give two, since their texts differ.
    const notices = new Map(
      turns.map(turn => {
        const { chatId, threadId, state } = turn;
        return [JSON.stringify([chatId, threadId, state]), turn];
      }),
    );
    for (const { chatId, threadId, state } of notices.values()) {
      const text = INTERRUPTION_NOTICES[state];
      await this.sendPlainMessage(chatId, threadId, text).catch(error =>
        this.log(`a chat was not told of the interruption: ${getErrorMessage(error)}`),
      );
    }
  }

  /** Those whose turn still runs. Answers that are going out arrive before. */
  async tellEnd(): Promise<void> {
    // Must come first: recoveries and late notices that are still under way check it before they
    // drop their records.
    this.isEnding = true;
    this.permissions.clear();
    const cutOff = this.turns.endAll();
    // The next start goes on with them.
    if (this.recoversTurns) return;
    // Settled and not all: a chat that can't be reached must not cut short the notices to the
    // others or the answers still going out.
    await Promise.allSettled([
      this.turns.waitForDeliveries(),
      ...cutOff.map(async ({ envelope, envelopes }) => {
        // The record is dropped only after the notice has gone out. If sending fails, `forget`
        // isn't reached, and the next start finds the turn and tells the chat.
        await this.reply(envelope, 'I was switched off while I worked on this.');
        this.openTurns.forget(envelopes);
      }),
    ]);
  }

  /**
   * Side questions and open permission questions belong to the agent that goes, so they are ended
   * while `bridge` still points to it.
   */
  setBridge(bridge: ChannelBridge): void {
    this.sideQuestions.cancelAll();
    this.permissions.clear();
    this.bridge = bridge;
  }

  addAnswerText(sessionId: string, text: string, isNext: boolean): void {
    this.turns.addText(sessionId, text, isNext);
  }

  endAnswerPart(sessionId: string): void {
    this.turns.endPart(sessionId);
  }

  /**
   * Calls outside a running turn, or in one that is being cancelled, aren't shown in the chat.
   */
  dispatchToolCall(toolCall: ToolCallEvent): void {
    const active = this.turns.getActive(toolCall.sessionId);
    if (!active || this.turns.isBeingCancelled(toolCall.sessionId)) return;
    const { runId, sessionId, target, messageId } = active.segment;
    const run = { runId, sessionId, target, ...(messageId !== undefined && { messageId }) };
    this.reportLifecycle({ ...run, type: 'tool_call', toolCall: cutToolCall(toolCall) });
  }

  /**
   * Blank text sends nothing. A failure to send is passed on to the relay, which logs it;
   * `noteSaid` is then not reached.
   */
  async dispatchBackgroundResponse(sessionId: string, text: string): Promise<void> {
    const target = this.options.router.getTarget(sessionId);
    if (!target || !text.trim()) return;
    await this.pushProactive(target, text.trim(), this.getSourceLabel(target));
    this.noteSaid(target);
  }

  /** Asks the member for whom the agent works. */
  dispatchPermissionRequest(event: PermissionRequestEvent): Promise<void> {
    // A failure has to come out of here: the relay answers it by cancelling the request, without
    // which the agent would go on waiting.
    return this.permissions.ask(event);
  }

  /** The question is answered, or has ended in another way. */
  async dispatchPermissionResolved({ requestId, outcome }: PermissionResolvedEvent): Promise<void> {
    const isAnswered = outcome.outcome === 'selected';
    // The event reaches all channels, so `end` finds nothing in those that didn't ask. While the
    // member is cancelling the turn, he needs no notice that the question has ended with it.
    const ended = this.permissions.end(requestId, isAnswered);
    if (!ended || this.turns.isBeingCancelled(ended.sessionId)) return;
    const { chatId, threadId } = ended.member;
    const text = isAnswered
      ? 'My question was answered elsewhere.'
      : 'My question has ended without an answer. Ask me again to go on.';
    await this.sendPlainMessage(chatId, threadId, text);
  }

  /** For whom the agent works in the session just now. Fails when that member may have no loops. */
  findLoopTarget(sessionId: string): SessionTarget {
    // In a shared session several members can write, so the author of the running turn comes
    // before the target that the router has stored.
    const active = this.turns.getActive(sessionId)?.envelope;
    const target = active ? getTarget(active) : this.options.router.getTarget(sessionId);
    if (!target) throw new Error('No channel target is bound to this session.');
    if (!isAuthorizedForSharedSession(this.config, target)) {
      throw new Error('Only authorized members can use loops in this shared session.');
    }
    return target;
  }

  /** The prompt of a loop runs by itself, as long as its maker may talk to the agent. */
  async runLoop(loop: ChannelLoop): Promise<LoopOutcome> {
    const envelope = makeLoopEnvelope(loop);
    // Checked at each run and not only when the loop was made, so a maker who has lost his access
    // stops being served at the next run.
    if (!this.isAdmitted(envelope) || !isAuthorizedForSharedSession(this.config, envelope))
      return { kind: 'forbidden' };
    const text = await this.runUnasked(envelope);
    // Only undefined means that the session was busy. An empty answer still counts as done.
    return text === undefined ? { kind: 'busy' } : { kind: 'done', text };
  }

  /** A prompt that no member has just written. Gives the answer, which the chat gets as well. */
  async runUnasked(envelope: ChannelEnvelope): Promise<string | undefined> {
    const session = await this.resolveSession(envelope);
    // Unlike `discardSession` this doesn't stop a running turn; it only drops the route and closes
    // the session.
    const retire = () => this.closeSession(this.forgetSession(getTarget(envelope)));
    return runUnattendedPrompt({ turns: this.turns, session, envelope, retire });
  }

  // What turns, questions and commands need

  get dispatchMode(): DispatchMode {
    return this.config.dispatchMode;
  }

  get onlyAsks(): boolean {
    return this.config.approvalMode === ApprovalMode.PLAN;
  }

  getBridge(): ChannelBridge {
    return this.bridge;
  }

  async resolveSession(envelope: ChannelEnvelope): Promise<ResolvedSession> {
    // The wait has to come before the router is asked, or the session could be resolved while the
    // agent is being replaced.
    await this.options.waitForAgent();
    return this.options.router.resolveSession(getTarget(envelope));
  }

  makePrompt(envelopes: readonly ChannelEnvelope[], sessionId: string): Promise<string> {
    return this.prompts.write(envelopes, sessionId);
  }

  getSourceLabel(
    target: Pick<ChannelEnvelope, 'chatId' | 'senderId' | 'senderName' | 'taskName'> & {
      isGroup?: boolean;
    },
  ): string | undefined {
    // No label without named tasks: the texts of a chat need one only when they can belong to
    // different tasks.
    if (!this.tasks || this.tasks.list(target, true).length === 0) return undefined;
    const { taskName = 'default', senderId, isGroup } = target;
    // A target from the router may lack the name, so for groups the observed contacts are
    // searched.
    const senderName =
      target.senderName ?? (isGroup ? this.contacts.findSenderName(target) : undefined);
    return createSourceLabel({ taskName, senderId, senderName, isGroup });
  }

  reply({ chatId, threadId }: ChannelEnvelope, text: string): Promise<void> {
    return this.sendPlainMessage(chatId, threadId, text);
  }

  async askBack(envelope: ChannelEnvelope, text: string): Promise<void> {
    // `sendQuestion` can fail with a `QuestionHeldError`; it goes to the caller, and the chat
    // isn't noted as spoken to.
    await this.sendQuestion(makeAskedMember(getTarget(envelope), envelope), text);
    this.noteSaid(envelope);
  }

  async answer(envelope: ChannelEnvelope, text: string): Promise<void> {
    const { chatId, threadId } = envelope;
    await this.sendThreadMessage(chatId, threadId, text, this.getSourceLabel(envelope));
    this.noteSaid(envelope);
  }

  /**
   * Tells the permission desk that the chat has received words of the conversation. Notices sent
   * by `reply` don't report themselves here.
   */
  noteSaid(chat: Pick<SessionTarget, 'chatId' | 'threadId'>): void {
    this.permissions.noteSaid(chat);
  }

  reportLifecycle(event: TaskLifecycleEvent): void {
    emitTaskLifecycle(this.name, event, each => this.onTaskLifecycle(each));
  }

  noteLost(envelopes: readonly ChannelEnvelope[], state: TurnState): void {
    const [envelope] = envelopes;
    if (!envelope || this.recoversTurns) return;
    const tell = () => this.reply(envelope, INTERRUPTION_NOTICES[state]);
    // Only a notice that has arrived clears the records. When the service ends first, they stay,
    // and the next start tells the chat.
    void tellLater(tell, () => !this.isEnding).then(isTold => {
      if (isTold) this.openTurns.forget(envelopes);
    });
  }

  endQuestions(sessionId: string, promptId?: string): void {
    this.permissions.endOf(sessionId, promptId);
  }

  notePrompt(promptId: string, envelope: ChannelEnvelope): void {
    // Kept only to know later who asked. Images, metadata and text are left out, so the map holds
    // no message contents.
    const { images: _images, metadata: _metadata, ...sender } = envelope;
    this.senders.set(promptId, { ...sender, text: '' });
    // A Map keeps the order of insertion, so its first key is the oldest. The 201st prompt pushes
    // out the first, and 200 remain.
    const [oldest] = this.senders.keys();
    if (this.senders.size > MAX_SENDERS && oldest !== undefined) this.senders.delete(oldest);
  }

  findAsked(sessionId: string, promptId?: string): AskedMember | 'nobody' | undefined {
    // The sender of the very prompt comes first, since by the time a question arrives the active
    // turn can be another member's.
    const envelope = this.senders.get(promptId ?? '') ?? this.turns.getActive(sessionId)?.envelope;
    // 'nobody' means that no member wrote the prompt and so none can be asked. It differs from
    // undefined, which means that the session has no target.
    if (envelope?.syntheticText) return 'nobody';
    const target = envelope ? getTarget(envelope) : this.options.router.getTarget(sessionId);
    if (!target) return undefined;
    const sourceLabel = this.getSourceLabel(envelope ?? target);
    return {
      ...makeAskedMember(target, envelope),
      ...(sourceLabel !== undefined && { sourceLabel }),
    };
  }

  noteAnswer(sessionId: string, isAllowed: boolean): void {
    this.turns.noteAnswer(sessionId, isAllowed);
  }

  sayInOrder(sessionId: string, send: () => Promise<void>): Promise<void> {
    return this.turns.sendInOrder(sessionId, send);
  }

  isSharedSession(target: Pick<SessionTarget, 'isGroup'>): boolean {
    return isSharedSession(this.config, target);
  }

  isStillAdmitted(member: AskedMember): boolean {
    // Mention, reply and prefix are taken as given, so that only the standing of the member and
    // his group decides.
    const isForBot = { isMentioned: true, isReplyToBot: true, bypassMessagePrefix: true };
    return this.isAdmitted({ ...member, ...isForBot, isGroup: member.isGroup === true, text: '' });
  }

  getSessionTarget(sessionId: string): SessionTarget | undefined {
    return this.options.router.getTarget(sessionId);
  }

  getSessionId(envelope: ChannelEnvelope): string | undefined {
    // Only looks up. `resolveSession` is the one that may begin a session.
    return this.options.router.getSession(getTarget(envelope));
  }

  getAgentCommands(envelope: ChannelEnvelope): readonly AgentCommand[] {
    return this.bridge.getCommands(this.getSessionId(envelope) ?? '');
  }

  async beginAnew(envelope: ChannelEnvelope): Promise<void> {
    // Otherwise what was overheard before would find its way into the new conversation.
    this.groupHistory.clear(envelope);
    await this.discardSession(getTarget(envelope));
  }

  async cancel(envelope: ChannelEnvelope): Promise<'idle' | 'cancelled' | 'failed'> {
    const sessionId = this.getSessionId(envelope);
    if (sessionId === undefined || !this.turns.getActive(sessionId)) return 'idle';
    return (await this.turns.cancel(sessionId)) ? 'cancelled' : 'failed';
  }

  askAside(envelope: ChannelEnvelope, question: string): void {
    this.inBackground(envelope, async () => {
      // Asked before resolving, because that would begin a session only to find that it holds
      // nothing to ask about.
      if (this.getSessionId(envelope) === undefined) return this.reply(envelope, NOT_BEGUN);
      const sessionId = await this.resolveBeside(envelope);
      return this.sideQuestions.ask(sessionId, envelope, question);
    });
  }

  async askBeside(envelope: ChannelEnvelope, question: string): Promise<string | undefined> {
    if (this.getSessionId(envelope) === undefined) throw new Error(NOT_BEGUN);
    const sessionId = await this.resolveBeside(envelope);
    // Reads `bridge` after the await, so an agent that was replaced meanwhile isn't asked. The
    // answer goes to the caller and not to the chat.
    return (await this.bridge.btw(sessionId, question)).answer;
  }

  // What becomes of a message

  /** A "yes" to the memory is none to the agent, which has asked before. */
  private readAnswer(envelope: ChannelEnvelope): MemberAnswer | undefined {
    const answer = this.permissions.readAnswer(envelope);
    // A permission answer that wasn't clearly meant gives way when the memory waits for one too.
    // This then gives undefined, and `accept` lets the memory take the message.
    return isCertain(answer) || !this.memory.isAnswer(envelope) ? answer : undefined;
  }

  private async takeAnswer(
    envelope: ChannelEnvelope,
    answer: MemberAnswer,
    prepare: (() => Promise<boolean>) | undefined,
  ): Promise<void> {
    const { reply, instead, taskName } = await this.permissions.take(answer);
    if (reply) await this.reply(envelope, reply);
    if (!instead) return;
    // The member wrote a new request in place of an answer. It goes on as an ordinary message,
    // with the text that the desk has picked out.
    envelope.text = instead;
    envelope.displayText = instead;
    if (taskName !== undefined) envelope.taskName = taskName;
    // Has to precede `accept`: `bindTask` would otherwise replace the task of the question by the
    // active one.
    this.boundMessages.add(envelope);
    this.accept(envelope, prepare);
  }

  private accept(
    envelope: ChannelEnvelope,
    prepare: (() => Promise<boolean>) | undefined,
  ): boolean {
    // The order matters: first an answer to the memory, then a command, and only what is left
    // becomes a prompt for the agent.
    const confirm = this.memory.takeAnswer(envelope);
    if (confirm) {
      this.inBackground(envelope, async () => this.reply(envelope, await confirm()));
      return false;
    }
    const { command: name = '', args = '' } = parseCommand(envelope.text) ?? {};
    const command = this.commands.find(name, this);
    if (command) {
      // Commands skip the lane, so they don't wait behind messages that are still being prepared.
      // They aren't noted as open turns either.
      this.inBackground(envelope, () => this.runCommand(command, envelope, args));
      return false;
    }
    // The service was killed after it had taken the message, and says so in the chat.
    if (!this.recoversTurns && this.openTurns.findInterrupted(envelope)) return false;
    // Done before `receive` returns, which is what allows the adapter to move its cursor.
    this.openTurns.note(envelope);
    const lane = JSON.stringify([envelope.chatId, envelope.threadId]);
    const earlier = this.lanes.get(lane) ?? Promise.resolve();
    // `route` doesn't reject, so one failed message can't block those behind it. The lane waits
    // until a message is submitted, not until it is answered.
    const work = earlier.then(() => this.route(envelope, prepare));
    this.lanes.set(lane, work);
    void work.then(() => {
      // Only the last in line clears the lane. With A and B queued, the entry is B's promise when
      // A finishes, so it stays; once B is through, it goes.
      if (this.lanes.get(lane) === work) this.lanes.delete(lane);
    });
    return true;
  }

  private async runCommand(
    command: ChannelCommand,
    envelope: ChannelEnvelope,
    args: string,
  ): Promise<void> {
    await this.bindTask(envelope);
    const { refusal } = command;
    const isRefused = refusal && !isAuthorizedForSharedSession(this.config, envelope);
    // The async wrapper turns a synchronous throw into a rejection too, so either way the error's
    // message becomes the reply.
    const run = async () => command.run(this, envelope, args);
    const reply = isRefused ? refusal : await run().catch(getErrorMessage);
    if (reply) await this.reply(envelope, reply);
  }

  /** Never fails: one uncaught failure would end all channels. */
  private async route(
    envelope: ChannelEnvelope,
    prepare: (() => Promise<boolean>) | undefined,
  ): Promise<void> {
    try {
      if (prepare && !(await prepare())) return this.openTurns.forget([envelope]);
      await this.bindTask(envelope);
      const maySay = isAuthorizedForSharedSession(this.config, envelope);
      // True when the memory has taken the message for itself. The agent then doesn't see it, and
      // the turn is closed.
      if (maySay && (await this.memory.consider(envelope))) {
        return this.openTurns.forget([envelope]);
      }
      const session = await this.resolveSession(envelope);
      const { sessionId } = session;
      giveFilesToSession(envelope, sessionId);
      // `delete` both reads the mark and removes it, so it has to stand on the left: after a true
      // `isFresh` it would be skipped, and the mark would make a later message look fresh too.
      const isFresh = this.lostTalks.delete(sessionId) || session.isFresh;
      // Where a new message stops the work, it ends the question as well.
      if (this.dispatchMode !== 'steer') {
        // In the background, so that a slow hint doesn't hold up the message itself.
        this.inBackground(envelope, async () => {
          const hint = await this.permissions.remind(sessionId, envelope);
          if (hint) await this.reply(envelope, hint);
        });
      }
      // Can wait for the agent's command list, and the later messages of the lane wait along.
      const isCommand = await this.isAgentCommand(envelope.text, sessionId);
      this.turns.submit({ sessionId, isFresh }, envelope, isCommand);
    } catch (error) {
      const isTold = await this.turns.reportFailure(envelope, error);
      // A chat that has been told is done with. Otherwise `noteLost` goes on trying.
      if (isTold) this.openTurns.forget([envelope]);
      else this.noteLost([envelope], 'working');
    }
  }

  /** For what is no message of the conversation. The next one tells that the earlier talk is lost. */
  private async resolveBeside(envelope: ChannelEnvelope): Promise<string> {
    const { sessionId, isFresh } = await this.resolveSession(envelope);
    // The router reports a session as fresh to whoever resolves it first. That was a side question
    // here, so the mark keeps the news for `route`.
    if (isFresh) this.lostTalks.add(sessionId);
    return sessionId;
  }

  private async bindTask(envelope: ChannelEnvelope): Promise<void> {
    if (this.boundMessages.has(envelope)) return;
    const name = await this.tasks?.bind(envelope);
    // The default task stays unnamed on the envelope; `getSourceLabel` fills in its name where it
    // is needed.
    if (name !== undefined && name !== 'default') envelope.taskName = name;
  }

  private async isAgentCommand(text: string, sessionId: string): Promise<boolean> {
    const command = parseCommand(text)?.command;
    if (command === undefined) return false;
    // The first message of a conversation may be one.
    const late = delay(COMMANDS_MS);
    // The list normally wins. If it doesn't come in time, the message is judged by the commands
    // known so far.
    await Promise.race([this.bridge.waitForCommands(sessionId), late.promise]);
    late.skip();
    return this.bridge
      .getCommands(sessionId)
      .some(({ name, altNames }) => name === command || altNames?.includes(command ?? ''));
  }

  /** For what nobody has just written, so that no code is given out for it. */
  private isAdmitted(envelope: ChannelEnvelope): boolean {
    const pairing = {
      isApproved: this.pairing.isApproved.bind(this.pairing),
      createSubjectRequest: () => ({ rejected: 'cap_reached' }) as const,
    };
    return admit(envelope, { config: this.config, pairing }).kind === 'admitted';
  }

  private introduce(): Array<string | undefined> {
    const remember = `Only ${this.prefixedCommand('/remember <fact>')}, written by a member, keeps something for later conversations of this chat.`;
    const boundary = makeBoundaryPrompt(this.name, this.config);
    return [boundary, remember, this.defaultInstructions(), this.config.instructions];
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
    // Noted only after the reply has gone out, so a group that the message didn't reach is told at
    // the next occasion.
    if (code !== undefined) this.announcedCodes.set(chatId, code);
  }

  private inBackground(envelope: ChannelEnvelope, work: () => Promise<void>): void {
    // Nobody waits for this work, so its failure has to end in the log; left unhandled, it would
    // by default end the Node process.
    work().catch(error => {
      this.log(`${envelope.chatId} got no answer: ${getErrorMessage(error)}`);
    });
  }

  private openTasks(): NamedSessionManager {
    const file = new TaskRegistryFile(this.getStatePath('-tasks.json'), this.config.cwd);
    const { router } = this.options;
    return new NamedSessionManager(file, {
      // A task with an unanswered question counts as busy too, even if no turn is reported for it.
      isBusy: target => {
        const sessionId = router.getSession(target);
        if (sessionId === undefined) return false;
        return this.turns.isBusy(sessionId) || this.permissions.hasOpen(sessionId);
      },
      rest: target => router.rest(target),
      discard: target => this.discardSession(target),
    });
  }

  /** The next message of the conversation begins anew. */
  private async discardSession(target: SessionTarget): Promise<void> {
    // The route goes first, so a message that comes in while the turn is being stopped already
    // gets a new session. The old one is closed only once its turn has stopped.
    const sessionId = this.forgetSession(target);
    if (sessionId !== undefined) await this.turns.stopTurn(sessionId);
    this.closeSession(sessionId);
  }

  /**
   * Drops what this side holds about the session: route, prompt state and side question. The
   * agent's session stays open until `closeSession`.
   */
  private forgetSession(target: SessionTarget): string | undefined {
    const sessionId = this.options.router.removeSession(target);
    if (sessionId === undefined) return undefined;
    this.prompts.forget(sessionId);
    this.sideQuestions.cancel(sessionId);
    return sessionId;
  }

  private closeSession(sessionId: string | undefined): void {
    if (sessionId === undefined) return;
    // Not awaited: the route is already gone, so a session that fails to close doesn't hinder the
    // conversation.
    this.bridge
      .discardSession(sessionId)
      .catch(error => this.log(`a session was not closed: ${getErrorMessage(error)}`));
  }
}

/**
 * Certain are a permission answer that was meant as one, an unclear answer to a question that was
 * asked, and answers of the other kinds. No answer is not certain.
 */
function isCertain(answer: MemberAnswer | undefined): boolean {
  if (answer?.kind === 'permission') return answer.isMeant;
  return answer?.kind === 'unclear' ? answer.isAsked : answer !== undefined;
}

function makeAskedMember(
  target: SessionTarget,
  { senderName, messageId }: Pick<ChannelEnvelope, 'senderName' | 'messageId'> = {},
): AskedMember {
  // The optional fields are left out when undefined; spreading them as undefined would overwrite
  // values that the target brings along.
  return {
    ...target,
    ...(senderName !== undefined && { senderName }),
    ...(messageId !== undefined && { messageId }),
  };
}

const NOT_TAKEN = 'Sorry, something went wrong processing your message.';
const NOT_BEGUN = 'There is no conversation yet that this could be about.';
const CONTACTS_FILE = 'contacts.json';
const MAX_SENDERS = 200;
/** They are there within milliseconds, unless the machine is very busy. */
const COMMANDS_MS = 5_000;
/**
 * Typed by `TurnState`, so a new state doesn't compile until it has its notice.
 */
const INTERRUPTION_NOTICES: Readonly<Record<TurnState, string>> = {
  waiting: 'I was interrupted before I could read your last message. Please send it again.',
  working: 'I was interrupted while I worked on this. Write "go on", and I continue.',
  answering: 'My last answer may not have arrived.',
};
