import { createHash } from 'node:crypto';
import type { SessionTarget } from './sessionTarget.ts';

export const SESSION_SCOPES = ['user', 'thread', 'chat_thread', 'single'] as const;
/** Which messages share one conversation with the agent. */
export type SessionScope = (typeof SESSION_SCOPES)[number];

export function makeRoutingKey(target: SessionTarget, scope: SessionScope): string {
  const { channelName, senderId, chatId, threadId, taskName } = target;
  switch (scope) {
    case 'thread':
      return `${channelName}:${threadId ?? chatId}`;
    case 'chat_thread':
      return `${channelName}:${chatId}${threadId === undefined ? '' : `:${threadId}`}`;
    case 'single':
      return `${channelName}:__single__`;
    default:
      return `${channelName}:${senderId}:${chatId}${taskName === undefined ? '' : `:${taskName}`}`;
  }
}

/**
 * Ids may hold colons: sender "1" in chat "2:3" and sender "1:2" in chat "3" have the same key. The second
 * one gets a key of its own, which is the same each time.
 */
export function makeDistinctRoutingKey(target: SessionTarget, scope: SessionScope): string {
  const identity = JSON.stringify(listCounted(target, scope));
  const hash = createHash('sha256').update(identity).digest('hex').slice(0, 16);
  return `${makeRoutingKey(target, scope)}#${hash}`;
}

/** As far as the scope looks at them. */
export function isSameConversation(
  a: SessionTarget,
  b: SessionTarget,
  scope: SessionScope,
): boolean {
  const [ofA, ofB] = [listCounted(a, scope), listCounted(b, scope)];
  return ofA.every((value, index) => value === ofB[index]);
}

function listCounted(target: SessionTarget, scope: SessionScope): Array<string | undefined> {
  const { channelName, senderId, chatId, threadId, taskName } = target;
  switch (scope) {
    case 'thread':
      return [channelName, threadId ?? chatId];
    case 'chat_thread':
      return [channelName, chatId, threadId];
    case 'single':
      return [channelName];
    default:
      return [channelName, senderId, chatId, taskName];
  }
}
