/*
 * Joins the agent to Feishu: messages and button clicks come in as events, answers go out as
 * cards, texts and pictures. An event takes the same dispatcher whether it came by webhook or by
 * the long connection. A message becomes an envelope and is handed to the base class, which later
 * calls back with chunks of output and the stages of the run. Two maps link these halves: the
 * title noted under the message id lets the start of a run open a card, and the reaction kept
 * under the run id is taken away at its end. connect() must run first, and disconnect() lets the
 * endings under way finish before it cuts the connection.
 */
import { once } from 'node:events';
import type { Server } from 'node:http';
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
import {
  type DownloadedMedia,
  parseContentDispositionFileName,
} from '@tarn-code/channel-base/media/mediaDownload';
import {
  describeOutboundPictures,
  type OutboundFile,
} from '@tarn-code/channel-base/media/outboundFiles';
import { type PicturePlace, WaitingPictures } from '@tarn-code/channel-base/media/waitingPictures';
import type {
  PermissionPresentation,
  UserInputPresentation,
} from '@tarn-code/channel-base/permissions/presentations';
import type { OutputSegment } from '@tarn-code/channel-base/replies/outputSegment';
import type { TaskLifecycleEvent } from '@tarn-code/channel-base/replies/taskLifecycle';
import { delay } from '@tarn-code/core/utils/async/skippableDelay';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import { truncateCodePoints } from '@tarn-code/core/utils/text/formatters';
import { sanitizeLogText } from '@tarn-code/core/utils/text/sanitizeText';
import { CardApi } from './cards/cardApi.ts';
import { CARD_WORDS, type CardWords, escapeCardMarkdown } from './cards/cardText.ts';
import { OpenCards } from './cards/openCards.ts';
import { OutputCards } from './cards/outputCards.ts';
import { FeishuQuestionCardController, makeToast } from './cards/questionCards.ts';
import { runConnection } from './connection.ts';
import { createEventDispatcher } from './eventHandlers.ts';
import { FeishuApi } from './feishuApi.ts';
import { type FeishuConfig, parseFeishuConfig } from './feishuConfig.ts';
import {
  type Content,
  type FileReference,
  readQuotedMessage,
  toEnvelope,
} from './inboundMessages.ts';
import { ObservedNames } from './observedNames.ts';
import { sendMarkdown, sendPicture, sendPlainText } from './outboundMessages.ts';
import { ID_PATTERN } from './platform.ts';
import { addReaction } from './reactions.ts';
import { openWebhookListener } from './webhookListener.ts';

export class FeishuChannel extends ChannelBase {
  private readonly feishu: FeishuConfig;
  private readonly api: FeishuApi;
  private readonly words: CardWords;
  private readonly names: ObservedNames;
  private readonly cards: CardApi;
  private readonly openCards: OpenCards;
  private readonly output: OutputCards;
  private readonly questions: FeishuQuestionCardController;
  /**
   * Ids of messages already taken, so that an event delivered twice does not start a second run.
   */
  private readonly seen = new RecentIds();
  private readonly pictures = new WaitingPictures();
  /** What members have written, as the titles of the cards that answer it. */
  private readonly titles = new Map<string, string>();
  /** By run: what takes the sign of work away from a message. */
  private readonly reactions = new Map<string, () => Promise<void>>();
  /** Cards and reactions of turns that are over. */
  private readonly endings = new Set<Promise<unknown>>();
  /**
   * Aborted in disconnect(). An abort can't be taken back, so the long connection of this instance
   * can't be opened anew with it.
   */
  private readonly life = new AbortController();
  /**
   * Resolved from the start, so that disconnect() can await it in webhook mode too, where no loop
   * is ever put here.
   */
  private running: Promise<void> = Promise.resolve();
  private httpServer: Server | undefined;
  /**
   * Undefined until the platform has told it. Until then no mention of the bot is recognised, and
   * take() asks again when a group message comes.
   */
  private botOpenId: string | undefined;
  /**
   * Milliseconds of the last request for the bot's data. Zero lets the first request pass the
   * waiting time.
   */
  private askedForBotAt = 0;

