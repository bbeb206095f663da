import type { ChannelBridge } from '@tarn-code/channel-base/bridge/channelBridge';
import { ChannelBase, type ChannelOptions } from '@tarn-code/channel-base/channelBase';
import type { ChannelConfig, GroupConfig } from '@tarn-code/channel-base/config/channelConfig';
import { keepConnected } from '@tarn-code/channel-base/connection/keepConnected';
import type { ChannelEnvelope } from '@tarn-code/channel-base/inbound/envelope';
import type { AskedMember } from '@tarn-code/channel-base/permissions/pendingPermissions';
import type {
  PermissionPresentation,
  UserInputPresentation,
} from '@tarn-code/channel-base/permissions/presentations';
import { LastResponse } from '@tarn-code/channel-base/replies/lastResponse';
import { NO_REPLY_INSTRUCTION } from '@tarn-code/channel-base/replies/noReply';
import type { OutputSegment } from '@tarn-code/channel-base/replies/outputSegment';
import type { TaskLifecycleEvent } from '@tarn-code/channel-base/replies/taskLifecycle';
import type { SessionTarget } from '@tarn-code/channel-base/routing/sessionTarget';
import {
  getChannelsFolder,
  getWorkspaceChannelsFolder,
} from '@tarn-code/channel-base/state/channelPaths';
import { delay } from '@tarn-code/core/utils/async/skippableDelay';
import { readText } from '@tarn-code/core/utils/json/members';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import { sanitizeLogText } from '@tarn-code/core/utils/text/sanitizeText';
import { Comments } from './comments.ts';
import { CursorKeeper } from './cursor.ts';
import { GithubClient, GithubLoginError } from './githubClient.ts';
import { type GithubSettings, parseGithubSettings } from './githubSettings.ts';
import { InboundTasks, type MessageSource } from './inboundTasks.ts';
import { type FoundMessage, NotificationPolling } from './notificationPolling.ts';
import { PendingDeliveries } from './pendingDeliveries.ts';
import { PublicationAudit } from './publicationAudit.ts';
import { ReplyPublisher } from './publishReply.ts';
import { Reactions } from './reactions.ts';
import { channelFilePath } from './stateFiles.ts';
import { AUDIT_FILE, DELIVERIES_FILE, migrateLegacyPublicationState } from './stateMigration.ts';
import { type Answer, TaskRuns } from './taskRuns.ts';
import { readThreadNumber } from './threads.ts';

/** People ask below issues and pull requests, and the answer is a comment there. */
export class GithubChannel extends ChannelBase {
  override readonly keepsConversations = true;
  protected override readonly recoversTurns = true;
  private readonly settings: GithubSettings;
  private readonly groups: Record<string, GroupConfig>;
  private readonly client: GithubClient;
  private readonly comments: Comments;
  private readonly reactions: Reactions;
  private readonly publisher: ReplyPublisher;
  private readonly runs: TaskRuns;
  private readonly responses = new LastResponse();
  /** They were asked something, and needn't mention the bot to answer. */
  private readonly asked = new Set<string>();
  private readonly life = new AbortController();
  private polling: Promise<void> = Promise.resolve();
  private botUsername = '';

  constructor(name: string, config: ChannelConfig, bridge: ChannelBridge, options: ChannelOptions) {
    const groups = Object.assign(Object.create(null), config.groups);
    const allowedUsers = config.allowedUsers.map(login => login.replace(/^@/, '').toLowerCase());
    super(name, { ...config, groups, allowedUsers }, bridge, options);
    this.groups = groups;
    this.settings = parseGithubSettings(name, config);
    this.client = new GithubClient(this.settings);
    const { client } = this;
    const log = (text: string) => this.log(text);
    const getBotUsername = () => this.botUsername;
    const getPath = (suffix: string) => this.channelFilePath(suffix);
    const channelsFolder = getChannelsFolder();
    migrateLegacyPublicationState({ channelsFolder, channelName: name, getPath, log });
    this.comments = new Comments({ channelName: name, client, getBotUsername, log });
    this.reactions = new Reactions(client, log);
    const deliveries = new PendingDeliveries(getPath(DELIVERIES_FILE), log);
    const audit = new PublicationAudit(getPath(AUDIT_FILE), name, log);
    this.publisher = new ReplyPublisher({
      deliveries,
      audit,
      comments: this.comments,
      now: () => client.now(),
      log,
      onSettled: delivery => this.runs.removeReplyPendingInboundTask(delivery),
    });
    this.runs = new TaskRuns({
      tasks: new InboundTasks(getPath('github-inbound-tasks.json'), log),
      deliveries,
      audit,
      publisher: this.publisher,
      reactions: this.reactions,
      signal: this.life.signal,
      log,
      receive: (envelope, prepare) => {
        this.spellRepository(envelope.chatId);
        return this.receive(envelope, prepare);
      },
      findAnswer: source => this.findAnswer(source),
    });
  }

