import type { ContentBlock } from '@agentclientprotocol/sdk';
import { MID_TURN_QUEUE_DRAIN_METHOD } from '@tarn-code/acp-bridge/protocol/extMethods';
import type { AttachmentReference } from '@tarn-code/core/engine/chat/chatTypes';
import type { Part } from '@tarn-code/core/engine/content/contentTypes';
import type { InboxDelivery } from '@tarn-code/core/engine/conversation/inbox';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { waitForAbortable } from '@tarn-code/core/utils/async/waitForAbortable';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { cutText } from '@tarn-code/core/utils/text/formatters';
import type { Session } from '../acpSession.ts';
import { formatError } from '../formatError.ts';
import { buildPromptContent } from '../promptContent.ts';
import { readDaemonAttachmentReferences } from './attachmentReferences.ts';

export interface MidTurnMessage {
  content: ContentBlock[];
  displayText: string;
  references?: AttachmentReference[] | undefined;
}

interface ReadyMessage extends MidTurnMessage {
  parts: Part[];
}

/** What the user says while the model works reaches it together with the next results of tools. */
export class MidTurnMessages {
  private readonly session: Session;
  /** The client gives each message away only once, so its answer counts also when it comes late. */
  private asked: Promise<MidTurnMessage[]> | undefined;
  /** The turn was stopped while they were on their way to the model. */
  private unsent: ReadyMessage[] = [];

  constructor(session: Session) {
    this.session = session;
  }

  /** Only clients that keep such messages are asked. Gives what ends it. */
  follow(): () => void {
    if (!this.session.client.offers(MID_TURN_QUEUE_DRAIN_METHOD)) return () => {};
    return this.session.conversation.inbox.addSource({
      kind: 'prompt',
      take: signal => this.take(signal),
    });
  }

  /** After each turn. The user has ended it, or else the model still has to hear what comes late. */
  async settle(isCancelled: boolean): Promise<void> {
    const { asked } = this;
    if (isCancelled) await this.keepLate();
    else {
      this.asked = undefined;
      void asked?.then(messages => this.queue(messages));
    }
    for (const message of this.unsent) {
      this.record(message);
      this.session.config.getLlmClient()?.addHistory({ role: 'user', parts: message.parts });
    }
    this.unsent = [];
  }

  private async keepLate(): Promise<void> {
    if (!this.asked) return;
    for (const message of await this.ask(AbortSignal.timeout(LATE_ANSWER_MS))) {
      const parts = prefixMidTurnUserMessageParts([], message.displayText);
      this.unsent.push({ ...message, parts });
    }
  }

  private queue(messages: readonly MidTurnMessage[]): void {
    for (const message of messages) {
      const parts = prefixMidTurnUserMessageParts([], message.displayText);
      this.session.conversation.inbox.add({
        kind: 'prompt',
        displayText: message.displayText,
        isRecorded: true,
        modelText: parts.map(({ text = '' }) => text).join(''),
        onDelivered: () => this.record({ ...message, parts }),
      });
    }
  }

  private async take(signal: AbortSignal): Promise<InboxDelivery | undefined> {
    const messages = await this.ask(signal);
    if (messages.length === 0) return undefined;
    const ready: ReadyMessage[] = [];
    for (const message of messages)
      ready.push({ ...message, parts: await this.resolve(message, signal) });
    return {
      parts: ready.flatMap(({ parts }) => parts),
      typedText: ready.map(({ displayText }) => displayText).join('\n'),
      accept: () => {
        for (const message of ready) this.record(message);
      },
      giveBack: () => void this.unsent.push(...ready),
    };
  }

  /** A slow client must not stop the turn. */
  private async ask(signal: AbortSignal): Promise<MidTurnMessage[]> {
    const { client, id: sessionId } = this.session;
    this.asked ??= client
      .request(MID_TURN_QUEUE_DRAIN_METHOD, { sessionId })
      .then(readMidTurnDrainResponse, error => {
        logger.warn(`The client did not say what was typed meanwhile: ${formatError(error)}`);
        return [];
      });
    const limit = AbortSignal.any([signal, AbortSignal.timeout(DRAIN_TIMEOUT_MS)]);
    try {
      const messages = await waitForAbortable(this.asked, limit);
      this.asked = undefined;
      return messages;
    } catch {
      return [];
    }
  }

