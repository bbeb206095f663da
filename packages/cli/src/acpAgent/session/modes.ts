import { NOTIFY_METHODS } from '@tarn-code/acp-bridge/protocol/extMethods';
import { NOTIFICATION_VERSION } from '@tarn-code/acp-bridge/protocol/protocolVersions';
import { APPROVAL_MODES, ApprovalMode } from '@tarn-code/core/config/approvalMode';
import type { Config } from '@tarn-code/core/config/config';
import { TrustGateError } from '@tarn-code/core/config/trustVerdict';
import { invalidParams } from '../requestErrors.ts';

export interface ModeChange {
  /** Whether to plan first. The mode is then that in which the plan will be carried out. */
  planMode?: boolean;
  /** Writes the choice down. Where that fails, the mode stays as it was. */
  save?: () => void;
}

/** Fails, and leaves the mode as it is, when the folder is not trusted enough for it. */
export function changeMode(
  config: Config,
  modeId: string,
  { planMode, save }: ModeChange = {},
): ApprovalMode {
  const mode = APPROVAL_MODES.find(each => each === modeId);
  if (!mode) throw invalidParams(`Unknown approval mode: ${modeId}`);
  if (planMode !== undefined && mode === ApprovalMode.PLAN) {
    throw invalidParams('A plan is carried out in another mode than that for planning');
  }
  save?.();
  try {
    if (planMode === undefined) config.setApprovalMode(mode);
    else config.setPlanMode(planMode, mode);
  } catch (error) {
    if (error instanceof TrustGateError) throw invalidParams(error.message);
    throw error;
  }
  return config.getApprovalMode();
}

/** For daemons, which show more than the protocol's own update tells. */
export function describeMode(config: Config, sessionId: string): object {
  const currentModeId = config.getApprovalMode();
  return {
    v: NOTIFICATION_VERSION,
    sessionId,
    currentModeId,
    ...(currentModeId === ApprovalMode.PLAN && {
      planExecutionMode: config.getPlanExecutionMode() ?? config.getPrePlanMode(),
    }),
  };
}

export const MODE_UPDATE_METHOD = NOTIFY_METHODS.mode;
