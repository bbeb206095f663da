import { createDebugLogger } from '../../log/debugLogger.ts';
import { extractCommandRules } from '../../shell/commands/commandRules.ts';
import { isShellCommandReadOnlyASTInDirectory } from '../../shell/commands/commandSafety.ts';
import { hasShellSubstitution } from '../../shell/commands/commandSafetyFallback.ts';
import { getCommandRoot, splitCommands } from '../../shell/commands/commandSplitting.ts';
import { getCommandSegments, unwrapWholeCommand } from '../../shell/commands/commandWrappers.ts';
import { ToolDisplayNames } from '../base/toolNames.ts';
import type { ExecConfirmationDetails } from '../base/toolTypes.ts';

/** What the user is asked about a command line. */
export async function describeCommand(
  command: string,
  directory: string,
): Promise<ExecConfirmationDetails> {
  const roots = getCommandSegments(command).map(segment => getCommandRoot(segment));
  const rules = await readRules(command, directory);
  const hasSubstitution =
    hasShellSubstitution(command) || hasShellSubstitution(unwrapWholeCommand(command));
  return {
    type: 'exec',
    title: 'Confirm Shell Command',
    command,
    rootCommand: [...new Set(roots.filter(Boolean))].join(', '),
    permissionRules: rules.map(rule => `${ToolDisplayNames.SHELL}(${rule})`),
    ...(rules.length === 0 && { hideAlwaysAllow: true }),
    ...(hasSubstitution && { warnings: [SUBSTITUTION_WARNING] }),
    onConfirm: async () => {},
  };
}

async function readRules(command: string, directory: string): Promise<string[]> {
  try {
    const rules = await extractCommandRules(command);
    const needed = new Set<string>();
    for (const segment of splitCommands(command)) {
      // With a rule for `echo`, whatever it writes into a file would be allowed, too.
      if (await isShellCommandReadOnlyASTInDirectory(segment, directory)) continue;
      for (const rule of await extractCommandRules(segment)) needed.add(rule);
    }
    return needed.size > 0 ? rules.filter(rule => needed.has(rule)) : rules;
  } catch (error) {
    log.warn('No permission rules for a command:', error);
    return [];
  }
}

const SUBSTITUTION_WARNING =
  'This command holds a substitution: the shell runs the commands inside of it first, and their output becomes a part of the line.';
const log = createDebugLogger('SHELL');
