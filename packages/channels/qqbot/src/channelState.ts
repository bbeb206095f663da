/** What the adapter has to know after a restart, or it could neither answer nor write to a group. */
import { readJsonFile, writeJsonFile } from '@tarn-code/channel-base/state/jsonFile';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { GROUP_REPLY_MS, MAX_REPLIES, USER_REPLY_MS } from './platform.ts';

export interface ReplyContext {
  msgId: string;
  /** When the message came. */
  timestamp: number;
}

/** In the file, each of them is a list of keys with their values. */
export class ChannelState {
  readonly chatTypeMap = new Map<string, 'group' | 'c2c'>();
  /** The latest message of each chat: what is said there answers it. */
  readonly replyMsgId = new Map<string, ReplyContext>();
  /** How often a message was answered. */
  readonly msgSeqMap = new Map<string, number>();
  readonly groupActiveMsgEnabled = new Map<string, boolean>();
  readonly botOpenIdByGroup = new Map<string, string>();
  /** Texts that the platform took neither as an answer nor by themselves. */
  readonly heldTexts = new Map<string, string[]>();
  private readonly path: string;
  private readonly log: (text: string) => void;
  private timer: NodeJS.Timeout | undefined;
  private isDisposed = false;

  constructor(path: string, log: (text: string) => void) {
    this.path = path;
    this.log = log;
    this.read();
  }

  noteMessage(chatId: string, isGroup: boolean, msgId: string): void {
    // The one that was used last stands last.
    this.chatTypeMap.delete(chatId);
    this.chatTypeMap.set(chatId, isGroup ? 'group' : 'c2c');
    const [oldest] = this.chatTypeMap.keys();
    if (this.chatTypeMap.size > MAX_CHATS && oldest) this.chatTypeMap.delete(oldest);
    this.replyMsgId.set(chatId, { msgId, timestamp: Date.now() });
    this.save();
  }

  /**
   * What an answer says of the message it belongs to. When that takes none any more, the latest one of the chat
   * may: a long work outlives the message that began it. Nothing when it is too late for both.
   */
  takeReply(
    chatId: string,
    answered?: ReplyContext,
    maxReplies = MAX_REPLIES,
  ): { msg_id: string; msg_seq: number } | undefined {
    const limit = this.chatTypeMap.get(chatId) === 'group' ? GROUP_REPLY_MS : USER_REPLY_MS;
    const found = [answered, this.replyMsgId.get(chatId)].find(
      message =>
        message &&
        Date.now() - message.timestamp <= limit &&
        this.countReplies(message.msgId) < maxReplies,
    );
    if (!found) return undefined;
    const { msgId } = found;
    const msgSeq = this.countReplies(msgId) + 1;
    this.msgSeqMap.set(msgId, msgSeq);
    this.save();
    return { msg_id: msgId, msg_seq: msgSeq };
  }

  countReplies(msgId: string | undefined): number {
    return (msgId && this.msgSeqMap.get(msgId)) || 0;
  }

  hold(chatId: string, text: string): void {
    const texts = [...(this.heldTexts.get(chatId) ?? []), text];
    this.heldTexts.set(chatId, texts.slice(-MAX_HELD));
    this.save();
  }

  takeHeld(chatId: string): string[] {
    const texts = this.heldTexts.get(chatId) ?? [];
    if (this.heldTexts.delete(chatId)) this.save();
    return texts;
  }

  dropOldReplies(): void {
    let hasChanged = false;
    for (const [chatId, { msgId, timestamp }] of this.replyMsgId) {
      if (Date.now() - timestamp <= USER_REPLY_MS) continue;
      this.replyMsgId.delete(chatId);
      this.msgSeqMap.delete(msgId);
      hasChanged = true;
    }
    const known = new Set([...this.replyMsgId.values()].map(({ msgId }) => msgId));
    for (const msgId of this.msgSeqMap.keys()) {
      if (this.msgSeqMap.size <= MAX_COUNTED) break;
      if (!known.has(msgId)) this.msgSeqMap.delete(msgId);
    }
    if (hasChanged) this.save();
  }

  /** Many changes become one write. */
  save(): void {
    if (this.isDisposed) return;
    clearTimeout(this.timer);
    this.timer = setTimeout(() => this.write('saveQQState'), SAVE_DELAY_MS).unref();
  }

  dispose(): void {
    if (this.isDisposed) return;
    this.isDisposed = true;
    clearTimeout(this.timer);
    this.write('flushQQState');
  }

  private write(label: string): void {
    try {
      const maps = Object.keys(FIELDS).map(name => [name, [...this.getMap(name)]]);
      writeJsonFile(this.path, Object.fromEntries(maps));
    } catch (error) {
      this.log(`${label} write failed: ${getErrorMessage(error).slice(0, 200)}`);
    }
  }

  private read(): void {
    try {
      const stored = readJsonFile(this.path);
      for (const [name, isValid] of Object.entries(FIELDS)) {
        const entries = readMember(stored, name);
        for (const entry of Array.isArray(entries) ? entries : []) {
          const [key, value]: unknown[] = Array.isArray(entry) ? entry : [];
          if (typeof key === 'string' && isValid(value)) this.getMap(name).set(key, value);
        }
      }
    } catch (error) {
      this.log(`begins with an empty state: ${getErrorMessage(error).slice(0, 200)}`);
    }
  }

  private getMap(name: string): Map<string, unknown> {
    const map: unknown = Reflect.get(this, name);
    return map instanceof Map ? map : new Map();
  }
}

/** What is kept, in the order of the file, and how each value has to look. */
const FIELDS: Readonly<Record<string, (value: unknown) => boolean>> = {
  chatTypeMap: value => value === 'group' || value === 'c2c',
  replyMsgId: value =>
    readText(value, 'msgId') !== undefined && typeof readMember(value, 'timestamp') === 'number',
  msgSeqMap: value => typeof value === 'number',
  groupActiveMsgEnabled: value => typeof value === 'boolean',
  botOpenIdByGroup: value => typeof value === 'string',
  heldTexts: value => Array.isArray(value) && value.every(text => typeof text === 'string'),
};
const SAVE_DELAY_MS = 500;
const MAX_HELD = 5;
const MAX_COUNTED = 1_000;
const MAX_CHATS = 5_000;
