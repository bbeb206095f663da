import { isBtwCommand, isSlashCommand } from '../../slashCommands/model/matchSlashCommand.ts';
import type { NewSubmission } from './promptQueue.ts';
import type { SubmitOptions } from './submitPrompt.ts';

/**
 * Says what was typed: `!ls` is for the shell, `/model` a command, all else a prompt. In shell mode the
 * "!" is left out. Everybody behind goes by the kind and looks at the text no more.
 */
export function sortSubmission(
  text: string,
  { deferUntilIdle = false, submittedPrompt, shellModeActive = false }: SortOptions = {},
): NewSubmission {
  const common = { deferUntilIdle, ...(submittedPrompt !== undefined && { submittedPrompt }) };
  if (shellModeActive) return { kind: 'shell', text, ...common };
  if (text.startsWith('!')) return { kind: 'shell', text: text.slice(1).trim(), ...common };
  const kind = findKind(text);
  return { kind, text: kind === 'quit' ? '/quit' : text, ...common };
}

export type SortOptions = SubmitOptions & { shellModeActive?: boolean };

function findKind(text: string): NewSubmission['kind'] {
  if (QUIT_COMMAND.test(text)) return 'quit';
  if (isBtwCommand(text)) return 'side_question';
  return isSlashCommand(text) ? 'command' : 'prompt';
}

/** As shells and interpreters take it, too. */
const QUIT_COMMAND = /^\s*\/?(?:quit|exit)\s*$/;
