/*
 * Keeps each answer in the saved cursor until its last part is sent or the tries are used up. The
 * text is split once, and the parts that are left are the record of progress: a later try, also by
 * a later service, goes on with the first of them. Publishing and retrying share one sending
 * method, and a set in memory keeps a retry away from a delivery that is still being sent.
 */
import { PUBLISHING_WAITS_MS } from '@tarn-code/channel-base/oneAnswerChannel';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { Delivery, SkivState } from './channelCursor.ts';
import type { QuotedMessage } from './client/commandWords.ts';
import { findPlace, type ReplyRouting, toParts } from './replyRouting.ts';

export interface Answer {
  chatId: string;
  threadId: string | undefined;
  text: string;
  quoted: QuotedMessage | undefined;
}

/** Answers are written down before they go out, and are forgotten when they have arrived. */
export class Deliveries {
  private readonly state: SkivState;
  private readonly routing: ReplyRouting;
  private readonly log: (text: string) => void;
  private readonly underWay = new Set<Delivery>();

  constructor(state: SkivState, routing: ReplyRouting, log: (text: string) => void) {
    this.state = state;
    this.routing = routing;
    this.log = log;
  }

  /**
   * Returns when the answer has arrived, or has to be tried again later. Never fails. What `settle` changes in the
   * cursor is never on the disk without the answer.
   */
  async publish(
    { chatId, threadId, text, quoted }: Answer,
    settle: () => void = () => {},
  ): Promise<void> {
    const delivery: Delivery = {
      chatId,
      ...(threadId !== undefined && { threadId }),
      ...(quoted && { quoted }),
      parts: toParts(text),
      attempts: 0,
      nextAt: 0,
    };
    // Added before `settle` runs, so that even a save made inside `settle` would hold the answer.
    this.state.cursor.deliveries.push(delivery);
    settle();
    this.state.saveOrLog();
    await this.deliver(delivery);
  }

  /**
   * No timer is set here: waits only end because the caller calls this repeatedly. A `nextAt` of
   * 0, as in a delivery cut short by a stop, is due at once.
   */
  async retry(): Promise<void> {
    // A copy, because `deliver` takes finished entries out of the list during the loop.
    for (const delivery of [...this.state.cursor.deliveries]) {
      if (delivery.nextAt <= Date.now() && !this.underWay.has(delivery))
        await this.deliver(delivery);
    }
  }

  private async deliver(delivery: Delivery): Promise<void> {
    const { chatId, threadId, quoted, parts } = delivery;
    this.underWay.add(delivery);
    try {
      const place = findPlace(chatId, threadId);
      for (let part = parts[0]; part; part = parts[0]) {
        await this.routing.send(place, part, quoted);
        // Dropped only after it was sent. A stop between the two sends the part again, rather than
        // losing it.
        parts.shift();
        // After the last part there is no save here: the removal below is saved at the end, in one
        // write.
        if (parts.length > 0) this.state.saveOrLog();
      }
      this.remove(delivery);
    } catch (error) {
      // Counts the failures of the whole answer, and a part that got through doesn't reset it.
      // Past the end of the list there is no wait, and the answer is given up.
      const waitMs = PUBLISHING_WAITS_MS[delivery.attempts++];
      const next =
        waitMs === undefined ? 'is given up' : `is tried again in ${waitMs / 60_000} min`;
      this.log(`an answer ${next}: ${getErrorMessage(error)}`);
      if (waitMs === undefined) this.remove(delivery);
      else delivery.nextAt = Date.now() + waitMs;
    } finally {
      this.underWay.delete(delivery);
    }
    this.state.saveOrLog();
  }

  private remove(delivery: Delivery): void {
    const { deliveries } = this.state.cursor;
    const index = deliveries.indexOf(delivery);
    // Without the check, an index of -1 would make `splice` remove the last delivery, which is
    // another one.
    if (index >= 0) deliveries.splice(index, 1);
  }
}
