/**
 * A file that a rule forbids to read stays away from the model, whichever way its text would take: a
 * tool, a mention, a context file, an editor.
 */
import type { SessionValues } from '../config/values.ts';
import { ToolNames } from '../tools/base/toolNames.ts';
import type { PermissionManager } from './permissionManager.ts';

export interface ReadingSession extends Pick<SessionValues, 'getTargetDir'> {
  getPermissionManager(): Pick<PermissionManager, 'findMatchingDenyRule'> | undefined;
}

/** The rule that forbids it, as its user has written it. */
export function findReadDenial(session: ReadingSession, filePath: string): string | undefined {
  const cwd = session.getTargetDir();
  return session
    .getPermissionManager()
    ?.findMatchingDenyRule({ toolName: ToolNames.READ_FILE, filePath, cwd });
}

export function describeReadDenial(rule: string): string {
  return `The rule "${rule}" forbids to read it.`;
}
