/*
 * Carries messages between Telegram and the channel base over the Bot API. Coming in, a long poll
 * fetches updates, joins albums, turns each group into an envelope and hands it to the base
 * together with a callback that loads photos and files. Going out, text becomes HTML or plain
 * parts, which are sent one after another. The offset is the state that polling shares with the
 * cursor file: it moves on only after a group has been handled, and the next request confirms
 * everything below it. The constructor restores it, connect starts the polling, and disconnect
 * ends that for good.
 */
import type { ChannelBridge } from '@tarn-code/channel-base/bridge/channelBridge';
import { ChannelBase, type ChannelOptions } from '@tarn-code/channel-base/channelBase';
import type { ChannelConfig } from '@tarn-code/channel-base/config/channelConfig';
import { keepConnected } from '@tarn-code/channel-base/connection/keepConnected';
import { logDebugPayload } from '@tarn-code/channel-base/inbound/debugPayload';
import type { ChannelEnvelope, ChannelImage } from '@tarn-code/channel-base/inbound/envelope';
import { attachFiles } from '@tarn-code/channel-base/media/chatFiles';
import type { DownloadedMedia } from '@tarn-code/channel-base/media/mediaDownload';
import type { AskedMember } from '@tarn-code/channel-base/permissions/pendingPermissions';
import { CursorStore } from '@tarn-code/channel-base/state/cursorStore';
import { delay } from '@tarn-code/core/utils/async/skippableDelay';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import {
  type MessagePart,
  splitAttributedTelegramHtml,
  splitAttributedTelegramText,
  stripTags,
} from './messageSplitting.ts';
import { MAX_FILE_BYTES, TelegramApi, TelegramError } from './telegramApi.ts';
import { escapeTelegramHtml, toTelegramHtml } from './telegramHtml.ts';
import {
  findFile,
  type TelegramBot,
  type TelegramFile,
  type TelegramMessage,
  type TelegramUpdate,
  toEnvelope,
} from './telegramMessages.ts';
import { TypingIndicator } from './typingIndicator.ts';

export class TelegramChannel extends ChannelBase {
  private readonly api: TelegramApi;
  /**
   * Works with the keys of makeTypingKey, not with bare chat ids.
   */
  private readonly typing: TypingIndicator;
  /** Forum topics have an indicator of their own. */
  private readonly typingThreads = new Map<string, string>();
  private readonly cursor: CursorStore<{ offset: number }>;
  /**
   * Aborted once, in disconnect, and never renewed, so an instance can't poll again afterwards. It
   * reaches polling, downloads and typing, but not sendMessage.
   */
  private readonly life = new AbortController();
  private polling: Promise<void> = Promise.resolve();
  /**
   * The lowest update_id still wanted, that is the last one taken plus one. Undefined until a
   * first update has been taken or a stored cursor read.
   */
  private offset: number | undefined;
  /** People say "hi" before they first start the service. For what is older nobody waits any more. */
  private readonly oldestMs: number;

  constructor(name: string, config: ChannelConfig, bridge: ChannelBridge, options: ChannelOptions) {
    super(name, config, bridge, options);
    const { botToken } = config.own;
    // Digits, a colon, then word characters or hyphens: "12:ab-c" passes, "12:" and "ab:12" don't.
    // This looks only at the form; whether Telegram knows the token shows in connect.
    if (typeof botToken !== 'string' || !/^\d+:[\w-]+$/.test(botToken)) {
      throw new Error(`Channel "${name}" field "botToken" is no token of a Telegram bot.`);
    }
    this.api = new TelegramApi(botToken);
    // Telegram sends it when somebody opens the bot for the first time.
    this.registerCommand({ name: 'start', run: () => this.startMessage() });
    this.typing = new TypingIndicator(key => void this.showTyping(key));
    // A stored value without a numeric offset counts as no cursor, and the channel then starts as
    // if for the first time.
    this.cursor = new CursorStore(this.getStatePath('-cursor.json'), stored => {
      const offset = readMember(stored, 'offset');
      return typeof offset === 'number' ? { offset } : undefined;
    });
    this.offset = this.cursor.read()?.offset;
    // With a stored offset the limit is 0, so whatever was written while the service was down
    // still gets through, however old. Only a first start drops messages older than ten minutes.
    this.oldestMs = this.offset === undefined ? Date.now() - OLDEST_FIRST_MS : 0;
  }

