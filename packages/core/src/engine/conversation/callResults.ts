import type { ToolCallGoalContext } from '../../tools/base/toolTypes.ts';
import type { CompletedToolCall } from '../scheduler/toolCallRecords.ts';

/** Those whose answers the model still has to get. */
export function findUnansweredCalls(
  calls: readonly CompletedToolCall[],
  answeredIds: ReadonlySet<string>,
): CompletedToolCall[] {
  return calls.filter(
    ({ request, response }) =>
      response.responseParts.length > 0 && !answeredIds.has(request.callId),
  );
}

/** The goal on whose behalf a whole batch ran, if any. */
export function sharedGoalPermit(
  contexts: ReadonlyArray<ToolCallGoalContext | undefined>,
): ToolCallGoalContext | undefined {
  const [first] = contexts;
  const isShared = contexts.every(
    context => context?.goalId === first?.goalId && context?.turnId === first?.turnId,
  );
  if (!isShared) throw new Error('ToolResult batch has mixed Goal contexts');
  return first && { ...first };
}