  constructor(name: string, config: ChannelConfig, bridge: ChannelBridge, options: ChannelOptions) {
    super(name, config, bridge, options);
    this.feishu = parseFeishuConfig(name, config);
    this.words = CARD_WORDS[this.locale];
    // Shared by the helpers below, so that their lines carry the name of the channel and are
    // sanitised like its own.
    const log = (text: string) => this.report(text);
    this.api = new FeishuApi(this.feishu, log);
    this.names = new ObservedNames(this.api, () => this.listObservedContacts());
    const cards = new CardApi(this.api, log);
    this.cards = cards;
    this.openCards = new OpenCards(this.getStatePath('-cards.json'));
    const { words, openCards } = this;
    const { collapsible, collapsibleThreshold } = this.feishu;
    this.output = new OutputCards({
      cards,
      openCards,
      look: { words, collapsible, collapsibleThreshold },
      sendText: (chatId, text, label) => this.sendWords(chatId, text, label),
      log,
    });
    this.questions = new FeishuQuestionCardController({
      cards,
      words,
      sendFallback: (chatId, text) => sendPlainText(this.api, chatId, text),
      onError: (operation, error) => log(`${operation} error: ${getErrorMessage(error)}`),
    });
  }

  async connect(): Promise<string> {
    const { token } = this.api;
    // Tried before anything is opened, so that wrong credentials make connect() fail with a clear
    // reason. A refusal by the platform is told apart from having no connection.
    if ((await token.get()) === undefined) {
      throw new Error(
        token.refusal
          ? `Feishu does not take this app: ${token.refusal}. Compare clientId and clientSecret.`
          : 'There is no connection to Feishu.',
      );
    }
    // Asked before events are taken, because mentions are compared with the id it stores. Without
    // an answer the channel still starts.
    const botName = await this.fetchBotInfo();
    // The ids are taken before the dispatcher exists, so the card of a run that a new event starts
    // can't be among them. Nobody waits for the deletions.
    for (const id of this.openCards.takeLeft()) void this.cards.delete(id);
    const dispatch = createEventDispatcher({
      onMessage: event => this.take(event),
      onCardAction: event => this.takeCardAction(event),
    });
    const log = (text: string) => this.report(text);
    const { webhook } = this.feishu;
    if (webhook) {
      this.httpServer = await openWebhookListener(webhook, { onEvent: dispatch, log });
      const address = this.httpServer.address();
      // The server is asked because a configured port of 0 makes the system choose a free one.
      // address() may also give null, whose typeof is 'object' too, hence the optional access.
      const port = typeof address === 'object' ? address?.port : webhook.port;
      log(`Events are awaited at http://${webhook.host}:${port}${webhook.path}`);
    } else {
      const { reportProblem } = this.options;
      const onOpen = () => reportProblem();
      const host = { config: this.feishu, onEvent: dispatch, onOpen, log };
      const { signal } = this.life;
      // Not awaited: connect() returns while this loop goes on, perhaps before the first
      // connection stands. disconnect() awaits it after the abort.
      this.running = keepConnected(() => runConnection(host, signal), { signal, reportProblem });
    }
    return botName ?? this.feishu.clientId;
  }

  async disconnect(): Promise<void> {
    // Endings still change cards and reactions, so they come before the parts they use are shut
    // down. One that fails does not keep the rest from closing.
    await Promise.allSettled(this.endings);
    this.questions.dispose();
    this.output.dispose();
    this.life.abort();
    const server = this.httpServer;
    if (server) {
      // The wait is set up before close() is called, so the event can't be missed. Open
      // connections are cut because close() would otherwise wait for the clients to leave.
      const closed = once(server, 'close');
      server.closeAllConnections();
      server.close();
      await closed;
    }
    await this.running;
    this.report('Disconnected.');
  }

  // What goes out

  async sendThreadMessage(
    chatId: string,
    _threadId: string | undefined,
    text: string,
    sourceLabel?: string,
  ): Promise<void> {
    // The pictures named in the text are taken out of it first. They follow the words as messages
    // of their own.
    const { text: words, pictures } = await takeMarkedPictures(text, this.config.cwd);
    await this.sendWords(chatId, words, sourceLabel);
    await this.sendPictures(chatId, pictures);
  }

  override async sendPlainMessage(
    chatId: string,
    _threadId: string | undefined,
    text: string,
  ): Promise<void> {
    await sendPlainText(this.api, chatId, text);
  }

  override onResponseChunk(segment: OutputSegment, text: string): void {
    this.output.add(segment.runId, text);
  }

