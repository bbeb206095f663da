import type { ChannelConfig } from '@tarn-code/channel-base/config/channelConfig';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { sanitizeLogText } from '@tarn-code/core/utils/text/sanitizeText';
import { messageKey, type PendingSkivMessage, type SkivState } from './channelCursor.ts';
import {
  readDocumentNotification,
  type SkivImMessage,
  type SkivImSource,
} from './client/imEvents.ts';
import type { DocumentRequests } from './documentRequests.ts';
import type { HistoryPolling } from './historyPolling.ts';
import { createImEnvelope } from './imEnvelope.ts';
import { isForWholeGroup, shouldFilterImMessage } from './imSources.ts';
import { PendingMessages } from './pendingMessages.ts';
import type { ReplyRouting } from './replyRouting.ts';
import type { RequestDesk } from './requests.ts';

export interface ImIntakeOptions {
  desk: RequestDesk;
  config: ChannelConfig;
  state: SkivState;
  routing: Pick<ReplyRouting, 'isOwnMessage' | 'noteMessage'>;
  documents: Pick<DocumentRequests, 'take'>;
  history: Pick<HistoryPolling, 'pullBack'>;
  isKnownGroup: (id: string) => boolean;
  signal: AbortSignal;
}

/** Decides what becomes of a message, and keeps it until its answer is safe. */
export class ImIntake {
  private readonly options: ImIntakeOptions;
  private readonly pending: PendingMessages;
  private startedAt = 0;
  private hasSkipped = false;

  constructor(options: ImIntakeOptions) {
    this.options = options;
    this.pending = new PendingMessages(options.state.cursor.pendingMessages);
  }

  /** Goes on with what an earlier service has left. */
  begin(now: number): void {
    this.startedAt = now;
    for (const pending of this.pending.getAll()) {
      this.options.routing.noteMessage(pending.source, pending.message);
      this.handOver(pending);
    }
  }

  /** When this returns, the message won't be forgotten. */
  async receive(
    source: SkivImSource,
    message: SkivImMessage,
    isFromHistory = false,
  ): Promise<void> {
    const { config, documents, isKnownGroup, routing } = this.options;
    // A picture that nobody has shown to the agent.
    if (isForWholeGroup(source) && !message.content.trim()) return;
    if (shouldFilterImMessage(source, message, config, isKnownGroup)) return;
    if (await routing.isOwnMessage(message)) return;
    if (this.isKnown(message)) return;
    if (!isFromHistory && source.kind === 'direct' && this.isStale(message)) {
      return this.parkStaleDirectMessage(message);
    }
    routing.noteMessage(source, message);
    if (source.kind === 'direct' && readDocumentNotification(message.content)) {
      return documents.take({ source, message });
    }
    await this.admitMessage({ source, message });
  }

  private isKnown(message: SkivImMessage): boolean {
    const key = messageKey(message);
    return this.options.state.isHandled(key) || this.pending.find(key) !== undefined;
  }

  /** After a lost connection the platform sends old messages in any order. Their list has the right one. */
  private isStale({ eventTime }: SkivImMessage): boolean {
    return eventTime !== undefined && eventTime < this.startedAt - STALE_MS;
  }

  private parkStaleDirectMessage({ eventTime = 0, messageId }: SkivImMessage): void {
    const { desk, history, state } = this.options;
    // People say "hi" before they first start the service, and clocks differ. What is older is not for it.
    if (eventTime < state.cursor.since - OLDEST_FIRST_MS) {
      if (this.hasSkipped) return;
      this.hasSkipped = true;
      const time = new Date(eventTime).toISOString();
      desk.log(`messages such as one of ${time} are older than this channel. Is its clock right?`);
      return;
    }
    history.pullBack('direct', eventTime);
    const id = sanitizeLogText(messageId, 120);
    desk.log(
      `parked a stale direct message for history polling and pulled the watermark back to ${eventTime}: ${id}`,
    );
    state.save();
  }

  private async admitMessage(pending: PendingSkivMessage): Promise<void> {
    const { desk, signal, state } = this.options;
    const { source, message } = pending;
    const isForAll = isForWholeGroup(source);
    // Who has called the agent doesn't wait for those who talk in groups. Only a crash would lose his message.
    if (this.pending.isFull && !isForAll) return this.handOver(pending);
    if (this.pending.isFull) {
      await this.pending.waitForRoom(signal).catch(() => {});
      if (this.isKnown(message)) return;
    }
    this.pending.add(pending);
    try {
      state.save();
    } catch (error) {
      // Nobody would send it again.
      if (isForAll) desk.log(`a message is not saved: ${getErrorMessage(error)}`);
      else {
        this.pending.remove(messageKey(message));
        throw error;
      }
    }
    if (!signal.aborted) this.handOver(pending);
  }

  private handOver(pending: PendingSkivMessage): void {
    const { desk, state } = this.options;
    const key = messageKey(pending.message);
    desk.handOver({
      envelope: createImEnvelope(desk.name, pending),
      record: pending,
      settle: () => {
        this.pending.remove(key);
        state.markHandled(key);
      },
    });
  }
}

const STALE_MS = 60_000;
const OLDEST_FIRST_MS = 10 * 60_000;
