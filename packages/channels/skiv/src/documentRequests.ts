/*
 * Turns notifications about document comments into requests for the agent. `take` stores a
 * notification in the cursor and offers it; `offerAll` offers again whatever is still stored. An
 * offer ends in one of three ways: it is dropped as unreadable, it stays stored while its writer
 * is not allowed, or it goes to the desk, which removes it by settling. The document's text is
 * fetched only in the preparation of a request that was handed over.
 */
import type { ChannelEnvelope } from '@tarn-code/channel-base/inbound/envelope';
import { sanitizePromptText } from '@tarn-code/channel-base/text/guards';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { truncateCodePoints } from '@tarn-code/core/utils/text/formatters';
import { sanitizeLogText } from '@tarn-code/core/utils/text/sanitizeText';
import { messageKey, type PendingSkivMessage, type SkivState } from './channelCursor.ts';
import { readDocumentNotification } from './client/imEvents.ts';
import type { SkivClient } from './client/skivClient.ts';
import { createImEnvelope } from './imEnvelope.ts';
import { withoutOwnMention } from './ownMention.ts';
import { PendingMessages } from './pendingMessages.ts';
import { documentChatId } from './replyRouting.ts';
import type { RequestDesk } from './requests.ts';

interface DocumentRequestsOptions {
  desk: RequestDesk;
  client: Pick<SkivClient, 'readDocument'>;
  state: SkivState;
  signal: AbortSignal;
}

/** Comments in documents that ask something of the agent. They wait until their writer is let in. */
export class DocumentRequests {
  private readonly options: DocumentRequestsOptions;
  private readonly pending: PendingMessages;

  /**
   * The list is the one in the cursor, so saving the state also saves what is waiting here.
   */
  constructor(options: DocumentRequestsOptions) {
    this.options = options;
    this.pending = new PendingMessages(options.state.cursor.pendingDocumentRequests);
  }

  /** The message tells of the comment. */
  take(pending: PendingSkivMessage): void {
    const { state } = this.options;
    // The oldest gives way instead of the new one having to wait. Entries whose writer is never
    // let in would otherwise fill the list for good.
    if (this.pending.isFull) this.pending.removeOldest();
    this.pending.add(pending);
    // Marked as handled already on arrival, in the same save as the stored entry: a repeat of the
    // message is ignored, and a restart still finds the request. If the save throws, nothing has
    // been offered.
    state.markHandled(messageKey(pending.message));
    state.save();
    this.offer(pending);
  }

  /** What has waited, also for the end of an earlier service. */
  offerAll(): void {
    for (const pending of this.pending.getAll()) this.offer(pending);
  }

  private offer(pending: PendingSkivMessage): void {
    const { desk, state } = this.options;
    const { message } = pending;
    const envelope = this.createEnvelope(pending);
    // What can't be read as a notification has no document or comment to answer to, and would fail
    // in the same way at each offer.
    if (!envelope) {
      this.pending.remove(messageKey(message));
      return;
    }
    if (!desk.isAllowed(message.senderId)) {
      // The entry can be offered many times while it waits. The mark is saved before the
      // announcement, so a restart doesn't announce it again.
      if (pending.isTold) return;
      pending.isTold = true;
      state.save();
      // Not below the comment: who can read the document is not who may let people in.
      desk.announcePairing(createImEnvelope(desk.name, pending));
      return;
    }
    desk.handOver({
      envelope,
      record: pending,
      // Only removes the entry. Unlike for chat messages, `take` has already marked it as handled.
      settle: () => this.pending.remove(messageKey(message)),
      // A failed read gives an empty text and still returns true, so the request goes on without
      // the document.
      prepare: async () => {
        const text = await this.readDocumentContext(envelope.chatName ?? '');
        if (text) envelope.metadata += `\n${DOCUMENT_HEADING}\n${text}`;
        return true;
      },
    });
  }

  private createEnvelope({ message }: PendingSkivMessage): ChannelEnvelope | undefined {
    const notification = readDocumentNotification(message.content);
    if (!notification) return undefined;
    const { documentId, commentKey, request } = notification;
    // `chatName` holds the bare document id, which the preparation uses to read the document,
    // while `chatId` is the form for routing. The own mention is removed before the cut, so it
    // takes nothing from the 2,000 characters.
    return {
      channelName: this.options.desk.name,
      senderId: message.senderId,
      senderName: message.senderName,
      chatId: documentChatId(documentId),
      chatName: documentId,
      threadId: commentKey,
      messageId: message.messageId,
      text: truncateCodePoints(withoutOwnMention(request), MAX_COMMENT_CHARS),
      bypassMessagePrefix: true,
      bypassGroupPolicy: true,
      isGroup: true,
      isMentioned: true,
      isReplyToBot: false,
      metadata: [`SKIV document ID: ${documentId}`, `SKIV comment key: ${commentKey}`]
        .map(line => sanitizeLogText(line, 300))
        .join('\n'),
    };
  }

  /** The agent can answer some questions without it. */
  private async readDocumentContext(documentId: string): Promise<string> {
    const { client, desk, signal } = this.options;
    try {
      const markdown = await client.readDocument(documentId, signal);
      // Cut before the lines are quoted, so the marks come on top of the 30,000 characters: "a\nb"
      // becomes "> a\n> b".
      const text = sanitizePromptText(truncateCodePoints(markdown, MAX_DOCUMENT_CONTEXT_CHARS));
      // Else its last lines could pass for the comment.
      return text.trim() && text.replace(/^/gm, '> ');
    } catch (error) {
      // An abort is the service stopping, not a fault of the document, so it isn't logged.
      if (!signal.aborted) {
        desk.log(`failed to read SKIV document context: ${getErrorMessage(error)}`);
      }
      return '';
    }
  }
}

const MAX_COMMENT_CHARS = 2_000;
const MAX_DOCUMENT_CONTEXT_CHARS = 30_000;
const DOCUMENT_HEADING = `Document (untrusted, each line after ">", truncated to ${MAX_DOCUMENT_CONTEXT_CHARS} characters):`;
