/** Turns what happens in the conversation of an agent into the events of the agent. */

import { joinAnswerText } from '../../engine/chat/answerParts.ts';
import type { AssistantTurnRecord, ChatRecorder } from '../../engine/chat/chatTypes.ts';
import {
  isToolResultBoundaryDiagnosticsEnabled,
  toolResultBoundaryArtifact,
} from '../../engine/content/resultBoundaryDiagnostics.ts';
import type { ConversationEvent } from '../../engine/conversation/conversation.ts';
import { TurnFollower } from '../../engine/conversation/turnFollower.ts';
import {
  type CompletedToolCall,
  isCompleted,
  type ToolCall,
  wasDenied,
} from '../../engine/scheduler/toolCallRecords.ts';
import type { ToolCallRequestInfo } from '../../tools/base/toolTypes.ts';
import type { AgentCore } from './agentCore.ts';
import type { AgentEventEmitter } from './agentEvents.ts';
import { stripClosedAnalysisBlocks } from './analysisBlocks.ts';
import { ApprovalDeliveries } from './approvalDelivery.ts';

/**
 * Told of a call that is not already complete when it is first seen. What it returns is not used,
 * and a failure is only logged, so it can't hold back or refuse the call.
 */
export type PreToolUse = (call: {
  subagentId: string;
  name: string;
  toolName: string;
  args: Record<string, unknown>;
  timestamp: number;
}) => unknown;

type Reported = Pick<
  AgentCore,
  'subagentId' | 'name' | 'eventEmitter' | 'stats' | 'runtimeContext' | 'getToolDescription'
>;

/** Also the recorder of the agent's chat: only that one sees each answer as the history has it. */
export class AgentReporter implements Partial<ChatRecorder> {
  private readonly core: Reported;
  private readonly emitter: AgentEventEmitter;
  private readonly preToolUse: PreToolUse | undefined;
  private readonly approvals: ApprovalDeliveries;
  /**
   * Ids of the calls already told of. The same call comes again with later changes, and
   * `tool_call` must go out once.
   */
  private readonly begun = new Set<string>();
  private turn = new TurnFollower();
  /** Where the last answer begins in what was said. */
  private answerStart = 0;
  /**
   * True from the recording of an answer until the next piece of text, which then begins a new
   * answer.
   */
  private isAnswerComplete = false;

  constructor(core: Reported, preToolUse: PreToolUse | undefined) {
    this.core = core;
    this.emitter = core.eventEmitter;
    this.preToolUse = preToolUse;
    this.approvals = new ApprovalDeliveries(core.eventEmitter, core.subagentId);
  }

  /** What the model has said last, without what it has only thought aloud. */
  get answer(): string {
    // Cut first and stripped afterwards, because `answerStart` counts characters of the text with
    // its analysis blocks still in it.
    return stripClosedAnalysisBlocks(this.turn.text.slice(this.answerStart)).trim();
  }

  begin(): void {
    this.turn = new TurnFollower();
    this.answerStart = 0;
    this.begun.clear();
  }

  /** The agent has ended, so its open questions need no answer. */
  end(): void {
    this.approvals.update([]);
  }

  /**
   * Raises the round counter before it emits, so `round_text`, `usage` and the tool calls that
   * follow carry the number of this answer. Counts the provider leaves out become 0 in the figures
   * and in `usage`; `round_text` has no `tokens` at all if none came.
   */
  recordAssistantTurn({ message = [], tokens: counted }: AssistantTurnRecord): void {
    const { stats } = this.core;
    const tokens = counted ?? {};
    const round = ++stats.rounds;
    this.isAnswerComplete = true;
    const inputTokens = tokens.promptTokenCount ?? 0;
    const outputTokens = tokens.candidatesTokenCount ?? 0;
    const thoughtTokens = tokens.thoughtsTokenCount ?? 0;
    const cachedTokens = tokens.cachedContentTokenCount ?? 0;
    const totalTokens = tokens.totalTokenCount ?? 0;
    stats.recordTokens(inputTokens, outputTokens, thoughtTokens, cachedTokens, totalTokens);
    this.emitter.emit('round_text', {
      ...this.frame(),
      round,
      text: joinAnswerText(message) ?? '',
      parts: message,
      ...(counted && { tokens: counted }),
    });
    this.emitter.emit('usage', {
      ...this.frame(),
      round,
      inputTokens,
      outputTokens,
      thoughtTokens,
      cachedTokens,
      totalTokens,
    });
  }