  override log(text: string): void {
    const name = sanitizeLogText(this.name, 64);
    writeStderrLineSafe(`[Channel:${name}] ${sanitizeLogText(text, 1_024)}`);
  }

  async connect(signal: AbortSignal): Promise<string> {
    const { data } = await this.client.request('/user', { signal });
    this.botUsername = readText(data, 'login') ?? '';
    if (!this.botUsername) throw new Error('GitHub did not say whose login this is.');
    const cursor = new CursorKeeper(this.channelFilePath('github-cursor.json'), this.client.now());
    cursor.save();
    this.polling = this.follow(cursor);
    return `@${this.botUsername}`;
  }

  override async tellEnd(): Promise<void> {
    // What is cut off now goes on at the next start.
    this.runs.interrupt();
    this.life.abort();
    await super.tellEnd();
  }

  async disconnect(): Promise<void> {
    this.life.abort();
    await Promise.all([this.polling, this.publisher.stop()]);
  }

  async sendThreadMessage(
    chatId: string,
    threadId: string | undefined,
    text: string,
    sourceLabel?: string,
  ): Promise<void> {
    this.publish(chatId, threadId, text, { ...(sourceLabel && { sourceLabel }) });
  }

  override supportsProactiveTarget({ threadId }: SessionTarget): boolean {
    return readThreadNumber(threadId) !== undefined;
  }

  protected override defaultInstructions(): string {
    return [
      'People write to you below issues and pull requests on GitHub, and the folder is your checkout:',
      '- The last thing that you say becomes a comment there, which everybody can read. Write Markdown, and nothing that is secret.',
      "- That comment is published for you. Don't comment, review or react yourself.",
      '- Earlier comments, diffs and checks can be read with `gh`.',
      NO_REPLY_INSTRUCTION,
    ].join('\n');
  }

  // What comes in

  private follow(cursor: CursorKeeper): Promise<void> {
    const { name, config, settings, client, botUsername, runs } = this;
    const { reportProblem } = this.options;
    const ended = new AbortController();
    const signal = AbortSignal.any([this.life.signal, ended.signal]);
    const log = (text: string) => this.log(text);
    const polling = new NotificationPolling({
      channelName: name,
      config,
      settings,
      client,
      botUsername,
      cursor,
      signal,
      log,
      spellRepository: chatId => this.spellRepository(chatId),
      take: messages => this.take(messages, cursor),
    });
    let waitMs = 0;
    const work = async () => {
      const pause = delay(waitMs, signal);
      waitMs = 0;
      await pause.promise;
      if (runs.needRecovery) runs.recoverInboundTasks(cursor);
      try {
        waitMs = await polling.poll();
      } catch (error) {
        if (!(error instanceof GithubLoginError)) throw error;
        reportProblem(error.message);
        ended.abort();
        throw error;
      }
    };
    return keepConnected(work, { signal, reportProblem });
  }

  private take(messages: readonly FoundMessage[], cursor: CursorKeeper): void {
    for (const message of messages) {
      const { envelope, dedupe } = message;
      if (this.asked.delete(makeAskedKey(envelope))) envelope.isReplyToBot = true;
      const isTask = this.runs.take(message);
      cursor.apply(dedupe);
      // A command must not run again. Tasks are known by their file.
      if (!isTask && (envelope.isMentioned || envelope.isReplyToBot)) cursor.save();
    }
  }

  /** Under a daemon the agent lives on when this process dies. */
  private findAnswer({
    chatId,
    messageId,
  }: MessageSource): Promise<Answer | undefined> | undefined {
    const { interrupted } = this.openTurns;
    const turn = interrupted.find(each => each.chatId === chatId && each.messageId === messageId);
    const bridge = this.getBridge();
    if (!turn?.prompt || !bridge.recoverAnswer) return undefined;
    const { sessionId, promptId } = turn.prompt;
    return bridge
      .recoverAnswer(sessionId, promptId)
      .then(text => (text?.trim() ? { fullText: text.trim(), sessionId } : undefined));
  }

