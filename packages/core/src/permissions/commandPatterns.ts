import { isEnvAssignmentToken } from '../shell/commands/commandSplitting.ts';
import { scanShellTokens, stripQuoting } from '../shell/commands/shellTokens.ts';
import { ANY, ANY_WORDS, matchesPieces } from '../utils/text/wildcards.ts';
import { matcherColonIndex } from './ruleParser.ts';

/** Whether `git *` or `make test` covers a command. Assignments in front of the command are left out. */
export function matchesCommandPattern(pattern: string, command: string): boolean {
  return matchesNormalisedCommand(pattern, stripLeadingVariableAssignments(command));
}

/**
 * For rules that ask or refuse. `git push:*` means `git push *` here, as well as names that begin so;
 * a rule that allows stays with the names: `npm run deploy:*` is not `npm run deploy`.
 */
export function matchesNormalisedCommand(pattern: string, command: string): boolean {
  if (pattern.endsWith(':*') && matchesWildcards(`${pattern.slice(0, -2)} *`, command)) return true;
  return (
    matchesWholeCommand(pattern, command) ||
    (!pattern.includes('*') && command.startsWith(`${pattern} `))
  );
}

/** For rules that allow: `git push` is not `git push https://example.org`. */
export function matchesWholeCommand(pattern: string, command: string): boolean {
  return [pattern, spellOutColon(pattern)].some(it => matchesWildcards(it, command));
}

/**
 * The command's words without quotes, joined by single blanks, operators included. `mayDrop` says
 * which assignments may stand in front without being part of the text.
 */
export function stripLeadingVariableAssignments(
  command: string,
  mayDrop: (assignment: string) => boolean = () => true,
): string {
  const tokens = scanShellTokens(command)?.filter(token => token.kind !== 'heredoc');
  if (!tokens) return command.trim();
  const isDropped = (text: string) => isEnvAssignmentToken(text) && mayDrop(text);
  const first = tokens.findIndex(({ kind, text }) => kind !== 'word' || !isDropped(text));
  if (first < 0) return '';
  return tokens
    .slice(first)
    .map(({ kind, text }) => (kind === 'word' ? stripQuoting(text) : text))
    .join(' ')
    .trim();
}

/** The variable that an assignment word sets. */
export function getVariable(assignment: string): string {
  return /^\w*/.exec(assignment)?.[0] ?? '';
}

/** `git:*` is another way to write `git *`. A program may have a colon in its name, too. */
function spellOutColon(pattern: string): string {
  const colon = matcherColonIndex(pattern);
  if (colon < 0) return pattern;
  return `${pattern.slice(0, colon)} ${pattern.slice(colon + 1).trimStart()}`.trim();
}

function matchesWildcards(pattern: string, command: string): boolean {
  if (pattern === '*') return true;
  if (!pattern.includes('*')) return command === pattern;
  const pieces = pattern
    .split(/( ?\*)/)
    .filter(Boolean)
    .map(piece => (piece === ' *' ? ANY_WORDS : piece === '*' ? ANY : piece));
  return matchesPieces(pieces, command);
}
