/** Teammates whose plan the leader has to approve before they change anything. */
import { ApprovalMode } from '../../config/approvalMode.ts';
import type { Config } from '../../config/config.ts';
import { getSessionConfig } from '../../config/derivedConfig.ts';
import { getTeamIdentity } from '../../runtime/asyncContexts.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import { resolveSubagentApprovalMode } from '../runtime/approvalMode.ts';

/** Whether the one who works with this config is such a teammate, and still waits. */
export function isPlanRequiredTeammateAwaitingApproval(
  config: Pick<Config, 'getApprovalMode'>,
): boolean {
  const isPlanner = getTeamIdentity()?.isPlanFirst === true;
  return isPlanner && config.getApprovalMode() === ApprovalMode.PLAN;
}

export function getPlanRequiredTeammatePreApprovalMessage(): string {
  return `The leader has to approve your plan first: present it with ${ToolNames.EXIT_PLAN_MODE}. Until then you can write to the leader alone.`;
}

/** It works from then on as the session does. False while the user himself only wants plans. */
export function leavePlanMode(config: Config): boolean {
  const session = getSessionConfig(config);
  const isTrusted = config.isTrustedFolder() === true;
  const mode = resolveSubagentApprovalMode(session.getApprovalMode(), undefined, isTrusted);
  config.setApprovalMode(mode, { approvedPlanExit: true });
  return mode !== ApprovalMode.PLAN;
}
