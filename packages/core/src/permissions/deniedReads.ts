/**
 * A file that a rule forbids to read stays away from the model, whichever way its text would take: a
 * tool, a mention, a context file, an editor.
 */
import { ApprovalMode } from '../config/approvalMode.ts';
import type { SessionValues } from '../config/values.ts';
import { ToolNames } from '../tools/base/toolNames.ts';
import { getRealPath } from '../utils/paths/paths.ts';
import { buildPermissionCheckContext } from './permissionFlow.ts';
import type { PermissionManager } from './permissionManager.ts';

export interface ReadingSession extends Pick<SessionValues, 'getTargetDir'> {
  getPermissionManager():
    | Pick<PermissionManager, 'findMatchingDenyRule' | 'findMatchingAskRule'>
    | undefined;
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
 * Why a file stays away that would reach the model without anyone asking for it: a rule of the project, a skill, an agent.
 * Such a file may be a link to one that the model gets only after a question, and here there is none.
 * Nor is there one for an imported file, which `TARN.md` names as `@notes.txt`.
 */
export function explainClosedFile(
  session: ReadingSession,
  filePath: string,
  isImported = false,
): string | undefined {
  const denial = findReadDenial(session, filePath);
  if (denial !== undefined) return describeReadDenial(denial);
  const target = getRealPath(filePath);
  if (target === filePath && !isImported) return undefined;
  const question = session.getPermissionManager()?.findMatchingAskRule({
    toolName: ToolNames.READ_FILE,
    filePath: target,
    cwd: session.getTargetDir(),
  });
  // "Read" alone asks for every file, and says nothing of this one.
  if (!question?.includes('(')) return undefined;
  if (target === filePath) return `The rule "${question}" lets no one read it without a question.`;
  return `It is a link to a file that the rule "${question}" lets no one read without a question.`;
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
  if (manager?.hasMatchingAskRule(buildPermissionCheckContext(toolName, toolParams, cwd))) {
    return () => true;
  }
  return filePath => !isReadAsked(session, filePath);
}

/** Whether a rule wants the user to be asked each time that the file is read. */
export function isReadAsked(session: SearchingSession, filePath: string): boolean {
  if (session.getApprovalMode() === ApprovalMode.YOLO) return false;
  const context = { toolName: ToolNames.READ_FILE, filePath, cwd: session.getTargetDir() };
  return session.getPermissionManager()?.hasMatchingAskRule(context) ?? false;
}

export function describeReadDenial(rule: string): string {
  return `The rule "${rule}" forbids to read it.`;
}