  /**
   * The caller's signal covers only the getMe request. Polling goes on under the signal of this
   * instance and isn't awaited here, so this returns as soon as the bot's name is known.
   */
  async connect(signal: AbortSignal): Promise<string> {
    const bot = await this.api.call('getMe', {}, { signal }).catch(error => {
      const isUnknown = error instanceof TelegramError && [401, 404].includes(error.status ?? 0);
      throw isUnknown ? new Error('Telegram does not know this token.') : error;
    });
    // Both are needed later: toEnvelope finds replies to the bot by its id, and mentions and
    // commands by its username.
    const id = readMember(bot, 'id');
    const username = readText(bot, 'username');
    if (typeof id !== 'number' || username === undefined) {
      throw new Error('Telegram did not say who the bot is.');
    }
    const { reportProblem } = this.options;
    this.polling = keepConnected(() => this.poll({ id, username }), {
      signal: this.life.signal,
      reportProblem,
    });
    return `@${username}`;
  }

  async disconnect(): Promise<void> {
    // Aborting comes before the wait, because a long poll may otherwise stay open for most of a
    // minute.
    this.life.abort();
    this.typing.stopAll();
    await this.polling;
  }

  async sendThreadMessage(
    chatId: string,
    threadId: string | undefined,
    text: string,
    sourceLabel?: string,
  ): Promise<void> {
    await this.sendParts({ chatId, threadId, text, sourceLabel });
  }

  override async sendPlainMessage(
    chatId: string,
    threadId: string | undefined,
    text: string,
  ): Promise<void> {
    // Parts go one at a time to keep their order. With isHtml false no parse mode is set, so
    // characters such as < and * arrive as they are.
    for (const part of splitAttributedTelegramText(text)) {
      await this.sendPart(chatId, threadId, { text: part, isHtml: false });
    }
  }

  /** Bots see only replies and commands in many groups, so the question asks for a reply. */
  override async sendQuestion(member: AskedMember, text: string): Promise<void> {
    const { chatId, threadId, messageId, isGroup, sourceLabel } = member;
    // With selective, the reply field opens only for the person concerned, whom Telegram knows
    // from the message replied to. That message may be gone by now; the question is then sent
    // without the reference instead of being refused.
    const invitation = {
      reply_markup: { force_reply: true, selective: true },
      ...(messageId && {
        reply_parameters: { message_id: Number(messageId), allow_sending_without_reply: true },
      }),
    };
    await this.sendParts({ chatId, threadId, text, sourceLabel, ...(isGroup && { invitation }) });
  }

  override startTyping(chatId: string, sessionId: string, threadId?: string): void {
    const key = makeTypingKey(chatId, threadId);
    // Remembered because stopTyping isn't told the thread. Without it, the indicator of a topic
    // couldn't be found again.
    this.typingThreads.set(sessionId, key);
    this.typing.start(key, sessionId);
  }

  override stopTyping(chatId: string, sessionId: string): void {
    this.typing.stop(this.typingThreads.get(sessionId) ?? makeTypingKey(chatId), sessionId);
    this.typingThreads.delete(sessionId);
  }

  protected override defaultInstructions(): string {
    return 'You talk to people in Telegram, who mostly read on a phone: answer briefly. They see only what you write, and none of your tools.';
  }

  // What comes in

  private async poll(bot: TelegramBot): Promise<void> {
    // This request doesn't move the offset. Should an album be at the end, the second request
    // therefore returns the same updates along with those that came in the meantime.
    const updates = await this.getUpdates(POLL_SECONDS);
    const last = updates.at(-1);
    // The rest of an album comes within a moment. Until it is confirmed, all of it is sent again.
    const isAlbum = last?.message?.media_group_id !== undefined;
    if (isAlbum) await delay(ALBUM_MS, this.life.signal).promise;
    const complete = isAlbum ? await this.getUpdates(0) : updates;
    for (const group of joinAlbums(complete)) this.take(group, bot);
  }

  private async getUpdates(timeout: number): Promise<TelegramUpdate[]> {
    try {
      // Telegram holds the request open for up to the given seconds while there is nothing new.
      // The limit on this side is 15 seconds longer, here 65 for a poll of 50, so that a quiet
      // chat doesn't look like a failure.
      const updates = await this.api.call(
        'getUpdates',
        { timeout, allowed_updates: ['message'], ...(this.offset && { offset: this.offset }) },
        { timeoutMs: (timeout + 15) * 1_000, signal: this.life.signal },
      );
      // Checked here as well, so that updates already taken are dropped even if they are sent
      // again.
      const isNew = ({ update_id }: TelegramUpdate) => update_id >= (this.offset ?? 0);
      return Array.isArray(updates) ? updates.filter(isUpdate).filter(isNew) : [];
    } catch (error) {
      throw explainConflict(error);
    }
  }

