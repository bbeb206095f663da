import { randomUUID } from 'node:crypto';
import type { Config } from '@tarn-code/core/config/config';
import type { ToolCallRequestInfo } from '@tarn-code/core/tools/base/toolTypes';
import { createUsage } from './contentBlocks.ts';
import type { CLIAssistantMessage, ContentBlock, Usage } from './outputMessages.ts';

/** One assistant message while it is put together. */
export interface MessageState {
  messageId: string | null;
  blocks: ContentBlock[];
  /** Indexes of blocks to which something may still be added. */
  openBlocks: Set<number>;
  /** A message holds blocks of one kind only. */
  currentBlockType: ContentBlock['type'] | null;
  messageStarted: boolean;
  finalized: boolean;
  usage: Usage;
}

export function createMessageState(): MessageState {
  return {
    messageId: null,
    blocks: [],
    openBlocks: new Set(),
    currentBlockType: null,
    messageStarted: false,
    finalized: false,
    usage: createUsage(),
  };
}

export function startMessage(state: MessageState): void {
  Object.assign(state, createMessageState(), { messageId: randomUUID() });
}

/** Takes calls out as if they had never come. */
export function removeCalls(state: MessageState, calls: readonly ToolCallRequestInfo[]): void {
  const ids = new Set(calls.map(({ callId }) => callId));
  const kept = [...state.blocks.entries()].filter(
    ([, block]) => block.type !== 'tool_use' || !ids.has(block.id),
  );
  if (kept.length === state.blocks.length) return;
  state.blocks = kept.map(([, block]) => block);
  state.openBlocks = new Set(
    kept.flatMap(([index], position) => (state.openBlocks.has(index) ? position : [])),
  );
  state.currentBlockType = state.blocks.at(-1)?.type ?? null;
  state.messageStarted = state.blocks.length > 0;
}

export function buildAssistantMessage(
  state: MessageState,
  config: Pick<Config, 'getSessionId' | 'getModel'>,
  parentToolUseId: string | null,
): CLIAssistantMessage {
  const { messageId, blocks, usage } = state;
  if (messageId === null) throw new Error('Message not started');
  const kinds = new Set(blocks.map(({ type }) => type));
  if (kinds.size > 1) {
    throw new Error(
      `Assistant message must contain only one type of ContentBlock, found: ${[...kinds].join(', ')}`,
    );
  }
  return {
    type: 'assistant',
    uuid: messageId,
    session_id: config.getSessionId(),
    parent_tool_use_id: parentToolUseId,
    message: {
      id: messageId,
      type: 'message',
      role: 'assistant',
      model: config.getModel(),
      content: blocks,
      stop_reason: kinds.has('tool_use') ? 'tool_use' : null,
      usage,
    },
  };
}
