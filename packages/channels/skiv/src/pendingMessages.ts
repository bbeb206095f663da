/*
 * Wraps the cursor's array of unanswered messages and lets callers wait while it is full. The
 * array is changed in place, so that whoever saves the cursor sees each change. Adding does not
 * check the limit: keeping to it depends on awaiting waitForRoom first.
 */
import { createDeferred, type Deferred } from '@tarn-code/core/utils/async/deferred';
import { waitForAbortable } from '@tarn-code/core/utils/async/waitForAbortable';
import { messageKey, type PendingSkivMessage } from './channelCursor.ts';

/** Messages that are not answered yet. The list is that of the cursor, and saved with it. */
export class PendingMessages {
  private readonly list: PendingSkivMessage[];
  private room: Deferred<void> | undefined;

  constructor(list: PendingSkivMessage[]) {
    this.list = list;
  }

  get isFull(): boolean {
    return this.list.length >= MAX_PENDING_MESSAGES;
  }

  getAll(): readonly PendingSkivMessage[] {
    // A copy, so that a caller can remove messages while it walks through them.
    return [...this.list];
  }

  find(key: string): PendingSkivMessage | undefined {
    return this.list.find(({ message }) => messageKey(message) === key);
  }

  add(pending: PendingSkivMessage): void {
    this.list.push(pending);
  }

  /** Fails when the signal ends it. */
  async waitForRoom(signal: AbortSignal): Promise<void> {
    // Checked again after each wake-up, because one removal wakes all who wait, and the list may
    // have started above the limit: from 501 entries it takes two removals.
    while (this.isFull) {
      this.room ??= createDeferred();
      await waitForAbortable(this.room.promise, signal);
    }
  }

  remove(key: string): void {
    const index = this.list.findIndex(({ message }) => messageKey(message) === key);
    if (index < 0) return;
    this.list.splice(index, 1);
    this.room?.resolve();
    this.room = undefined;
  }

  removeOldest(): void {
    this.list.shift();
  }
}

const MAX_PENDING_MESSAGES = 500;
