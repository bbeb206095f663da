import { ApprovalMode, isStricterMode } from '../../config/approvalMode.ts';
import { deriveConfig, getSessionConfig } from '../../config/derivedConfig.ts';
import { keepForConfig, keepInherited } from '../../config/sessionState.ts';
import { TrustGateError } from '../../config/trustVerdict.ts';
import { holdDangerousRules } from './holdDangerousRules.ts';
import { getPlanExitEvent, type ModeHost, modeOf, setPlanExitEvent } from './modeState.ts';

export interface SetApprovalModeOptions {
  /** The user has accepted the plan, so the model needs no word about the end of plan mode. */
  approvedPlanExit?: boolean;
}

/** Refuses before anything has changed. */
export function setApprovalMode(
  config: ModeHost,
  mode: ApprovalMode,
  { approvedPlanExit = false }: SetApprovalModeOptions = {},
): void {
  assertModeAllowed(config, mode);
  // Its own one: an agent may be held to a stricter mode for now.
  const previous = config.approvalMode;
  if (mode === previous) return;

  const { version } = getPlanExitEvent(config);
  config.approvalMode = mode;
  rememberSessionMode(config);
  modeOf.set(config, {
    prePlanMode: mode === ApprovalMode.PLAN ? previous : undefined,
    planExecutionMode: undefined,
    generation: modeOf.get(config).generation + 1,
  });
  if (previous === ApprovalMode.PLAN) {
    const kind = approvedPlanExit ? 'clear' : 'manual-exit';
    setPlanExitEvent(config, { version: version + 1, kind });
  }
  followAutoMode(config);
}

/** Called for each change of the mode, and once when the rules have been loaded. */
export function followAutoMode(config: ModeHost): void {
  const isAuto = config.approvalMode === ApprovalMode.AUTO;
  const held = heldRulesOf(config);
  if (isAuto) held.release ??= holdDangerousRules(config);
  else {
    const { release } = held;
    held.release = undefined;
    release?.();
  }
}

/** There while the config is in mode `auto`. */
const heldRulesOf = keepForConfig<{ release: (() => void) | undefined }>(() => ({
  release: undefined,
}));

export function defaultApprovalMode(): ApprovalMode {
  return ApprovalMode.DEFAULT;
}

/**
 * A view with a mode of its own, which follows when the user makes the session stricter. Call `cleanup`
 * when the work has ended.
 */
export function deriveApprovalModeConfig<Base extends ModeHost>(
  base: Base,
  mode: ApprovalMode,
): { config: Base; cleanup: () => void } {
  assertModeAllowed(base, mode);
  const cleanup = mode === ApprovalMode.AUTO ? holdDangerousRules(base) : () => {};
  const config = deriveConfig<Base, ModeHost>(base, {
    approvalMode: mode,
    getApprovalMode(this: ModeHost) {
      return limitToSession(this);
    },
  });
  rememberSessionMode(config);
  return { config, cleanup };
}

/** An agent may be meant to work more freely than its session: only what comes later limits it. */
function limitToSession(config: ModeHost): ApprovalMode {
  const own = config.approvalMode;
  const now = getSessionConfig(config).getApprovalMode();
  const isStricterNow = isStricterMode(now, sessionModes.get(config).mode);
  return isStricterNow && isStricterMode(now, own) ? now : own;
}

function rememberSessionMode(config: ModeHost): void {
  sessionModes.set(config, { mode: getSessionConfig(config).getApprovalMode() });
}

/** In which mode the session was when an agent got its own. */
const sessionModes = keepInherited<{ mode: ApprovalMode }>({ mode: ApprovalMode.PLAN });

/** Undecided trust is no obstacle: it was the user who chose the mode. */
function assertModeAllowed(config: ModeHost, mode: ApprovalMode): void {
  const isHarmless = mode === ApprovalMode.PLAN || mode === ApprovalMode.DEFAULT;
  if (!isHarmless && config.isTrustedFolder() === false) throw new TrustGateError();
}
