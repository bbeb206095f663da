/*
 * Runs a Weixin bot as a channel. `connect` loads the saved account and starts the polling; each
 * round fetches messages, hands them to the base class and then stores the cursor. Answers go the
 * other way: pictures are taken out, the text is made plain and split, and each piece is sent as a
 * message of its own. Both ways share the account and the context tokens, which are noted from
 * incoming messages and sent back with answers. An expired session clears the account, and the
 * polling waits for a new login.
 */
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import type { ChannelBridge } from '@tarn-code/channel-base/bridge/channelBridge';
import { ChannelBase, type ChannelOptions } from '@tarn-code/channel-base/channelBase';
import type { ChannelConfig } from '@tarn-code/channel-base/config/channelConfig';
import { keepConnected } from '@tarn-code/channel-base/connection/keepConnected';
import { logDebugPayload } from '@tarn-code/channel-base/inbound/debugPayload';
import type { ChannelEnvelope } from '@tarn-code/channel-base/inbound/envelope';
import { RecentIds } from '@tarn-code/channel-base/inbound/recentIds';
import { attachFiles } from '@tarn-code/channel-base/media/chatFiles';
import {
  sendMarkedPictures,
  takeMarkedPictures,
} from '@tarn-code/channel-base/media/markedPictures';
import { describeOutboundPictures } from '@tarn-code/channel-base/media/outboundFiles';
import { type PicturePlace, WaitingPictures } from '@tarn-code/channel-base/media/waitingPictures';
import type { AskedMember } from '@tarn-code/channel-base/permissions/pendingPermissions';
import { splitReply } from '@tarn-code/channel-base/replies/splitReply';
import type { SessionTarget } from '@tarn-code/channel-base/routing/sessionTarget';
import { CursorStore } from '@tarn-code/channel-base/state/cursorStore';
import { delay } from '@tarn-code/core/utils/async/skippableDelay';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readText } from '@tarn-code/core/utils/json/members';
import { clearAccount, getStateDir, loadAccount, type WeixinAccount } from './accountFile.ts';
import { ContextTokens } from './contextTokens.ts';
import { getTypingTicket, getUpdates, sendMessage, sendTyping } from './ilinkApi.ts';
import { type InboundMessage, toInboundMessage } from './inboundMessages.ts';
import { downloadAndDecrypt, type MediaItem, uploadPicture } from './media.ts';
import { markdownToPlainText } from './plainText.ts';
import {
  MAX_TEXT_CHARS,
  MessageItemType,
  MessageState,
  MessageType,
  SESSION_EXPIRED,
  TypingStatus,
} from './platform.ts';
import { readBaseUrl } from './qrLogin.ts';
import { WeixinApiError } from './retry.ts';
import { TypingIndicator } from './typingIndicator.ts';

export class WeixinChannel extends ChannelBase {
  private readonly life = new AbortController();
  private readonly cursor: CursorStore<{ botId: string; position: string }>;
  private readonly tokens: ContextTokens;
  /**
   * `setTyping` turns its failures into false, which the indicator relies on.
   */
  private readonly typing = new TypingIndicator((userId, isOn) => this.setTyping(userId, isOn));
  private readonly typingTickets = new Map<string, string>();
  private readonly pictures = new WaitingPictures();
  private readonly seenMessages = new RecentIds();
  private polling: Promise<void> = Promise.resolve();
  private account: WeixinAccount | undefined;
  private position = '';

  constructor(name: string, config: ChannelConfig, bridge: ChannelBridge, options: ChannelOptions) {
    super(name, config, bridge, options);
    // Called for its error alone: a bad address fails when the channel is built. Requests use the
    // address stored in the account.
    readBaseUrl(name, config.own['baseUrl']);
    const folder = getStateDir(name);
    this.tokens = new ContextTokens(join(folder, 'context-tokens.json'));
    // A stored record counts only when both fields are texts; otherwise the channel starts as if
    // nothing had been stored.
    this.cursor = new CursorStore(join(folder, 'cursor.json'), stored => {
      const [botId, position] = ['botId', 'position'].map(key => readText(stored, key));
      return botId !== undefined && position !== undefined ? { botId, position } : undefined;
    });
  }

  async connect(): Promise<string> {
    if (!this.openAccount()) throw new Error(`It is not signed in. ${this.describeLogin()}`);
    const { reportProblem } = this.options;
    // Not awaited, since it goes on for the life of the channel. The promise is kept so that
    // `disconnect` can wait for it.
    this.polling = keepConnected(() => this.poll(), { signal: this.life.signal, reportProblem });
    // `||` because the login stores an empty id when the platform has named none.
    return this.account?.botId || 'a Weixin bot';
  }

