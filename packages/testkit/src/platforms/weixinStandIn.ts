/*
 * Answers a bot API over HTTP, with long polling for messages and a store for pictures. `answer`
 * reads the whole body, then sends paths under `/c2c/` to the file store, lets the two QR code
 * calls through without a token, and demands a valid session for the rest, which end in `run`. A
 * picture from the bot takes three calls in order: `getuploadurl` hands out a parameter, the
 * upload is deciphered and stored under it, and `sendmessage` names it so that `take` can find it.
 */
import { createCipheriv, createDecipheriv } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { buffer } from 'node:stream/consumers';
import { Changes } from '../conditions/changes.ts';
import { answerJson, type Trouble, Troubles } from './troubles.ts';

export const WEIXIN_HOSTS = ['ilinkai.weixin.qq.com', 'novac2c.cdn.weixin.qq.com'] as const;

/** A message that the bot has sent. */
export interface WeixinSentMessage {
  to: string;
  text?: string;
  /** Deciphered. */
  picture?: Buffer;
  contextToken: string;
}

/** The iLink bot API as one account sees it, with the servers for its pictures. */
export class WeixinStandIn {
  readonly token = 'token-of-the-weixin-bot';
  readonly sent: WeixinSentMessage[] = [];
  /** "ann on", "ann off" */
  readonly typing: string[] = [];
  /** What becomes of the codes that are shown, one after the other. */
  readonly scans: Array<'expired' | 'confirmed'> = [];
  /**
   * Must only ever grow: its length is the cursor that polls hand back, and also yields the next
   * message id.
   */
  private readonly messages: object[] = [];
  /**
   * Pictures from members lie here enciphered, as the bot downloads them; those from the bot lie
   * here deciphered, as `take` reads them.
   */
  private readonly files = new Map<string, Buffer>();
  private readonly clientIds = new Set<string>();
  private readonly troubles = new Troubles();
  private readonly changes = new Changes();
  private isSignedOut = false;

  /** Someone writes. */
  say({ from = 'ann', text, items = [] }: { from?: string; text?: string; items?: object[] }) {
    const words = text === undefined ? [] : [{ type: 1, text_item: { text } }];
    this.messages.push({
      message_id: 1_000 + this.messages.length,
      from_user_id: from,
      message_type: 1,
      message_state: 2,
      context_token: `context-of-${from}`,
      item_list: [...words, ...items],
    });
    this.changes.changed();
  }

  /** The item of a message that shows a picture. */
  addPicture(data: Buffer): object {
    const name = `picture-${this.files.size}`;
    const cipher = createCipheriv('aes-128-ecb', KEY, null);
    this.files.set(name, Buffer.concat([cipher.update(data), cipher.final()]));
    const media = { encrypt_query_param: name };
    return { type: 2, image_item: { aeskey: KEY.toString('hex'), media } };
  }

  signOut(): void {
    this.isSignedOut = true;
    this.changes.changed();
  }

  troubleNext(call: 'getupdates' | 'sendmessage', trouble: Trouble): void {
    this.troubles.add(call, trouble);
  }

  waitForSent(count: number): Promise<WeixinSentMessage> {
    const describe = () => `The bot has sent ${JSON.stringify(this.sent)}`;
    return this.changes.until(() => this.sent[count - 1], { limitMs: 60_000, describe });
  }

