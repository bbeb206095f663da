/*
 * Translates turn events, tool results, permission questions and the outcome of a run into output
 * messages, which subclasses write through emitMessage and emitControlMessage. Assistant content
 * goes through one writer for the main agent and one for each subagent, and all of them have this
 * adapter as their output. The other messages are built here and written at once, so a caller must
 * finalize open assistant content first if it is to stand before them. Permission denials collect
 * until emitResult puts them into the result and begins a new list.
 */
import { randomUUID } from 'node:crypto';
import type { TurnEvent } from '@tarn-code/core/engine/client/turnEvents';
import type { Part } from '@tarn-code/core/engine/content/contentTypes';
import {
  type BoundaryArtifact,
  toolResultBoundaryArtifact,
} from '@tarn-code/core/engine/content/resultBoundaryDiagnostics';
import { observeHeadlessToolResultProjection } from '@tarn-code/core/sessions/updates/boundaryObservation';
import type { SessionMetrics } from '@tarn-code/core/telemetry/usage/sessionMetrics';
import type {
  ToolCallRequestInfo,
  ToolCallResponseInfo,
  ToolResultDisplay,
} from '@tarn-code/core/tools/base/toolTypes';
import {
  AssistantMessageWriter,
  type MessageOutput,
  type OutputConfig,
  type ToolUse,
} from './assistantMessage.ts';
import {
  checkResponsePartsForError,
  createUsage,
  functionResponsePartsToString,
  mcpAppFallbackText,
  partsToContentBlock,
} from './contentBlocks.ts';
import type {
  CLIMessage,
  CLIResultMessage,
  CLIUserMessage,
  ControlMessage,
  PermissionDenial,
  PermissionSuggestion,
  Usage,
} from './outputMessages.ts';

/**
 * errorMessage is used only when isError is set, and structuredResult only when it is not.
 */
export interface ResultOptions {
  isError: boolean;
  durationMs: number;
  apiDurationMs: number;
  numTurns: number;
  errorMessage?: string;
  usage?: Usage;
  stats?: SessionMetrics;
  summary?: string;
  structuredResult?: unknown;
}

/** What of a response counts for a program. */
type ReportedResponse = Pick<
  ToolCallResponseInfo,
  'resultDisplay' | 'persistedOutputFiles' | 'artifacts'
> & { responseParts: readonly Part[]; error?: { message: string } };

/**
 * Turns what a run observes into messages for programs. Formats differ in when a message is written
 * and in what they tell of an unfinished one.
 */
export abstract class BaseJsonOutputAdapter {
  protected readonly config: OutputConfig;
  protected readonly mainAgent: AssistantMessageWriter;
  /** By the call that has started each. */
  private readonly subagents = new Map<string, AssistantMessageWriter>();
  private permissionDenials: PermissionDenial[] = [];
  /** There for formats that also tell of unfinished messages. */
  emitGrowth: MessageOutput['emitGrowth'];

  constructor(config: OutputConfig) {
    this.config = config;
    // The writer gets the adapter before the subclass is fully constructed. It only stores it here
    // and looks up emitGrowth at each event, so a subclass can still set that afterwards.
    this.mainAgent = new AssistantMessageWriter(config, this);
  }

  /**
   * Also called by the writers, for each assistant message they finalize.
   */
  abstract emitMessage(message: CLIMessage): void;
  protected abstract emitControlMessage(message: ControlMessage): void;

  getSessionId(): string {
    return this.config.getSessionId();
  }

  /** Done when a slow reader has taken what was written. */
  async waitForOutput(): Promise<void> {}

  // The main agent

  startAssistantMessage(): void {
    this.mainAgent.start();
  }

  /**
   * Other event types are ignored, as is a turn_end without usage. The caller has to pass turn_end
   * in before finalizeAssistantMessage, or the counts miss the message.
   */
  processEvent(event: TurnEvent): void {
    if (event.type === 'content') this.mainAgent.appendText(event.value);
    else if (event.type === 'thought') this.mainAgent.appendThought(event.value);
    else if (event.type === 'tool_call') this.mainAgent.appendToolUse(event.value);
    else if (event.type === 'turn_end' && event.usage) {
      // For a text followed by a call, the text was already written with zero counts when the call
      // came, and the usage goes to the message with the call.
      this.mainAgent.setUsage(createUsage(event.usage));
    }
  }

  finalizeAssistantMessage(): void {
    this.mainAgent.finalize();
  }

