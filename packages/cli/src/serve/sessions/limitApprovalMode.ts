import {
  ApprovalMode,
  isStricterMode,
  readApprovalMode,
} from '@tarn-code/core/config/approvalMode';
import type { WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';

/** For sessions that nobody has typed for: they ask before they do something, whatever the project allows. */
export async function limitApprovalMode(
  { bridge }: Pick<WorkspaceRuntime, 'bridge'>,
  sessionId: string,
): Promise<void> {
  const mode = readApprovalMode(bridge.getSessionSummary(sessionId).currentApprovalMode);
  if (mode && !isStricterMode(ApprovalMode.DEFAULT, mode)) return;
  await bridge.setSessionApprovalMode(sessionId, ApprovalMode.DEFAULT);
}
