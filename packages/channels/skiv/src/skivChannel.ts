import type { ChannelBridge } from '@tarn-code/channel-base/bridge/channelBridge';
import type { ChannelOptions } from '@tarn-code/channel-base/channelBase';
import { type ChannelConfig, findGroupConfig } from '@tarn-code/channel-base/config/channelConfig';
import { resolveOptionalStringField } from '@tarn-code/channel-base/config/fields';
import type { ChannelEnvelope } from '@tarn-code/channel-base/inbound/envelope';
import { OneAnswerChannel } from '@tarn-code/channel-base/oneAnswerChannel';
import type { AskedMember } from '@tarn-code/channel-base/permissions/pendingPermissions';
import { isNoReply } from '@tarn-code/channel-base/replies/noReply';
import type { TaskLifecycleEvent } from '@tarn-code/channel-base/replies/taskLifecycle';
import type { SessionTarget } from '@tarn-code/channel-base/routing/sessionTarget';
import { delay } from '@tarn-code/core/utils/async/skippableDelay';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { SkivState } from './channelCursor.ts';
import { SkivCommandError } from './client/commandProcess.ts';
import type { MessagePlace } from './client/commandWords.ts';
import type { SkivProfile } from './client/jsonSearch.ts';
import { SkivClient } from './client/skivClient.ts';
import { type Answer, Deliveries } from './deliveries.ts';
import { DocumentRequests } from './documentRequests.ts';
import { HistoryPolling } from './historyPolling.ts';
import { ImIntake } from './imIntake.ts';
import { followImSource, listImSources } from './imSources.ts';
import { describeChannelPolicy } from './instructions.ts';
import { Reactions } from './reactions.ts';
import { findPlace, ReplyRouting, toParts } from './replyRouting.ts';
import { type AnsweredMessage, OpenRequests, type RequestDesk } from './requests.ts';
import { Todos } from './todos.ts';

/** Messages, comments in documents and todos of the work platform. All goes through its program `skiv`. */
export class SkivChannel extends OneAnswerChannel {
  private readonly client: SkivClient;
  private readonly state: SkivState;
  private readonly routing: ReplyRouting;
  private readonly deliveries: Deliveries;
  private readonly reactions: Reactions;
  private readonly history: HistoryPolling;
  private readonly documents: DocumentRequests;
  private readonly todos: Todos;
  private readonly intake: ImIntake;
  private readonly requests: OpenRequests;
  /**
   * Open problems by origin: the name of a polling step, or the JSON of an event source. The JSON
   * starts with a brace, so the two kinds of key can't collide.
   */
  private readonly problems = new Map<string, string>();
  /**
   * Covers the time from construction to disconnect. Once aborted it stays so, and a new
   * connection needs a new channel object.
   */
  private readonly life = new AbortController();
  private work: Array<Promise<void>> = [];

  constructor(name: string, config: ChannelConfig, bridge: ChannelBridge, options: ChannelOptions) {
    super(name, config, bridge, options);
    const read = (field: string) => resolveOptionalStringField(name, config.own, field, false);
    const { signal } = this.life;
    const log = (text: string) => this.log(text);
    const client = new SkivClient({
      executable: read('executable') ?? 'skiv',
      profile: read('profile'),
    });
    const state = new SkivState(this.getStatePath('-cursor.json'), log);
    const desk: RequestDesk = {
      name,
      handOver: request => this.requests.handOver(request),
      announcePairing: envelope => void this.receive(envelope),
      isAllowed: senderId => this.isKnownSender(senderId),
      log,
    };
    const routing = new ReplyRouting(client, state);
    const documents = new DocumentRequests({ desk, client, state, signal });
    const history = new HistoryPolling({
      client,
      state,
      // Reads the intake late for the same reason: the intake needs the history, and the history
      // needs the intake. Nothing may poll before the constructor is through.
      onMessage: (source, message) => this.intake.receive(source, message, true),
    });
    const isKnownGroup = (id: string) => this.isKnownGroup(id);
    this.client = client;
    this.state = state;
    this.routing = routing;
    this.deliveries = new Deliveries(state, routing, log);
    const names = { start: read('startReaction'), end: read('endReaction') };
    this.reactions = new Reactions(client, names, log);
    this.history = history;
    this.documents = documents;
    this.todos = new Todos({ desk, client, state, signal });
    this.requests = new OpenRequests({
      receive: (envelope, prepare) => this.receive(envelope, prepare),
      recoverAnswer: envelope => this.recoverAnswer(envelope),
      publish: (message, text) => this.publishAnswer(message, text),
      reply: (envelope, text) => this.reply(envelope, text),
      save: () => state.saveOrLog(),
      signal,
    });
    this.intake = new ImIntake({
      ...{ desk, config, state, routing, documents, history, isKnownGroup, signal },
    });
  }

