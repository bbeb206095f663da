import type { SessionValues } from '../config/values.ts';

/**
 * Whether the session answers the members of a chat. They are not the owner of this machine: his settings,
 * his memories and the files around the project are none of theirs.
 */
export function worksForChat(config: Pick<SessionValues, 'getSessionSourceType'>): boolean {
  return config.getSessionSourceType() === CHAT_SOURCE_TYPE;
}

/** By it a client says for whom it begins a session. */
export const CHAT_SOURCE_TYPE = 'channel';
