import { SESSION_EVENTS } from '../../events/eventTypes.ts';
import { DAEMON_META_KEYS } from '../../protocol/metaKeys.ts';
import type { SessionEntry } from '../sessions/sessionEntries.ts';
import type { MidTurnMessage } from './pendingPrompt.ts';
import { fitsOneMessage, resolveContent } from './promptContent.ts';

/** The agent takes what was typed since the last step. All clients see that it has. */
export async function drainMidTurnMessages(entry: SessionEntry): Promise<object[]> {
  const messages = takeFitting(entry.midTurnMessageQueue);
  if (messages.length === 0) return [];
  const messageIds = messages.map(({ messageId }) => messageId);
  remember(entry.settledMidTurnMessageIds, messageIds);
  const originators = new Set(messages.map(({ originatorClientId }) => originatorClientId));
  const [originatorClientId] = originators.size === 1 ? originators : [];
  entry.events.publish({
    type: SESSION_EVENTS.midTurnMessageInjected,
    data: {
      sessionId: entry.sessionId,
      messages: messages.map(({ text }) => text),
      messageIds,
      items: messages.map(describeMidTurnMessage),
    },
    ...(entry.activePromptId !== undefined && { promptId: entry.activePromptId }),
    ...(originatorClientId !== undefined && { originatorClientId }),
  });
  return Promise.all(
    messages.map(async message => {
      const { blocks, references } = await resolveContent(entry, toContentBlocks(message));
      return {
        content: blocks,
        ...(references && { attachmentReferences: references }),
        ...(message.isByAgent && { _meta: { [DAEMON_META_KEYS.writtenByAgent]: true } }),
      };
    }),
  );
}

/** What one answer to the agent can hold. The others wait for its next step. */
function takeFitting(queue: MidTurnMessage[]): MidTurnMessage[] {
  let count = 0;
  while (count < queue.length) {
    const blocks = queue.slice(0, count + 1).flatMap(toContentBlocks);
    if (count > 0 && !fitsOneMessage(blocks)) break;
    count++;
  }
  return queue.splice(0, count);
}

export function describeMidTurnMessage({ messageId, text, content }: MidTurnMessage) {
  return { messageId, text, ...(content && { content }) };
}

export function toContentBlocks({ text, content = [] }: MidTurnMessage): unknown[] {
  return [...(text ? [{ type: 'text', text }] : []), ...content];
}

/** So that a client that was away can tell what has become of its messages. */
export function remember(ring: string[], messageIds: readonly string[]): void {
  ring.push(...messageIds);
  ring.splice(0, ring.length - MAX_REMEMBERED);
}

const MAX_REMEMBERED = 256;

/** What no step of the last prompt has taken goes on as a prompt of its sender. */
export function takeUndrainedMessages(entry: SessionEntry): UndrainedPrompt[] {
  const messages = entry.midTurnMessageQueue.splice(0);
  remember(
    entry.promotedMidTurnMessageIds,
    messages.map(({ messageId }) => messageId),
  );
  const prompts: UndrainedPrompt[] = [];
  for (const message of messages) {
    const last = prompts.at(-1);
    const { originatorClientId, isByAgent = false } = message;
    const blocks = toContentBlocks(message);
    const isSameSender =
      last?.originatorClientId === originatorClientId && last?.isByAgent === isByAgent;
    if (last && isSameSender && fitsOneMessage([...last.request.prompt, ...blocks])) {
      last.request.prompt.push(...toContentBlocks(beginNewLine(message)));
    } else prompts.push({ request: { prompt: blocks }, originatorClientId, isByAgent });
  }
  return prompts;
}

interface UndrainedPrompt {
  request: { prompt: unknown[] };
  originatorClientId: string | undefined;
  isByAgent: boolean;
}

/** Clients put the texts of one prompt together as they are. */
function beginNewLine(message: MidTurnMessage): MidTurnMessage {
  return message.text ? { ...message, text: `\n${message.text}` } : message;
}