  override onResponseBoundary(segment: OutputSegment, text: string): Promise<void> {
    // Text before a boundary is treated like a finished answer, so its card is closed and its
    // pictures are sent at once.
    return this.onResponseComplete(segment, text);
  }

  override async onResponseComplete(segment: OutputSegment, text: string): Promise<void> {
    const { runId, target } = segment;
    // A run without a card, such as one that no message started, is unknown to the output cards.
    // The base class delivers its answer.
    if (!this.output.find(runId)) return super.onResponseComplete(segment, text);
    const { text: words, pictures } = await takeMarkedPictures(text, this.config.cwd);
    await this.output.finish(runId, target.chatId, words);
    await this.sendPictures(target.chatId, pictures);
  }

  override async onTaskLifecycle(event: TaskLifecycleEvent): Promise<void> {
    const { runId, type } = event;
    if (type === 'started') return this.showStart(event);
    if (type === 'tool_call') return this.output.touch(runId);
    // Whatever is neither a start nor a tool call counts as the end of the run. The entry is
    // removed before the first await, so a second ending event can't take the same reaction away
    // twice.
    const takeAway = this.reactions.get(runId);
    this.reactions.delete(runId);
    const ending = Promise.all([takeAway?.(), this.output.end(runId, type)]);
    // Held here so that disconnect() can wait for it. The entry goes on success and on failure
    // alike, and a failure still reaches the caller.
    this.endings.add(ending);
    await ending.finally(() => this.endings.delete(ending));
  }

  override async presentPermission(presentation: PermissionPresentation): Promise<void> {
    await this.output.clearWaiting(presentation.sessionId);
    try {
      await this.questions.presentPermission(presentation);
    } catch (error) {
      // A card that can't be shown must not leave the agent without an answer, so the request
      // falls back to the way of the base class.
      this.report(`question card error: ${getErrorMessage(error)}`);
      await super.presentPermission(presentation);
    }
  }

  override async presentUserInputRequest(presentation: UserInputPresentation): Promise<boolean> {
    await this.output.clearWaiting(presentation.sessionId);
    return this.questions.present(presentation);
  }

  protected override defaultInstructions(): string {
    return `You talk to people in Feishu, who see your answers as cards with Markdown, and none of your tools. ${describeOutboundPictures()}`;
  }

  private async sendWords(chatId: string, text: string, sourceLabel?: string): Promise<void> {
    await sendMarkdown(this.api, chatId, sourceLabel ? `${sourceLabel} ${text}` : text);
  }

  private sendPictures(chatId: string, pictures: readonly OutboundFile[]): Promise<void> {
    // Each picture is sent by itself, and notes about them go to the same chat as plain text.
    return sendMarkedPictures(pictures, {
      send: picture => sendPicture(this.api, chatId, picture),
      tell: note => sendPlainText(this.api, chatId, note),
    });
  }

  private showStart({ runId, sessionId, target, messageId }: TaskLifecycleEvent): void {
    const title = messageId === undefined ? undefined : this.titles.get(messageId);
    // An empty title is not a missing one: a message with nothing but a picture has the title '',
    // passes here and gets 'Tarn' below. Undefined means that take() noted no such message or that
    // its title is gone, and then no card is opened.
    if (messageId === undefined || title === undefined) return;
    // A title serves one run. Taking it out also leaves room for later messages.
    this.titles.delete(messageId);
    // Not awaited: what comes back is the function that undoes the reaction, and onTaskLifecycle()
    // calls it at the end.
    this.reactions.set(runId, addReaction(this.api, messageId, 'OnIt'));
    const { chatId, senderId, isGroup, taskName } = target;
    const sourceLabel = this.getSourceLabel({
      chatId,
      senderId,
      ...(isGroup !== undefined && { isGroup }),
      ...(taskName !== undefined && { taskName }),
    });
    // In a group the card calls the person who asked. The id goes into the markup as it is, so one
    // that does not fit the pattern is left out.
    const isCalled = isGroup && ID_PATTERN.test(senderId);
    const parts = [
      ...(isCalled ? [`<at id=${senderId}></at>`] : []),
      ...(sourceLabel ? [escapeCardMarkdown(sourceLabel)] : []),
    ];
    // Two parts A and B become "A\n\nB\n\n", so the answer begins in a paragraph of its own. With
    // no parts the prefix is empty.
    const prefix = parts.map(part => `${part}\n\n`).join('');
    this.output.start({ runId, sessionId, target, title: title || 'Tarn', prefix, sourceLabel });
  }

