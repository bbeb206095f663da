import { randomUUID } from 'node:crypto';
import type { Writable } from 'node:stream';
import type { TurnEvent } from '@tarn-code/core/engine/client/turnEvents';
import { observeHeadlessToolResultWire } from '@tarn-code/core/sessions/updates/boundaryObservation';
import type { ToolCallRequestInfo, ToolResultDisplay } from '@tarn-code/core/tools/base/toolTypes';
import { writeStdoutLine } from '@tarn-code/core/utils/process/standardStreams';
import type { MessageState } from './assistantMessage.ts';
import { BaseJsonOutputAdapter, type OutputConfig } from './baseJsonOutputAdapter.ts';
import type {
  CLIAssistantMessage,
  CLIMessage,
  ContentBlock,
  ControlMessage,
  StreamEvent,
} from './outputMessages.ts';
import { waitUntilWritten } from './waitUntilWritten.ts';

export interface StreamJsonOutputOptions {
  includePartialMessages?: boolean;
  /** Standard output unless given. Its errors are its owner's business. */
  outputStream?: Writable;
}

/** Writes each message as a line of its own as soon as it is there. */
export class StreamJsonOutputAdapter extends BaseJsonOutputAdapter {
  private readonly includePartialMessages: boolean;
  private readonly outputStream: Writable | undefined;
  /** One answer may be several messages, and is announced only once. */
  private mainTurnMessageStartEmitted = false;
  private lastGoalStateSignature: string | undefined;

  constructor(config: OutputConfig, options: StreamJsonOutputOptions = {}) {
    super(config);
    this.includePartialMessages = options.includePartialMessages ?? false;
    this.outputStream = options.outputStream;
  }

  override waitForOutput(): Promise<void> {
    return waitUntilWritten(this.outputStream);
  }

  override processEvent(event: TurnEvent): void {
    if (event.type === 'goal_state') this.emitGoalState(event.value);
    else if (event.type === 'active_goal') {
      this.emitStreamEventIfEnabled({ type: 'active_goal', active_goal: event.value }, null);
    } else super.processEvent(event);
  }

  override finalizeAssistantMessage(): CLIAssistantMessage {
    const message = super.finalizeAssistantMessage();
    if (this.mainTurnMessageStartEmitted) {
      this.emitStreamEventIfEnabled({ type: 'message_stop' }, null);
    }
    this.mainTurnMessageStartEmitted = false;
    return message;
  }

  /** What has been written can't be taken back, so it is brought to an end instead. */
  override restartAttempt(preserveText: boolean, discarded: readonly ToolCallRequestInfo[]): void {
    if (preserveText && discarded.length === 0) return;
    const { messageStarted, finalized } = this.mainAgentMessageState;
    if (messageStarted && !finalized) this.finalizeAssistantMessage();
    for (const { callId } of discarded) this.emitToolResultText(callId, DISCARDED, true);
    super.restartAttempt(false, discarded);
  }

  override emitToolProgress({ callId }: ToolCallRequestInfo, progress: ToolResultDisplay): void {
    this.emitStreamEventIfEnabled(
      { type: 'tool_progress', tool_use_id: callId, content: progress },
      null,
    );
  }

  protected override emitMessageImpl(message: CLIMessage): void {
    const frame = JSON.stringify(message);
    observeHeadlessToolResultWire([message], frame);
    this.writeFrame(frame);
  }

  protected override emitControlMessageImpl(message: ControlMessage): void {
    this.writeFrame(JSON.stringify(message));
  }

  private writeFrame(frame: string): void {
    if (this.outputStream) this.outputStream.write(`${frame}\n`);
    else writeStdoutLine(frame);
  }

  private emitGoalState(value: unknown): void {
    const signature = JSON.stringify(value);
    if (signature === this.lastGoalStateSignature) return;
    this.lastGoalStateSignature = signature;
    this.emitStreamEvent({ type: 'goal_state', goal_state: value }, null);
  }

  private emitStreamEventIfEnabled(event: StreamEvent, parentToolUseId: string | null): void {
    if (this.includePartialMessages) this.emitStreamEvent(event, parentToolUseId);
  }

  private emitStreamEvent(event: StreamEvent, parentToolUseId: string | null): void {
    this.emitMessageImpl({
      type: 'stream_event',
      uuid: randomUUID(),
      session_id: this.getSessionId(),
      parent_tool_use_id: parentToolUseId,
      event,
    });
  }

  protected override onEnsureMessageStarted(
    { messageId }: MessageState,
    parentToolUseId: string | null,
  ): void {
    if (parentToolUseId !== null || this.mainTurnMessageStartEmitted) return;
    this.mainTurnMessageStartEmitted = true;
    const model = this.config.getModel();
    const message = { id: messageId ?? '', role: 'assistant', model, content: [] } as const;
    this.emitStreamEventIfEnabled(
      { type: 'message_start', message: { ...message, content: [] } },
      null,
    );
  }

  protected override onTextBlockCreated(
    _state: MessageState,
    index: number,
    block: ContentBlock,
    parentToolUseId: string | null,
  ): void {
    this.emitStreamEventIfEnabled(
      { type: 'content_block_start', index, content_block: block },
      parentToolUseId,
    );
  }

  protected override onTextAppended(
    state: MessageState,
    index: number,
    text: string,
    parentToolUseId: string | null,
  ): void {
    const isThinking = state.blocks[index]?.type === 'thinking';
    const delta = isThinking
      ? ({ type: 'thinking_delta', thinking: text } as const)
      : ({ type: 'text_delta', text } as const);
    this.emitStreamEventIfEnabled({ type: 'content_block_delta', index, delta }, parentToolUseId);
  }

  protected override onToolUseBlockCreated(
    state: MessageState,
    index: number,
    block: ContentBlock,
    parentToolUseId: string | null,
  ): void {
    this.onTextBlockCreated(state, index, block, parentToolUseId);
  }

  protected override onToolUseInputSet(
    _state: MessageState,
    index: number,
    input: Record<string, unknown>,
    parentToolUseId: string | null,
  ): void {
    if (!this.includePartialMessages) return;
    const delta = { type: 'input_json_delta', partial_json: JSON.stringify(input) } as const;
    this.emitStreamEvent({ type: 'content_block_delta', index, delta }, parentToolUseId);
  }

  protected override onBlockClosed(
    _state: MessageState,
    index: number,
    parentToolUseId: string | null,
  ): void {
    this.emitStreamEventIfEnabled({ type: 'content_block_stop', index }, parentToolUseId);
  }
}

const DISCARDED =
  'This call was not run: the answer that asked for it was cut off and begins again.';
