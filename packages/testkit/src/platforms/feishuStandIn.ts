/*
 * Plays the Feishu platform in memory for one app: HTTP calls arrive at `answer`, the WebSocket
 * line at `upgrade`. Tests put in events with `say` or `press`; these are stored, cut into binary
 * frames and sent down the current line, or kept for the next connection if there is none. What
 * the bot does comes back as acknowledgements on the line or as HTTP calls that `run` applies to
 * the stored messages and reactions. Both ways end by waking `changes`, on which the waiting
 * methods rest. A bot first asks for the address of the line and for a token, since the other
 * calls need that token.
 */
import { randomUUID } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Duplex } from 'node:stream';
import { buffer as readAll } from 'node:stream/consumers';
import { type WebSocket, WebSocketServer } from 'ws';
import { Changes } from '../conditions/changes.ts';
import { type Fields, readFields, writeFields } from './protobuf.ts';
import { answerJson, type Trouble, Troubles } from './troubles.ts';

/**
 * The second is the host in the socket address that the endpoint call hands out.
 */
export const FEISHU_HOSTS = ['open.feishu.cn', 'msg-frontier.feishu.cn'] as const;

/** A message that stands in a chat. */
export interface FeishuMessage {
  id: string;
  chat: string;
  type: string;
  /** As it is now: cards change. */
  content: string;
  /** How often it was changed. */
  patches: number;
  /**
   * A deleted message keeps its place in `messages`, so a test can still look at it.
   */
  isDeleted: boolean;
}

export interface FeishuSaidMessage {
  from?: string;
  /** The member's own chat with the bot unless given. */
  group?: string;
  text?: string;
  isMentioned?: boolean;
  /** In place of a text. */
  picture?: string;
}

/** The platform as one app sees it. */
export class FeishuStandIn {
  readonly appId = 'cli_a1b2c3d4e5f60718';
  readonly secret = 'secret-of-the-feishu-app';
  readonly botOpenId = 'ou_bot';
  readonly messages: FeishuMessage[] = [];
  /** That stand at a message now, as "<message id>:<kind>". */
  readonly reactions = new Map<string, string>();
  /** What the bot has answered to events, by the id of the event. */
  readonly answers = new Map<string, unknown>();
  readonly files = new Map<string, Buffer>();
  /**
   * Told at the endpoint call and again in each pong, so a new value reaches an open line with its
   * next ping.
   */
  pingSeconds = 30;
  /**
   * Counts the upgrades since the start and does not fall when a line closes: 2 means that the bot
   * has connected again.
   */
  connections = 0;
  private readonly sockets = new WebSocketServer({ noServer: true });
  private readonly troubles = new Troubles();
  private readonly changes = new Changes();
  /** A message that is sent again is the same one. */
  private readonly uuids = new Map<string, string>();
  /**
   * Nothing is taken out. `upgrade` goes through them in the order in which they were told and
   * skips those that have an entry in `answers`.
   */
  private readonly events = new Map<string, FeishuEvent>();
  /**
   * The newest connection. While it is undefined, pushes go nowhere, but their events stay in
   * `events`.
   */
  private line: WebSocket | undefined;
  /**
   * One counter for messages from both sides and for reactions, so a said message and a sent one
   * cannot get the same id.
   */
  private count = 0;

  /** Gives the id of the event. */
  say(said: FeishuSaidMessage): string {
    return this.tell(this.makeMessage(said));
  }

  /** The event, for those who bring it themselves. */
  makeMessage({ from = 'ou_ann', group, text = '', isMentioned, picture }: FeishuSaidMessage) {
    const mention = { key: '@_user_1', id: { open_id: this.botOpenId }, name: 'Helper' };
    const words = isMentioned ? `@_user_1 ${text}` : text;
    return makeEvent('im.message.receive_v1', {
      sender: { sender_id: { open_id: from }, sender_type: 'user' },
      message: {
        message_id: `om_${++this.count}`,
        chat_id: group ?? `oc_${from}`,
        chat_type: group ? 'group' : 'p2p',
        message_type: picture ? 'image' : 'text',
        content: JSON.stringify(picture ? { image_key: picture } : { text: words }),
        ...(isMentioned && { mentions: [mention] }),
      },
    });
  }

  /** Somebody presses a button, and sends the fields of a form with it. Gives what he sees. */
  async press(from: string, value: unknown, formValue?: object): Promise<unknown> {
    const action = { tag: 'button', value, ...(formValue && { form_value: formValue }) };
    const id = this.tell(makeEvent('card.action.trigger', { operator: { open_id: from }, action }));
    // Only an acknowledgement with code 200 makes an entry. It asks `has` and not `get`, because
    // an answer of null is an answer too.
    await this.changes.until(() => this.answers.has(id), { describe: () => 'No answer came.' });
    return this.answers.get(id);
  }

  /** The platform is not sure that the bot has heard of the event. */
  repeat(id: string): void {
    // The same id and time go out again, even for an event that was answered, so the bot can
    // recognise it. An unknown id does nothing.
    const event = this.events.get(id);
    if (event) this.push(event);
  }