  async connect(signal: AbortSignal): Promise<string> {
    // The caller's signal covers only this lookup. The followers and the polling started below
    // listen to the signal of the channel's own life.
    const { profile, senderIds } = await this.findProfile(signal);
    const { cursor } = this.state;
    // Merged before anything is received, because the routing recognises the channel's own
    // messages by these ids. Ids learnt in earlier runs are kept, and the Set drops duplicates.
    cursor.selfSenderIds = [...new Set([...cursor.selfSenderIds, ...senderIds])];
    this.state.save();
    // These answers were still undelivered when the cursor was last saved. Their turns are over,
    // so the start reaction that may be left on the message is exchanged for the end reaction.
    for (const { quoted } of cursor.deliveries) if (quoted) this.reactions.finish(quoted, true);
    this.intake.begin(Date.now());
    this.work = [
      ...listImSources(this.config).map(source =>
        followImSource(source, {
          client: this.client,
          signal: this.life.signal,
          onMessage: message => this.intake.receive(source, message),
          log: text => this.log(text),
          reportProblem: text => this.reportProblem(JSON.stringify(source), text),
        }),
      ),
      this.keepPolling(),
    ];
    return profile;
  }

  async disconnect(): Promise<void> {
    // Has to come first: the followers and the polling loop only return once the signal is
    // aborted, so waiting for them before would never end.
    this.life.abort();
    await Promise.all([...this.work, this.reactions.removeAll()]);
  }

  async sendThreadMessage(
    chatId: string,
    threadId: string | undefined,
    text: string,
    sourceLabel?: string,
  ): Promise<void> {
    // Tested on the bare text, before the label is put in front of it, as in publishAnswer.
    if (isNoReply(text)) return;
    if (this.life.signal.aborted) throw new Error('SKIV channel is disconnected.');
    const place = findPlace(chatId, threadId);
    // One part after the other, so that they arrive in order. If one fails for good, the rest is
    // not sent and the caller gets the error.
    for (const part of toParts(addLabel(text, sourceLabel))) await this.routing.send(place, part);
  }

  /** Other words of groups and documents don't come here. */
  override sendQuestion(member: AskedMember, text: string): Promise<void> {
    const { chatId, threadId, isGroup } = member;
    const isHeard =
      threadId === undefined && findGroupConfig(this.config, chatId)?.requireMention === false;
    // Direct chats never get the note, and neither do groups where requireMention is false. A
    // thread in a group always gets it, whatever the group's setting.
    const note = isGroup && !isHeard ? "\n\nMention me in your answer, or I don't see it." : '';
    return super.sendQuestion(member, text + note);
  }

  /** Programs write to people and groups with whom nobody has talked here yet. */
  override async pushProactive(
    target: SessionTarget,
    text: string,
    sourceLabel?: string,
  ): Promise<void> {
    if (target.threadId === undefined) await this.routing.learnTarget(target);
    return super.pushProactive(target, text, sourceLabel);
  }

  protected override defaultInstructions(): string {
    return describeChannelPolicy(this.client.profile);
  }

  // The answer of a turn

  protected override onTurnStart({ target, messageId }: TaskLifecycleEvent): void {
    // Counts the start in the cursor and saves it, so that a request interrupted too often is
    // given up after a restart instead of being begun again.
    this.requests.noteStart({ chatId: target.chatId, messageId });
    const place = findMessage(target, messageId);
    if (place) this.reactions.start(place);
  }

  protected override onTurnEnd(event: TaskLifecycleEvent): void {
    // The service ends, or the conversation does.
    const isCut = event.type === 'cancelled' && event.reason === 'clear';
    const place = findMessage(event.target, event.messageId);
    if (place) this.reactions.finish(place, !isCut);
  }