  /** Files and pictures as in a prompt; the words alone when that fails. */
  private async resolve(message: MidTurnMessage, signal: AbortSignal): Promise<Part[]> {
    const { content, displayText } = message;
    const { config, messages } = this.session;
    try {
      const { parts } = await buildPromptContent(content, config, messages, signal);
      return prefixMidTurnUserMessageParts(parts, displayText);
    } catch (error) {
      logger.warn(`A message has lost what it refers to: ${formatError(error)}`);
      return prefixMidTurnUserMessageParts([], displayText);
    }
  }

  private record({ parts, displayText, references }: ReadyMessage): void {
    this.session.config
      .getChatRecordingService()
      ?.recordMidTurnUserMessage(parts, displayText, undefined, references);
  }
}

/** Leaves out what is no message. */
export function readMidTurnDrainResponse(response: unknown): MidTurnMessage[] {
  const items = readMember(response, 'items');
  const texts = readMember(response, 'messages');
  if (Array.isArray(items)) return items.flatMap(readItem);
  if (!Array.isArray(texts)) return [];
  return texts.flatMap(text =>
    typeof text === 'string' && text.trim() !== ''
      ? { content: [{ type: 'text', text }], displayText: text }
      : [],
  );
}

function readItem(item: unknown): MidTurnMessage[] {
  const given = readMember(item, 'content');
  if (!Array.isArray(given)) {
    logger.warn('Dropped invalid mid-turn item: it has no content');
    return [];
  }
  const content = given.filter(isContentBlock);
  const references = readDaemonAttachmentReferences(readMember(item, 'attachmentReferences'));
  const said = content
    .map(block => (block.type === 'text' ? block.text : ''))
    .join('\n')
    .trim();
  const displayText = said || (references ? '' : '[User message with attachments]');
  const droppedCount = given.length - content.length;
  if (droppedCount > 0) {
    logger.warn(
      `Dropped ${droppedCount} invalid mid-turn content block(s): ${cutText(displayText, 80)}`,
    );
  }
  return content.length > 0 ? [{ content, displayText, references }] : [];
}

/** Links are left out: the daemon resolves them before. */
function isContentBlock(value: unknown): value is ContentBlock {
  const type = readText(value, 'type');
  const isOfType = readText(value, 'mimeType')?.startsWith(`${type}/`) === true;
  switch (type) {
    case 'text':
      return readText(value, 'text') !== undefined;
    case 'image':
    case 'audio':
      return isOfType && readText(value, 'data') !== undefined;
    case 'resource': {
      const resource = readMember(value, 'resource');
      const content = readText(resource, 'text') ?? readText(resource, 'blob');
      return readText(resource, 'uri') !== undefined && content !== undefined;
    }
    case 'resource_link':
    case undefined:
      return false;
    default:
      logger.warn(`Unknown ContentBlock type: ${type}`);
      return false;
  }
}

/** The model must not take it for a result of the tools that it stands behind. */
export function prefixMidTurnUserMessageParts(parts: readonly Part[], displayText: string): Part[] {
  const [first, ...rest] = parts;
  if (first?.text !== undefined) {
    return [{ ...first, text: `${MID_TURN_USER_MESSAGE_PREFIX}${first.text}` }, ...rest];
  }
  return [{ text: `${MID_TURN_USER_MESSAGE_PREFIX}${displayText}` }, ...parts];
}

const MID_TURN_USER_MESSAGE_PREFIX = '[Message from the user while you were working] ';
const DRAIN_TIMEOUT_MS = 5_000;
const LATE_ANSWER_MS = 1_000;
const logger = createDebugLogger('ACP');
