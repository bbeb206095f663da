/** How calls of tools look on the screen, and what their end means for the turn. */
import type { ToolCall } from '@tarn-code/core/engine/scheduler/toolCallRecords';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { describeInvocation } from '@tarn-code/core/tools/base/describeBehindName';
import { getToolDisplayName } from '@tarn-code/core/tools/base/toolNames';
import type { ToolResultDisplay } from '@tarn-code/core/tools/base/toolTypes';
import { describeRefusedArguments } from '../history/describeArguments.ts';
import type {
  HistoryItemToolGroup,
  ToolCallDisplay,
  ToolDisplayStatus,
} from '../history/historyItem.ts';

/** Whether a turn is in progress: the model answers, tools run, or their results are on their way. */
export type StreamingState = 'idle' | 'responding';

export function mapCoreStatusToDisplayStatus(coreStatus: string): ToolDisplayStatus {
  const status = Object.hasOwn(DISPLAY_STATUS, coreStatus) ? DISPLAY_STATUS[coreStatus] : undefined;
  if (!status) logger.warn(`Unknown core status encountered: ${coreStatus}`);
  return status ?? 'Error';
}

const DISPLAY_STATUS: Readonly<Record<string, ToolDisplayStatus>> = {
  validating: 'Executing',
  scheduled: 'Pending',
  awaiting_approval: 'Confirming',
  executing: 'Executing',
  success: 'Success',
  cancelled: 'Canceled',
  error: 'Error',
} satisfies Record<ToolCall['status'], ToolDisplayStatus>;

/** What is known of running calls beside their records. */
export interface RunningCallFacts {
  batchId?: string;
  /** Live output by call id. */
  outputs?: ReadonlyMap<string, ToolResultDisplay>;
  /** Milliseconds since 1970 by call id. */
  startTimes?: ReadonlyMap<string, number>;
}

export function mapToDisplay(
  calls: readonly ToolCall[],
  { batchId, outputs, startTimes }: RunningCallFacts = {},
): HistoryItemToolGroup {
  const isAsking = calls.some(({ status }) => status === 'awaiting_approval');
  const tools = calls.map((call): ToolCallDisplay => {
    const { callId, name, args } = call.request;
    const resultDisplay = 'response' in call ? call.response.resultDisplay : outputs?.get(callId);
    const refusalReason = 'response' in call ? call.response.refusalReason : undefined;
    const executionStartTime = startTimes?.get(callId);
    return {
      callId,
      name: call.tool?.displayName ?? getToolDisplayName(name),
      description: describeCall(call),
      // What follows a question is judged after its answer, and does nothing until then.
      status:
        isAsking && call.status === 'validating'
          ? 'Pending'
          : mapCoreStatusToDisplayStatus(call.status),
      args,
      ...(resultDisplay !== undefined && { resultDisplay }),
      ...(call.status === 'awaiting_approval' && {
        confirmationDetails: call.confirmationDetails,
      }),
      ...(executionStartTime !== undefined && { executionStartTime }),
      ...(refusalReason !== undefined && { refusalReason }),
      ...(call.tool?.isOutputMarkdown && { renderOutputAsMarkdown: true }),
    };
  });
  return { type: 'tool_group', tools, ...(batchId && { batchId }) };
}

function describeCall({ invocation, request }: ToolCall): string {
  return invocation ? describeInvocation(invocation) : describeRefusedArguments(request.args);
}

/** For a group that is drawn for the last time while some of its calls have not ended. */
export function cancelOpenTools(group: HistoryItemToolGroup): HistoryItemToolGroup {
  return {
    ...group,
    tools: group.tools.map(({ confirmationDetails: _, ...tool }) =>
      OPEN_STATUSES.includes(tool.status) ? { ...tool, status: 'Canceled' } : tool,
    ),
  };
}

const OPEN_STATUSES: readonly ToolDisplayStatus[] = ['Pending', 'Confirming', 'Executing'];

const logger = createDebugLogger('TOOL_DISPLAY');
