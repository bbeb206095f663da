import { observeHeadlessToolResultWire } from '@tarn-code/core/sessions/updates/boundaryObservation';
import type { ToolCallRequestInfo } from '@tarn-code/core/tools/base/toolTypes';
import { writeStdoutLine } from '@tarn-code/core/utils/process/standardStreams';
import { BaseJsonOutputAdapter, type ResultOptions } from './baseJsonOutputAdapter.ts';
import type { CLIMessage } from './outputMessages.ts';
import { waitUntilWritten } from './waitUntilWritten.ts';

/** Collects the messages of a run and writes them as one array when the result is there. */
export class JsonOutputAdapter extends BaseJsonOutputAdapter {
  private messages: CLIMessage[] = [];
  /** Where the model's current answer begins. */
  private attemptStart = 0;

  override waitForOutput(): Promise<void> {
    return waitUntilWritten();
  }

  override startAssistantMessage(): void {
    super.startAssistantMessage();
    this.attemptStart = this.messages.length;
  }

  /** Nobody has read it yet, so a discarded answer leaves no trace. */
  override restartAttempt(preserveText: boolean, discarded: readonly ToolCallRequestInfo[]): void {
    const ids = new Set(discarded.map(({ callId }) => callId));
    const attempt = this.messages.splice(this.attemptStart);
    this.messages.push(...attempt.filter(message => !isDiscarded(message, preserveText, ids)));
    super.restartAttempt(preserveText, discarded);
  }

  override emitResult(options: ResultOptions): void {
    super.emitResult(options);
    const { messages } = this;
    this.messages = [];
    this.attemptStart = 0;
    const document = JSON.stringify(messages);
    observeHeadlessToolResultWire(messages, document);
    writeStdoutLine(document);
  }

  /** The result of its call says that it has failed, so the only `result` of the document is that of the run. */
  override emitSubagentErrorResult(
    _message: string,
    _numTurns: number,
    parentToolUseId: string,
  ): void {
    this.finalizeSubagentAssistantMessage(parentToolUseId);
  }

  override emitMessage(message: CLIMessage): void {
    this.messages.push(message);
  }

  /** Nobody could answer while the run goes on. */
  protected override emitControlMessage(): void {}
}

function isDiscarded(
  message: CLIMessage,
  preserveText: boolean,
  ids: ReadonlySet<string>,
): boolean {
  if (message.type !== 'assistant' || message.parent_tool_use_id !== null) return false;
  if (!preserveText) return true;
  return message.message.content.some(block => block.type === 'tool_use' && ids.has(block.id));
}
