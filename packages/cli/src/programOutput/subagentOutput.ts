import type { AgentTerminateMode } from '@tarn-code/core/agents/runtime/agentEvents';
import { type CallAgent, followCallAgents } from '@tarn-code/core/agents/runtime/callAgents';
import type { BaseJsonOutputAdapter } from './baseJsonOutputAdapter.ts';
import { createUsage } from './contentBlocks.ts';

/**
 * Tells a program what agents say and do inside of tool calls, each under the call that has started
 * it. Gives a function that ends this.
 */
export function showCallAgents(
  config: object,
  adapter: BaseJsonOutputAdapter,
  onDenied: (toolName: string, reason: string) => void,
): () => void {
  const releases: Array<() => void> = [];
  const follow = (agent: CallAgent) => void releases.push(...showAgent(adapter, agent, onDenied));
  releases.push(followCallAgents(config, follow));
  // Agents that are cancelled need a moment, and nothing of them belongs behind the result.
  return () => {
    for (const release of releases) release();
  };
}

function showAgent(
  adapter: BaseJsonOutputAdapter,
  { toolCallId: parentId, emitter }: CallAgent,
  onDenied: (toolName: string, reason: string) => void,
): Array<() => void> {
  const openCalls = new Map<string, Record<string, unknown>>();
  let turnCount = 0;
  return [
    // Whole answers: pieces of one that was cut off and began again can't be taken back.
    emitter.on('round_text', ({ round, text }) => {
      turnCount = round;
      adapter.appendSubagentText(text, parentId);
    }),
    emitter.on('usage', ({ inputTokens, outputTokens, cachedTokens, totalTokens }) => {
      const usage = createUsage({
        promptTokenCount: inputTokens,
        candidatesTokenCount: outputTokens,
        cachedContentTokenCount: cachedTokens,
        totalTokenCount: totalTokens,
      });
      adapter.finalizeSubagentAssistantMessage(parentId, usage);
    }),
    emitter.on('tool_call', ({ callId, name, args }) => {
      openCalls.set(callId, args);
      adapter.processSubagentToolCall({ callId, name, args }, parentId);
    }),
    emitter.on('tool_result', event => {
      const { callId, name, error, isDenied, responseParts, resultDisplay } = event;
      const args = openCalls.get(callId) ?? {};
      openCalls.delete(callId);
      if (isDenied) {
        adapter.recordPermissionDenial({ callId, name, args });
        onDenied(name, error ?? '');
      }
      const response = {
        responseParts,
        ...(resultDisplay !== undefined && { resultDisplay }),
        ...(error !== undefined && { error: { message: error } }),
      };
      adapter.emitToolResult({ callId }, response, parentId);
    }),
    emitter.on('external_message', ({ text }) => adapter.emitUserMessage([{ text }], parentId)),
    emitter.on('finish', ({ terminateMode, message = terminateMode.toLowerCase() }) => {
      if (FAILURES.has(terminateMode)) {
        adapter.emitSubagentErrorResult(message, turnCount, parentId);
      }
    }),
  ];
}

const FAILURES: ReadonlySet<AgentTerminateMode> = new Set([
  'ERROR',
  'LOOP_DETECTED',
  'MAX_TURNS',
  'TIMEOUT',
]);