  /** The model's answer begins again. What counts of it so far stays only if the text is preserved. */
  restartAttempt(preserveText: boolean, discarded: readonly ToolCallRequestInfo[]): void {
    // A message that a change of kind has already written stays written in both cases.
    if (preserveText) this.mainAgent.removeCalls(discarded);
    else this.startAssistantMessage();
  }

  // Subagents

  appendSubagentText(text: string, parentToolUseId: string): void {
    this.getSubagent(parentToolUseId).appendText(text);
  }

  /** Each call of a subagent is a message of its own, behind what it has said before. */
  processSubagentToolCall(call: ToolUse, parentToolUseId: string): void {
    // If a text is open, two messages go out: the writer finishes the text when the call arrives,
    // and the next line finishes the call.
    this.getSubagent(parentToolUseId).appendToolUse(call);
    this.finalizeSubagentAssistantMessage(parentToolUseId);
  }

  /** Without a message, the tokens count for the next one. */
  finalizeSubagentAssistantMessage(parentToolUseId: string, usage?: Usage): void {
    const subagent = this.getSubagent(parentToolUseId);
    // This comes before the check on purpose of order: without open content, the counts stay on
    // the empty message that the next text or call will fill.
    if (usage) subagent.setUsage(usage);
    if (!subagent.isOpen) return;
    subagent.finalize();
    // Without a new start, the next piece of the same kind would be added to the finished message
    // and never be written.
    subagent.start();
  }

  emitSubagentErrorResult(message: string, numTurns: number, parentToolUseId: string): void {
    // What the subagent has said so far must stand before its error.
    this.finalizeSubagentAssistantMessage(parentToolUseId);
    // What the subagent was denied stands in the result of the main agent. Only that one has a text in
    // `result`, by which programs recognise the end of a prompt.
    this.emitMessage({
      type: 'result',
      subtype: 'error_during_execution',
      uuid: randomUUID(),
      session_id: this.getSessionId(),
      is_error: true,
      duration_ms: 0,
      duration_api_ms: 0,
      num_turns: numTurns,
      usage: createUsage(),
      permission_denials: [],
      error: { message },
    });
  }

  // Everything else

  emitUserMessage(parts: readonly Part[], parentToolUseId: string | null = null): void {
    // Parts without any text still give a message, with an empty content list.
    this.emitMessage(this.createUserMessage(partsToContentBlock(parts), parentToolUseId));
  }

  emitToolResult(
    request: Pick<ToolCallRequestInfo, 'callId'>,
    response: ReportedResponse,
    parentToolUseId: string | null = null,
  ): void {
    const { responseParts, resultDisplay, error, persistedOutputFiles, artifacts } = response;
    // An error inside the parts goes before error.message. If the parts say no such file and the
    // error says failed, the content is no such file.
    const failure = checkResponsePartsForError(responseParts) ?? error?.message;
    const given = functionResponsePartsToString(responseParts);
    const content = failure ?? mcpAppFallbackText(resultDisplay) ?? given;
    // The comparison is with undefined, so a failure with an empty message still counts as an
    // error and gives empty content. The text of the parts goes along as given, even where the
    // content differs from it.
    this.emitToolResultText(request.callId, content, failure !== undefined, parentToolUseId, {
      given,
      artifact: toolResultBoundaryArtifact(persistedOutputFiles, artifacts),
    });
  }

  /** Only formats that tell of unfinished work have a place for it. */
  emitToolProgress(_request: ToolCallRequestInfo, _progress: ToolResultDisplay): void {}

  /**
   * Nothing is written now; the denial appears in the next emitResult. Missing arguments become an
   * empty object.
   */
  recordPermissionDenial({ callId, name, args = {} }: ToolUse): void {
    this.permissionDenials.push({ tool_name: name, tool_use_id: callId, tool_input: args });
  }

  emitSystemMessage(subtype: string, data: object = {}): void {
    const uuid = randomUUID();
    this.emitMessage({
      type: 'system',
      subtype,
      uuid,
      session_id: this.getSessionId(),
      ...data,
    });
  }

