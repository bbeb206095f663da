import type { IncomingMessage, ServerResponse } from 'node:http';
import { text as readAll } from 'node:stream/consumers';
import { setTimeout as wait } from 'node:timers/promises';
import { Changes } from '../conditions/changes.ts';

/** A message that the bot has sent. */
export interface SentMessage {
  chat_id: string;
  text: string;
  parse_mode?: string;
  message_thread_id?: number;
}

export interface SaidMessage {
  /** The number of the member; 1 unless given. */
  from?: number;
  /** The member's own chat with the bot unless given. Groups have negative numbers. */
  chat?: number;
  topic?: number;
  text: string;
  /** Further fields of the message, as Telegram has them. */
  fields?: object;
}

type Trouble = 'cut' | 'slow' | { status: number; description: string; retryAfter?: number };

/** The Bot API as one bot sees it. Tests write in its chats and read what it has answered. */
export class TelegramStandIn {
  readonly token: string;
  readonly sent: SentMessage[] = [];
  /** Chats in which the bot was seen typing. */
  readonly typing: string[] = [];
  /** What members have sent, by its id. */
  readonly files = new Map<string, string>();
  private readonly updates: Array<{ update_id: number; message: object }> = [];
  private readonly troubles = new Map<string, Trouble[]>();
  private readonly changes = new Changes();
  private count = 100;

  constructor(token = '4711:test-token-of-the-bot') {
    this.token = token;
  }

  /** Gives the number of the message. */
  say({ from = 1, chat = from, topic, text, fields }: SaidMessage): number {
    const id = ++this.count;
    const mentions = [...text.matchAll(/@\w+/g)].map(({ index, 0: name }) => ({
      type: 'mention',
      offset: index,
      length: name.length,
    }));
    const command = /^\/[\w@]+/.exec(text)?.[0];
    const message = {
      message_id: id,
      date: Math.floor(Date.now() / 1_000),
      from: { id: from, is_bot: false, first_name: `Member ${from}` },
      chat: { id: chat, type: chat < 0 ? 'supergroup' : 'private' },
      text,
      entities: command ? [{ type: 'bot_command', offset: 0, length: command.length }] : mentions,
      ...(topic !== undefined && { message_thread_id: topic, is_topic_message: true }),
      ...fields,
    };
    this.updates.push({ update_id: id, message });
    this.changes.changed();
    return id;
  }

  /** What becomes of the next call of the method. "cut" takes it and drops the line, "slow" says a second later that it has. */
  troubleNext(method: string, trouble: Trouble): void {
    this.troubles.set(method, [...(this.troubles.get(method) ?? []), trouble]);
  }

  /** Waits until the bot has sent so many messages, and gives the last of them. */
  waitForSent(count: number): Promise<SentMessage> {
    const describe = () => `The bot has sent ${JSON.stringify(this.sent)}`;
    return this.changes.until(() => this.sent[count - 1], { limitMs: 60_000, describe });
  }

  async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const method = /^\/bot[^/]+\/(\w+)$/.exec(request.url ?? '')?.[1] ?? '';
    const isKnown = request.url?.startsWith(`/bot${this.token}/`);
    const file = request.url?.split(`/file/bot${this.token}/documents/`)[1];
    if (file !== undefined) return void response.end(this.files.get(file));
    const params = JSON.parse((await readAll(request)) || '{}');
    const send = (status: number, body: object) => {
      response.writeHead(status, { 'Content-Type': 'application/json' });
      response.end(JSON.stringify(body));
    };
    if (!isKnown) return send(401, { ok: false, description: 'Unauthorized' });
    const trouble = this.troubles.get(method)?.shift();
    if (typeof trouble === 'object') {
      const { status, description, retryAfter } = trouble;
      const parameters = retryAfter === undefined ? {} : { retry_after: retryAfter };
      return send(status, { ok: false, description, parameters });
    }
    const result = await this.run(method, params, response);
    if (trouble === 'slow') await wait(1_000);
    if (trouble === 'cut') response.destroy();
    else send(200, { ok: true, result });
  }

  private async run(
    method: string,
    params: SentMessage & { offset?: number; timeout?: number; file_id?: string },
    response: ServerResponse,
  ): Promise<unknown> {
    switch (method) {
      case 'getMe':
        return { id: 4711, is_bot: true, first_name: 'Bot', username: 'my_bot' };
      case 'getUpdates': {
        const { offset = 0, timeout = 0 } = params;
        const findNew = () => this.updates.filter(({ update_id }) => update_id >= offset);
        const hasNews = () => findNew().length > 0 || response.destroyed;
        response.once('close', () => this.changes.changed());
        const limit = { limitMs: timeout * 1_000, describe: () => 'Nobody has written.' };
        await this.changes.until(hasNews, limit).catch(() => {});
        return findNew();
      }
      case 'getFile':
        return { file_path: `documents/${params.file_id}` };
      case 'sendMessage':
        this.sent.push(params);
        this.changes.changed();
        return { message_id: ++this.count };
      case 'sendChatAction':
        this.typing.push(params.chat_id);
        return true;
      default:
        return {};
    }
  }
}