  /** GitHub ignores the case of names, and the operator may have written another one. */
  private spellRepository(chatId: string): void {
    const { groups } = this;
    if (Object.hasOwn(groups, chatId)) return;
    const group = Object.entries(groups).find(
      ([name]) => name.toLowerCase() === chatId.toLowerCase(),
    );
    if (group) groups[chatId] = group[1];
  }

  // What becomes of it

  protected override onMessageSettled(envelope: ChannelEnvelope): void {
    this.runs.end(envelope);
  }

  /** It is tried again, and only in the end the thread is told. */
  override async tellFailure(envelope: ChannelEnvelope, text: string): Promise<void> {
    if (!this.runs.noteFailure(envelope, text)) await super.tellFailure(envelope, text);
  }

  override onTaskLifecycle(event: TaskLifecycleEvent): void {
    const { sessionId, target, messageId } = event;
    if (event.type === 'tool_call' || this.life.signal.aborted) return;
    if (event.type === 'started') {
      this.reactions.onPromptStart(target.chatId, messageId);
      return;
    }
    this.reactions.onPromptEnd(target.chatId, messageId);
    if (event.type === 'cancelled') this.runs.cancel({ ...target, messageId });
    // Said before a question after which nothing followed.
    const rest = this.responses.take(sessionId, '');
    if (event.type === 'completed') this.publishAnswer(event, rest);
  }

  override onResponseChunk({ sessionId }: OutputSegment, text: string, isNext: boolean): void {
    this.responses.add(sessionId, text, isNext);
  }

  /** Remarks on the way are no answers. */
  override async onResponseBoundary({ sessionId }: OutputSegment): Promise<void> {
    this.responses.endPart(sessionId);
  }

  override async onResponseComplete(segment: OutputSegment, text: string): Promise<void> {
    this.publishAnswer(segment, this.responses.take(segment.sessionId, text));
  }

  private publishAnswer(
    { sessionId, target, messageId, sourceLabel }: AnsweredRun,
    fullText: string,
  ): void {
    if (!fullText) return;
    const { chatId, threadId, senderId } = target;
    const details = { sessionId, ...(sourceLabel && { sourceLabel }) };
    const isTask = this.runs.answer({ chatId, threadId, messageId }, { fullText, ...details });
    if (!isTask) this.publish(chatId, threadId, fullText, { ...details, actor: senderId });
  }

  // Questions

  override async sendQuestion(member: AskedMember, text: string): Promise<void> {
    const { chatId, threadId, sourceLabel } = member;
    this.asked.add(makeAskedKey(member));
    const label = sourceLabel && { sourceLabel };
    this.publish(chatId, threadId, text, { triggerKind: 'question', ...label });
  }

  override presentPermission(presentation: PermissionPresentation): Promise<void> {
    const { member, onSettled } = presentation;
    onSettled(() => this.asked.delete(makeAskedKey(member)));
    return super.presentPermission(presentation);
  }

  override presentUserInputRequest(presentation: UserInputPresentation): Promise<boolean> {
    const { member, onSettled } = presentation;
    onSettled(() => this.asked.delete(makeAskedKey(member)));
    return super.presentUserInputRequest(presentation);
  }

  private publish(
    chatId: string,
    threadId: string | undefined,
    fullText: string,
    details: { sessionId?: string; actor?: string; triggerKind?: string; sourceLabel?: string },
  ): void {
    this.comments.locate(chatId, threadId);
    const reply = { chatId, threadId: threadId ?? '', fullText, sessionId: '', ...details };
    this.publisher.publish(reply);
  }

  private channelFilePath(suffix: string): string {
    return channelFilePath(getWorkspaceChannelsFolder(this.config.cwd), this.name, suffix);
  }
}

type AnsweredRun = Pick<OutputSegment, 'sessionId' | 'target' | 'messageId' | 'sourceLabel'>;

function makeAskedKey({
  chatId,
  threadId = '',
  senderId,
}: Pick<SessionTarget, 'chatId' | 'threadId' | 'senderId'>): string {
  return `${chatId}|${threadId}|${senderId}`;
}
