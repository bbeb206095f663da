import { ApprovalMode } from '../../config/approvalMode.ts';
import type { Config } from '../../config/config.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import { ToolConfirmationOutcome } from '../../tools/base/toolTypes.ts';
import { needsNoAnswer } from '../scheduler/callVerdict.ts';
import type { ToolCall } from '../scheduler/toolCallRecords.ts';

/** Answers the calls that need no answer in the new mode. */
export async function approveWaitingCalls(
  calls: readonly ToolCall[],
  mode: ApprovalMode,
  config: Config,
): Promise<void> {
  if (mode !== ApprovalMode.YOLO && mode !== ApprovalMode.AUTO_EDIT) return;
  for (const call of calls) {
    if (call.status !== 'awaiting_approval' || call.confirmationDetails.hideAlwaysAllow) continue;
    const { name, callId } = call.request;
    if (mode === ApprovalMode.AUTO_EDIT && !EDIT_TOOL_NAMES.has(name)) continue;
    try {
      // Some edits are asked about in every mode, such as those of the agent's own settings.
      if (!(await needsNoAnswer(config, call, new AbortController().signal))) continue;
      await call.confirmationDetails.onConfirm(ToolConfirmationOutcome.ProceedOnce);
    } catch (error) {
      logger.error(`Failed to auto-approve tool call ${callId}`, error);
    }
  }
}

export const EDIT_TOOL_NAMES: ReadonlySet<string> = new Set([
  ToolNames.EDIT,
  ToolNames.WRITE_FILE,
  ToolNames.NOTEBOOK_EDIT,
]);

const logger = createDebugLogger('CONVERSATION');
