/*
 * Keeps replies that wait for publication as a list in one JSON file. Each operation reads the
 * file anew and no copy stays in memory, so a restarted process finds the same list. A reply
 * enters with an id derived from its content, and leaves when that id is removed. Both changes
 * write the whole list again.
 */
import { createHash, randomUUID } from 'node:crypto';
import { readJsonFile } from '@tarn-code/channel-base/state/jsonFile';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { sanitizeLogText } from '@tarn-code/core/utils/text/sanitizeText';
import { writeRecords } from './stateFiles.ts';

/** A comment that is to be published. */
export interface PendingFinalDelivery {
  /** The comment carries it, so it can be recognised. */
  id: string;
  /** By GitHub's clock. */
  createdAt: string;
  chatId: string;
  threadId: string;
  fullText: string;
  sessionId: string;
  /** The message that is answered. */
  sourceMessageId?: string;
  /** Who has written that. */
  actor?: string;
  triggerKind?: string;
  sourceLabel?: string;
}

export type Reply = Omit<PendingFinalDelivery, 'id' | 'createdAt'>;

/** They outlive the process. */
export class PendingDeliveries {
  private readonly path: string;
  private readonly log: (text: string) => void;

  constructor(path: string, log: (text: string) => void) {
    this.path = path;
    this.log = log;
  }

  /** The same reply again takes the place of the earlier one. */
  enqueuePendingFinalDelivery(reply: Reply, now: number): PendingFinalDelivery {
    // Without a source message a random value makes the id unique, so two such replies with equal
    // text are both kept. The stored record gets no sourceMessageId from this.
    const { chatId, threadId, sessionId, sourceMessageId = randomUUID(), fullText } = reply;
    const parts = [chatId, threadId, sessionId, sourceMessageId, hashText(fullText)];
    // JSON keeps the borders between the parts: "a", "bc" and "ab", "c" give different ids, which
    // plain joining would not.
    const id = hashText(JSON.stringify(parts));
    const delivery = { id, createdAt: new Date(now).toISOString(), ...reply };
    // The strict read throws before anything is written, so an unreadable file is not replaced by
    // a list with just this reply.
    writeRecords(this.path, [
      ...this.readPendingFinalDeliveries(true).filter(each => each.id !== id),
      delivery,
    ]);
    return delivery;
  }

  /** With `strict` a file that can't be read is an error. */
  readPendingFinalDeliveries(strict = false): PendingFinalDelivery[] {
    try {
      const stored = readJsonFile(this.path);
      return Array.isArray(stored) ? stored.filter(isPendingFinalDelivery) : [];
    } catch (error) {
      const reason = this.report('read', error);
      if (!strict) return [];
      throw new Error(
        `Unpublished answers of this channel can't be read: ${reason} (${this.path})`,
      );
    }
  }

  /**
   * False means the file couldn't be read or written, and the delivery may still be in it. An id
   * that isn't there gives true.
   */
  remove(id: string): boolean {
    try {
      writeRecords(
        this.path,
        this.readPendingFinalDeliveries(true).filter(delivery => delivery.id !== id),
      );
      return true;
    } catch (error) {
      this.report('update', error);
      return false;
    }
  }

  private report(what: string, error: unknown): string {
    const reason = sanitizeLogText(getErrorMessage(error), 200);
    this.log(`failed to ${what} pending GitHub deliveries: ${reason}`);
    return reason;
  }
}

export function isPendingFinalDelivery(value: unknown): value is PendingFinalDelivery {
  if (!isRecord(value)) return false;
  const { id, createdAt, chatId, threadId, fullText, sessionId, sourceLabel } = value;
  return (
    [id, createdAt, chatId, threadId, fullText, sessionId].every(
      each => typeof each === 'string',
    ) &&
    (sourceLabel === undefined || isPersistedSourceLabel(sourceLabel))
  );
}

/** Such as "[Ann · deploy]". */
export function isPersistedSourceLabel(value: unknown): boolean {
  // The length includes both brackets, so "[a]" is the shortest label and "[]" fails.
  const isLabel = typeof value === 'string' && value.length >= 3 && value.length <= 256;
  return isLabel && /^\[[^\x00-\x1f\x7f]*\]$/.test(value);
}

/**
 * Gives 64 lowercase hex digits. Another algorithm would give a repeated reply a new id, which no
 * longer matches the stored one.
 */
export function hashText(text: string): string {
  return createHash('sha256').update(text).digest('hex');
}
