/**
 * The classifier without a syntax tree: at once, on the text alone, and stricter wherever the tree
 * would be needed to be sure.
 */
import { readdirSync } from 'node:fs';
import { getShellConfiguration } from '../execution/shellConfiguration.ts';
import { reachesOtherComputer } from '../lines/networkPaths.ts';
import {
  mayRunOn,
  normalizeTokens,
  readSimpleCommands,
  STRUCTURE_WORDS,
  splitCommands,
} from './commandSplitting.ts';
import { mayDisguiseKeys } from './disguisedKeys.ts';
import { localGitConfigMakesCommandUnsafe, projectMakesCommandUnsafe } from './gitConfigRisks.ts';
import { readWordPieces, scanShellTokens } from './shellTokens.ts';
import { assignsForOthers, evaluateSimpleCommand } from './simpleCommandSafety.ts';
import { hasShellBraceExpansion } from './textScans.ts';

export function isShellCommandReadOnly(command: string): boolean {
  if (typeof command !== 'string' || !command.trim() || !isReadByBash(command)) return false;
  if (reachesOtherComputer(command)) return false;
  if (MALFORMED_OPERATORS.test(command) || ASSIGNMENT_BETWEEN.test(command)) return false;
  // Line breaks within a command, here-documents and groups are for the tree.
  if (/\\(?:\n|$)|<<|\0/.test(command)) return false;
  const tokens = scanShellTokens(command);
  if (!tokens || tokens.some(({ text }) => /^[()]$/.test(text) || STRUCTURE_WORDS.has(text))) {
    return false;
  }
  const commands = readSimpleCommands(command) ?? [];
  if (assignsForOthers(commands) || mayDisguiseKeys(commands, command) || mayRunOn(command))
    return false;
  const segments = splitCommands(command);
  return segments.length > 0 && segments.every(evaluateShellSegment);
}

const MALFORMED_OPERATORS = /(?:&&|\|\|?|;)\s*(?:&|\||;)|^\s*[&|;]|(?:&&|\|)\s*$/;
/** Quotes are not regarded. */
const ASSIGNMENT_BETWEEN = /[({;&|]\s*[A-Za-z_]\w*=|^\s*[A-Za-z_]\w*=[\s\S]*[;&|\n]/;

function evaluateShellSegment(segment: string): boolean {
  if (containsWriteRedirection(segment) || hasShellBraceExpansion(segment)) return false;
  const words = normalizeTokens(segment);
  if (words.includes('find') && words.at(-1)?.startsWith('-')) return false;
  // Judging another folder is left to the tree, too.
  if (words.includes('git') && words.includes('-C')) return false;
  const commands = readSimpleCommands(segment);
  return commands?.length === 1 && evaluateSimpleCommand(commands[0]!) === 'read-only';
}

/** Any `>` outside of quotes. */
function containsWriteRedirection(command: string): boolean {
  return (scanShellTokens(command) ?? []).some(
    ({ kind, text }) => kind === 'redirect' && text.includes('>'),
  );
}

export function fallbackGitConfigMakesCommandUnsafe(command: string, directory: string): boolean {
  const commands = readSimpleCommands(command) ?? [];
  return (
    mayDisguiseKeys(commands, command, directory) ||
    localGitConfigMakesCommandUnsafe(commands, directory) ||
    projectMakesCommandUnsafe(commands, directory)
  );
}

/** Where another shell runs the line, only words that every shell reads alike can be judged. */
export function isReadByBash(command: string): boolean {
  // A slash behind a blank begins an option there: `sort /o file` writes.
  return (
    getShellConfiguration().shell === 'bash' || /^[\w.:=@,-]+(?:[ /][\w.:=@,-]+)*$/.test(command)
  );
}

/** `cmd` looks for a program in its folder first, and any project may hold a `git.exe`. */
export function isProgramOfFolder(command: string, directory: string): boolean {
  if (getShellConfiguration().shell !== 'cmd') return false;
  const program = (/^[\w-]+/.exec(command.trim())?.[0] ?? '').toLowerCase();
  try {
    return readdirSync(directory).some(name => name.toLowerCase().split('.', 1)[0] === program);
  } catch {
    return true;
  }
}

/** Whether the line runs something inside of its words; what stands in single quotes does not run. */
export function hasShellSubstitution(
  command: string,
  isHarmless: (substitution: string) => boolean = () => false,
): boolean {
  const tokens = scanShellTokens(command);
  if (!tokens) return /`|[$<>]\(/.test(command);
  return tokens.some(({ kind, text, expands }) => {
    if (kind === 'heredoc') return expands && /`|\$\(/.test(text);
    return (
      kind === 'word' &&
      readWordPieces(text).some(piece => mayRunCommands(piece) && !isHarmless(piece.text))
    );
  });
}

function mayRunCommands({ kind, text }: { kind: string; text: string }): boolean {
  // One may also stand inside of an expansion, as in `${X:-$(date)}`.
  return kind === 'substitution' || (kind === 'expansion' && /`|\$\((?!\()/.test(text));
}

/** Whether a substitution puts in only what stands there, as `$(cat <<'X' …)` does with the message of a commit. */
export function isGivenText(substitution: string): boolean {
  const tokens = scanShellTokens(substitution.slice('$('.length, -1)) ?? [];
  const [program, operator, , ...others] = tokens.filter(({ text }) => text !== '\n');
  return (
    substitution.startsWith('$(') &&
    program?.text === 'cat' &&
    operator?.text.startsWith('<<') === true &&
    others.length === 1 &&
    others[0]!.kind === 'heredoc' &&
    !others[0]!.expands
  );
}
