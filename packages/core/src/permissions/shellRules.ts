import {
  canSteerPrograms,
  matchesCommandPattern,
  matchesNormalisedCommand,
  stripLeadingVariableAssignments,
} from './commandPatterns.ts';
import type { PermissionRule } from './ruleParser.ts';
import type { ShellCommand } from './shellLine.ts';

/** Whether a rule that asks or refuses knows a command under any of its forms. */
export function restrictsCommand(
  { specifier }: PermissionRule,
  forms: ReadonlySet<string>,
): boolean {
  if (specifier === undefined) return true;
  return [...forms].some(form => matchesNormalisedCommand(specifier, form));
}

/** A pattern such as `curl * | sh` can match nothing but a whole line. */
export function restrictsLine({ specifier }: PermissionRule, line: string): boolean {
  return (
    specifier !== undefined && /[|&;]/.test(specifier) && matchesCommandPattern(specifier, line)
  );
}

/** Only the command as it is written counts, with no more in front of it than harmless variables. */
export function allowsCommand(
  { specifier }: PermissionRule,
  { text, steersOthers }: ShellCommand,
): boolean {
  if (specifier === undefined || specifier === '*') return true;
  if (steersOthers || text === '') return false;
  const command = stripLeadingVariableAssignments(text, variable => !canSteerPrograms(variable));
  return matchesNormalisedCommand(specifier, command) || matchesNormalisedCommand(specifier, text);
}

export function allowsWholeLine({ specifier }: PermissionRule, line: string): boolean {
  return specifier !== undefined && specifier.trim() === line.trim();
}
