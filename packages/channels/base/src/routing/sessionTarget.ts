import { isRecord } from '@tarn-code/core/utils/json/isRecord';

/** Where the answers of a session go. */
export interface SessionTarget {
  channelName: string;
  senderId: string;
  chatId: string;
  threadId?: string;
  isGroup?: boolean;
  /** The member's named task. His ordinary conversation has none. */
  taskName?: string;
}

export function isSessionTarget(value: unknown): value is SessionTarget {
  if (!isRecord(value)) return false;
  const { channelName, senderId, chatId, threadId, isGroup, taskName } = value;
  return (
    [channelName, senderId, chatId].every(each => typeof each === 'string') &&
    [threadId, taskName].every(each => each === undefined || typeof each === 'string') &&
    (isGroup === undefined || typeof isGroup === 'boolean')
  );
}
