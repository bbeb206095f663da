import { ApprovalMode, isStricterMode, readApprovalMode } from '../../config/approvalMode.ts';
import type { SubagentLevel } from '../definitions/subagentConfig.ts';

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
  // Plan mode promises that nothing changes, by the work of agents neither.
  if (parentMode === ApprovalMode.PLAN || FREE_MODES.has(parentMode)) return parentMode;
  if (agentMode === BUBBLE_APPROVAL_MODE) return ApprovalMode.DEFAULT;
  const wanted = readApprovalMode(agentMode);
  // No question stands before an agent, so it must not be a way around those about its work.
  if (!wanted || (FREE_MODES.has(wanted) && !isTrustedFolder)) return parentMode;
  return wanted;
}

/**
 * Only the user frees an agent from questions: in his own definitions, by agreeing to those of an
 * extension, or by the mode of the session. One that came with a project asks wherever its parent does.
 */
export function limitForeignApprovalMode(
  mode: ApprovalMode,
  parentMode: ApprovalMode,
  level: SubagentLevel,
): ApprovalMode {
  return level === 'project' && isStricterMode(parentMode, mode) ? parentMode : mode;
}

/** An agent that goes on keeps its mode, unless it would be freer than one that starts now. */
export function reconcileResumedApprovalMode(
  persistedMode: string,
  currentMode: ApprovalMode,
): ApprovalMode {
  const mode = readApprovalMode(persistedMode) ?? ApprovalMode.DEFAULT;
  return isStricterMode(mode, currentMode) ? mode : currentMode;
}
