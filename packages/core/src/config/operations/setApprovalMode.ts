import { ApprovalMode } from '../approvalMode.ts';
import type { Config } from '../config.ts';
import { deriveConfig } from '../derivedConfig.ts';
import { TrustGateError } from '../trustVerdict.ts';
import { holdDangerousRules } from './dangerousRules.ts';

export interface SetApprovalModeOptions {
  /** The user has accepted the plan, so the model needs no word about the end of plan mode. */
  approvedPlanExit?: boolean;
}

/** Refuses before anything has changed. */
export function setApprovalMode(
  config: Config,
  mode: ApprovalMode,
  { approvedPlanExit = false }: SetApprovalModeOptions = {},
): void {
  assertModeAllowed(config, mode);
  const previous = config.getApprovalMode();
  if (mode === previous) return;

  const manualExit = config.getManualPlanExitNoticeEventState();
  config.approvalMode = mode;
  config.approvalModeGeneration++;
  config.prePlanMode = mode === ApprovalMode.PLAN ? previous : undefined;
  config.planExecutionMode = undefined;
  if (previous === ApprovalMode.PLAN) {
    config.manualPlanExitNoticeEventState = {
      version: manualExit.version + 1,
      kind: approvedPlanExit ? 'clear' : 'manual-exit',
    };
  }
  followAutoMode(config);
}

/** Called for each change of the mode, and once when the rules have been loaded. */
export function followAutoMode(config: Config): void {
  const isAuto = config.getApprovalMode() === ApprovalMode.AUTO;
  const release = Object.hasOwn(config, 'releaseDangerousRules')
    ? config.releaseDangerousRules
    : undefined;
  if (isAuto && !release) config.releaseDangerousRules = holdDangerousRules(config);
  if (!isAuto && release) {
    config.releaseDangerousRules = undefined;
    release();
  }
}

export function defaultApprovalMode(): ApprovalMode {
  return ApprovalMode.DEFAULT;
}

/** A view with a mode of its own. Whoever makes it calls `cleanup` when the work has ended. */
export function deriveApprovalModeConfig(
  base: Config,
  mode: ApprovalMode,
): { config: Config; cleanup: () => void } {
  assertModeAllowed(base, mode);
  const cleanup = mode === ApprovalMode.AUTO ? holdDangerousRules(base) : () => {};
  return { config: deriveConfig(base, { approvalMode: mode }), cleanup };
}

/** Undecided trust is no obstacle: it was the user who chose the mode. */
function assertModeAllowed(config: Config, mode: ApprovalMode): void {
  const isHarmless = mode === ApprovalMode.PLAN || mode === ApprovalMode.DEFAULT;
  if (!isHarmless && config.isTrustedFolder() === false) throw new TrustGateError();
}
