import { randomUUID } from 'node:crypto';
import { splitReply } from '@tarn-code/channel-base/replies/splitReply';
import type { SessionTarget } from '@tarn-code/channel-base/routing/sessionTarget';
import { delay } from '@tarn-code/core/utils/async/skippableDelay';
import { messageKey, type SkivState } from './channelCursor.ts';
import { SkivCommandError } from './client/commandProcess.ts';
import type { QuotedMessage } from './client/commandWords.ts';
import type { SkivImMessage, SkivImSource, SkivImTarget } from './client/imEvents.ts';
import { findScalar } from './client/jsonSearch.ts';
import type { SkivClient } from './client/skivClient.ts';

/** Where a text is read. Todos and documents have chats of their own, whose ids no conversation has. */
export type Place =
  | { kind: 'conversation'; conversationId: string }
  | { kind: 'todo'; taskId: string }
  | { kind: 'document'; documentId: string; commentKey: string };

export function todoChatId(taskId: string): string {
  return `${TODO_PREFIX}${taskId}`;
}

export function documentChatId(documentId: string): string {
  return `${DOCUMENT_PREFIX}${documentId}`;
}

/** Fails when there is no such place, such as a document without one of its comments. */
export function findPlace(chatId: string, threadId: string | undefined): Place {
  if (chatId.startsWith(TODO_PREFIX)) {
    const taskId = chatId.slice(TODO_PREFIX.length);
    if (threadId === taskId) return { kind: 'todo', taskId };
    throw new Error('SKIV todo delivery requires its taskId thread.');
  }
  if (!chatId.startsWith(DOCUMENT_PREFIX)) return { kind: 'conversation', conversationId: chatId };
  if (!threadId) throw new Error('SKIV document delivery requires a commentKey.');
  const documentId = chatId.slice(DOCUMENT_PREFIX.length);
  return { kind: 'document', documentId, commentKey: threadId };
}

export interface MessagePart {
  text: string;
  /** The same for each try, so that the platform takes the text once. */
  uuid: string;
}

/** A whole command line has to fit into what Windows and Linux take. */
export function toParts(text: string): MessagePart[] {
  // No argument of a program can hold a NUL.
  return splitReply(text.replaceAll('\0', ''), { limit: MAX_TEXT_CHARS }).map(part => ({
    text: part,
    uuid: randomUUID(),
  }));
}

/** Brings texts to conversations, todos and documents. */
export class ReplyRouting {
  private readonly client: SkivClient;
  private readonly state: SkivState;
  /** The last message of each conversation, whose sender can be answered. */
  private readonly lastMessages = new Map<string, QuotedMessage>();
  private readonly sentKeys = new Set<string>();
  private readonly sending = new Set<Promise<unknown>>();

  constructor(client: SkivClient, state: SkivState) {
    this.client = client;
    this.state = state;
  }

  /** From now on its conversation can be written to. */
  noteMessage(source: SkivImSource, message: SkivImMessage): void {
    const { conversationId, messageId, senderId } = message;
    if (source.kind !== 'direct') {
      this.rememberImTarget(conversationId, { kind: 'group', conversationId });
    }
    this.lastMessages.delete(conversationId);
    this.lastMessages.set(conversationId, { conversationId, messageId, senderId });
    const [oldest] = this.lastMessages.keys();
    if (this.lastMessages.size > MAX_IM_TARGETS && oldest !== undefined) {
      this.lastMessages.delete(oldest);
    }
  }

  /** From now on the chat can be written to, also when nobody has written there. */
  async learnTarget({
    chatId,
    senderId,
    isGroup,
  }: Pick<SessionTarget, 'chatId' | 'senderId' | 'isGroup'>): Promise<void> {
    if (this.getTarget(chatId)) return;
    if (isGroup) {
      this.rememberImTarget(chatId, { kind: 'group', conversationId: chatId });
      return;
    }
    const openChimewellId = await this.client.findOpenId(senderId);
    if (openChimewellId) this.rememberImTarget(chatId, { kind: 'direct', openChimewellId });
  }

