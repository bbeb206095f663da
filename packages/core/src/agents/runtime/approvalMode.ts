import { ApprovalMode, readApprovalMode } from '../../config/approvalMode.ts';

/** In a definition: the agent asks, and its questions go to the user of the conversation. */
export const BUBBLE_APPROVAL_MODE = 'bubble';

const FREE_MODES: ReadonlySet<ApprovalMode> = new Set([
  ApprovalMode.YOLO,
  ApprovalMode.AUTO_EDIT,
  ApprovalMode.AUTO,
]);

export function resolveSubagentApprovalMode(
  parentMode: ApprovalMode,
  agentMode: string | undefined,
  isTrustedFolder: boolean,
): ApprovalMode {
  // Plan mode promises that nothing changes, whoever does the work.
  if (parentMode === ApprovalMode.PLAN || FREE_MODES.has(parentMode)) return parentMode;
  if (agentMode === BUBBLE_APPROVAL_MODE) return ApprovalMode.DEFAULT;
  const wanted = readApprovalMode(agentMode);
  // No question stands before an agent, so it must not be a way around those about its work.
  if (!wanted || (FREE_MODES.has(wanted) && !isTrustedFolder)) return parentMode;
  return wanted;
}

/** An agent that goes on keeps its mode, as far as the session still allows that. */
export function reconcileResumedApprovalMode(
  persistedMode: string,
  parentMode: ApprovalMode,
  isTrustedFolder: boolean,
): ApprovalMode {
  if (parentMode === ApprovalMode.PLAN) return parentMode;
  const mode = readApprovalMode(persistedMode) ?? ApprovalMode.DEFAULT;
  return FREE_MODES.has(mode) && !isTrustedFolder ? ApprovalMode.DEFAULT : mode;
}
