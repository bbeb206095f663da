/** Translates what commands and skills for Claude Code say into the placeholders of this system. */
import { ROOT_VARIABLES } from './claude.ts';

/** `Fix $ARGUMENTS` becomes `Fix {{args}}`, and a command whose output is wanted `!{git status}`. */
export function convertClaudeCommand(text: string): string {
  return insert(text, EXTENSION_PATH)
    .replaceAll(ARGUMENTS, '{{args}}')
    .replace(SHELL_OUTPUT, (whole, command: string) =>
      isBalanced(command) ? `!{${command}}` : whole.slice(1),
    );
}

/**
 * The model also loads skills by itself, and so reads them as they are: the words of the user stand
 * behind them, and commands are its own business. `root` leads from the skill to the plug-in.
 */
export function convertClaudeSkill(text: string, root: string): string {
  return insert(text, root)
    .replaceAll(ARGUMENTS, '(what the user asks for)')
    .replace(SHELL_OUTPUT, (_, command: string) => `(run \`${command}\` for this)`);
}

function insert(text: string, root: string): string {
  return ROOT_VARIABLES.reduce((result, variable) => result.replaceAll(variable, () => root), text);
}

/** Is filled in when the command runs: until then the extension may move. */
export const EXTENSION_PATH = '${extensionPath}';
const ARGUMENTS = '$ARGUMENTS';
// !`git status --short`
const SHELL_OUTPUT = /!`([^`\n]+)`/g;

/** The brace that closes a command of ours is found by counting. */
function isBalanced(command: string): boolean {
  let depth = 0;
  for (const character of command) {
    if (character === '{') depth++;
    if (character === '}' && --depth < 0) return false;
  }
  return depth === 0;
}