  async disconnect(): Promise<void> {
    // The abort comes first: it ends a poll that may be waiting for up to 40 seconds, and the wait
    // below would otherwise last as long.
    this.life.abort();
    this.typing.stopAll();
    await this.polling;
  }

  async sendThreadMessage(
    chatId: string,
    _threadId: string | undefined,
    text: string,
    sourceLabel?: string,
  ): Promise<void> {
    // Pictures are taken out before the Markdown is removed, so that this can't change their
    // markers.
    const answer = await takeMarkedPictures(text, this.config.cwd);
    await this.sendParts(chatId, markdownToPlainText(answer.text), sourceLabel);
    await sendMarkedPictures(answer.pictures, {
      // The upload comes first, because the message needs the parameter that the CDN answers with.
      send: async ({ data }) =>
        this.sendItem(chatId, await uploadPicture(this.getAccount(), chatId, data)),
      tell: note => this.sendParts(chatId, note),
    });
  }

  /** As it is: where its command begins and ends has to be seen, and nothing in it may be taken for Markdown. */
  override sendQuestion({ chatId, sourceLabel }: AskedMember, text: string): Promise<void> {
    return this.sendParts(chatId, text, sourceLabel);
  }

  override sendPlainMessage(
    chatId: string,
    _threadId: string | undefined,
    text: string,
  ): Promise<void> {
    return this.sendParts(chatId, text);
  }

  /** Only who has written to the bot can be reached. */
  override supportsProactiveTarget({ chatId }: SessionTarget): boolean {
    // The token is looked up for the current bot, so a login as a different bot has to hear from
    // people anew.
    return this.getContextToken(chatId) !== undefined;
  }

  override startTyping(chatId: string, sessionId: string): void {
    this.typing.start(chatId, sessionId);
  }

  override stopTyping(chatId: string, sessionId: string): void {
    this.typing.stop(chatId, sessionId);
  }

  protected override defaultInstructions(): string {
    return `You talk to people in Weixin, who mostly read on a phone: answer briefly, in plain text without Markdown. They see only what you write, and none of your tools. ${describeOutboundPictures()}`;
  }

  // What comes in

  private async poll(): Promise<void> {
    const { signal } = this.life;
    // After a new login the channel goes on by itself.
    while (!this.account && !this.openAccount()) await delay(LOGIN_CHECK_MS, signal).promise;
    // The whole round works with this one account, so tokens and cursor are filed under the bot
    // that fetched the messages.
    const { account } = this;
    if (!account) return;
    const startedAt = Date.now();
    // The `catch` covers the request alone: an error while the messages are handled is not
    // searched for an expired session.
    const { messages, cursor } = await getUpdates(account, this.position, signal).catch(error => {
      throw this.explainExpiry(error);
    });
    if (messages.length > 0) logDebugPayload('Weixin', this.name, messages);
    // All messages are taken before the cursor moves. If one throws, the cursor stays where it is
    // and the next poll asks from there again.
    for (const message of messages) this.take(account, message);
    // A server that does not wait for messages is not asked without end.
    const isHasty = messages.length === 0 && Date.now() - startedAt < PAUSE_MS;
    if (isHasty) await delay(PAUSE_MS, signal).promise;
    if (cursor === this.position) return;
    // Stored before the field changes: if writing fails, the next round still asks from the old
    // position.
    this.cursor.write({ botId: account.botId, position: cursor });
    this.position = cursor;
  }

  private openAccount(): boolean {
    this.account = loadAccount(this.name);
    const stored = this.cursor.read();
    // A position belongs to the bot that reached it. After a login as another bot the stored one
    // is dropped.
    this.position = stored?.botId === this.account?.botId ? (stored?.position ?? '') : '';
    return this.account !== undefined;
  }

  private explainExpiry(error: unknown): unknown {
    if (!(error instanceof WeixinApiError)) return error;
    // The code may stand in either field, so both are compared.
    if (error.errcode !== SESSION_EXPIRED && error.ret !== SESSION_EXPIRED) return error;
    // The field and the saved account go together. If the saved one stayed, `openAccount` would
    // load it again in the next round; this way `poll` waits until a login has stored a new one.
    this.account = undefined;
    clearAccount(this.name);
    return new Error(`Weixin has signed the bot out. ${this.describeLogin()}`);
  }