  // What comes in

  private async take(event: unknown): Promise<void> {
    logDebugPayload('Feishu', this.name, event);
    // A missing chat type counts as a group, as it does in toEnvelope().
    const isGroup = readText(readMember(event, 'message'), 'chat_type') !== 'p2p';
    // Without it no mention can be recognised.
    if (isGroup && !this.botOpenId) await this.fetchBotInfo();
    const { name, botOpenId, config } = this;
    const { messagePrefix } = config;
    const isOwn = (messageId: string) => this.api.hasSent(messageId);
    const message = toEnvelope(event, { channelName: name, botOpenId, messagePrefix, isOwn });
    if (message.kind === 'ignored') return;
    const { envelope, files, parentId } = message;
    const { messageId = '', text } = envelope;
    // toEnvelope() ignores messages without an id, so the default '' above never gets here. The
    // check comes before any waiting, so a second delivery is stopped even while the first still
    // waits for a name.
    if (this.seen.isDuplicate(messageId)) return;
    // It may have to wait for the next message; a name that comes later serves then.
    await Promise.race([this.names.enrich(envelope), delay(NAME_WAIT_MS).promise]);
    // Must be noted before receive(), since showStart() opens a card only for a message whose
    // title it finds.
    this.noteTitle(messageId, text);
    const hasOnlyPictures =
      !text && files.length > 0 && files.every(({ type }) => type === 'image');
    // Set after receive() has returned, and read by the callback when its turn comes. Without a
    // place the message takes no earlier pictures and counts as a prompt.
    let place: PicturePlace | undefined;
    const isRead = this.receive(envelope, async () => {
      envelope.images = place?.takeEarlier() ?? [];
      // People answer a file with "@Helper what does it say?"
      const quoted = parentId ? await this.readQuoted(parentId) : undefined;
      if (quoted?.text) envelope.referencedText = quoted.text;
      // Comes after the images have been set above, because that assignment would throw away what
      // is attached here. The message's own files stand before those of the quoted one.
      await this.fetchFiles(envelope, [...files, ...(quoted?.files ?? [])]);
      // Nothing is left to ask, for instance when the only picture of a message without words
      // could not be loaded.
      if (!envelope.text && envelope.images.length === 0) return false;
      return place?.isPrompt() ?? true;
    });
    if (isRead) place = this.pictures.meet(envelope, hasOnlyPictures);
  }

  private async fetchFiles(
    envelope: ChannelEnvelope,
    files: readonly FileReference[],
  ): Promise<void> {
    // Loaded side by side. A failed download gives undefined instead of an error, so the others
    // are still attached.
    const found = await Promise.all(files.map(file => this.download(file)));
    attachFiles(
      envelope,
      found.flatMap(file => file ?? []),
    );
    // Also true for a message without files. If several are missing, one reply speaks for them
    // all.
    if (found.every(Boolean)) return;
    await this.reply(envelope, 'I can read texts, and files of up to 20 MB, but not this one.');
  }

  private async readQuoted(messageId: string): Promise<Content | undefined> {
    // The id becomes part of the request path, so it must fit the pattern. A quotation that can't
    // be had is left out, and the message goes on without it.
    if (!ID_PATTERN.test(messageId)) return undefined;
    const answer = await this.api.call('GET', `/im/v1/messages/${messageId}`, { silent: true });
    return answer?.ok ? readQuotedMessage(messageId, answer.data) : undefined;
  }

  private async download({
    messageId,
    key,
    type,
    name,
  }: FileReference): Promise<DownloadedMedia | undefined> {
    if (!ID_PATTERN.test(messageId)) return undefined;
    // The key is encoded because, unlike the id, it is checked against no pattern.
    const path = `/im/v1/messages/${messageId}/resources/${encodeURIComponent(key)}?type=${type}`;
    const limits = { timeoutMs: 60_000, maxBytes: MAX_FILE_BYTES };
    const answer = await this.api.call('GET', path, limits);
    // No answer at all is reported as a missing access token, while a refused request brings its
    // own detail.
    if (!answer?.ok) {
      this.report(`a file could not be read: ${answer?.detail ?? 'no access token'}`);
      return undefined;
    }
    // Pictures carry no name in the message, so the headers of the answer are asked for one.
    const fileName = name ?? parseContentDispositionFileName(answer.headers);
    return { data: answer.raw, ...(fileName && { fileName }) };
  }

