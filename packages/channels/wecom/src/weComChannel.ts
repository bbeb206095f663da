/*
 * Connects the conversation logic of ChannelBase with a WeCom bot. Incoming frames pass from the
 * connection to take(), which turns them into envelopes, drops duplicates, and fetches files once
 * the base asks for them. Outgoing text is split to the size limit and goes with its pictures
 * through send(), which waits for a usable client. One abort signal, life, reaches both the
 * waiting sends and the downloads, and disconnect() triggers it.
 */
import type { ChannelBridge } from '@tarn-code/channel-base/bridge/channelBridge';
import { ChannelBase, type ChannelOptions } from '@tarn-code/channel-base/channelBase';
import type { ChannelConfig } from '@tarn-code/channel-base/config/channelConfig';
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
import { splitReply } from '@tarn-code/channel-base/replies/splitReply';
import { delay } from '@tarn-code/core/utils/async/skippableDelay';
import { readMember } from '@tarn-code/core/utils/json/members';
import type { WSClient } from '@wecom/aibot-node-sdk';
import { formatSdkError, writeLine } from './clientLogging.ts';
import { WeComConnection } from './connection.ts';
import {
  collectInboundMediaRefs,
  downloadInboundMedia,
  type InboundMediaRef,
  toEnvelope,
} from './inboundMessage.ts';
import { MAX_MESSAGE_BYTES } from './platform.ts';
import { parseWeComConfig, type WeComConfig } from './weComConfig.ts';

export class WeComChannel extends ChannelBase {
  private readonly weCom: WeComConfig;
  private readonly connection: WeComConnection;
  private readonly seenMessages = new RecentIds();
  private readonly pictures = new WaitingPictures();
  private readonly life = new AbortController();

  constructor(name: string, config: ChannelConfig, bridge: ChannelBridge, options: ChannelOptions) {
    super(name, config, bridge, options);
    // Throws on bad settings before a connection object exists.
    this.weCom = parseWeComConfig(name, config.own);
    this.connection = new WeComConnection({
      name,
      config: this.weCom,
      onMessage: frame => this.take(readMember(frame, 'body')),
      reportProblem: options.reportProblem,
    });
  }

  async connect(): Promise<string> {
    try {
      await this.connection.open();
    } catch (error) {
      // Stops the client and its timers, which may live on after a failed open(). This closes the
      // connection for good: another connect() on the same channel would fail.
      this.connection.disconnect();
      throw error;
    }
    return this.weCom.botId;
  }

  async disconnect(): Promise<void> {
    this.life.abort();
    this.connection.disconnect();
    writeLine(this.name, 'Disconnected.');
  }

  async sendThreadMessage(
    chatId: string,
    _threadId: string | undefined,
    text: string,
    sourceLabel?: string,
  ): Promise<void> {
    const { text: words, pictures } = await takeMarkedPictures(text, this.config.cwd);
    // The label is added to words only, so a text that held nothing but pictures does not become a
    // bare label.
    await this.sendWords(chatId, sourceLabel && words ? `${sourceLabel} ${words}` : words);
    await sendMarkedPictures(pictures, {
      // Upload and message run in one piece of work, so both use the same client.
      send: ({ data, fileName: filename }) =>
        this.send(async client => {
          const { media_id } = await client.uploadMedia(data, { type: 'image', filename });
          await client.sendMediaMessage(chatId, 'image', media_id);
        }),
      tell: note => this.sendWords(chatId, note),
    });
  }

  private async sendWords(chatId: string, text: string): Promise<void> {
    // "<@ann>" would call a member, and the agent may have been talked into that.
    const words = text.replaceAll('<@', '<\u200b@');
    // The limit counts bytes, not characters. A Chinese character mostly takes three in UTF-8, so
    // about 6,600 of them fit into one message.
    const limits = { limit: MAX_MESSAGE_BYTES, measure: Buffer.byteLength };
    for (const content of splitReply(words, limits)) {
      const message = { msgtype: 'markdown', markdown: { content } } as const;
      // One after the other, which keeps the parts in order. If one fails, the rest is not sent.
      await this.send(client => client.sendMessage(chatId, message));
    }
  }

  protected override defaultInstructions(): string {
    return `You talk to people in WeCom, who mostly read on a phone: answer briefly, in simple Markdown without tables. They see only what you write, and none of your tools. ${describeOutboundPictures()}`;
  }

  /** Waits for a lost connection. What may have arrived is not sent again. */
  private async send(work: (client: WSClient) => Promise<unknown>): Promise<void> {
    const latest = Date.now() + SEND_WAIT_MS;
    let client = this.connection.getClient();
    // Looks again every half second for up to a minute, which gives the connection time to be
    // replaced.
    while (!client && Date.now() < latest) {
      await delay(500, this.life.signal).promise;
      client = this.connection.getClient();
    }
    if (!client) throw new Error('There is no connection to WeCom.');
    try {
      // A failure is passed on and not tried again, since the platform may have taken the message
      // before the error arose.
      await work(client);
    } catch (error) {
      throw new Error(`WeCom did not take a message: ${formatSdkError(error)}`);
    }
  }

  // What comes in

  private take(body: unknown): void {
    logDebugPayload('WeCom', this.name, body);
    const envelope = toEnvelope(this.name, body);
    // Messages without a sender or an id end here, before the list of seen ids is asked.
    if (!envelope || this.seenMessages.isDuplicate(envelope.messageId ?? '')) return;
    const media = collectInboundMediaRefs(body);
    // Pictures without a word may belong to a question that comes separately, so WaitingPictures
    // is told about them.
    const hasOnlyPictures =
      !envelope.text && media.length > 0 && media.every(({ type }) => type === 'image');
    // Gets its value after receive() has returned, while the callback reads it when it runs.
    // Without a place the message brings no earlier pictures and counts as a prompt.
    let place: PicturePlace | undefined;
    const isRead = this.receive(envelope, async () => {
      // Before fetchMedia(), because this assignment replaces whatever pictures the envelope
      // holds.
      envelope.images = place?.takeEarlier() ?? [];
      await this.fetchMedia(envelope, media);
      // Nothing is left to answer, for instance when the only picture could not be fetched.
      if (!envelope.text && envelope.images.length === 0) return false;
      return place?.isPrompt() ?? true;
    });
    if (isRead) place = this.pictures.meet(envelope, hasOnlyPictures);
  }

  private async fetchMedia(
    envelope: ChannelEnvelope,
    media: readonly InboundMediaRef[],
  ): Promise<void> {
    const { signal } = this.life;
    // allSettled() keeps the files that did arrive when another fails, and in the order of the
    // message.
    const results = await Promise.allSettled(media.map(each => downloadInboundMedia(each, signal)));
    attachFiles(
      envelope,
      results.flatMap(result => (result.status === 'fulfilled' ? [result.value] : [])),
    );
    // However many files fail, the first one is logged and the person gets a single note.
    const failed = results.find(result => result.status === 'rejected');
    if (!failed) return;
    this.log(`a file could not be read: ${formatSdkError(failed.reason)}`);
    await this.reply(envelope, 'I can read texts, and files of up to 20 MB, but not this one.');
  }
}

const SEND_WAIT_MS = 60_000;