  async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // `request.url` is only a path, so a base is needed to parse it; that host is never contacted.
    const url = new URL(request.url ?? '', 'https://weixin.test');
    const content = await buffer(request);
    const call = url.pathname.split('/').at(-1) ?? '';
    if (url.pathname.startsWith('/c2c/')) return this.serveFile(call, url, content, response);
    const send = (answer: object) => answerJson(response, 200, answer);
    if (call === 'get_bot_qrcode') {
      return send({ qrcode: 'code', qrcode_img_content: 'https://liteapp.weixin.qq.com/q/code' });
    }
    if (call === 'get_qrcode_status') return send(this.scan());
    // A lost session is reported with HTTP status 200 and the code -14 in the body, so the bot has
    // to look there.
    if (request.headers.authorization !== `Bearer ${this.token}` || this.isSignedOut) {
      return send({ ret: -14, errcode: -14, errmsg: 'session timeout' });
    }
    // An answered trouble ends the call before `run`, so it has no effect. A cut one still runs
    // and loses only its answer.
    const trouble = this.troubles.meet(call, response);
    if (trouble === 'answered') return;
    const answer = await this.run(call, JSON.parse(content.toString()), response);
    if (trouble === 'cut') response.destroy();
    else send(answer);
  }

  private scan(): object {
    // Each query uses up one entry, and an empty list means that nobody has scanned yet. A
    // confirmed scan also ends an earlier `signOut`.
    const status = this.scans.shift() ?? 'wait';
    if (status !== 'confirmed') return { status };
    this.isSignedOut = false;
    return {
      status,
      bot_token: this.token,
      baseurl: 'https://ilinkai.weixin.qq.com',
      ilink_bot_id: 'bot-1',
    };
  }

  private async run(call: string, body: Body, response: ServerResponse): Promise<object> {
    switch (call) {
      case 'getupdates': {
        // The cursor is the number of messages already delivered. An empty one counts as 0; after
        // three messages the bot gets `3` and next time receives those from index 3 on. Repeating
        // an old cursor delivers the same messages again.
        const from = Number(body.get_updates_buf || 0);
        const hasNews = () => this.messages.length > from || this.isSignedOut || response.destroyed;
        // Wakes the wait when the bot hangs up; otherwise the poll would linger until its limit.
        response.once('close', () => this.changes.changed());
        const limit = { limitMs: 30_000, describe: () => 'Nobody has written.' };
        // Reaching the limit is no error: the poll then answers with an empty list and an
        // unchanged position.
        await this.changes.until(hasNews, limit).catch(() => {});
        if (this.isSignedOut) return { ret: -14, errcode: -14 };
        return {
          ret: 0,
          msgs: this.messages.slice(from),
          get_updates_buf: `${this.messages.length}`,
        };
      }
      case 'sendmessage':
        this.take(body.msg);
        return { ret: 0 };
      case 'getuploadurl':
        return { ret: 0, upload_param: `${body.filekey}:${body.aeskey}` };
      case 'getconfig':
        return { ret: 0, typing_ticket: `ticket-of-${body.ilink_user_id}` };
      case 'sendtyping':
        this.typing.push(`${body.ilink_user_id} ${body.status === 1 ? 'on' : 'off'}`);
        return { ret: 0 };
      default:
        return { ret: 1, errmsg: `There is no ${call}.` };
    }
  }

  private take({ to_user_id, client_id, context_token, item_list }: Body['msg']): void {
    // A repeated `client_id` is ignored but still answered with success, so a retry after a cut
    // line is recorded once.
    if (this.clientIds.has(client_id)) return;
    this.clientIds.add(client_id);
    // Each item becomes its own entry in `sent`: a message with a text and a picture counts as two
    // for `waitForSent`.
    for (const { text_item, image_item } of item_list) {
      const picture = image_item && this.files.get(image_item.media.encrypt_query_param);
      this.sent.push({
        to: to_user_id,
        contextToken: context_token,
        ...(text_item && { text: text_item.text }),
        ...(picture && { picture }),
      });
    }
    this.changes.changed();
  }

  private serveFile(call: string, url: URL, content: Buffer, response: ServerResponse): void {
    const param = url.searchParams.get('encrypted_query_param') ?? '';
    if (call === 'download') return void response.end(this.files.get(param));
    // The parameter has the form `filekey:aeskey` from `getuploadurl`. The second part must be 32
    // hex digits, the 16 bytes of an AES-128 key, or creating the decipher throws.
    const key = Buffer.from(param.split(':')[1] ?? '', 'hex');
    const decipher = createDecipheriv('aes-128-ecb', key, null);
    this.files.set(param, Buffer.concat([decipher.update(content), decipher.final()]));
    response.writeHead(200, { 'x-encrypted-param': param }).end();
  }
}

interface Body {
  get_updates_buf?: string;
  ilink_user_id?: string;
  status?: number;
  filekey?: string;
  aeskey?: string;
  msg: {
    to_user_id: string;
    client_id: string;
    context_token: string;
    item_list: Array<{
      text_item?: { text: string };
      image_item?: { media: { encrypt_query_param: string } };
    }>;
  };
}

/**
 * Sixteen ASCII characters give exactly the 16 bytes that AES-128 needs.
 */
const KEY = Buffer.from('0123456789abcdef');
