import { isDeepStrictEqual } from 'node:util';
import { ApprovalMode } from '../config/approvalMode.ts';
import type { SessionValues } from '../config/values.ts';
import { classifyShellCommandSafety } from '../shell/commands/commandSafety.ts';
import { StructuredToolError } from '../tools/base/toolBase.ts';
import { ToolNames } from '../tools/base/toolNames.ts';
import type { ToolRegistry } from '../tools/base/toolRegistry.ts';
import {
  type ToolCallConfirmationDetails,
  ToolConfirmationOutcome,
  type ToolConfirmationPayload,
  ToolErrorType,
} from '../tools/base/toolTypes.ts';
import { resolvePath } from '../utils/paths/paths.ts';
import { SHELL_LIKE_TOOLS } from './ruleParser.ts';

/** How plan mode judged a shell command, and the state in which it did. */
export interface PlanModeShellDecision {
  classification: 'not-applicable' | 'read-only' | 'write' | 'unknown';
  /** The exact text that the user is shown. */
  rawCommand: string;
  /** The error of a call that can't be offered for approval. */
  noApprovalMessage: string;
  snapshot: PlanModeSnapshot;
}

export interface PlanModeSnapshot {
  /** A copy of its own. */
  requestArgs: Record<string, unknown>;
  cwd: string;
  approvalMode: string;
  approvalModeGeneration: number;
}

export interface ToolCallAnswer {
  outcome: ToolConfirmationOutcome;
  payload?: ToolConfirmationPayload;
}

export interface PlanModeConfig extends Pick<SessionValues, 'getApprovalMode' | 'getTargetDir'> {
  getApprovalModeGeneration(): number;
  getToolRegistry(): ToolRegistry | undefined;
}

export const STALE_APPROVAL_MESSAGE =
  'The approval no longer fits: the command, the folder or the mode has changed. Nothing was run.';
export const UNKNOWN_COMMAND_WARNING =
  'This command could not be classified. Plan mode runs it once, exactly as shown.';

/** Judges a shell command for plan mode. All other calls are `not-applicable`. */
export async function decidePlanModeShell(
  config: PlanModeConfig,
  toolName: string,
  args: Record<string, unknown>,
): Promise<PlanModeShellDecision> {
  const { command, directory } = args;
  const rawCommand = typeof command === 'string' ? command : '';
  const snapshot: PlanModeSnapshot = {
    requestArgs: structuredClone(args),
    cwd: config.getTargetDir(),
    approvalMode: config.getApprovalMode(),
    approvalModeGeneration: config.getApprovalModeGeneration(),
  };
  const noApprovalMessage = `Tool "${toolName}" was not run: plan mode is on, and this command changes something or can't be approved. Use commands that only read. ${describePlanModeEnd(config)}`;
  const isApplicable =
    config.getApprovalMode() === ApprovalMode.PLAN && SHELL_LIKE_TOOLS.has(toolName);
  const targetDir = config.getTargetDir();
  const folder = typeof directory === 'string' ? resolvePath(targetDir, directory) : targetDir;
  const classification = isApplicable
    ? await classifyShellCommandSafety(rawCommand, folder)
    : 'not-applicable';
  return { classification, rawCommand, noApprovalMessage, snapshot };
}

/** For a model that wants to go on with the work. Not every session can hand a plan over. */
export function describePlanModeEnd(config: Pick<PlanModeConfig, 'getToolRegistry'>): string {
  return config.getToolRegistry()?.getAllToolNames().includes(ToolNames.EXIT_PLAN_MODE)
    ? `Finish the plan and call ${ToolNames.EXIT_PLAN_MODE} first.`
    : 'Finish the plan and give it as your answer: only the user can end plan mode.';
}

/** What the user is shown: the very command, and no choice that would allow more than it. */
export function decoratePlanModeShellConfirmation(
  decision: PlanModeShellDecision,
  confirmation: ToolCallConfirmationDetails,
): ToolCallConfirmationDetails {
  const { classification, noApprovalMessage, rawCommand } = decision;
  if (classification === 'not-applicable') return confirmation;
  const isUnknown = classification === 'unknown';
  if (confirmation.type === 'ask_user_question') throw notApprovable(noApprovalMessage);
  if (!isUnknown) return { ...confirmation, hideAlwaysAllow: true };
  if (confirmation.type === 'exec') {
    const warnings = addWarnings(confirmation.warnings, UNKNOWN_COMMAND_WARNING);
    return { ...confirmation, hideAlwaysAllow: true, warnings };
  }
  if (confirmation.type !== 'edit') throw notApprovable(noApprovalMessage);
  return {
    ...confirmation,
    hideAlwaysAllow: true,
    hideModify: true,
    skipIdeDiff: true,
    // The user approves the command, and not only the change that is shown.
    warnings: addWarnings(
      confirmation.warnings,
      UNKNOWN_COMMAND_WARNING,
      `Exact shell command: \`${rawCommand}\``,
    ),
  };
}

function notApprovable(message: string): StructuredToolError {
  return new StructuredToolError(message, ToolErrorType.EXECUTION_DENIED);
}

function addWarnings(present: readonly string[] = [], ...added: string[]): string[] {
  return [...new Set([...present, ...added])];
}

/** In plan mode only a plain "once" for the very command that was shown lets it run. */
export async function validatePlanModeShellApproval({
  config,
  decision,
  invocationParams,
  signal,
  outcome,
  payload,
}: {
  config: PlanModeConfig;
  decision: PlanModeShellDecision;
  /** Of the call that waits: a hook may have changed what the model asked for. */
  invocationParams: object;
  signal: AbortSignal;
} & ToolCallAnswer): Promise<ToolCallAnswer> {
  if (decision.classification === 'not-applicable') return { outcome, payload };
  if (outcome === ToolConfirmationOutcome.Cancel) {
    const cancelMessage = payload?.cancelMessage;
    return cancelMessage === undefined ? { outcome } : { outcome, payload: { cancelMessage } };
  }
  const { snapshot } = decision;
  const isSameContext =
    !signal.aborted &&
    config.getTargetDir() === snapshot.cwd &&
    config.getApprovalMode() === snapshot.approvalMode &&
    config.getApprovalModeGeneration() === snapshot.approvalModeGeneration &&
    isDeepStrictEqual({ ...invocationParams }, snapshot.requestArgs);
  const isSameCommand =
    payload?.newContent === undefined &&
    (payload?.updatedInput === undefined ||
      isDeepStrictEqual(payload.updatedInput, snapshot.requestArgs));
  if (isSameContext && isSameCommand && outcome === ToolConfirmationOutcome.ProceedOnce) {
    return { outcome };
  }
  return {
    outcome: ToolConfirmationOutcome.Cancel,
    payload: { cancelMessage: STALE_APPROVAL_MESSAGE },
  };
}