  protected override onMessageSettled(envelope: ChannelEnvelope): void {
    // What fails now fails because the service ends, and the next one goes on with it.
    if (this.life.signal.aborted) return;
    // Does nothing for a request that publishAnswer has settled already: settle then returns
    // false, and the cursor isn't saved a second time.
    if (this.requests.settle(envelope)) this.state.saveOrLog();
  }

  /** With one change of the cursor the answer is safe and the request is done with, so neither comes twice. */
  protected override async publishAnswer(
    { target, messageId, sourceLabel }: AnsweredMessage,
    text: string,
  ): Promise<void> {
    const { chatId, threadId, senderId } = target;
    const place = findMessage(target, messageId);
    const answer: Answer = {
      chatId,
      threadId,
      text: addLabel(text, sourceLabel),
      quoted: place && { ...place, senderId },
    };
    // Handed to the deliveries instead of being called here, so that the answer is recorded and
    // the request dropped in the same change. Settling earlier could lose the answer if the
    // process stopped in between.
    const settle = () => this.requests.settle({ chatId, messageId });
    if (!isNoReply(text)) return this.deliveries.publish(answer, settle);
    // There is nothing to deliver, so the request is settled and saved right away. Otherwise it
    // would be taken up again after a restart.
    settle();
    this.state.saveOrLog();
  }

  private async keepPolling(): Promise<void> {
    const { signal } = this.life;
    // Run in this order, so answers that are still owed are tried before new work is looked for.
    // The names are also the keys under which problems are reported.
    const steps: Record<string, () => Promise<void> | void> = {
      answers: () => this.deliveries.retry(),
      messages: () => this.history.poll('direct', signal),
      ...(this.config.groupPolicy !== 'disabled' && {
        // Left out under the same condition as the event source for mentions in listImSources.
        mentions: () => this.history.poll('at', signal),
      }),
      documents: () => this.documents.offerAll(),
      todos: () => this.todos.poll(),
    };
    while (!signal.aborted) {
      for (const [name, step] of Object.entries(steps)) {
        try {
          await step();
          this.reportProblem(name);
        } catch (error) {
          // An error after the abort most likely comes from the abort itself and is not shown to
          // the operator.
          if (signal.aborted) return;
          this.reportProblem(name, `SKIV ${name}: ${getErrorMessage(error)}`);
        }
      }
      // The pause starts when the last step is through, so rounds never overlap: with steps that
      // take 20 seconds, a round begins about every 80. An abort ends the pause early, and the
      // loop condition then stops the loop.
      await delay(POLL_INTERVAL_MS, signal).promise.catch(() => {});
    }
  }

  /** The operator sees the first one that is left. */
  private reportProblem(of: string, text?: string): void {
    if (text === undefined) this.problems.delete(of);
    else this.problems.set(of, text);
    const [problem] = this.problems.values();
    this.options.reportProblem(problem);
  }

  private async findProfile(signal: AbortSignal): Promise<SkivProfile> {
    const profile = await this.client.findProfile(signal).catch(error => {
      // Only a program that could not be run gets the hint about installing it. Other failures
      // pass through unchanged.
      const isMissing = error instanceof SkivCommandError && error.outcome === 'not_run';
      throw isMissing
        ? new Error('The program skiv was not found. Install it, or set "executable" to its path.')
        : error;
    });
    if (profile) return profile;
    throw new Error(
      this.client.profile === undefined
        ? 'SKIV has no current login. Sign in with skiv, or set "profile".'
        : `SKIV has no login profile "${this.client.profile}".`,
    );
  }
}

/** Comments and todos are no messages. */
function findMessage(
  { chatId, threadId }: SessionTarget,
  messageId: string | undefined,
): MessagePlace | undefined {
  if (messageId === undefined || threadId !== undefined) return undefined;
  return { conversationId: chatId, messageId };
}

/**
 * An empty label counts as none, so no stray space is put in front of the text.
 */
function addLabel(text: string, sourceLabel: string | undefined): string {
  return sourceLabel ? `${sourceLabel} ${text}` : text;
}

const POLL_INTERVAL_MS = 60_000;
