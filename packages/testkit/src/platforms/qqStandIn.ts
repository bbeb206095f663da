/*
 * Plays the QQ bot platform: `answer` tells its HTTP services apart by the host, and `upgrade` is
 * the gateway. A bot fetches a token, asks for the gateway's address, connects and identifies or
 * resumes; only then does it get events. `tell` numbers and keeps every event, so a resumed
 * session can be given what it has missed. Messages from the bot land in `sent` and wake the
 * waiting tests. Apart from this, `bind` plays the scanning of a code that hands the bot its
 * secret.
 */
import { createCipheriv, randomBytes } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Duplex } from 'node:stream';
import { text as readAll } from 'node:stream/consumers';
import { type WebSocket, WebSocketServer } from 'ws';
import { Changes } from '../conditions/changes.ts';
import { answerJson, type Trouble, Troubles } from './troubles.ts';

export const QQ_HOSTS = [
  'bots.qq.com',
  'q.qq.com',
  'api.sgroup.qq.com',
  'sandbox.api.sgroup.qq.com',
  'multimedia.nt.qq.com.cn',
] as const;

/** A message that the bot has sent. */
export interface QQSentMessage {
  /** "users/<id>" or "groups/<id>" */
  chat: string;
  content: string;
  msg_id?: string;
  msg_seq?: number;
}

export interface QQSaidMessage {
  from?: string;
  /** A message of the member's own chat with the bot unless given. */
  group?: string;
  text: string;
  /** The bot is not mentioned in the group. */
  isAside?: boolean;
  fields?: object;
}

interface GatewayEvent {
  op: 0;
  /**
   * Starts at 2 for the first event, because READY takes 1.
   */
  s: number;
  t: string;
  d: object;
}

/** The platform as one bot sees it, with its gateway. */
export class QQStandIn {
  readonly appId = '102030';
  readonly secret = 'secret-of-the-qq-bot';
  readonly sent: QQSentMessage[] = [];
  /** Of each connection: "identify" or "resume". */
  readonly handshakes: string[] = [];
  /**
   * Read when a connection opens, so a change counts from the next one on.
   */
  heartbeatMs = 30_000;
  /** What becomes of the codes that are shown, one after the other. */
  readonly scans: Array<'expired' | 'scanned'> = [];
  readonly picture = Buffer.from(PNG, 'base64');
  private readonly sockets = new WebSocketServer({ noServer: true });
  private readonly events: GatewayEvent[] = [];
  private readonly troubles = new Troubles();
  private readonly changes = new Changes();
  /**
   * Good for HTTP calls and for the gateway alike. None is taken out, so earlier tokens stay valid
   * after a new login.
   */
  private readonly tokens = new Set<string>();
  /**
   * The replies so far, as "<msg_id>:<msg_seq>".
   */
  private readonly taken = new Set<string>();
  /**
   * Set by identify or resume, not by the mere connection.
   */
  private line: WebSocket | undefined;
  private bindKey = '';
  private count = 0;

  /** Gives the id of the message. */
  say({ from = 'ann', group, text, isAside = false, fields }: QQSaidMessage): string {
    const id = `message-${++this.count}`;
    const type = isAside ? 'GROUP_MESSAGE_CREATE' : 'GROUP_AT_MESSAGE_CREATE';
    const place = group
      ? { group_openid: group, author: { member_openid: from } }
      : { author: { user_openid: from } };
    // `fields` come last and so can replace the id, the content or the author.
    this.tell(group ? type : 'C2C_MESSAGE_CREATE', { id, content: text, ...place, ...fields });
    return id;
  }

  tell(type: string, data: object): void {
    const event: GatewayEvent = { op: 0, s: this.events.length + 2, t: type, d: data };
    this.events.push(event);
    // Without a line the event is only kept. It then reaches a bot that resumes, but not one that
    // identifies anew.
    this.line?.send(JSON.stringify(event));
  }

  /** As it happens after a lost connection. */
  repeatLast(): void {
    this.line?.send(JSON.stringify(this.events.at(-1)));
  }

  /** The line looks open, and nothing passes any more. */
  goSilent(): void {
    // Heartbeats get no answer from now on, though the socket stays open.
    this.line?.removeAllListeners('message');
    this.line = undefined;
  }

  /** Opcode 7 asks for a new connection, 9 has forgotten the session. */
  order(op: 7 | 9): void {
    this.line?.send(JSON.stringify({ op, d: false }));
  }

  /** What becomes of the next call of this kind. */
  troubleNext(call: 'token' | 'gateway' | 'messages', trouble: Trouble): void {
    this.troubles.add(call, trouble);
  }

  waitForSent(count: number): Promise<QQSentMessage> {
    const describe = () => `The bot has sent ${JSON.stringify(this.sent)}`;
    return this.changes.until(() => this.sent[count - 1], { limitMs: 60_000, describe });
  }