  /** The line looks open, and nothing passes any more. */
  goSilent(): void {
    // Without the listener a ping gets no pong, though the socket stays open. Events told from now
    // on wait for the next upgrade.
    this.line?.removeAllListeners('message');
    this.line = undefined;
  }

  troubleNext(call: string, trouble: Trouble): void {
    this.troubles.add(call, trouble);
  }

  /** The newest message that fits, as soon as there is one. */
  waitForMessage(isMeant: (message: FeishuMessage) => boolean): Promise<FeishuMessage> {
    const describe = () => `The bot has sent ${JSON.stringify(this.messages, null, 1)}`;
    // It looks at the content as it is now, so a card can begin to fit after a change.
    const find = () => this.messages.findLast(message => !message.isDeleted && isMeant(message));
    return this.changes.until(find, { limitMs: 60_000, describe });
  }

  waitForConnections(count: number): Promise<unknown> {
    const describe = () => `${this.connections} connections`;
    return this.changes.until(() => this.connections >= count, { limitMs: 60_000, describe });
  }

  async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { method = '', url = '', headers } = request;
    // "/open-apis/im/v1/messages?a=b" becomes "/im/v1/messages"; the query plays no part in what
    // follows.
    const path = url.replace('/open-apis', '').split('?')[0] ?? '';
    // A body of another type, such as an upload, is still read to its end, but counts as an empty
    // object.
    const isJson = headers['content-type']?.includes('json');
    const raw = await readAll(request);
    const body = isJson && raw.length > 0 ? JSON.parse(raw.toString()) : {};
    const call = `${method} ${path.replace(/\/(?:om|oc|ou)_[^/]+/g, '/*')}`;
    // Comes before the checks of secret and token, so trouble can strike the login calls too.
    const trouble = this.troubles.meet(call, response);
    if (trouble === 'answered') return;
    const send = (status: number, answer: object) => answerJson(response, status, answer);
    if (path === '/callback/ws/endpoint') {
      const isKnown = body.AppID === this.appId && body.AppSecret === this.secret;
      // A refusal here has status 200; only the code in the body tells of it.
      if (!isKnown) return send(200, { code: 514, msg: 'wrong app' });
      const URL = 'wss://msg-frontier.feishu.cn/ws/v2?device_id=1&service_id=33';
      const ClientConfig = { PingInterval: this.pingSeconds };
      return send(200, { code: 0, data: { URL, ClientConfig } });
    }
    if (path === '/auth/v3/tenant_access_token/internal') {
      const isKnown = body.app_id === this.appId && body.app_secret === this.secret;
      if (!isKnown) return send(200, { code: 10014, msg: 'app secret invalid' });
      return send(200, { code: 0, tenant_access_token: TOKEN, expire: 7200 });
    }
    if (headers.authorization !== `Bearer ${TOKEN}`) return send(401, { code: 99991663 });
    if (method === 'GET' && path.includes('/resources/')) {
      const file = this.files.get(path.split('/').at(-1) ?? '');
      return void response.writeHead(file ? 200 : 404).end(file);
    }
    // The work is done before the line is cut: a message is then stored although its sender hears
    // nothing, and sending it again with the same uuid gives the first id.
    const answer = this.run(method, path, body);
    this.changes.changed();
    if (trouble === 'cut') response.destroy();
    else if (answer) send(200, answer);
    else send(404, { code: 1 });
  }

  upgrade(request: IncomingMessage, stream: Duplex, head: Buffer): void {
    this.sockets.handleUpgrade(request, stream, head, socket => {
      // A later connection takes over. The earlier socket still gets its pongs, but no more
      // events.
      this.line = socket;
      this.connections++;
      socket.on('message', data => {
        const frame = readFields(Buffer.isBuffer(data) ? data : Buffer.alloc(0));
        const headers = readHeaders(frame);
        if (headers.get('type') === 'ping') {
          const config = Buffer.from(JSON.stringify({ PingInterval: this.pingSeconds }));
          return socket.send(makeFrame(0n, { type: 'pong' }, config));
        }
        // `push` wrote the id of the event into this header, and the bot has to send it back for
        // its answer to find its event.
        const id = headers.get('message_id') ?? '';
        const payload = frame.find(([field]) => field === PAYLOAD)?.[1];
        const { code, data: answer = '' } = JSON.parse(String(payload));
        // The answer is JSON in base64: "e30=" gives {}. With any other code the event stays
        // unanswered and comes again at the next upgrade.
        if (code === 200) {
          this.answers.set(id, JSON.parse(Buffer.from(answer, 'base64').toString()));
        }
        this.changes.changed();
      });
      // They come again until they are answered.
      for (const [id, event] of this.events) if (!this.answers.has(id)) this.push(event);
      this.changes.changed();
    });
  }

  close(): void {
    for (const socket of this.sockets.clients) socket.terminate();
  }

  private tell(event: FeishuEvent): string {
    const id = event.header.event_id;
    // Stored before it is pushed, so an event told without a line is not lost.
    this.events.set(id, event);
    this.push(event);
    return id;
  }

  /** In two pieces, as the platform does it with long events. */
  private push(event: FeishuEvent): void {
    const text = Buffer.from(JSON.stringify(event));
    const id = event.header.event_id;
    // The cut after 40 bytes falls inside the event's id, so neither piece is JSON by itself: the
    // bot must join them by `seq`, 0 and then 1, before it parses.
    for (const [seq, payload] of [text.subarray(0, 40), text.subarray(40)].entries()) {
      const headers = { type: 'event', message_id: id, sum: '2', seq: `${seq}` };
      this.line?.send(makeFrame(1n, headers, payload));
    }
  }

  /**
   * Undefined means that there is no such thing, which `answer` turns into a 404.
   */
  private run(
    method: string,
    path: string,
    body: Record<string, string | undefined>,
  ): object | undefined {
    if (path === '/bot/v3/info') {
      return { code: 0, bot: { open_id: this.botOpenId, app_name: 'Helper' } };
    }
    if (path === '/contact/v3/users/basic_batch') {
      return { code: 0, data: { users: [{ name: `Name of ${body['user_ids']?.[0]}` }] } };
    }
    if (path.startsWith('/im/v1/chats/')) return { code: 0, data: { name: 'Builders' } };
    if (path === '/im/v1/images') return { code: 0, data: { image_key: 'img_uploaded' } };
    if (path === '/im/v1/messages') {
      const id = `om_${++this.count}`;
      // Without a uuid the new id takes its place, which matches no earlier one. Two calls with
      // uuid "u1" both get, say, om_5, and one message is stored.
      const { receive_id: chat = '', msg_type: type = '', content = '', uuid = id } = body;
      const known = this.uuids.get(uuid);
      if (known) return { code: 0, data: { message_id: known } };
      this.uuids.set(uuid, id);
      this.messages.push({ id, chat, type, content, patches: 0, isDeleted: false });
      return { code: 0, data: { message_id: id } };
    }
    // "/im/v1/messages/om_5/reactions/re_7" gives om_5 here, and the sixth part of the split path
    // is re_7. A path that does not match leaves an empty id, which finds no message.
    const [, id = '', reaction] = /^\/im\/v1\/messages\/(\w+)(\/reactions)?/.exec(path) ?? [];
    if (reaction) return this.react(method, id, path.split('/')[6]);
    const message = this.messages.find(each => each.id === id && !each.isDeleted);
    if (!message) return undefined;
    if (method === 'DELETE') message.isDeleted = true;
    else Object.assign(message, { content: body['content'], patches: message.patches + 1 });
    return { code: 0 };
  }

  /**
   * Entries lead from the reaction's own id to that of its message, re_7 to om_5. Adding twice
   * makes two entries.
   */
  private react(method: string, messageId: string, reactionId: string | undefined): object {
    if (method === 'DELETE') this.reactions.delete(reactionId ?? '');
    else this.reactions.set(`re_${++this.count}`, messageId);
    return { code: 0, data: { reaction_id: `re_${this.count}` } };
  }
}

