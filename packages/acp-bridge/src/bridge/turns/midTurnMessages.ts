import { randomUUID } from 'node:crypto';
import { type BridgeState, type ClientContext, requireSession } from '../bridgeState.ts';
import type { SessionEntry } from '../sessions/sessionEntries.ts';
import { describeMidTurnMessage } from './midTurnQueue.ts';
import { assertContent } from './promptContent.ts';
import { promoteMidTurnMessages } from './prompts.ts';

export interface MidTurnInput {
  text: string;
  /** By it, a client that asks again after a lost answer is recognised. */
  messageId?: string | undefined;
  content?: unknown[] | undefined;
  /** A model has written it in the place of the user. */
  isByAgent?: boolean;
}

/** From here on the bridge sees to it that the agent gets the message: in this turn, or as the next prompt. */
export function enqueueMidTurnMessage(
  state: BridgeState,
  sessionId: string,
  { text, messageId = randomUUID(), content, isByAgent }: MidTurnInput,
  context: ClientContext = {},
): { accepted: true; messageId: string; queued: boolean } {
  const { entry, clientId } = requireSession(state, sessionId, context);
  assertContent(entry, content ?? []);
  if (!isKnown(entry, messageId)) {
    entry.midTurnMessageQueue.push({
      messageId,
      text,
      ...(content && { content }),
      ...(isByAgent && { isByAgent }),
      ...(clientId !== undefined && { originatorClientId: clientId }),
    });
    // Nothing runs that could take it.
    if (entry.pendingPromptCount === 0) promoteMidTurnMessages(state, entry);
  }
  const queued = entry.midTurnMessageQueue.some(message => message.messageId === messageId);
  return { accepted: true, messageId, queued };
}

export function getMidTurnMessages(
  state: BridgeState,
  sessionId: string,
  context: ClientContext = {},
) {
  const { entry } = requireSession(state, sessionId, context);
  return {
    messages: entry.midTurnMessageQueue
      .filter(({ originatorClientId }) => originatorClientId !== undefined)
      .map(describeMidTurnMessage),
    settledMessageIds: [...entry.settledMidTurnMessageIds],
    promotedMessageIds: [...entry.promotedMidTurnMessageIds],
  };
}

export function removeMidTurnMessage(
  state: BridgeState,
  sessionId: string,
  messageId: string,
  context: ClientContext = {},
): { removed: boolean } {
  const { entry } = requireSession(state, sessionId, context);
  const index = entry.midTurnMessageQueue.findIndex(message => message.messageId === messageId);
  if (index >= 0) entry.midTurnMessageQueue.splice(index, 1);
  return { removed: index >= 0 };
}

function isKnown(entry: SessionEntry, messageId: string): boolean {
  return (
    entry.midTurnMessageQueue.some(message => message.messageId === messageId) ||
    entry.settledMidTurnMessageIds.includes(messageId) ||
    entry.promotedMidTurnMessageIds.includes(messageId)
  );
}