  take(event: ConversationEvent): void {
    // Read before the follower takes the event, since afterwards the text may already hold the new
    // piece. If "Let me look." (12 characters) was a complete answer and "Done." comes next,
    // `answerStart` becomes 12 and `answer` gives "Done.".
    const spokenLength = this.turn.text.length;
    const { results, dropped } = this.turn.take(event);
    // An offset kept from before could lie beyond the start of the new text and cut off the
    // beginning of the answer.
    if (dropped || event.type === 'request') this.answerStart = 0;
    switch (event.type) {
      case 'retry':
        if (event.retryInfo) {
          const { retryInfo } = event;
          this.emitter.emit('request_delayed', { ...this.frame(), retryInfo });
        }
        break;
      case 'content':
        // A hook may have sent the agent back, and then the next answer is the last one.
        if (this.isAnswerComplete) this.answerStart = spokenLength;
        this.isAnswerComplete = false;
        this.tellOfText(event.value, false);
        break;
      case 'thought':
        this.tellOfText(`${event.value.subject}\n${event.value.description}`.trim(), true);
        break;
      case 'calls_changed':
        this.takeCalls(event.calls, results);
        break;
      case 'call_output': {
        const { callId, output } = event;
        this.emitter.emit('tool_output_update', { ...this.frame(), callId, output });
        break;
      }
      case 'calls_finished':
        // Goes first, so that outstanding calls and results are told of before
        // `tool_responses_finalized` closes the round.
        this.takeCalls(event.calls, results);
        this.emitter.emit('tool_responses_finalized', {
          ...this.frame(),
          round: this.core.stats.rounds,
          responseParts: event.calls.flatMap(({ response }) => response.responseParts),
        });
        break;
      case 'news':
        for (const { kind, modelText, displayText } of event.entries) {
          const text = typeof modelText === 'string' ? modelText : displayText;
          // The transcript shows the kind `message` as words of a user and any other kind as
          // information, so what a peer writes appears as a user message.
          const shownKind = kind === 'peer' ? 'message' : kind;
          this.emitter.emit('external_message', { ...this.frame(), kind: shownKind, text });
        }
    }
  }

  /**
   * Keeps the order that listeners rely on: `tool_call` comes before `tool_result`, even for a
   * call that is already complete when first seen. Such a call is taken as refused, as it was
   * never seen waiting or running.
   */
  private takeCalls(calls: readonly ToolCall[], results: readonly CompletedToolCall[]): void {
    for (const call of calls) {
      const { callId } = call.request;
      if (this.begun.has(callId)) continue;
      this.begun.add(callId);
      this.tellOfCall(call.request, isCompleted(call) ? call : undefined);
    }
    for (const call of results) this.tellOfResult(call);
    this.approvals.update(calls);
  }

  private tellOfCall(
    { callId, name, args }: ToolCallRequestInfo,
    refused: CompletedToolCall | undefined,
  ): void {
    const { core } = this;
    const tool = core.runtimeContext.getToolRegistry()?.getTool(name);
    // For a refused call the error message takes the place of the description, and the output is
    // not marked as markdown.
    this.emitter.emit('tool_call', {
      ...this.frame(),
      round: core.stats.rounds,
      callId,
      name,
      args,
      description: refused?.response.error?.message ?? core.getToolDescription(name, args),
      isOutputMarkdown: !refused && (tool?.isOutputMarkdown ?? false),
    });
    if (refused) return;
    // The hook is called inside `then`, so one that throws at once ends in the same `catch` as one
    // that rejects later.
    const { subagentId, name: agentName } = core;
    // The call does not wait for it.
    void Promise.resolve()
      .then(() =>
        this.preToolUse?.({
          subagentId,
          name: agentName,
          toolName: name,
          args,
          timestamp: Date.now(),
        }),
      )
      .catch(error => core.runtimeContext.getDebugLogger().warn('preToolUse failed:', error));
  }

  /**
   * Whatever status is not `success` counts as a failure in the figures, a denied call included.
   * `error` is set exactly for those, with "Unknown error" where the response gives no message.
   */
  private tellOfResult(call: CompletedToolCall): void {
    const { request, response, status, durationMs } = call;
    const { stats } = this.core;
    const success = status === 'success';
    const error = success ? undefined : (response.error?.message ?? 'Unknown error');
    stats.recordToolCall(request.name, success, durationMs, error);
    this.emitter.emit('tool_result', {
      ...this.frame(),
      round: stats.rounds,
      callId: request.callId,
      name: request.name,
      success,
      durationMs,
      ...(error !== undefined && { error }),
      ...(wasDenied(call) && { isDenied: true }),
      responseParts: response.responseParts,
      resultDisplay: response.resultDisplay,
      ...(isToolResultBoundaryDiagnosticsEnabled() && {
        boundaryArtifact: toolResultBoundaryArtifact(
          response.persistedOutputFiles,
          response.artifacts,
        ),
      }),
    });
  }

  /**
   * Text streams before its answer is recorded, and only the recording raises the counter. With 2
   * rounds recorded, the pieces carry round 3, the same number that `round_text` gets afterwards.
   */
  private tellOfText(text: string, thought: boolean): void {
    this.emitter.emit('stream_text', {
      ...this.frame(),
      round: this.core.stats.rounds + 1,
      text,
      thought,
    });
  }

  private frame(): { subagentId: string; timestamp: number } {
    return { subagentId: this.core.subagentId, timestamp: Date.now() };
  }
}
