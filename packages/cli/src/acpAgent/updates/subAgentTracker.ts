/*
 * Follows the events of one agent that runs inside a tool call and passes them to the client. The
 * constructor subscribes to the agent's emitter, and the handlers build updates with two emitters
 * over the same context. Every update names the parent call and the kind of agent, so that the
 * client can place it. A call's arguments are kept from its start to its result, and the time of
 * the last tool responses is kept to measure the next answer. All updates pass through `send`,
 * which stops them once the signal is aborted.
 */
import type { AgentEvents } from '@tarn-code/core/agents/runtime/agentEvents';
import type { CallAgent } from '@tarn-code/core/agents/runtime/callAgents';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import type { EmitterContext } from '@tarn-code/core/sessions/updates/baseEmitter';
import { ToolCallEmitter } from '@tarn-code/core/sessions/updates/toolCallEmitter';
import type { SubagentMetadata } from '@tarn-code/core/sessions/updates/updateBuilders';
import { MessageEmitter } from './messageEmitter.ts';

/** Shows the client what an agent does inside of a tool call. Once it is ended, it is silent. */
export class SubAgentTracker {
  private readonly toolCallEmitter: ToolCallEmitter;
  private readonly messageEmitter: MessageEmitter;
  private readonly subagent: SubagentMetadata;
  private readonly signal: AbortSignal;
  /** What the calls that run have been given. */
  private readonly toolStates = new Map<string, Record<string, unknown>>();
  /**
   * The first answer is timed from construction, later ones from the last finished tool responses:
   * if those came at 1000 ms and usage at 3500 ms, the duration is 2500 ms.
   */
  private askedAt = Date.now();

  constructor(context: EmitterContext, { toolCallId, agentType, emitter, signal }: CallAgent) {
    this.toolCallEmitter = new ToolCallEmitter(context);
    this.messageEmitter = new MessageEmitter(context);
    this.subagent = { parentToolCallId: toolCallId, subagentType: agentType };
    this.signal = signal;
    emitter.on('tool_call', event => this.showCall(event));
    emitter.on('tool_result', event => this.showResult(event));
    emitter.on('stream_text', ({ text, thought }) => {
      const { subagent } = this;
      this.send('stream text', () =>
        this.messageEmitter.emitMessage(text, 'assistant', { thought, subagent }),
      );
    });
    emitter.on('usage', event => this.showUsage(event));
    emitter.on('tool_responses_finalized', () => {
      this.askedAt = Date.now();
    });
  }

  private showCall({ callId, name, args }: AgentEvents['tool_call']): void {
    // `showResult` takes the arguments from here, since it reads none from its own event.
    this.toolStates.set(callId, args);
    const { subagent, toolCallEmitter: calls } = this;
    const { parentToolCallId, subagentType } = subagent;
    this.send(`tool call for ${name}`, () =>
      calls.emitStart(callId, name, args, 'in_progress', { subagent }),
    );
    // This second update goes to the parent call, whose progress shows the title of the call that
    // runs inside it.
    this.send(`progress of ${name}`, () => {
      const { title } = calls.resolveToolMetadata(name, args);
      return calls.emitProgressUpdate(parentToolCallId, subagentType, title, name);
    });
  }

  private showResult(event: AgentEvents['tool_result']): void {
    const { callId, name, success, error, responseParts, resultDisplay, boundaryArtifact } = event;
    const args = this.toolStates.get(callId);
    // Removed even after an abort, so the map holds no call that has finished. A result whose
    // start was not seen goes out without `args`.
    this.toolStates.delete(callId);
    this.send(`tool result for ${name}`, () =>
      this.toolCallEmitter.emitResult({
        toolName: name,
        callId,
        success,
        message: responseParts,
        resultDisplay,
        ...(error !== undefined && { errorMessage: error }),
        ...(boundaryArtifact && { boundaryArtifact }),
        ...(args && { args }),
        subagent: this.subagent,
      }),
    );
  }

  private showUsage(usage: AgentEvents['usage']): void {
    // The message emitter takes the counts under other names than the agent's event gives them.
    const counts = {
      promptTokenCount: usage.inputTokens,
      candidatesTokenCount: usage.outputTokens,
      thoughtsTokenCount: usage.thoughtTokens,
      totalTokenCount: usage.totalTokens,
      cachedContentTokenCount: usage.cachedTokens,
    };
    this.send('usage metadata', () =>
      this.messageEmitter.emitUsageMetadata(counts, Date.now() - this.askedAt, this.subagent),
    );
  }

  /** The agent never waits for the client. */
  private send(what: string, emit: () => Promise<void>): void {
    // The listeners stay subscribed after an abort, so this check at each event is what keeps the
    // tracker silent.
    if (this.signal.aborted) return;
    emit().catch(error => logger.debug(`Failed to emit subagent ${what}:`, error));
  }
}

const logger = createDebugLogger('ACP');
