/**
 * A file that a rule forbids to read stays away from the model, whichever way its text would take: a
 * tool, a mention, a context file, an editor.
 */
import { ApprovalMode } from '../config/approvalMode.ts';
import type { SessionValues } from '../config/values.ts';
import { ToolNames } from '../tools/base/toolNames.ts';
import { buildPermissionCheckContext } from './permissionFlow.ts';
import type { PermissionManager } from './permissionManager.ts';

export interface ReadingSession extends Pick<SessionValues, 'getTargetDir'> {
  getPermissionManager(): Pick<PermissionManager, 'findMatchingDenyRule'> | undefined;
}

export interface SearchingSession extends Pick<SessionValues, 'getTargetDir' | 'getApprovalMode'> {
  getPermissionManager(): Pick<PermissionManager, 'hasMatchingAskRule'> | undefined;
}

/** The rule that forbids it, as its user has written it. */
export function findReadDenial(session: ReadingSession, filePath: string): string | undefined {
  const cwd = session.getTargetDir();
  return session
    .getPermissionManager()
    ?.findMatchingDenyRule({ toolName: ToolNames.READ_FILE, filePath, cwd });
}

/**
 * Says of which files a search may show lines. A rule that wants a question about `secrets` also stands when the search
 * is for a text in the whole project. It is answered when the rule holds back the search itself.
 */
export function createFoundFileTest(
  session: SearchingSession,
  toolName: string,
  toolParams: Record<string, unknown>,
): (filePath: string) => boolean {
  const manager = session.getPermissionManager();
  const cwd = session.getTargetDir();
  const isAnswered =
    session.getApprovalMode() === ApprovalMode.YOLO ||
    manager?.hasMatchingAskRule(buildPermissionCheckContext(toolName, toolParams, cwd));
  if (!manager || isAnswered) return () => true;
  return filePath => !manager.hasMatchingAskRule({ toolName: ToolNames.READ_FILE, filePath, cwd });
}

export function describeReadDenial(rule: string): string {
  return `The rule "${rule}" forbids to read it.`;
}
