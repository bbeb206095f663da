/** Commands that open something leave no line in the conversation: what they open tells enough. */
import { isPickerOnlyModelInvocation } from '../shared/modelArguments.ts';
import type { SlashCommand } from './slashCommand.ts';

export function shouldHideSlashCommandInvocation(
  command: Pick<SlashCommand, 'kind'> | undefined,
  canonicalPath: readonly string[],
  args: string,
): boolean {
  if (command?.kind !== 'built-in') return false;
  const path = canonicalPath.join(' ');
  // Without colours there is no dialog, and the answer would stand alone.
  if (path === 'theme' && process.env['NO_COLOR']) return false;
  // The answer repeats the question.
  if (path === 'btw') return true;
  if (SLASH_COMMAND_ROOTS_HIDE_INVOCATION.has(path)) return true;
  if (!BARE_SLASH_COMMANDS_HIDE_INVOCATION.has(path)) return false;
  return path === 'model' ? isPickerOnlyModelInvocation(args) : args.trim() === '';
}

const SLASH_COMMAND_ROOTS_HIDE_INVOCATION: ReadonlySet<string> = new Set([
  'auth',
  'clear',
  'config',
  'delete',
  'editor',
  'new',
  'permissions',
  'resume',
  'rewind',
  'theme',
]);

/** Only without arguments. */
const BARE_SLASH_COMMANDS_HIDE_INVOCATION: ReadonlySet<string> = new Set([
  'agents',
  'approval-mode',
  'diff',
  'directory',
  'effort',
  'extensions',
  'help',
  'hooks',
  'mcp',
  'memory',
  'model',
  'output-style',
  'stats',
  'statusline',
  'tasks',
  'trust',
  'workflows',
]);