  waitForHandshakes(count: number): Promise<unknown> {
    const describe = () => `Handshakes: ${this.handshakes.join()}`;
    return this.changes.until(() => this.handshakes.length >= count, { describe });
  }

  async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { host = '', authorization = '' } = request.headers;
    const path = request.url ?? '';
    const body = JSON.parse((await readAll(request)) || '{}');
    const send = (status: number, answer: object) => answerJson(response, status, answer);
    if (host === 'multimedia.nt.qq.com.cn') return void response.end(this.picture);
    // Stands before the troubles, so these do not touch the binding calls.
    if (host === 'q.qq.com') return send(200, { retcode: 0, data: this.bind(path, body) });
    // Whatever is neither the token host nor the path /gateway counts as a message.
    const call =
      host === 'bots.qq.com' ? 'token' : path === '/gateway' ? 'gateway' : ('messages' as const);
    const isTroubled = this.troubles.meet(call, response);
    if (isTroubled === 'answered') return;
    if (call === 'token') {
      if (body.appId !== this.appId || body.clientSecret !== this.secret) {
        return send(200, { code: 100007, message: 'appid or secret invalid' });
      }
      const token = `token-${this.tokens.size + 1}`;
      this.tokens.add(token);
      return send(200, { access_token: token, expires_in: '7200' });
    }
    if (!this.tokens.has(authorization.replace('QQBot ', ''))) {
      return send(401, { code: 11244, message: 'token is expired' });
    }
    if (call === 'gateway') return send(200, { url: 'wss://api.sgroup.qq.com/websocket' });
    // "/v2/users/ann/messages" gives "users/ann".
    const chat = /^\/v2\/(.+)\/messages$/.exec(path)?.[1] ?? '';
    const number = `${body.msg_id}:${body.msg_seq}`;
    // A second reply to message-3 with msg_seq 1 is refused; with msg_seq 2 it passes. A message
    // that replies to nothing is never a duplicate.
    if (body.msg_id && this.taken.has(number)) {
      return send(400, { code: 40054005, message: 'the message is a duplicate' });
    }
    this.taken.add(number);
    // Recorded before the line is cut: the sender hears nothing, and the same reply sent again is
    // refused as a duplicate.
    this.sent.push({ chat, ...body });
    this.changes.changed();
    if (isTroubled === 'cut') response.destroy();
    else send(200, { id: `answer-${this.sent.length}` });
  }

  upgrade(request: IncomingMessage, stream: Duplex, head: Buffer): void {
    this.sockets.handleUpgrade(request, stream, head, socket => {
      const send = (frame: object) => socket.send(JSON.stringify(frame));
      // The greeting comes first, before the bot has said who it is.
      send({ op: 10, d: { heartbeat_interval: this.heartbeatMs } });
      socket.on('message', data => {
        const { op, d } = JSON.parse(String(data));
        if (op === 1) send({ op: 11 });
        if (op !== 2 && op !== 6) return;
        // An unknown token closes this socket and leaves `line` with the connection it had.
        if (!this.tokens.has(d.token.replace('QQBot ', ''))) return socket.close(4004);
        this.line = socket;
        this.handshakes.push(op === 2 ? 'identify' : 'resume');
        if (op === 2) send({ op: 0, s: 1, t: 'READY', d: { session_id: 'session-1' } });
        else {
          // With events 2, 3 and 4 and a `seq` of 3, only 4 is sent again.
          for (const event of this.events.filter(({ s }) => s > d.seq)) send(event);
          // Repeats the number of the last event, or 1 if there was none, and so uses up no number
          // of its own.
          send({ op: 0, s: this.events.length + 1, t: 'RESUMED', d: '' });
        }
        this.changes.changed();
      });
    });
  }

  close(): void {
    for (const socket of this.sockets.clients) socket.terminate();
  }

  private bind(path: string, { key }: { key: string }): object {
    if (path === '/lite/create_bind_task') {
      // Only the key of the latest task is kept; the secret is encrypted with it below.
      this.bindKey = key;
      return { task_id: `task-${++this.count}` };
    }
    // Every poll uses up one entry. An empty list gives status 0, "expired" gives 3 and "scanned"
    // 2 with the secret.
    const scan = this.scans.shift();
    if (scan !== 'scanned') return { status: scan ? 3 : 0 };
    const nonce = randomBytes(12);
    // AES-256 needs a key of 32 bytes, so a `key` that decodes to another length makes this throw.
    const cipher = createCipheriv('aes-256-gcm', Buffer.from(this.bindKey, 'base64'), nonce);
    const text = Buffer.concat([cipher.update(this.secret), cipher.final()]);
    // The bot has to take it apart in this order: 12 bytes of nonce, the text, 16 bytes of tag.
    // The tag exists only after `final`.
    const secret = Buffer.concat([nonce, text, cipher.getAuthTag()]).toString('base64');
    return { status: 2, bot_appid: this.appId, bot_encrypt_secret: secret };
  }
}

/** One dark dot. */
const PNG =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
