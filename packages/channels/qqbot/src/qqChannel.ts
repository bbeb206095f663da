import type { ChannelBridge } from '@tarn-code/channel-base/bridge/channelBridge';
import { ChannelBase, type ChannelOptions } from '@tarn-code/channel-base/channelBase';
import type { ChannelConfig } from '@tarn-code/channel-base/config/channelConfig';
import { keepConnected } from '@tarn-code/channel-base/connection/keepConnected';
import { logDebugPayload } from '@tarn-code/channel-base/inbound/debugPayload';
import type { ChannelEnvelope } from '@tarn-code/channel-base/inbound/envelope';
import { RecentIds } from '@tarn-code/channel-base/inbound/recentIds';
import { attachFiles } from '@tarn-code/channel-base/media/chatFiles';
import { downloadMedia } from '@tarn-code/channel-base/media/mediaDownload';
import { type PicturePlace, WaitingPictures } from '@tarn-code/channel-base/media/waitingPictures';
import type { AskedMember } from '@tarn-code/channel-base/permissions/pendingPermissions';
import type { OutputSegment } from '@tarn-code/channel-base/replies/outputSegment';
import type { TaskLifecycleEvent } from '@tarn-code/channel-base/replies/taskLifecycle';
import { CursorStore } from '@tarn-code/channel-base/state/cursorStore';
import { delay } from '@tarn-code/core/utils/async/skippableDelay';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readText } from '@tarn-code/core/utils/json/members';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import { sanitizeLogText } from '@tarn-code/core/utils/text/sanitizeText';
import { TokenKeeper } from './accessToken.ts';
import { ChannelState } from './channelState.ts';
import { type BotCredentials, getCredsFilePath, loadCredentials } from './credentials.ts';
import { GatewaySession, readGatewayCursor } from './gatewaySession.ts';
import { fetchGatewayUrl, GatewayRefusedError } from './gatewayUrl.ts';
import {
  findOwnMention,
  type GroupAllPolicy,
  type InboundRules,
  isValidChatId,
  type QQAttachment,
  toInboundMessage,
} from './inboundEvents.ts';
import { OutboundMessages } from './outboundMessages.ts';
import { Intent, MAX_QUESTION_CHARS, MAX_REPLIES, MAX_TEXT_CHARS } from './platform.ts';
import { StreamBuffer } from './streamBuffer.ts';

export class QQChannel extends ChannelBase {
  override readonly keepsConversations = true;
  override readonly longestQuestion = MAX_QUESTION_CHARS;
  private readonly life = new AbortController();
  private readonly state: ChannelState;
  private readonly rules: InboundRules;
  private readonly isSandbox: boolean;
  /** The gateway tells some events again after a lost connection. */
  private readonly seenMessages = new RecentIds();
  /** When the message came that a turn answers. */
  private readonly answered = new Map<string, number>();
  private readonly streams: StreamBuffer;
  private readonly pictures = new WaitingPictures();
  private outbound: OutboundMessages | undefined;
  private running: Promise<void> = Promise.resolve();
  private cleanup: NodeJS.Timeout | undefined;

  constructor(name: string, config: ChannelConfig, bridge: ChannelBridge, options: ChannelOptions) {
    super(name, config, bridge, options);
    const { groupAllPolicy, groupKeywords, environment = 'production' } = config.own;
    if (environment !== 'production' && environment !== 'sandbox') {
      throw new Error(`Channel "${name}" field "environment" must be "production" or "sandbox".`);
    }
    this.isSandbox = environment === 'sandbox';
    this.rules = {
      channelName: name,
      groupAllPolicy: readGroupAllPolicy(name, groupAllPolicy),
      groupKeywords: Array.isArray(groupKeywords) ? groupKeywords.map(String) : [],
    };
    this.state = new ChannelState(this.getStatePath('-qq.json'), text => this.log(text));
    this.streams = new StreamBuffer({
      send: (segment, text) => this.sendOf(segment, text),
      // The last one is for the end of the answer.
      mayFlush: ({ messageId }, text) =>
        text.length <= MAX_TEXT_CHARS && this.state.countReplies(messageId) < MAX_REPLIES - 1,
      log: text => this.log(text),
    });
  }

  async connect(signal: AbortSignal): Promise<string> {
    const credentials = this.readCredentials();
    const token = new TokenKeeper(credentials, this.life.signal, error =>
      this.log(`the access token could not be renewed: ${getErrorMessage(error)}`),
    );
    const { isSandbox, state } = this;
    const log = (text: string) => this.log(text);
    // A wrong secret is told at the start, and not by a connection that never comes.
    await token.renew();
    this.outbound = new OutboundMessages({ state, token, isSandbox, log });
    this.warnOfSilentGroups();
    await this.stayConnected(token, signal);
    this.cleanup = setInterval(() => this.dropOld(), 60_000).unref();
    return credentials.appId;
  }

