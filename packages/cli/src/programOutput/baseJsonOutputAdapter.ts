import { randomUUID } from 'node:crypto';
import type { Config } from '@tarn-code/core/config/config';
import type { ThoughtSummary, TurnEvent } from '@tarn-code/core/engine/client/turnEvents';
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
  buildAssistantMessage,
  createMessageState,
  type MessageState,
  removeCalls,
  startMessage,
} from './assistantMessage.ts';
import {
  checkResponsePartsForError,
  createUsage,
  functionResponsePartsToString,
  mcpAppFallbackText,
  partsToContentBlock,
} from './contentBlocks.ts';
import type {
  CLIAssistantMessage,
  CLIMessage,
  CLIResultMessage,
  CLIUserMessage,
  ContentBlock,
  ControlMessage,
  PermissionDenial,
  PermissionSuggestion,
  Usage,
} from './outputMessages.ts';

/** What an adapter reads of the session. */
export type OutputConfig = Pick<Config, 'getSessionId' | 'getModel'>;

/** Sees what goes out, and must not change it. Its failures are ignored. */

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

export type SubagentToolCall = Pick<ToolCallRequestInfo, 'callId' | 'name'> & {
  args?: Record<string, unknown>;
};

/**
 * Turns what a run observes into messages for programs. Formats differ in when a message is written
 * and in what they tell of an unfinished one.
 */
export abstract class BaseJsonOutputAdapter {
  protected readonly config: OutputConfig;
  protected readonly mainAgentMessageState = createMessageState();
  private readonly subagentMessageStates = new Map<string, MessageState>();
  private permissionDenials: PermissionDenial[] = [];

  constructor(config: OutputConfig) {
    this.config = config;
  }

  protected abstract emitMessageImpl(message: CLIMessage): void;
  protected abstract emitControlMessageImpl(message: ControlMessage): void;

  getSessionId(): string {
    return this.config.getSessionId();
  }

  /** Done when a slow reader has taken what was written. */
  async waitForOutput(): Promise<void> {}

  // The main agent

  startAssistantMessage(): void {
    startMessage(this.mainAgentMessageState);
  }

  processEvent(event: TurnEvent): void {
    const state = this.mainAgentMessageState;
    if (event.type === 'content') this.appendText(state, event.value, null);
    else if (event.type === 'thought') this.appendThought(state, event.value, null);
    else if (event.type === 'tool_call') this.appendToolUse(state, event.value, null);
    else if (event.type === 'turn_end' && event.usage) state.usage = createUsage(event.usage);
  }

  finalizeAssistantMessage(): CLIAssistantMessage {
    return this.finalizeAssistantMessageInternal(this.mainAgentMessageState, null);
  }

  /** The model's answer begins again. What counts of it so far stays only if the text is preserved. */
  restartAttempt(preserveText: boolean, discarded: readonly ToolCallRequestInfo[]): void {
    if (preserveText) removeCalls(this.mainAgentMessageState, discarded);
    else this.startAssistantMessage();
  }

  // Subagents

  startSubagentAssistantMessage(parentToolUseId: string): void {
    startMessage(this.getMessageState(parentToolUseId));
  }

  appendSubagentText(text: string, parentToolUseId: string): void {
    const state = this.getMessageState(parentToolUseId);
    if (state.messageId === null || state.finalized) startMessage(state);
    this.appendText(state, text, parentToolUseId);
  }

  finalizeSubagentAssistantMessage(parentToolUseId: string): CLIAssistantMessage {
    const state = this.getMessageState(parentToolUseId);
    return this.finalizeAssistantMessageInternal(state, parentToolUseId);
  }

  /** Each call of a subagent is a message of its own, behind what it has said before. */
  processSubagentToolCall(call: SubagentToolCall, parentToolUseId: string): void {
    const state = this.getMessageState(parentToolUseId);
    if (state.blocks.some(({ type }) => type === 'text')) {
      this.finalizeAssistantMessageInternal(state, parentToolUseId);
    }
    if (state.messageId === null || state.finalized || !state.messageStarted) startMessage(state);
    this.appendToolUse(state, { ...call, args: call.args ?? {} }, parentToolUseId);
    this.finalizeAssistantMessageInternal(state, parentToolUseId);
    startMessage(state);
  }

