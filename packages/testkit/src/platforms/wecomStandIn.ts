/*
 * Plays a bot platform that talks over a WebSocket and serves encrypted pictures over HTTP. Frames
 * from the bot arrive through `upgrade` and go to `run`, which records messages and uploads and
 * supplies the answer. In the other direction `say` and `kick` push frames down the socket that
 * subscribed last, so a test has to wait for a connection before it uses them. Handled frames
 * signal `changes`, which wakes the waiting methods.
 */
import { createCipheriv, randomBytes } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Duplex } from 'node:stream';
import { type WebSocket, WebSocketServer } from 'ws';
import { Changes } from '../conditions/changes.ts';

export const WECOM_HOSTS = ['openws.work.weixin.qq.com', 'wework.qpic.cn'] as const;

/** A message that the bot has sent. */
export interface WeComSentMessage {
  chatid: string;
  msgtype: string;
  markdown?: { content: string };
  image?: { media_id: string };
}

export interface WeComSaidMessage {
  from?: string;
  /** The member's own chat with the bot unless given. */
  group?: string;
  text?: string;
  /** Sent in place of a text, encrypted as the platform does it. */
  picture?: Buffer;
  id?: string;
}

/** The platform as one bot sees it. */
export class WeComStandIn {
  readonly botId = 'bot-4711';
  readonly secret = 'secret-of-the-wecom-bot';
  readonly sent: WeComSentMessage[] = [];
  readonly uploads: Buffer[] = [];
  connections = 0;
  private readonly sockets = new WebSocketServer({ noServer: true });
  private readonly changes = new Changes();
  private readonly files = new Map<string, Buffer>();
  /**
   * Set only by an accepted `aibot_subscribe`, so a socket that is merely open gets no pushes. A
   * later subscription replaces it.
   */
  private line: WebSocket | undefined;
  private count = 0;

  /** Gives the id of the message. */
  say({ from = 'ann', group, text, picture, id }: WeComSaidMessage): string {
    // A given id lets a test deliver the same message twice. The counter also numbers pushes and
    // files, so ids have gaps: a first text is `message-1` and travels in frame `push-2`.
    const msgid = id ?? `message-${++this.count}`;
    const content = picture
      ? { msgtype: 'image', image: this.store(picture) }
      : { msgtype: 'text', text: { content: text } };
    const place = group ? { chattype: 'group', chatid: group } : { chattype: 'single' };
    const body = { msgid, aibotid: this.botId, ...place, from: { userid: from }, ...content };
    this.push('aibot_msg_callback', body);
    return msgid;
  }

  /** Another program has connected with the same bot. */
  kick(): void {
    const event = { eventtype: 'disconnected_event' };
    this.push('aibot_event_callback', { msgid: `${++this.count}`, msgtype: 'event', event });
  }

  cutLine(): void {
    // Drops the connection without a closing handshake, so the bot sees an abnormal end.
    this.line?.terminate();
  }

  waitForSent(count: number): Promise<WeComSentMessage> {
    const describe = () => `The bot has sent ${JSON.stringify(this.sent)}`;
    // Counts start at 1: `waitForSent(2)` gives `sent[1]`, which is undefined until the second
    // message is there.
    return this.changes.until(() => this.sent[count - 1], { limitMs: 60_000, describe });
  }

  waitForConnections(count: number): Promise<unknown> {
    const describe = () => `${this.connections} connections`;
    return this.changes.until(() => this.connections >= count, { limitMs: 60_000, describe });
  }

  async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const file = this.files.get(request.url ?? '');
    response.writeHead(file ? 200 : 404).end(file);
  }

  upgrade(request: IncomingMessage, stream: Duplex, head: Buffer): void {
    this.sockets.handleUpgrade(request, stream, head, socket => {
      socket.on('message', data => {
        const { cmd, headers, body } = JSON.parse(String(data));
        const answer = this.run(cmd, body, socket);
        // The headers go back as they came, so that the bot can match the answer to its request.
        // `answer` is spread last, so an error code from `run` replaces the 0.
        socket.send(JSON.stringify({ headers, errcode: 0, errmsg: 'ok', ...answer }));
        this.changes.changed();
      });
    });
  }

  close(): void {
    for (const socket of this.sockets.clients) socket.terminate();
  }

  private run(
    cmd: string,
    body: WeComSentMessage & { bot_id?: string; secret?: string; base64_data?: string },
    socket: WebSocket,
  ): object {
    switch (cmd) {
      case 'aibot_subscribe':
        // A refused subscription leaves `line` and `connections` as they were, so
        // `waitForConnections` counts accepted ones only.
        if (body.bot_id !== this.botId || body.secret !== this.secret) {
          return { errcode: 600041, errmsg: `invalid secret=${body.secret}` };
        }
        this.line = socket;
        this.connections++;
        return {};
      case 'aibot_send_msg':
        this.sent.push(body);
        return {};
      case 'aibot_upload_media_init':
        return { body: { upload_id: 'upload-1' } };
      case 'aibot_upload_media_chunk':
        this.uploads.push(Buffer.from(body.base64_data ?? '', 'base64'));
        return {};
      case 'aibot_upload_media_finish':
        // The number is that of the chunks received so far: after a first upload in one chunk,
        // `media-1` stands for `uploads[0]`.
        return { body: { media_id: `media-${this.uploads.length}`, type: 'image' } };
      default:
        return {};
    }
  }

  private push(cmd: string, body: object): void {
    const headers = { req_id: `push-${++this.count}` };
    // Without a subscribed socket the frame is dropped silently; nothing is queued for later.
    this.line?.send(JSON.stringify({ cmd, headers, body }));
  }

  private store(file: Buffer): object {
    const key = randomBytes(32);
    // The first 16 bytes of the key serve as the initialization vector, so the message needs to
    // carry only the key. Automatic padding is off because it would fill up to 16 bytes, not 32.
    const cipher = createCipheriv('aes-256-cbc', key, key.subarray(0, 16)).setAutoPadding(false);
    // Padding is 1 to 32 bytes, each holding the padding's length: 70 bytes get 26 bytes of value
    // 26 and become 96. A file of 64 bytes still gets a full 32.
    const length = 32 - (file.length % 32);
    const padded = Buffer.concat([file, Buffer.alloc(length, length)]);
    const path = `/file/${++this.count}`;
    this.files.set(path, Buffer.concat([cipher.update(padded), cipher.final()]));
    return { url: `https://wework.qpic.cn${path}`, aeskey: key.toString('base64') };
  }
}
