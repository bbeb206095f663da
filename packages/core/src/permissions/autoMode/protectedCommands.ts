/** Finds calls that change what steers the agent or other programs. No allow rule covers those. */
import { isAbsolute, join } from 'node:path';
import { normalizeMonitorCommand } from '../../shell/commands/monitorCommand.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import { holdsUsedKey } from '../keyFiles.ts';
import { SHELL_LIKE_TOOLS } from '../ruleParser.ts';
import { extractShellOperationsAcrossCommand } from '../shellOperations/extract.ts';
import { expandWildcards } from '../wildcardExpansion.ts';
import { hidesGitCommand } from './hiddenGitCommands.ts';
import { isAutoModeProtectedWritePath } from './protectedWrites.ts';

export interface AutoModeReviewContext {
  toolName: string;
  filePath?: string | undefined;
  command?: string | undefined;
  cwd?: string | undefined;
}

const PROTECTED_WRITE_TOOL_NAMES: ReadonlySet<string> = new Set([
  ToolNames.EDIT,
  ToolNames.WRITE_FILE,
  ToolNames.NOTEBOOK_EDIT,
]);

export function shouldForceAutoModeReviewForAllow(
  { toolName, filePath, command, cwd }: AutoModeReviewContext,
  cwdFallback = process.cwd(),
): boolean {
  if (PROTECTED_WRITE_TOOL_NAMES.has(toolName) && filePath) {
    return isAutoModeProtectedWritePath(filePath) || holdsUsedKey(filePath);
  }
  if (!SHELL_LIKE_TOOLS.has(toolName) || !command) return false;
  const line =
    toolName === ToolNames.MONITOR ? normalizeMonitorCommand(command).safetyCommand : command;
  const folder = cwd ?? cwdFallback;
  return (
    hasRawProtectedRedirect(line, folder) ||
    hasRawProtectedWriteCommand(line, folder) ||
    hidesGitCommand(line) ||
    extractShellOperationsAcrossCommand(line, folder)
      .filter(({ virtualTool }) => virtualTool === 'edit' || virtualTool === 'write_file')
      .flatMap(operation => expandWildcards(operation) ?? [operation])
      .some(
        ({ filePath: path, cwdUnknown, pathMayDependOnCwd }) =>
          (cwdUnknown && pathMayDependOnCwd) ||
          (path !== undefined && isAutoModeProtectedWritePath(path)),
      )
  );
}

/** By the text alone: a `>` inside of quotes counts too. */
export function hasRawProtectedRedirect(command: string, cwd: string): boolean {
  for (const [, given = ''] of command.matchAll(/>[>|&]*[ \t]*([^\s;&|]*)/g)) {
    const target = stripRawRedirectTargetToken(given);
    if (target && isAutoModeProtectedWritePath(isAbsolute(target) ? target : join(cwd, target))) {
      return true;
    }
  }
  return false;
}

const RAW_PROTECTED_WRITE_COMMANDS =
  /(?:^|[\s;&|({/])(?:tee|cp|mv|install|ln|dd|rsync|tar|unzip|cpio|curl|wget|sort|patch|sed|perl|touch|truncate|rm|rmdir|chmod|chown|mkdir)(?=\s)/;
const IN_PLACE = /(?:^|\s)(?:-[A-Za-z]*i|--in-place(?=\s|=|$))/;

export function hasRawProtectedWriteCommand(command: string, cwd: string): boolean {
  return command.split('\n').some(line => {
    if (!RAW_PROTECTED_WRITE_COMMANDS.test(line)) return false;
    if (/\b(?:sed|perl)\b/.test(line) && !IN_PLACE.test(line)) return false;
    return line
      .split(/\s+/)
      .map(word => stripRawRedirectTargetToken(word).replace(/^[({]+|(?<![),;])[),;]+$/g, ''))
      .flatMap(word => rawProtectedWriteTargets(word, line))
      .some(
        target =>
          /\$[{(A-Za-z_]/.test(target) ||
          isAutoModeProtectedWritePath(isAbsolute(target) ? target : join(cwd, target)),
      );
  });
}

function rawProtectedWriteTargets(word: string, line: string): string[] {
  if (!word.startsWith('-')) {
    // `dd of=file`, and names in front of a colon for copies to other machines.
    return word === '' ? [] : [word.replace(/^of=/, '')];
  }
  const value = rawFlagValue(word, line);
  return value ? [stripRawRedirectTargetToken(value)] : [];
}

const COMMANDS_OF_FLAG: Readonly<Record<string, readonly string[]>> = {
  '-C': ['tar'],
  '-d': ['unzip'],
  '-D': ['cpio'],
  '-o': ['curl', 'sort', 'patch'],
  '-O': ['wget'],
  '-t': ['cp', 'mv', 'install', 'ln'],
};

/** The value that is written in one word with its flag. */
export function rawFlagValue(token: string, line: string): string | undefined {
  const names = (command: string) => new RegExp(`\\b${command}\\b`).test(line);
  const long = /^--(directory|output)=(.+)$/s.exec(token);
  if (long) return names(long[1] === 'directory' ? 'tar' : 'patch') ? long[2] : undefined;
  const commands = COMMANDS_OF_FLAG[token.slice(0, 2)];
  if (token.length <= 2 || !commands?.some(names)) return undefined;
  return token.slice(2).replace(/^=/, '') || undefined;
}

/** Without quotes and closing signs; a `$` that begins a variable stays. */
export function stripRawRedirectTargetToken(token: string): string {
  return token.replace(/^(?:'|"|\$(?='))+/, '').replace(/(?<!['")}&])['")}&]+$/, '');
}
