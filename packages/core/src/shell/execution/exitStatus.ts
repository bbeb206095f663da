import { getCommandRoot, splitCommands } from '../commands/commandSplitting.ts';
import { normalizeExecutableName } from '../commands/commandWrappers.ts';
import { scanShellTokens } from '../commands/shellTokens.ts';

/** Whether an exit code tells of a failure. `grep` ends with 1 when it found nothing. */
export function isShellExitError(command: string, exitCode: number | undefined): boolean {
  if (!exitCode) return false;
  if (exitCode !== 1) return true;
  const segment = getExitStatusSegment(command);
  const program = segment && getCommandRoot(segment);
  return !program || !ANSWERS_WITH_STATUS_1.has(normalizeExecutableName(program));
}

const ANSWERS_WITH_STATUS_1: ReadonlySet<string> = new Set(
  'grep egrep fgrep zgrep rg diff cmp test [ pgrep'.split(' '),
);

/** The segment whose exit status is the line's: the only one, or the last of a pipeline. */
export function getExitStatusSegment(command: string): string | undefined {
  const tokens = scanShellTokens(command.trim());
  if (!tokens) return undefined;
  const segments = splitCommands(command);
  const operators = tokens.filter(token => token.kind === 'control').map(token => token.text);
  const isPipeline = operators.every(operator => operator === '|' || operator === '|&');
  return segments.length === 1 || isPipeline ? segments.at(-1) : undefined;
}