  /** Returns when messages come for the first time. */
  private async stayConnected(token: TokenKeeper, start: AbortSignal): Promise<void> {
    const { signal } = this.life;
    const { reportProblem } = this.options;
    let isOpen = false;
    let hear: (problem?: string) => void = () => {};
    const first = new Promise<string | undefined>(resolve => {
      hear = resolve;
    });
    start.addEventListener('abort', () => hear('The QQ gateway does not answer.'), { once: true });
    const session = new GatewaySession({
      intents: this.getIntents(),
      cursor: new CursorStore(this.getStatePath('-qq-gateway.json'), readGatewayCursor),
      getToken: () => token.get(),
      onReady() {
        isOpen = true;
        hear();
        reportProblem();
      },
      onEvent: (type, event, eventId) => this.take(type, event, eventId),
      log: text => this.log(text),
    });
    const connect = async () => {
      const url = await fetchGatewayUrl(await token.get(), this.isSandbox, signal).catch(
        async error => {
          if (!(error instanceof GatewayRefusedError) || error.status !== 401) throw error;
          return fetchGatewayUrl(await token.renew(), this.isSandbox, signal);
        },
      );
      await session.run(url, signal);
      // One that ends at once may do so again and again.
      await delay(PAUSE_MS, signal).promise;
    };
    this.running = keepConnected(connect, {
      signal,
      reportProblem(problem) {
        if (!isOpen) hear(problem);
        // That it is well again is told when messages come, and not when the connection has ended.
        else if (problem) reportProblem(problem);
      },
    });
    const problem = await first;
    if (problem === undefined) return;
    this.life.abort();
    throw new Error(problem);
  }

  async disconnect(): Promise<void> {
    this.life.abort();
    clearInterval(this.cleanup);
    this.streams.clear();
    this.state.dispose();
    await this.running;
  }

  async sendThreadMessage(
    chatId: string,
    _threadId: string | undefined,
    text: string,
    sourceLabel?: string,
  ): Promise<void> {
    await this.outbound?.send({ chatId, text, sourceLabel });
  }

  override async sendQuestion({ chatId, sourceLabel }: AskedMember, text: string): Promise<void> {
    await this.outbound?.ask({ chatId, text, sourceLabel });
  }

  override onResponseChunk(segment: OutputSegment, text: string): void {
    this.streams.add(segment, text);
  }

  override onResponseBoundary(segment: OutputSegment, text: string): Promise<void> {
    return this.streams.end(segment, text);
  }

  override onResponseComplete(segment: OutputSegment, text: string): Promise<void> {
    return this.streams.end(segment, text);
  }

  override onTaskLifecycle({ type, sessionId }: TaskLifecycleEvent): void {
    if (type === 'tool_call') this.streams.flushSession(sessionId);
    else if (type === 'cancelled' || type === 'failed') this.streams.drop(sessionId);
  }

  override log(text: string): void {
    writeStderrLineSafe(`[QQ:${sanitizeLogText(this.name, 64)}] ${sanitizeLogText(text, 1024)}`);
  }

  protected override defaultInstructions(): string {
    return 'You talk to people in QQ, who mostly read on a phone: answer briefly, in plain text without Markdown. They see only what you write, and none of your tools.';
  }

  private async sendOf({ messageId, target, sourceLabel }: OutputSegment, text: string) {
    const timestamp = this.answered.get(messageId ?? '');
    const answered =
      messageId && timestamp !== undefined ? { msgId: messageId, timestamp } : undefined;
    await this.outbound?.send({ chatId: target.chatId, text, sourceLabel, answered });
  }

  private readCredentials(): BotCredentials {
    const { appID, appSecret } = this.config.own;
    if (typeof appID === 'string' && appID && typeof appSecret === 'string' && appSecret) {
      return { appId: appID, appSecret };
    }
    const stored = loadCredentials(getCredsFilePath(this.name));
    if (stored) return stored;
    throw new Error(`It has no bot yet. To bind one: tarn channel login ${this.name}`);
  }

  private getIntents(): number {
    const hearsAll = this.rules.groupAllPolicy !== undefined;
    return Intent.C2C_MESSAGE | Intent.GROUP_AT_MESSAGE | (hearsAll ? Intent.GROUP_MESSAGE : 0);
  }

  // What comes in