  /**
   * Ends a prompt for the reader, and also tidies up what was kept for it: the denials and the
   * writers of subagents that have nothing open.
   */
  emitResult(options: ResultOptions): void {
    const { isError, errorMessage, stats, summary, structuredResult } = options;
    const common = {
      uuid: randomUUID(),
      session_id: this.getSessionId(),
    };
    const figures = {
      duration_ms: options.durationMs,
      duration_api_ms: options.apiDurationMs,
      num_turns: options.numTurns,
      usage: options.usage ?? createUsage(),
      permission_denials: this.permissionDenials,
    };
    // An error always has a text in result: the summary, else the error message, else an empty
    // one. With only the message timeout, both result and error.message say timeout. A success has
    // result only when there is a summary.
    const result: CLIResultMessage = isError
      ? {
          type: 'result',
          subtype: 'error_during_execution',
          ...common,
          is_error: true,
          ...figures,
          result: summary ?? errorMessage ?? '',
          ...(stats && { stats }),
          ...(errorMessage !== undefined && { error: { message: errorMessage } }),
        }
      : {
          type: 'result',
          subtype: 'success',
          ...common,
          is_error: false,
          ...figures,
          ...(summary !== undefined && { result: summary }),
          ...(stats && { stats }),
          ...(structuredResult !== undefined && { structured_result: structuredResult }),
        };
    // The list is replaced and not emptied, because the result built above still refers to the old
    // one.
    this.permissionDenials = [];
    // A writer with open content stays, so that its subagent can go on after this result. The
    // others are made again when needed, but counts that waited on them for a next message are
    // lost.
    for (const [id, { isOpen }] of this.subagents) if (!isOpen) this.subagents.delete(id);
    this.emitMessage(result);
  }

  // Questions to the program and answers to it

  emitPermissionRequest(
    requestId: string,
    toolName: string,
    toolUseId: string,
    input: Record<string, unknown>,
    blockedPath: string | null = null,
    permissionSuggestions: readonly PermissionSuggestion[] | null = null,
  ): void {
    // Without suggestions or a blocked path, the two fields are still there, as null.
    this.emitControlRequest(requestId, {
      subtype: 'can_use_tool',
      tool_name: toolName,
      tool_use_id: toolUseId,
      input,
      permission_suggestions: permissionSuggestions,
      blocked_path: blockedPath,
    });
  }

  /**
   * The id comes from the caller, and the response must carry the same one to be matched with the
   * request.
   */
  emitControlRequest(requestId: string, request: { subtype: string; [field: string]: unknown }) {
    this.emitControlMessage({ type: 'control_request', request_id: requestId, request });
  }

  /** Tells how a question was answered, whoever has done so. */
  emitControlResponse(requestId: string, allowed: boolean): void {
    // A denial is a successful response too: false gives the decision deny, not the subtype error.
    this.emitControlSuccess(requestId, { decision: allowed ? 'allow' : 'deny' });
  }

  emitControlSuccess(requestId: string, payload: object): void {
    this.emitControlMessage({
      type: 'control_response',
      response: { subtype: 'success', request_id: requestId, payload },
    });
  }

  /**
   * Has the same envelope as a success, with a text under error in place of the payload.
   */
  emitControlError(requestId: string, message: string): void {
    this.emitControlMessage({
      type: 'control_response',
      response: { subtype: 'error', request_id: requestId, error: message },
    });
  }

  // What the messages have in common

  protected emitToolResultText(
    toolUseId: string,
    content: string,
    isError: boolean,
    parentToolUseId: string | null = null,
    source: { given?: string; artifact?: BoundaryArtifact } = {},
  ): void {
    const message = this.createUserMessage(
      [{ type: 'tool_result', tool_use_id: toolUseId, is_error: isError, content }],
      parentToolUseId,
    );
    // Without a given text, the content stands for both.
    const { given = content, artifact } = source;
    // The observer gets the finished message before it is written.
    observeHeadlessToolResultProjection(message, given, content, toolUseId, artifact);
    this.emitMessage(message);
  }

  /**
   * Makes the writer at first use. Even finalizing for an id not seen before leaves an empty one
   * in the map, until emitResult removes it.
   */
  private getSubagent(parentToolUseId: string): AssistantMessageWriter {
    let writer = this.subagents.get(parentToolUseId);
    if (!writer) {
      writer = new AssistantMessageWriter(this.config, this, parentToolUseId);
      this.subagents.set(parentToolUseId, writer);
    }
    return writer;
  }

  /**
   * Prompts and tool results share this shape, each with a new uuid. A null parent stands for the
   * main agent.
   */
  private createUserMessage(
    content: CLIUserMessage['message']['content'],
    parentToolUseId: string | null,
  ): CLIUserMessage {
    return {
      type: 'user',
      uuid: randomUUID(),
      session_id: this.getSessionId(),
      parent_tool_use_id: parentToolUseId,
      message: { role: 'user', content },
    };
  }
}