  /** Lists of messages hold those of the channel itself, too. To answer one of them would never end. */
  async isOwnMessage(message: SkivImMessage): Promise<boolean> {
    const { selfSenderIds } = this.state.cursor;
    if (selfSenderIds.includes(message.senderId)) return true;
    // What is being sent has an id only afterwards.
    if (selfSenderIds.length === 0) await Promise.allSettled(this.sending);
    if (!this.sentKeys.has(messageKey(message))) return false;
    selfSenderIds.push(message.senderId);
    return true;
  }

  /** Tries again what has not arrived, or may not have. */
  async send(place: Place, part: MessagePart, quoted?: QuotedMessage): Promise<void> {
    for (let attempt = 1; ; attempt++) {
      const sending = this.sendOnce(place, part, quoted);
      this.sending.add(sending);
      try {
        return await sending;
      } catch (error) {
        const isRefused = !(error instanceof SkivCommandError) || error.outcome === 'refused';
        if (isRefused || attempt === SEND_ATTEMPTS) throw error;
        await delay(attempt * 1_000).promise;
      } finally {
        this.sending.delete(sending);
      }
    }
  }

  private async sendOnce(
    place: Place,
    { text, uuid }: MessagePart,
    quoted: QuotedMessage | undefined,
  ): Promise<void> {
    const { client } = this;
    switch (place.kind) {
      case 'todo':
        await client.addTodoComment(place.taskId, text, uuid);
        return;
      case 'document':
        await client.replyToComment(place.documentId, place.commentKey, text, uuid);
        return;
      case 'conversation':
        return this.sendImText(place.conversationId, { text, uuid }, quoted);
    }
  }

  private async sendImText(
    conversationId: string,
    { text, uuid }: MessagePart,
    quoted: QuotedMessage | undefined,
  ): Promise<void> {
    const target = await this.findTarget(conversationId, quoted);
    const last = quoted ?? this.lastMessages.get(conversationId);
    // In a group the answer shows to which message it belongs.
    const isReply = !target || (quoted !== undefined && target.kind === 'group');
    if (isReply && !last) throw new Error('SKIV does not know whose conversation this is.');
    const response =
      isReply && last
        ? await this.client.replyToImMessage(last, text, uuid)
        : target && (await this.client.sendImMessage(target, text, uuid));
    const messageId = findScalar(response, ['messageId', 'message_id', 'msgId', 'msg_id']);
    if (messageId === undefined) return;
    const key = messageKey({ conversationId, messageId: String(messageId) });
    this.state.markHandled(key);
    this.sentKeys.add(key);
    const [oldest] = this.sentKeys;
    if (this.sentKeys.size > MAX_SENT_KEYS && oldest !== undefined) this.sentKeys.delete(oldest);
  }

  /** Nothing when its member has no id by which he could be written to. A reply to his message reaches him, too. */
  private async findTarget(
    conversationId: string,
    quoted: QuotedMessage | undefined,
  ): Promise<SkivImTarget | undefined> {
    const { senderId } = quoted ?? this.lastMessages.get(conversationId) ?? {};
    if (senderId !== undefined) {
      await this.learnTarget({ chatId: conversationId, senderId }).catch(ignoreRefusal);
    }
    return this.getTarget(conversationId);
  }

  private getTarget(conversationId: string): SkivImTarget | undefined {
    const { imTargets } = this.state.cursor;
    return imTargets.find(each => each.conversationId === conversationId)?.target;
  }

  /** Saved with the next change of the cursor. */
  private rememberImTarget(conversationId: string, target: SkivImTarget): void {
    const { imTargets } = this.state.cursor;
    const known = imTargets.find(each => each.conversationId === conversationId);
    if (known) known.target = target;
    else imTargets.push({ conversationId, target });
    imTargets.splice(0, imTargets.length - MAX_IM_TARGETS);
  }
}

/** Whoever has no such id. Other failures may be over soon, and then another command would send the text again. */
function ignoreRefusal(error: unknown): undefined {
  if (error instanceof SkivCommandError && error.outcome !== 'refused') throw error;
}

const MAX_SENT_KEYS = 500;
const TODO_PREFIX = 'todo:';
const DOCUMENT_PREFIX = 'document:';
const MAX_TEXT_CHARS = 20_000;
const MAX_IM_TARGETS = 500;
const SEND_ATTEMPTS = 3;