  /**
   * Takes one group, which must not be empty. Ids 41, 42 and 43 give the offset 44, so an album is
   * confirmed as a whole or not at all.
   */
  private take(updates: readonly TelegramUpdate[], bot: TelegramBot): void {
    const offset = Math.max(...updates.map(({ update_id }) => update_id)) + 1;
    // Telegram may send one twice.
    if (offset <= (this.offset ?? 0)) return;
    // Updates without a message drop out here, and so do those that are too old. They still count
    // for the offset above. Telegram's date is in seconds, hence the factor.
    const messages = updates
      .flatMap(({ message }) => message ?? [])
      .filter(({ date }) => date * 1_000 >= this.oldestMs);
    logDebugPayload('Telegram', this.name, updates);
    try {
      const envelope = toEnvelope(this.name, messages, bot);
      // The files are loaded in the callback, not here, so this method moves the offset without
      // waiting for them.
      if (envelope) this.receive(envelope, () => this.prepare(envelope, messages));
    } catch (error) {
      // It would come again and again, and nothing else behind it.
      this.log(`a message could not be read: ${getErrorMessage(error)}`);
    }
    this.offset = offset;
    this.cursor.write({ offset });
  }

  /**
   * Fills the envelope with its media and tells by its result whether anything is left for the
   * agent. False means that the sender has had an answer here already.
   */
  private async prepare(
    envelope: ChannelEnvelope,
    messages: readonly TelegramMessage[],
  ): Promise<boolean> {
    const images = await Promise.all(messages.map(message => this.readPhoto(message)));
    envelope.images = images.flatMap(image => image ?? []);
    const wanted = messages.flatMap(message => findFile(message) ?? []);
    const files = await Promise.all(wanted.map(file => this.readFile(file)));
    attachFiles(
      envelope,
      files.flatMap(file => file ?? []),
    );
    // Undefined stands for a file that was too big. Images keep the order of messages, so the
    // index tells a photo that couldn't be taken from a message that never had one.
    const isUnread =
      files.includes(undefined) || images.some((image, index) => !image && messages[index]?.photo);
    if (isUnread) {
      await this.reply(envelope, 'I can read texts, and files of up to 10 MB, but not this one.');
    }
    if (envelope.text || envelope.images.length > 0) return true;
    // Neither words nor readable media remain, as after a bare mention of the bot. Whoever has
    // just been told about an unreadable file doesn't get the welcome too.
    if (!isUnread) await this.reply(envelope, this.startMessage());
    return false;
  }

  private async readPhoto({ photo = [] }: TelegramMessage): Promise<ChannelImage | undefined> {
    // The largest comes last.
    const found = photo.findLast(({ file_size = 0 }) => file_size <= MAX_FILE_BYTES);
    if (!found) return undefined;
    const { data } = await this.download(found.file_id);
    return { data: data.toString('base64'), mimeType: 'image/jpeg' };
  }

  private async readFile(file: TelegramFile): Promise<DownloadedMedia | undefined> {
    if ((file.file_size ?? 0) > MAX_FILE_BYTES) return undefined;
    const { data, path } = await this.download(file.file_id);
    return { data, fileName: file.file_name ?? path };
  }

  private async download(file_id: string): Promise<{ data: Buffer; path: string }> {
    const { signal } = this.life;
    // Takes two steps: getFile trades the id for a path, and the bytes are then fetched from that
    // path.
    const file = await this.api.call('getFile', { file_id }, { signal });
    const path = readText(file, 'file_path') ?? '';
    return { data: await this.api.download(path, signal), path };
  }

  private startMessage(): string {
    const { messagePrefix } = this.config;
    return [
      'Tarn Code Telegram bot',
      '',
      messagePrefix
        ? `Start each message with ${messagePrefix} to chat with Tarn Code.`
        : 'Send any message to chat with Tarn Code.',
      `Use ${this.prefixedCommand('/new')} to start a fresh conversation.`,
      `Use ${this.prefixedCommand('/cancel')} to stop a running request.`,
      `Use ${this.prefixedCommand('/help')} to see available commands.`,
    ].join('\n');
  }

  // What goes out