  private describeLogin(): string {
    return `To sign in: tarn channel login ${this.name}`;
  }

  private take({ botId }: WeixinAccount, message: unknown): void {
    const inbound = toInboundMessage(this.name, message);
    if (!inbound) return;
    const { envelope, contextToken, hasOnlyPictures } = inbound;
    const { messageId, senderId } = envelope;
    // When that fails, the message comes again.
    if (contextToken) this.tokens.note(botId, senderId, contextToken);
    // A message without an id can't be recognized and is taken each time it comes.
    if (messageId !== undefined && this.seenMessages.isDuplicate(messageId)) return;
    // Set after `receive` has returned, but read in the callback handed to it. Should the callback
    // run earlier, it finds undefined and goes on without earlier pictures, as a prompt.
    let place: PicturePlace | undefined;
    const isRead = this.receive(envelope, async () => {
      // Pictures that came before go in first; those of this message are attached after them by
      // `fetchMedia`.
      envelope.images = place?.takeEarlier() ?? [];
      await this.fetchMedia(inbound);
      // Checked after fetching, since a picture that could not be read leaves nothing to ask the
      // agent.
      if (!envelope.text && envelope.images.length === 0) return false;
      return place?.isPrompt() ?? true;
    });
    if (isRead) place = this.pictures.meet(envelope, hasOnlyPictures);
  }

  private async fetchMedia({ envelope, media }: InboundMessage): Promise<void> {
    // One after the other, so that the files keep the order of the message.
    for (const item of media) await this.fetchItem(envelope, item);
  }

  private async fetchItem(envelope: ChannelEnvelope, item: MediaItem): Promise<void> {
    // Caught for each item, so that one unreadable file doesn't cost the message its text or its
    // other files.
    try {
      attachFiles(envelope, [await downloadAndDecrypt(item, this.life.signal)]);
    } catch (error) {
      this.log(`a file could not be read: ${getErrorMessage(error)}`);
      await this.reply(envelope, `I could not read ${item.fileName ?? 'your file'}.`);
    }
  }

  // What goes out

  private async sendParts(to: string, text: string, sourceLabel = ''): Promise<void> {
    // Stands before each part, so its length is taken off the limit: a label of 6 characters and
    // the blank leave 3,993 of 4,000. Without a label nothing is added.
    const label = sourceLabel && `${sourceLabel} `;
    for (const part of splitReply(text, { limit: MAX_TEXT_CHARS - label.length })) {
      await this.sendItem(to, { type: MessageItemType.TEXT, text_item: { text: label + part } });
    }
  }

  private async sendItem(to: string, item: object): Promise<void> {
    // The `client_id` is made once for each item and stays the same while `sendMessage` repeats
    // it. An unknown `context_token` is undefined, and JSON leaves it out.
    await sendMessage(this.getAccount(), {
      to_user_id: to,
      from_user_id: '',
      client_id: randomUUID(),
      message_type: MessageType.BOT,
      message_state: MessageState.FINISH,
      context_token: this.getContextToken(to),
      item_list: [item],
    });
  }

  private getAccount(): WeixinAccount {
    // After an expired session this throws until the polling has found a new login, so sending
    // fails with the hint how to sign in.
    if (this.account) return this.account;
    throw new Error(`The bot is signed out. ${this.describeLogin()}`);
  }

  private getContextToken(userId: string): string | undefined {
    return this.tokens.getContextToken(this.account?.botId ?? '', userId);
  }

  private async setTyping(userId: string, isOn: boolean): Promise<boolean> {
    try {
      const access = this.getAccount();
      // A ticket is asked for once for each user and then reused, so the renewals of the indicator
      // cost one request each.
      const ticket =
        this.typingTickets.get(userId) ??
        (await getTypingTicket(access, userId, this.getContextToken(userId)));
      // A missing ticket is not remembered, so the next call asks for it again.
      if (!ticket) return false;
      this.typingTickets.set(userId, ticket);
      const status = isOn ? TypingStatus.TYPING : TypingStatus.CANCEL;
      await sendTyping(access, { ilink_user_id: userId, typing_ticket: ticket, status });
      return true;
    } catch {
      // The answer comes all the same. The ticket may have been the reason.
      this.typingTickets.delete(userId);
      return false;
    }
  }
}

/**
 * How often a channel that is signed out looks for a new login.
 */
const LOGIN_CHECK_MS = 5_000;
const PAUSE_MS = 1_000;
