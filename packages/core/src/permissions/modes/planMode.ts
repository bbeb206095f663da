import { ApprovalMode } from '../../config/approvalMode.ts';
import { getSessionConfig, isDerivedConfig } from '../../config/derivedConfig.ts';
import { keepForConfig, keepInherited } from '../../config/sessionState.ts';
import { TrustGateError } from '../../config/trustVerdict.ts';
import { getPlanExitEvent, type ModeHost, modeOf } from './modeState.ts';
import type { SetApprovalModeOptions } from './setApprovalMode.ts';

/** Switches plan mode together with the mode in which the plan will be carried out. */
export function setPlanMode(
  config: ModeHost & {
    setApprovalMode(mode: ApprovalMode, options?: SetApprovalModeOptions): void;
  },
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
  modeOf.set(config, {
    ...modeOf.get(config),
    planExecutionMode: enabled ? executionMode : undefined,
  });
}

export interface ManualPlanExitNotice {
  version: number;
  currentMode: ApprovalMode;
}

/** Each conversation gets the notice of one exit once. */
export function takePendingManualPlanExitNotice(
  config: ModeHost,
): ManualPlanExitNotice | undefined {
  const { version, kind } = getPlanExitEvent(config);
  const cursor = cursorOf(config);
  if (version <= cursor.seenVersion) return undefined;
  cursor.seenVersion = version;
  const currentMode = config.getApprovalMode();
  if (kind !== 'manual-exit' || currentMode === ApprovalMode.PLAN) return undefined;
  return { version, currentMode };
}

/** For a notice that never reached the model. */
export function restorePendingManualPlanExitNotice(config: ModeHost, version: number): void {
  const event = getPlanExitEvent(config);
  const cursor = cursorOf(config);
  const isCurrent =
    event.version === version &&
    event.kind === 'manual-exit' &&
    config.getApprovalMode() !== ApprovalMode.PLAN &&
    cursor.seenVersion === version;
  if (isCurrent) cursor.seenVersion = Math.max(0, version - 1);
}

/** Approvals of an older plan are told by this one. Nothing, or a plan without todo items, clears it. */
export function setSessionWorkflowPlanRevision(
  config: { isSessionWorkflowEnabled(): boolean },
  revision: (Omit<SessionWorkflowPlanRevision, 'approved'> & { approved?: boolean }) | undefined,
): void {
  const { planId = '', sourceCallId = '', todoIds = [], approved } = revision ?? {};
  const ids = new Set(todoIds.filter(id => typeof id === 'string' && id.trim() !== ''));
  const isUsable =
    config.isSessionWorkflowEnabled() && planId.trim() && sourceCallId.trim() && ids.size > 0;
  // What an agent plans is the plan of the session.
  workflowPlans.set(getSessionConfig(config), {
    revision: isUsable
      ? { planId, sourceCallId, todoIds: [...ids], ...(approved && { approved: true }) }
      : undefined,
  });
}

export function getSessionWorkflowPlanRevision(
  config: object,
): SessionWorkflowPlanRevision | undefined {
  return workflowPlans.get(config).revision;
}

/** The plan by whose todo items a session works. */
export interface SessionWorkflowPlanRevision {
  planId: string;
  /** The tool call that made the plan. */
  sourceCallId: string;
  todoIds: readonly string[];
  approved?: true;
}

const workflowPlans = keepInherited<{ revision?: SessionWorkflowPlanRevision | undefined }>({});

/** The last exit that a conversation has heard of. */
const cursorOf = keepForConfig(() => ({ seenVersion: 0 }));
