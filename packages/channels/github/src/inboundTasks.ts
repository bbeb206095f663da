/*
 * Keeps the requests of a channel as one JSON list on the disk, and checks its shape at each
 * reading. No copy stays in memory: lookups read the file again, and changes go through one method
 * that reads, changes, prunes and writes the whole list synchronously. A record begins as
 * "accepted", is moved from state to state by its id, and is removed or, once failed or cancelled,
 * dropped with age. A failed read or write sets a flag that nothing here takes back.
 */
import { randomUUID } from 'node:crypto';
import type { ChannelEnvelope } from '@tarn-code/channel-base/inbound/envelope';
import { readJsonFile } from '@tarn-code/channel-base/state/jsonFile';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { sanitizeLogText } from '@tarn-code/core/utils/text/sanitizeText';
import type { DedupeKeys } from './cursor.ts';
import { writeRecords } from './stateFiles.ts';

const STATES = ['accepted', 'running', 'reply_pending', 'failed', 'cancelled'] as const;
/** "reply_pending": the answer is there, and waits to be published. */
export type InboundTaskState = (typeof STATES)[number];

/** A request that the channel has taken. It stays on the disk until it is answered. */
export interface InboundTaskRecord {
  version: 1;
  id: string;
  createdAt: string;
  updatedAt: string;
  state: InboundTaskState;
  issueNumber: number;
  source: MessageSource;
  envelope?: ChannelEnvelope;
  dedupe: DedupeKeys;
  attempts?: number;
  errorCommentPosted?: boolean;
  error?: string;
}

/** Where a message stands. */
export interface MessageSource {
  chatId: string;
  threadId?: string | undefined;
  messageId?: string | undefined;
}

/**
 * A missing part and an empty one give the same key: a message "5" without a thread in "o/r" gives
 * "o/r||5". Stored and incoming messages are compared by this key.
 */
export function makeSourceKey({ chatId, threadId = '', messageId = '' }: MessageSource): string {
  return `${chatId}|${threadId}|${messageId}`;
}

/** Each failure to read or write the file is thrown, and blocks the channel until somebody has had a look. */
export class InboundTasks {
  readonly path: string;
  inboundPersistenceBlocked = false;
  private readonly log: (text: string) => void;

  constructor(path: string, log: (text: string) => void) {
    this.path = path;
    this.log = log;
  }

  readInboundTasks(): InboundTaskRecord[] {
    try {
      const file = readJsonFile(this.path);
      const stored = file === undefined ? [] : file;
      // One bad record rejects the whole list. If it were skipped instead, the next update would
      // write the list back without it, and the request would be lost.
      if (!Array.isArray(stored) || !stored.every(isInboundTaskRecord)) {
        throw new Error('invalid GitHub inbound task state');
      }
      return stored;
    } catch (error) {
      this.inboundPersistenceBlocked = true;
      const reason = sanitizeLogText(getErrorMessage(error), 200);
      this.log(`failed to read GitHub inbound tasks: ${reason}`);
      throw new Error(`The requests of this channel can't be read: ${reason} (${this.path})`);
    }
  }

  updateInboundTasks(change: (tasks: InboundTaskRecord[]) => InboundTaskRecord[]): void {
    const oldest = Date.now() - KEPT_MS;
    // Open requests stay however old they are. A failed or cancelled one goes seven days after its
    // last change, and also when its `updatedAt` is no readable time, since a comparison with NaN
    // is false.
    const isKept = ({ state, updatedAt }: InboundTaskRecord) =>
      (state !== 'failed' && state !== 'cancelled') || Date.parse(updatedAt) > oldest;
    // Pruning comes after the change, so a task that has just moved to "failed" is judged by its
    // new time and stays.
    const tasks = change(this.readInboundTasks()).filter(isKept);
    try {
      writeRecords(this.path, tasks);
    } catch (error) {
      this.inboundPersistenceBlocked = true;
      const reason = getErrorMessage(error);
      throw new Error(`The requests of this channel can't be kept: ${reason} (${this.path})`);
    }
  }

  /** The task of a message: the one it has already, or a new one. */
  claimInboundTask(
    envelope: ChannelEnvelope,
    issueNumber: number,
    dedupe: DedupeKeys,
  ): InboundTaskRecord {
    // The state doesn't matter here: a message whose task has failed gets that same task back
    // until it is pruned, and the `dedupe` given now is ignored.
    const found = this.find(envelope);
    if (found) return found;
    const { chatId, threadId, messageId } = envelope;
    const now = new Date().toISOString();
    const task: InboundTaskRecord = {
      version: 1,
      id: randomUUID(),
      createdAt: now,
      updatedAt: now,
      state: 'accepted',
      issueNumber,
      source: { chatId, threadId, messageId },
      envelope,
      dedupe,
      attempts: 0,
    };
    // If this throws, the caller gets no task, so nobody works on a request that isn't stored.
    this.updateInboundTasks(tasks => [...tasks, task]);
    return task;
  }

  find(source: MessageSource): InboundTaskRecord | undefined {
    const key = makeSourceKey(source);
    return this.readInboundTasks().find(task => makeSourceKey(task.source) === key);
  }

  /**
   * `state` and `updatedAt` are spread last, so a patch can't override them. An id that isn't in
   * the list changes no task and raises no error, but the file is written all the same.
   */
  move(id: string, state: InboundTaskState, patch: Partial<InboundTaskRecord> = {}): void {
    const updatedAt = new Date().toISOString();
    this.updateInboundTasks(tasks =>
      tasks.map(task => (task.id === id ? { ...task, ...patch, state, updatedAt } : task)),
    );
  }

  remove(id: string): void {
    this.updateInboundTasks(tasks => tasks.filter(task => task.id !== id));
  }
}

/**
 * Unknown members are let through, and `dedupe` may have any keys as long as each holds a list of
 * strings. Times are checked as strings only, not as dates.
 */
export function isInboundTaskRecord(value: unknown): value is InboundTaskRecord {
  if (!isRecord(value) || !isRecord(value['source']) || !isRecord(value['dedupe'])) return false;
  const { version, id, createdAt, updatedAt, state, issueNumber, source, dedupe } = value;
  const { envelope, attempts, errorCommentPosted, error } = value;
  const isAttempts = Number.isSafeInteger(attempts) && Number(attempts) >= 0;
  return (
    version === 1 &&
    [id, createdAt, updatedAt, source['chatId']].every(isText) &&
    [source['threadId'], source['messageId'], error].every(isOptionalText) &&
    STATES.some(each => each === state) &&
    Number.isSafeInteger(issueNumber) &&
    Object.values(dedupe).every(keys => Array.isArray(keys) && keys.every(isText)) &&
    (envelope === undefined || isEnvelope(envelope)) &&
    (attempts === undefined || isAttempts) &&
    ['boolean', 'undefined'].includes(typeof errorCommentPosted)
  );
}

function isEnvelope(value: unknown): boolean {
  if (!isRecord(value)) return false;
  // Only the text members are checked. The flags of an envelope, such as `isMentioned`, are taken
  // as they were stored.
  const { channelName, senderId, chatId, text, threadId, messageId } = value;
  return (
    [channelName, senderId, chatId, text].every(isText) &&
    [threadId, messageId].every(isOptionalText)
  );
}

function isText(value: unknown): value is string {
  return typeof value === 'string';
}

function isOptionalText(value: unknown): boolean {
  return value === undefined || typeof value === 'string';
}

/** "failed" and "cancelled" ones. */
const KEPT_MS = 7 * 24 * 60 * 60_000;