  private async takeCardAction(event: unknown): Promise<object> {
    logDebugPayload('Feishu', this.name, event);
    // Question cards get the first look. A click they do not claim may be on the stop button of an
    // output card.
    const claimed = this.questions.claim(event);
    if (!claimed) return this.stopRun(event);
    // The platform waits for the answer, and the agent may take long.
    const { deferred, response } = claimed;
    if (deferred) {
      // Starts in a later turn of the event loop, so that even the synchronous part of the work
      // can't delay the response. Nobody awaits it, hence its own catch.
      setImmediate(() => {
        deferred().catch(error =>
          this.report(`question action execution error: ${getErrorMessage(error)}`),
        );
      });
    }
    return response;
  }

  private async stopRun(event: unknown): Promise<object> {
    const value = readMember(readMember(event, 'action'), 'value');
    // The button carries the id of its run. If that run has no output card any more, the click
    // gets an empty answer.
    const target = this.output.find(readText(value, 'stop') ?? '')?.target;
    if (!target) return {};
    // Others in the group see the card as well, but the run can be stopped only by the one who
    // started it.
    if (readText(readMember(event, 'operator'), 'open_id') !== target.senderId) {
      return makeToast('error', this.words.onlyStarter);
    }
    const flags = { isGroup: target.isGroup === true, isMentioned: true, isReplyToBot: true };
    const stopping = this.cancel({ ...target, ...flags, text: '' });
    // If the stop takes longer than two seconds the click gets an empty answer, while the
    // cancelling itself goes on.
    const result = await Promise.race([stopping, delay(STOP_WAIT_MS).promise]);
    return result === 'cancelled' ? makeToast('info', this.words.stopped) : {};
  }

  /** Gives the name of the bot. Never fails. */
  private async fetchBotInfo(): Promise<string | undefined> {
    // At most one request a minute, whether the last one succeeded or not. After a failure at
    // second 0, a group message at second 30 does not ask, and one at second 61 does.
    if (Date.now() - this.askedForBotAt < BOT_WAIT_MS) return undefined;
    // Set before the request, so that messages arriving during it do not send more of them.
    this.askedForBotAt = Date.now();
    const answer = await this.api.call('GET', '/bot/v3/info');
    if (!answer) return undefined;
    const bot = readMember(answer.data, 'bot');
    this.botOpenId = readText(bot, 'open_id');
    if (this.botOpenId) this.report(`Bot open_id: ${this.botOpenId}`);
    else {
      this.report(
        `WARNING: Failed to fetch bot info (${answer.detail}). @mention detection in groups will not work.`,
      );
    }
    return readText(bot, 'app_name');
  }

  private noteTitle(messageId: string, text: string): void {
    // Only the first line is kept, so a long message can't fill the heading of its card.
    const [line = ''] = text.split('\n');
    this.titles.set(messageId, truncateCodePoints(line, MAX_TITLE_CHARS));
    // Not every message starts a run.
    const [oldest] = this.titles.keys();
    // A Map keeps the order of insertion, so the first key is the oldest. One addition and at most
    // one removal per call keep the size at 1000 or less.
    if (oldest !== undefined && this.titles.size > MAX_TITLES) this.titles.delete(oldest);
  }

  private report(text: string): void {
    // The text can hold words from the platform's answers, so it is sanitised like the name before
    // it reaches the terminal.
    const name = sanitizeLogText(this.name, 64);
    writeStderrLineSafe(`[Feishu:${name}] ${sanitizeLogText(text, 500)}`);
  }
}

const NAME_WAIT_MS = 1_500;
const STOP_WAIT_MS = 2_000;
const BOT_WAIT_MS = 60_000;
/**
 * 20,971,520 bytes. The reply in fetchFiles() names this limit to people, so both must change
 * together.
 */
const MAX_FILE_BYTES = 20 * 1024 * 1024;
const MAX_TITLE_CHARS = 60;
const MAX_TITLES = 1_000;