/**
 * Events have method 1 and pongs 0. Each header is a small message of its own, with the key as
 * field 1 and the value as field 2, and all of them repeat the same field number.
 */
function makeFrame(method: bigint, headers: object, payload = Buffer.alloc(0)): Buffer {
  const pairs = Object.entries(headers).map(([key, value]) => {
    const pair = writeFields([
      [1, Buffer.from(key)],
      [2, Buffer.from(value)],
    ]);
    return [HEADER, pair] as const;
  });
  // The numbers of the frame and of its log, and that of the service.
  const numbers = [[1, 7n] as const, [2, 2n ** 60n] as const, [3, 33n] as const];
  return writeFields([...numbers, [4, method], ...pairs, [PAYLOAD, payload]]);
}

/**
 * Takes key and value by their position and not by field number, so the key must be written first.
 * Of two headers with one name the last counts.
 */
function readHeaders(frame: Fields): Map<string, string> {
  const pairs = frame.flatMap(([field, value]) =>
    field === HEADER && typeof value !== 'bigint' ? [readFields(value)] : [],
  );
  return new Map(pairs.map(([key, value]) => [String(key?.[1]), String(value?.[1])]));
}

const HEADER = 5;
const PAYLOAD = 8;

interface FeishuEvent {
  schema: '2.0';
  header: { event_id: string; event_type: string; create_time: string };
  event: object;
}

/**
 * Every call draws a new id, so the same words said twice are two events.
 */
function makeEvent(type: string, event: object): FeishuEvent {
  const header = { event_id: randomUUID(), event_type: type, create_time: String(Date.now()) };
  return { schema: '2.0', header, event };
}

/**
 * `answer` gives it out and compares with it; the 7200 seconds it names there are not enforced.
 */
const TOKEN = 't-token-of-the-tenant';