  private async sendParts({ chatId, threadId, text, sourceLabel, invitation }: Message) {
    // The label is put in front of HTML, so it has to be escaped like the rest. Blank text gets no
    // prefix, or the label would be sent alone.
    const prefix = sourceLabel && text.trim() ? `${escapeTelegramHtml(sourceLabel)} ` : '';
    const parts = splitAttributedTelegramHtml(toTelegramHtml(text), prefix, sourceLabel);
    for (const [index, part] of parts.entries()) {
      const isLast = index === parts.length - 1;
      await this.sendPart(chatId, threadId, part, isLast ? invitation : undefined);
    }
  }

  private async sendPart(
    chatId: string,
    threadId: string | undefined,
    { text, isHtml }: MessagePart,
    invitation?: object,
  ): Promise<void> {
    const params = {
      chat_id: chatId,
      ...(threadId !== undefined && { message_thread_id: Number(threadId) }),
      // Telegram would open an address that the model was talked into writing, with anything in it.
      link_preview_options: { is_disabled: true },
      ...invitation,
    };
    try {
      await this.send({ ...params, text, ...(isHtml && { parse_mode: 'HTML' }) });
    } catch (error) {
      // Status 400 means that Telegram has refused the request, as it does with markup it can't
      // parse. Nothing was delivered, so the same part can go out once more without tags. Plain
      // parts and other errors are passed on.
      const isRefused = error instanceof TelegramError && error.status === 400;
      if (!isHtml || !isRefused) throw error;
      await this.send({ ...params, text: stripTags(text) });
    }
  }

  /** Again only when it can't have arrived. */
  private async send(params: object): Promise<void> {
    for (let attempt = 1; ; attempt++) {
      try {
        await this.api.call('sendMessage', params);
        return;
      } catch (error) {
        if (!(error instanceof TelegramError) || attempt === SEND_ATTEMPTS) throw error;
        const { status, isUndelivered, retryAfterMs } = error;
        // 429 is a refusal for too many requests, and without a status the error itself must say
        // that nothing was delivered. In other cases the message may have arrived, and a repeat
        // would show it twice.
        const isWorthIt = status === 429 || (status === undefined && isUndelivered);
        if (!isWorthIt) throw error;
        // Telegram's own waiting time goes first. Otherwise it is 1 second after the first attempt
        // and 2 after the second; the third failure is thrown.
        await delay(retryAfterMs || attempt * 1_000).promise;
      }
    }
  }

  private async showTyping(key: string): Promise<void> {
    // Undoes makeTypingKey: "-5#2" is topic 2 of chat -5, while "-5#" leaves an empty thread and
    // names the chat alone.
    const [chat_id, thread] = key.split('#');
    const topic = thread ? { message_thread_id: Number(thread) } : {};
    // The answer comes all the same.
    await this.api
      .call('sendChatAction', { chat_id, action: 'typing', ...topic }, { signal: this.life.signal })
      .catch(() => {});
  }
}

interface Message {
  chatId: string;
  threadId: string | undefined;
  text: string;
  sourceLabel: string | undefined;
  /** To reply. Stands at the last part. */
  invitation?: object;
}

function makeTypingKey(chatId: string, threadId = ''): string {
  return `${chatId}#${threadId}`;
}

/**
 * Joins only neighbours with the same media_group_id. Updates of albums a, a, none, none, b become
 * groups of 2, 1, 1 and 1, since messages without an album never join. No group is empty, which
 * take relies on.
 */
function joinAlbums(updates: readonly TelegramUpdate[]): TelegramUpdate[][] {
  const groups: TelegramUpdate[][] = [];
  for (const update of updates) {
    const album = update.message?.media_group_id;
    const last = groups.at(-1);
    const isSame = album !== undefined && last?.[0]?.message?.media_group_id === album;
    if (isSame) last?.push(update);
    else groups.push([update]);
  }
  return groups;
}

/**
 * Proves only the id. The other fields are taken on trust, which is why take catches errors while
 * it reads a message.
 */
function isUpdate(value: unknown): value is TelegramUpdate {
  return typeof readMember(value, 'update_id') === 'number';
}

/**
 * Returns the error for the caller to throw. Telegram answers 409 both when a webhook is set and
 * when a second poll is running, and only the wording tells them apart.
 */
function explainConflict(error: unknown): unknown {
  if (!(error instanceof TelegramError) || error.status !== 409) return error;
  const isWebhook = /webhook/i.test(getErrorMessage(error));
  return new Error(
    isWebhook
      ? 'The bot sends its messages to a webhook. Remove that, and they come here.'
      : 'Another program reads the messages of this bot. Only one may do so.',
  );
}

const POLL_SECONDS = 50;
const ALBUM_MS = 1_000;
const OLDEST_FIRST_MS = 10 * 60_000;
const SEND_ATTEMPTS = 3;
