import { ApprovalMode } from '../approvalMode.ts';
import type { Config } from '../config.ts';
import { isDerivedConfig } from '../derivedConfig.ts';
import type { PlanExitCursor, SessionWorkflowPlanRevision } from '../fields.ts';
import { TrustGateError } from '../trustVerdict.ts';
import { getPlanExitEvent } from './ownState.ts';
import type { SetApprovalModeOptions } from './setApprovalMode.ts';

/** Switches plan mode together with the mode in which the plan will be carried out. */
export function setPlanMode(
  config: Config,
  enabled: boolean,
  executionMode: ApprovalMode,
  options?: SetApprovalModeOptions,
): void {
  if (isDerivedConfig(config)) {
    throw new Error('Derived Configs cannot change plan workflow mode');
  }
  if (executionMode === ApprovalMode.PLAN) {
    throw new Error('Plan is not an execution approval mode');
  }
  // Also on the way in: the mode would be there as soon as the plan is accepted.
  const isPrivileged = executionMode !== ApprovalMode.DEFAULT;
  if (isPrivileged && config.isTrustedFolder() === false) throw new TrustGateError();
  config.setApprovalMode(enabled ? ApprovalMode.PLAN : executionMode, options);
  config.planExecutionMode = enabled ? executionMode : undefined;
}

export interface ManualPlanExitNotice {
  version: number;
  currentMode: ApprovalMode;
}

/** Each conversation gets the notice of one exit once. */
export function takePendingManualPlanExitNotice(config: Config): ManualPlanExitNotice | undefined {
  const { version, kind } = getPlanExitEvent(config);
  const cursor = getPlanExitCursor(config);
  if (version <= cursor.seenVersion) return undefined;
  cursor.seenVersion = version;
  const currentMode = config.getApprovalMode();
  if (kind !== 'manual-exit' || currentMode === ApprovalMode.PLAN) return undefined;
  return { version, currentMode };
}

/** For a notice that never reached the model. */
export function restorePendingManualPlanExitNotice(config: Config, version: number): void {
  const event = getPlanExitEvent(config);
  const cursor = getPlanExitCursor(config);
  const isCurrent =
    event.version === version &&
    event.kind === 'manual-exit' &&
    config.getApprovalMode() !== ApprovalMode.PLAN &&
    cursor.seenVersion === version;
  if (isCurrent) cursor.seenVersion = Math.max(0, version - 1);
}

/** Approvals of an older plan are told by this one. Nothing, or a plan without todo items, clears it. */
export function setSessionWorkflowPlanRevision(
  config: Config,
  revision: (Omit<SessionWorkflowPlanRevision, 'approved'> & { approved?: boolean }) | undefined,
): void {
  const { planId = '', sourceCallId = '', todoIds = [], approved } = revision ?? {};
  const ids = new Set(todoIds.filter(id => typeof id === 'string' && id.trim() !== ''));
  const isUsable =
    config.isSessionWorkflowEnabled() && planId.trim() && sourceCallId.trim() && ids.size > 0;
  config.sessionWorkflowPlanRevision = isUsable
    ? { planId, sourceCallId, todoIds: [...ids], ...(approved && { approved: true }) }
    : undefined;
}

function getPlanExitCursor(config: Config): PlanExitCursor {
  if (!Object.hasOwn(config, 'manualPlanExitCursor') || !config.manualPlanExitCursor) {
    config.manualPlanExitCursor = { seenVersion: 0 };
  }
  return config.manualPlanExitCursor;
}
