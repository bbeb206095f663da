/*
 * Keeps recognisable secrets out of the team's memory: text bound for that folder is searched, and
 * a hit throws a tool error giving its line and kind. Other paths return before their text is
 * searched.
 */
import { StructuredToolError } from '../../tools/base/toolBase.ts';
import { ToolErrorType } from '../../tools/base/toolTypes.ts';
import { findSecret } from '../../utils/text/secretPatterns.ts';
import { isTeamAutoMemPath } from '../store/memoryPaths.ts';

/** What is written into the memory of the team reaches everybody with the repository. */
export function assertSafeForTeam(filePath: string, text: string, projectRoot: string): void {
  if (!isTeamAutoMemPath(filePath, projectRoot)) return;
  const secret = findSecret(text);
  if (!secret) return;
  // The message says nothing was written, so this check has to run before the write.
  throw new StructuredToolError(
    `${filePath} was not written: line ${secret.line} looks like ${secret.kind}, and the team's memory is shared through the repository. Write the note without it.`,
    ToolErrorType.EXECUTION_FAILED,
  );
}
