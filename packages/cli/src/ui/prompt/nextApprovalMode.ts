import { ApprovalMode } from '@tarn-code/core/config/approvalMode';
import type { Config } from '@tarn-code/core/config/config';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';

const ORDER: readonly ApprovalMode[] = [
  ApprovalMode.DEFAULT,
  ApprovalMode.AUTO_EDIT,
  ApprovalMode.AUTO,
  ApprovalMode.YOLO,
  ApprovalMode.PLAN,
];

type ModeConfig = Pick<
  Config,
  'getApprovalMode' | 'setApprovalMode' | 'setPlanMode' | 'getPlanExecutionMode' | 'getPrePlanMode'
>;

/** Key presses without a prompt between them. */
export interface ModeWalk {
  /** What the user has worked in. */
  from: ApprovalMode;
  reached: ApprovalMode;
  /** The newest prompt at that time. */
  promptId: number | undefined;
}

/**
 * Goes on to the next mode that is allowed here. The way to plan mode leads through all others, so
 * a plan is carried out in the mode in which the walk began and not in the last one passed.
 */
export function switchToNextApprovalMode(
  config: ModeConfig,
  last?: ModeWalk,
  promptId?: number,
): { walk: ModeWalk; refusal?: string } {
  const current = config.getApprovalMode();
  const goesOn = last?.reached === current && last.promptId === promptId;
  const from = goesOn ? last.from : workingModeOf(config);
  const start = ORDER.indexOf(current);
  let refusal: string | undefined;
  for (let step = 1; step < ORDER.length; step++) {
    const mode = ORDER[(start + step) % ORDER.length] ?? ApprovalMode.DEFAULT;
    try {
      if (mode === ApprovalMode.PLAN) config.setPlanMode(true, from);
      else config.setApprovalMode(mode);
      break;
    } catch (error) {
      refusal ??= getErrorMessage(error);
    }
  }
  const walk = { from, reached: config.getApprovalMode(), promptId };
  return { walk, ...(refusal && { refusal }) };
}

function workingModeOf(config: ModeConfig): ApprovalMode {
  const mode = config.getApprovalMode();
  if (mode !== ApprovalMode.PLAN) return mode;
  return config.getPlanExecutionMode() ?? config.getPrePlanMode() ?? ApprovalMode.DEFAULT;
}
