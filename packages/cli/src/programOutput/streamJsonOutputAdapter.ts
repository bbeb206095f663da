/*
 * Turns the events of a run into lines of JSON, written at once to the given stream or to standard
 * output. Whole messages and control messages are written in either mode, while most partial
 * events pass through `emitGrowth`, which is set only when partial messages are wanted. Because
 * written lines are final, the class remembers whether the current answer has been announced and
 * closes it before another attempt begins.
 */
import { randomUUID } from 'node:crypto';
import type { Writable } from 'node:stream';
import type { TurnEvent } from '@tarn-code/core/engine/client/turnEvents';
import { observeHeadlessToolResultWire } from '@tarn-code/core/sessions/updates/boundaryObservation';
import type { ToolCallRequestInfo, ToolResultDisplay } from '@tarn-code/core/tools/base/toolTypes';
import { writeStdoutLine } from '@tarn-code/core/utils/process/standardStreams';
import type { OutputConfig } from './assistantMessage.ts';
import { BaseJsonOutputAdapter } from './baseJsonOutputAdapter.ts';
import type { CLIMessage, ControlMessage, StreamEvent } from './outputMessages.ts';
import { waitUntilWritten } from './waitUntilWritten.ts';

export interface StreamJsonOutputOptions {
  includePartialMessages?: boolean;
  /** Standard output unless given. Its errors are its owner's business. */
  outputStream?: Writable;
}

/** Writes each message as a line of its own as soon as it is there. */
export class StreamJsonOutputAdapter extends BaseJsonOutputAdapter {
  private readonly outputStream: Writable | undefined;
  private isAnswerAnnounced = false;
  private lastGoalStateSignature: string | undefined;

  constructor(config: OutputConfig, options: StreamJsonOutputOptions = {}) {
    super(config);
    this.outputStream = options.outputStream;
    // Left unset, `emitGrowth` turns its optional calls below into nothing. The arrow function is
    // a field, so it exists by now: fields are set right after `super` returns.
    if (options.includePartialMessages) this.emitGrowth = this.emitUnfinished;
  }

  override waitForOutput(): Promise<void> {
    return waitUntilWritten(this.outputStream);
  }

  override processEvent(event: TurnEvent): void {
    if (event.type === 'goal_state') this.emitGoalState(event.value);
    else if (event.type === 'active_goal') {
      this.emitGrowth?.({ type: 'active_goal', active_goal: event.value }, null);
    } else super.processEvent(event);
  }

  override finalizeAssistantMessage(): void {
    super.finalizeAssistantMessage();
    // The base class goes first, so that the last blocks are out before `message_stop`. Clearing
    // the flag makes a second call silent and lets the next answer be announced.
    if (this.isAnswerAnnounced) this.emitGrowth?.({ type: 'message_stop' }, null);
    this.isAnswerAnnounced = false;
  }

  /** What has been written can't be taken back, so it is brought to an end instead. */
  override restartAttempt(preserveText: boolean, discarded: readonly ToolCallRequestInfo[]): void {
    // Nothing has to be taken back here, so the open answer goes on growing.
    if (preserveText && discarded.length === 0) return;
    if (this.mainAgent.isOpen) this.finalizeAssistantMessage();
    // The results come after the answer is closed, so the message that asked for a call stands
    // before its result.
    for (const { callId } of discarded) this.emitToolResultText(callId, DISCARDED, true);
    super.restartAttempt(false, discarded);
  }

  override emitToolProgress({ callId }: ToolCallRequestInfo, progress: ToolResultDisplay): void {
    this.emitGrowth?.({ type: 'tool_progress', tool_use_id: callId, content: progress }, null);
  }

  override emitMessage(message: CLIMessage): void {
    const frame = JSON.stringify(message);
    observeHeadlessToolResultWire([message], frame);
    this.writeFrame(frame);
  }

  protected override emitControlMessage(message: ControlMessage): void {
    this.writeFrame(JSON.stringify(message));
  }

  private writeFrame(frame: string): void {
    if (this.outputStream) this.outputStream.write(`${frame}\n`);
    else writeStdoutLine(frame);
  }

  private emitGoalState(value: unknown): void {
    // Goals are compared by their JSON text, so a new object with equal content is not written
    // again, while a changed order of keys counts as a change.
    const signature = JSON.stringify(value);
    if (signature === this.lastGoalStateSignature) return;
    this.lastGoalStateSignature = signature;
    this.emitStreamEvent({ type: 'goal_state', goal_state: value }, null);
  }

  /** One answer may be several messages, and is announced only once. */
  private readonly emitUnfinished = (event: StreamEvent, parentToolUseId: string | null): void => {
    // The start of a subagent's message is dropped, since the announcement and its `message_stop`
    // belong to the main agent; its other events pass with their parent id.
    if (event.type === 'message_start') {
      if (parentToolUseId !== null || this.isAnswerAnnounced) return;
      this.isAnswerAnnounced = true;
    }
    this.emitStreamEvent(event, parentToolUseId);
  };

  private emitStreamEvent(event: StreamEvent, parentToolUseId: string | null): void {
    this.emitMessage({
      type: 'stream_event',
      uuid: randomUUID(),
      session_id: this.getSessionId(),
      parent_tool_use_id: parentToolUseId,
      event,
    });
  }
}

const DISCARDED =
  'This call was not run: the answer that asked for it was cut off and begins again.';
