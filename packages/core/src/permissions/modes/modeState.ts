import type { ApprovalMode } from '../../config/approvalMode.ts';
import { keepInherited } from '../../config/sessionState.ts';
import type { PermissionManager } from '../permissionManager.ts';

/** What the approval mode asks of a session. */
export interface ModeHost {
  approvalMode: ApprovalMode;
  getApprovalMode(): ApprovalMode;
  isTrustedFolder(): boolean | undefined;
  getPermissionManager(): PermissionManager | undefined;
}

/** What a config with a mode of its own has for itself. */
export const modeOf = keepInherited<ModeState>({
  prePlanMode: undefined,
  planExecutionMode: undefined,
  generation: 0,
});

interface ModeState {
  prePlanMode: ApprovalMode | undefined;
  /** There while plan mode is on and the user has said which mode follows it. */
  planExecutionMode: ApprovalMode | undefined;
  /** Rises with each change of the mode: a call judged before the change notices it by this. */
  generation: number;
}

/** Tells the model, once, that the user has left plan mode by hand. */
export interface PlanExitEvent {
  version: number;
  kind: 'clear' | 'manual-exit';
}

/** A config with a mode of its own leaves plan mode by itself. */
export function getPlanExitEvent(config: object): PlanExitEvent {
  const hasOwnMode =
    Object.hasOwn(config, 'approvalMode') || Object.hasOwn(config, 'getApprovalMode');
  // Written down for this config, so that an exit of its base no longer counts for it.
  if (hasOwnMode && !planExits.isOwn(config)) planExits.set(config, planExits.get(config));
  return planExits.get(config);
}

export function setPlanExitEvent(config: object, event: PlanExitEvent): void {
  planExits.set(config, event);
}

const planExits = keepInherited<PlanExitEvent>({ version: 0, kind: 'clear' });