  private take(type: string, event: Readonly<Record<string, unknown>>, eventId: string): void {
    logDebugPayload('QQ', this.name, { type, event });
    const id = readText(event, 'id') ?? eventId;
    if (id && this.seenMessages.isDuplicate(id)) return;
    if (type === 'GROUP_ADD_ROBOT') this.handleGroupAddRobot(event);
    else if (type === 'GROUP_MSG_RECEIVE') this.handleGroupMsgToggle(event, true);
    else if (type === 'GROUP_MSG_REJECT') this.handleGroupMsgToggle(event, false);
    else this.takeMessage(type, event);
  }

  private takeMessage(type: string, event: Readonly<Record<string, unknown>>): void {
    const known = this.state.botOpenIdByGroup.get(readText(event, 'group_openid') ?? '');
    const message = toInboundMessage(type, event, this.rules, known);
    if (!message) return;
    const { envelope, attachments } = message;
    const { chatId, messageId = '', isGroup, text } = envelope;
    if (isGroup) this.noteOwnId(event, chatId);
    this.state.noteMessage(chatId, isGroup, messageId);
    this.answered.set(messageId, Date.now());
    let place: PicturePlace | undefined;
    const isRead = this.receive(envelope, async () => {
      // What was too late for its own question is still wanted.
      await this.outbound?.sendHeld(chatId);
      envelope.images = place?.takeEarlier() ?? [];
      await this.fetchAttachments(envelope, attachments);
      if (!envelope.text && envelope.images.length === 0) return false;
      return place?.isPrompt() ?? true;
    });
    if (isRead) place = this.pictures.meet(envelope, !text && attachments.every(isPicture));
  }

  private async fetchAttachments(
    envelope: ChannelEnvelope,
    attachments: readonly QQAttachment[],
  ): Promise<void> {
    const { signal } = this.life;
    for (const { url, filename } of attachments) {
      try {
        const { data, fileName = filename } = await downloadMedia(url, { signal });
        attachFiles(envelope, [{ data, ...(fileName && { fileName }) }]);
      } catch (error) {
        this.log(`a file could not be read: ${getErrorMessage(error)}`);
        await this.reply(envelope, `I could not read ${filename || 'your file'}.`);
      }
    }
  }

  private noteOwnId(event: Readonly<Record<string, unknown>>, groupId: string): void {
    const ownId = findOwnMention(event);
    if (!ownId) return;
    if (isValidChatId(ownId)) this.state.botOpenIdByGroup.set(groupId, ownId);
    else this.log(`Invalid botOpenId format: ${ownId.slice(0, 64)}`);
  }

  private dropOld(): void {
    const active = Date.now() - 2 * 60 * 60_000;
    for (const [id, cameAt] of this.answered) if (cameAt < active) this.answered.delete(id);
    this.state.dropOldReplies();
  }

  private handleGroupAddRobot(event: Readonly<Record<string, unknown>>): void {
    const groupId = this.readGroup(event, 'handleGroupAddRobot');
    if (!groupId) return;
    this.state.chatTypeMap.set(groupId, 'group');
    this.state.save();
    const by = (readText(event, 'op_member_openid') ?? '').slice(0, 64);
    this.log(`Added to group ${groupId.slice(0, 64)} by ${by}`);
  }

  private handleGroupMsgToggle(event: Readonly<Record<string, unknown>>, isEnabled: boolean): void {
    const groupId = this.readGroup(event, 'Group msg toggle dropped');
    if (!groupId) return;
    this.state.groupActiveMsgEnabled.set(groupId, isEnabled);
    this.state.save();
    const state = isEnabled ? 'enabled' : 'disabled';
    this.log(`Active msg ${state} for group ${groupId.slice(0, 64)}`);
  }

  private readGroup(event: Readonly<Record<string, unknown>>, label: string): string | undefined {
    const groupId = readText(event, 'group_openid');
    if (groupId && isValidChatId(groupId)) return groupId;
    this.log(`${label}: ${groupId ? 'invalid' : 'missing'} group_openid`);
    return undefined;
  }

  private warnOfSilentGroups(): void {
    const { groupAllPolicy: policy } = this.rules;
    if (policy !== 'keyword' && policy !== 'all') return;
    if (Object.values(this.config.groups).some(group => group.requireMention === false)) return;
    this.log(
      `WARNING: groupAllPolicy is '${policy}' but requireMention is true (default). Non-@-bot messages passing keyword/all policy will be silently dropped by GroupGate. Set 'groups': { '*': { 'requireMention': false } } in channel config.`,
    );
  }
}

function isPicture({ contentType }: QQAttachment): boolean {
  return contentType.startsWith('image/');
}

function readGroupAllPolicy(name: string, given: unknown): GroupAllPolicy | undefined {
  if (given === undefined || given === '') return undefined;
  if (given === 'keyword' || given === 'all' || given === 'log') return given;
  throw new Error(`Channel "${name}" field "groupAllPolicy" must be "keyword", "all" or "log".`);
}

const PAUSE_MS = 1_000;
