/*
 * Gathers the pieces of an agent's answer into assistant messages and, where the output has
 * emitGrowth, tells of each step as a stream event. Text, thoughts and calls all pass through
 * openFor, which finishes the message at hand when the kind changes. finalize hands the built
 * message to the output but doesn't begin another. A caller that goes on with the same kind must
 * call start first, or the addition lands in a message that is not written again.
 */
import { randomUUID } from 'node:crypto';
import type { Config } from '@tarn-code/core/config/config';
import type { ThoughtSummary } from '@tarn-code/core/engine/client/turnEvents';
import type { ToolCallRequestInfo } from '@tarn-code/core/tools/base/toolTypes';
import { createUsage } from './contentBlocks.ts';
import type {
  BlockDelta,
  CLIAssistantMessage,
  ContentBlock,
  StreamEvent,
  Usage,
} from './outputMessages.ts';

/** What an adapter reads of the session. */
export type OutputConfig = Pick<Config, 'getSessionId' | 'getModel'>;

export interface MessageOutput {
  emitMessage(message: CLIAssistantMessage): void;
  /** There for formats that also tell of unfinished messages. */
  readonly emitGrowth: ((event: StreamEvent, parentToolUseId: string | null) => void) | undefined;
}

/** Puts the messages of one agent together. What is of another kind begins a new message. */
export class AssistantMessageWriter {
  private readonly config: OutputConfig;
  private readonly output: MessageOutput;
  /** The call that has started the agent. */
  private readonly parentToolUseId: string | null;
  private message = createMessageState();

  constructor(config: OutputConfig, output: MessageOutput, parentToolUseId: string | null = null) {
    this.config = config;
    this.output = output;
    this.parentToolUseId = parentToolUseId;
  }

  /** Something of the message is there, and more may follow. */
  get isOpen(): boolean {
    return this.message.blocks.length > 0 && !this.message.isFinal;
  }

  start(): void {
    // Whatever was not finalized is dropped without being written. The new message has its own id
    // and zero counts.
    this.message = createMessageState();
  }

  /**
   * Applies to the message at hand only, so it has to come before finalize. A message that a
   * change of kind has already ended keeps the counts it had.
   */
  setUsage(usage: Usage): void {
    this.message.usage = usage;
  }

  appendText(text: string): void {
    // An empty text must not open a message or end one of another kind.
    if (text) this.appendProse({ type: 'text', text: '' }, { type: 'text_delta', text });
  }

  appendThought({ subject, description }: ThoughtSummary): void {
    // Subject Plan and description Read files give **Plan**, a line break and Read files. If one
    // is missing, no empty line remains.
    const thinking = [subject && `**${subject}**`, description].filter(Boolean).join('\n');
    if (!thinking) return;
    this.appendProse({ type: 'thinking', thinking: '' }, { type: 'thinking_delta', thinking });
  }

  /** It comes as a whole. */
  appendToolUse({ callId: id, name, args: input = {} }: ToolUse): void {
    const blocks = this.openFor('tool_use');
    // push returns the new length, so the first call gets index 0 and the second index 1.
    const index = blocks.push({ type: 'tool_use', id, name, input }) - 1;
    if (!this.output.emitGrowth) return;
    const delta = { type: 'input_json_delta', partial_json: JSON.stringify(input) } as const;
    // The start event shows an empty input, since the delta that follows carries all of it as
    // JSON.
    const block = { type: 'tool_use', id, name, input: {} } as const;
    this.tell({ type: 'content_block_start', index, content_block: block });
    this.tell({ type: 'content_block_delta', index, delta });
    this.tell({ type: 'content_block_stop', index });
  }

  /** Takes calls out as if they had never come. */
  removeCalls(calls: readonly ToolCallRequestInfo[]): void {
    const ids = new Set(calls.map(({ callId }) => callId));
    const { message } = this;
    // If no block is left, the message is no longer open and finalize writes nothing. Stream
    // events already sent are not taken back.
    message.blocks = message.blocks.filter(
      block => block.type !== 'tool_use' || !ids.has(block.id),
    );
  }

  /** Writes the message, if there is anything in it. Once is enough. */
  finalize(): void {
    // isOpen is a getter, so it must be read before isFinal is set; afterwards it would be false
    // and nothing would be written.
    const { isOpen, message } = this;
    message.isFinal = true;
    if (!isOpen) return;
    // A text or thought stays open until here, while appendToolUse has already stopped the block
    // of each call.
    if (message.blocks[0]?.type !== 'tool_use') this.tell({ type: 'content_block_stop', index: 0 });
    this.output.emitMessage(this.build());
  }

  private appendProse(
    empty: Extract<ContentBlock, { type: 'text' | 'thinking' }>,
    delta: Exclude<BlockDelta, { type: 'input_json_delta' }>,
  ): void {
    // Hel and then lo become one block with Hello, told as one start and two deltas.
    const blocks = this.openFor(empty.type);
    if (blocks.length === 0) {
      blocks.push(empty);
      // The event gets a copy, because the pushed block itself grows with each delta.
      this.tell({ type: 'content_block_start', index: 0, content_block: { ...empty } });
    }
    const [block] = blocks;
    if (block?.type === 'text' && delta.type === 'text_delta') block.text += delta.text;
    if (block?.type === 'thinking' && delta.type === 'thinking_delta') {
      block.thinking += delta.thinking;
    }
    this.tell({ type: 'content_block_delta', index: 0, delta });
  }

  /** Gives the blocks of a message that has room for this kind. */
  private openFor(type: ContentBlock['type']): ContentBlock[] {
    // Looking at the first block is enough, as a message never mixes kinds.
    const [first] = this.message.blocks;
    if (first && first.type !== type) {
      this.finalize();
      this.start();
    }
    const { id, blocks } = this.message;
    // message_start has to go out before the caller adds its first block and tells of it.
    if (blocks.length === 0) {
      const model = this.config.getModel();
      this.tell({ type: 'message_start', message: { id, role: 'assistant', model, content: [] } });
    }
    return blocks;
  }

  private tell(event: StreamEvent): void {
    this.output.emitGrowth?.(event, this.parentToolUseId);
  }

  /**
   * The id serves as uuid and as message id, and is the one that message_start has told. The
   * content is the live array, not a copy.
   */
  private build(): CLIAssistantMessage {
    const { id, blocks, usage } = this.message;
    return {
      type: 'assistant',
      uuid: id,
      session_id: this.config.getSessionId(),
      parent_tool_use_id: this.parentToolUseId,
      message: {
        id,
        type: 'message',
        role: 'assistant',
        model: this.config.getModel(),
        content: blocks,
        stop_reason: blocks[0]?.type === 'tool_use' ? 'tool_use' : null,
        usage,
      },
    };
  }
}

export interface ToolUse {
  callId: string;
  name: string;
  args?: Record<string, unknown>;
}

interface MessageState {
  readonly id: string;
  /** One text, one thought, or any number of calls. */
  blocks: ContentBlock[];
  usage: Usage;
  isFinal: boolean;
}

/**
 * Zero counts from the start mean that a message finalized without setUsage still has a usage.
 */
function createMessageState(): MessageState {
  return { id: randomUUID(), blocks: [], usage: createUsage(), isFinal: false };
}
