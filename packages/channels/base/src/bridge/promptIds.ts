import { randomUUID } from 'node:crypto';

/**
 * The owner of a session may use it as well. An agent can ask about its work long after the prompt has ended,
 * and the process that has sent that prompt, so the id itself tells that it came from a chat.
 */
export function createChatPromptId(): string {
  return `${PREFIX}${randomUUID()}`;
}

export function isChatPromptId(promptId: string): boolean {
  return promptId.startsWith(PREFIX);
}

const PREFIX = 'chat-';
