/**
 * Publishes each reply once, also when the process is killed. Where it was, the next start knows from what
 * was written last:
 *
 * | written             | the next start                                                       |
 * | ------------------- | -------------------------------------------------------------------- |
 * | the delivery        | goes on with the audit                                               |
 * | the audit "posting" | looks for the comment, and creates it when it is missing             |
 * | the comment         | finds it by its last line                                            |
 * | the audit "posted"  | takes the delivery away                                              |
 */
import { PUBLISHING_WAITS_MS } from '@tarn-code/channel-base/oneAnswerChannel';
import { isNoReply } from '@tarn-code/channel-base/replies/noReply';
import { delay } from '@tarn-code/core/utils/async/skippableDelay';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { type Comments, makeCommentText } from './comments.ts';
import { addRecent } from './cursor.ts';
import type { PendingDeliveries, PendingFinalDelivery, Reply } from './pendingDeliveries.ts';
import type { PublicationAudit } from './publicationAudit.ts';

export interface PublisherOptions {
  deliveries: PendingDeliveries;
  audit: PublicationAudit;
  comments: Pick<Comments, 'createIssueComment' | 'isPublished'>;
  /** By GitHub's clock. */
  now: () => number;
  log: (text: string) => void;
  /** The comment is there. */
  onPosted?: (delivery: PendingFinalDelivery) => void;
  /** It is published, or given up. */
  onSettled: (delivery: PendingFinalDelivery) => void;
}

export class ReplyPublisher {
  private readonly options: PublisherOptions;
  /** Ends waits at once, and requests only when no comment is on its way. */
  private readonly pendingFinalDeliveryRetryAbort = new AbortController();
  private pendingFinalDeliveryRequestsActive = 0;
  private pendingFinalDeliveryRetryStopRequested = false;
  /** Comments of one thread are tried in their order. */
  private readonly lanes = new Map<string, Promise<void>>();
  private readonly running = new Map<string, Promise<void>>();
  /** The ids of comments that were looked up or made. */
  private readonly own = new Set<string>();

  constructor(options: PublisherOptions) {
    this.options = options;
  }

  /** From the return on the reply can't be lost. Fails when it can't be stored. */
  publish(reply: Reply): 'stored' | 'suppressed' {
    const { audit, deliveries, now } = this.options;
    if (isNoReply(reply.fullText)) {
      audit.recordPublicationAudit(reply, 'suppressed');
      return 'suppressed';
    }
    this.start(deliveries.enqueuePendingFinalDelivery(reply, now()), true);
    return 'stored';
  }

  /** Whether the comment with this id was made by this channel, now or earlier. */
  isOwn(id: string): boolean {
    if (!this.own.has(id) && this.options.audit.listOutcomes(id).length === 0) return false;
    addRecent(this.own, id);
    return true;
  }

  /** Goes on with what an earlier process has left. */
  resume(): void {
    for (const delivery of this.options.deliveries.readPendingFinalDeliveries(true))
      this.start(delivery, false);
  }

  /** What is on its way arrives; the rest is for the next start. */
  async stop(): Promise<void> {
    this.pendingFinalDeliveryRetryStopRequested = true;
    if (this.pendingFinalDeliveryRequestsActive === 0) this.pendingFinalDeliveryRetryAbort.abort();
    await Promise.all(this.running.values());
  }

  private start(delivery: PendingFinalDelivery, isNew: boolean): void {
    const { id, chatId, threadId } = delivery;
    addRecent(this.own, id);
    // The same reply to the same message is on its way already.
    if (this.running.has(id)) return;
    const lane = `${chatId}|${threadId}`;
    const earlier = this.lanes.get(lane) ?? Promise.resolve();
    const first = earlier.then(() => this.tryOnce(delivery, isNew));
    const settled = first.then(() => {});
    this.lanes.set(lane, settled);
    const work = first
      .then(isDone => (isDone ? undefined : this.keepTrying(delivery)))
      .finally(() => {
        this.running.delete(id);
        if (this.lanes.get(lane) === settled) this.lanes.delete(lane);
      });
    this.running.set(id, work);
  }

  private async keepTrying(delivery: PendingFinalDelivery): Promise<void> {
    const { deliveries, audit, now, log, onSettled } = this.options;
    const { signal } = this.pendingFinalDeliveryRetryAbort;
    for (const waitMs of PUBLISHING_WAITS_MS) {
      await delay(waitMs, signal).promise.catch(() => {});
      if (
        signal.aborted ||
        this.pendingFinalDeliveryRetryStopRequested ||
        (await this.tryOnce(delivery, false))
      )
        return;
      if (now() - Date.parse(delivery.createdAt) > GIVEN_UP_MS) break;
    }
    log(`a comment for ${delivery.chatId} ${delivery.threadId} is given up`);
    audit.recordPublicationAudit(delivery, 'expired', delivery.id);
    if (deliveries.remove(delivery.id)) onSettled(delivery);
  }

  /** Never fails. False when it is to be tried again. */
  private async tryOnce(delivery: PendingFinalDelivery, isNew: boolean): Promise<boolean> {
    const { audit, deliveries, log, onSettled } = this.options;
    const { id, chatId, threadId } = delivery;
    if (this.pendingFinalDeliveryRetryStopRequested) return false;
    try {
      const isPosted = !isNew && audit.hasPostedPublicationAudit(id);
      if (!isPosted) {
        const isThere = !isNew && (await this.isPublished(delivery));
        if (!isThere) await this.post(delivery);
        this.options.onPosted?.(delivery);
        audit.recordPublicationAudit(delivery, 'posted', id);
      }
      // Else it is found in the audit later.
      if (deliveries.remove(id)) onSettled(delivery);
      return true;
    } catch (error) {
      log(`a comment for ${chatId} ${threadId} has to wait: ${getErrorMessage(error)}`);
      return false;
    }
  }

  private async post(delivery: PendingFinalDelivery): Promise<void> {
    const { audit, comments } = this.options;
    const { id, chatId, threadId } = delivery;
    audit.recordPublicationAudit(delivery, 'posting', id);
    const text = makeCommentText(delivery);
    const options = { signal: this.pendingFinalDeliveryRetryAbort.signal, track: this.track };
    try {
      await comments.createIssueComment(chatId, threadId, text, options);
    } catch (error) {
      // GitHub may have stored the comment, and the line broke before it could say so.
      if (!(await this.isPublished(delivery).catch(() => false))) throw error;
    }
  }

  private readonly track = async <Result>(request: () => Promise<Result>): Promise<Result> => {
    this.pendingFinalDeliveryRequestsActive++;
    try {
      return await request();
    } finally {
      this.pendingFinalDeliveryRequestsActive--;
      if (
        this.pendingFinalDeliveryRequestsActive === 0 &&
        this.pendingFinalDeliveryRetryStopRequested
      )
        this.pendingFinalDeliveryRetryAbort.abort();
    }
  };

  private isPublished(delivery: PendingFinalDelivery): Promise<boolean> {
    return this.options.comments.isPublished(delivery, this.pendingFinalDeliveryRetryAbort.signal);
  }
}

const GIVEN_UP_MS = 24 * 60 * 60_000;