  emitSubagentErrorResult(message: string, numTurns: number, parentToolUseId: string): void {
    const state = this.getMessageState(parentToolUseId);
    if (state.messageStarted && !state.finalized) {
      this.finalizeAssistantMessageInternal(state, parentToolUseId);
    }
    // What the subagent was denied stands in the result of the main agent.
    this.emitMessageImpl({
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
    this.emitUserContent(partsToContentBlock(parts), parentToolUseId);
  }

  emitToolResult(
    request: ToolCallRequestInfo,
    response: ToolCallResponseInfo,
    parentToolUseId: string | null = null,
  ): void {
    const { responseParts, resultDisplay, error, persistedOutputFiles, artifacts } = response;
    const failure = checkResponsePartsForError(responseParts) ?? error?.message;
    const given = functionResponsePartsToString(responseParts);
    const content = failure ?? mcpAppFallbackText(resultDisplay) ?? given;
    this.emitToolResultText(request.callId, content, failure !== undefined, parentToolUseId, {
      given,
      artifact: toolResultBoundaryArtifact(persistedOutputFiles, artifacts),
    });
  }

  /** Only formats that tell of unfinished work have a place for it. */
  emitToolProgress(_request: ToolCallRequestInfo, _progress: ToolResultDisplay): void {}

  recordPermissionDenial({ callId, name, args }: ToolCallRequestInfo): void {
    this.permissionDenials.push({ tool_name: name, tool_use_id: callId, tool_input: args });
  }

  emitSystemMessage(subtype: string, data: object = {}): void {
    const uuid = randomUUID();
    this.emitMessageImpl({
      type: 'system',
      subtype,
      uuid,
      session_id: this.getSessionId(),
      ...data,
    });
  }

  /** For messages that were made elsewhere. */
  emitMessage(message: CLIMessage): void {
    this.emitMessageImpl(message);
  }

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
    const result: CLIResultMessage = isError
      ? {
          type: 'result',
          subtype: 'error_during_execution',
          ...common,
          is_error: true,
          ...figures,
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
    this.permissionDenials = [];
    for (const [id, { messageStarted, finalized }] of this.subagentMessageStates) {
      if (!messageStarted || finalized) this.subagentMessageStates.delete(id);
    }
    this.emitMessageImpl(result);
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
    this.emitControlRequest(requestId, {
      subtype: 'can_use_tool',
      tool_name: toolName,
      tool_use_id: toolUseId,
      input,
      permission_suggestions: permissionSuggestions,
      blocked_path: blockedPath,
    });
  }

  emitControlRequest(requestId: string, request: { subtype: string; [field: string]: unknown }) {
    this.emitControlMessageImpl({ type: 'control_request', request_id: requestId, request });
  }

  /** Tells how a question was answered, whoever has done so. */
  emitControlResponse(requestId: string, allowed: boolean): void {
    this.emitControlSuccess(requestId, { decision: allowed ? 'allow' : 'deny' });
  }

  emitControlSuccess(requestId: string, payload: object): void {
    this.emitControlMessageImpl({
      type: 'control_response',
      response: { subtype: 'success', request_id: requestId, payload },
    });
  }

  emitControlError(requestId: string, message: string): void {
    this.emitControlMessageImpl({
      type: 'control_response',
      response: { subtype: 'error', request_id: requestId, error: message },
    });
  }

  // Putting messages together

  protected appendText(state: MessageState, text: string, parentToolUseId: string | null): void {
    if (!text) return;
    const index = this.openProseBlock(state, { type: 'text', text: '' }, parentToolUseId);
    const block = state.blocks[index];
    if (block?.type === 'text') block.text += text;
    this.onTextAppended(state, index, text, parentToolUseId);
  }

  protected appendThought(
    state: MessageState,
    { subject, description }: ThoughtSummary,
    parentToolUseId: string | null,
  ): void {
    const text = [subject && `**${subject}**`, description].filter(Boolean).join('\n');
    if (!text) return;
    const index = this.openProseBlock(state, { type: 'thinking', thinking: '' }, parentToolUseId);
    const block = state.blocks[index];
    if (block?.type === 'thinking') block.thinking += text;
    this.onTextAppended(state, index, text, parentToolUseId);
  }

  /** The last block if it is of that kind, else a new one. */
  private openProseBlock(
    state: MessageState,
    empty: Extract<ContentBlock, { type: 'text' | 'thinking' }>,
    parentToolUseId: string | null,
  ): number {
    this.ensureBlockTypeConsistency(state, empty.type, parentToolUseId);
    this.ensureMessageStarted(state, parentToolUseId);
    const last = state.blocks.length - 1;
    if (state.blocks[last]?.type === empty.type) return last;
    const index = state.blocks.push(empty) - 1;
    state.openBlocks.add(index);
    this.onTextBlockCreated(state, index, { ...empty }, parentToolUseId);
    return index;
  }

  protected appendToolUse(
    state: MessageState,
    { callId, name, args }: Pick<ToolCallRequestInfo, 'callId' | 'name' | 'args'>,
    parentToolUseId: string | null,
  ): void {
    this.ensureBlockTypeConsistency(state, 'tool_use', parentToolUseId);
    this.ensureMessageStarted(state, parentToolUseId);
    this.finalizePendingBlocks(state, parentToolUseId);
    const input = args ?? {};
    const index = state.blocks.push({ type: 'tool_use', id: callId, name, input }) - 1;
    state.openBlocks.add(index);
    const start: ContentBlock = { type: 'tool_use', id: callId, name, input: {} };
    this.onToolUseBlockCreated(state, index, start, parentToolUseId);
    this.onToolUseInputSet(state, index, input, parentToolUseId);
    this.closeBlock(state, index, parentToolUseId);
  }

  protected finalizeAssistantMessageInternal(
    state: MessageState,
    parentToolUseId: string | null,
  ): CLIAssistantMessage {
    if (state.finalized) return buildAssistantMessage(state, this.config, parentToolUseId);
    state.finalized = true;
    for (const index of [...state.openBlocks].sort((a, b) => a - b)) {
      this.closeBlock(state, index, parentToolUseId);
    }
    const message = buildAssistantMessage(state, this.config, parentToolUseId);
    if (state.messageStarted) this.emitMessageImpl(message);
    return message;
  }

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
    const { given = content, artifact } = source;
    observeHeadlessToolResultProjection(message, given, content, toolUseId, artifact);
    this.emitMessageImpl(message);
  }

  private emitUserContent(
    content: CLIUserMessage['message']['content'],
    parentToolUseId: string | null,
  ): void {
    this.emitMessageImpl(this.createUserMessage(content, parentToolUseId));
  }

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

  private getMessageState(parentToolUseId: string): MessageState {
    let state = this.subagentMessageStates.get(parentToolUseId);
    if (!state) {
      state = createMessageState();
      this.subagentMessageStates.set(parentToolUseId, state);
    }
    return state;
  }

  private ensureBlockTypeConsistency(
    state: MessageState,
    type: ContentBlock['type'],
    parentToolUseId: string | null,
  ): void {
    if (state.currentBlockType !== null && state.currentBlockType !== type) {
      this.finalizeAssistantMessageInternal(state, parentToolUseId);
      startMessage(state);
    }
    state.currentBlockType = type;
  }

  private ensureMessageStarted(state: MessageState, parentToolUseId: string | null): void {
    if (state.messageStarted) return;
    state.messageStarted = true;
    this.onEnsureMessageStarted(state, parentToolUseId);
  }

  private finalizePendingBlocks(state: MessageState, parentToolUseId: string | null): void {
    const last = state.blocks.length - 1;
    const isProse = last >= 0 && state.blocks[last]?.type !== 'tool_use';
    if (isProse && state.openBlocks.has(last)) this.closeBlock(state, last, parentToolUseId);
  }

  private closeBlock(state: MessageState, index: number, parentToolUseId: string | null): void {
    this.onBlockClosed(state, index, parentToolUseId);
    state.openBlocks.delete(index);
  }

  // For formats that tell of unfinished messages

  protected onEnsureMessageStarted(_state: MessageState, _parentToolUseId: string | null): void {}
  protected onTextBlockCreated(
    _state: MessageState,
    _index: number,
    _block: ContentBlock,
    _parentToolUseId: string | null,
  ): void {}
  protected onTextAppended(
    _state: MessageState,
    _index: number,
    _text: string,
    _parentToolUseId: string | null,
  ): void {}
  protected onToolUseBlockCreated(
    _state: MessageState,
    _index: number,
    _block: ContentBlock,
    _parentToolUseId: string | null,
  ): void {}
  protected onToolUseInputSet(
    _state: MessageState,
    _index: number,
    _input: Record<string, unknown>,
    _parentToolUseId: string | null,
  ): void {}
  protected onBlockClosed(
    _state: MessageState,
    _index: number,
    _parentToolUseId: string | null,
  ): void {}
}
