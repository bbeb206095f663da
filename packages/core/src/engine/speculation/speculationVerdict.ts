/** Which calls may run before the user has asked for the work that they belong to. */
import { ApprovalMode } from '../../config/approvalMode.ts';
import {
  isShellCommandReadOnlyAST,
  isShellCommandReadOnlyASTInDirectory,
} from '../../shell/commands/commandSafety.ts';
import { normalizeMonitorCommand } from '../../shell/commands/monitorCommand.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import { resolvePath } from '../../utils/paths/paths.ts';
import type { OverlayFileSystem } from './overlayFileSystem.ts';

/**
 * A reason has the form `cause:detail`, such as `write_tool:` with the name of the tool behind it.
 * Only `allow` goes without one.
 */
export type SpeculationVerdict =
  | { action: 'allow' }
  /** It writes into the overlay. */
  | { action: 'redirect'; reason: string }
  /** The work ends before this call. */
  | { action: 'boundary'; reason: string };

/**
 * The cases are tried in order: readers, writers, the shell, then the rest. A name that no set
 * knows ends as a `boundary`, so a new tool stops the work until it is put on a list. Nothing is
 * run or written here.
 */
export async function evaluateToolCall(
  toolName: string,
  args: Record<string, unknown>,
  overlayFs: Pick<OverlayFileSystem, 'getFiles' | 'hasChangesIn'>,
  approvalMode: ApprovalMode,
  workingDirectory: string,
): Promise<SpeculationVerdict> {
  if (SAFE_READ_ONLY_TOOLS.has(toolName)) {
    const isStale = await seesOldFiles(toolName, args, overlayFs, workingDirectory);
    return isStale ? { action: 'boundary', reason: `stale_read:${toolName}` } : { action: 'allow' };
  }
  if (WRITE_TOOLS.has(toolName)) {
    // In all other modes even a write that would only reach the overlay ends the work.
    return WRITING_MODES.has(approvalMode)
      ? { action: 'redirect', reason: `write_tool:${toolName}` }
      : { action: 'boundary', reason: `write_tool_no_auto:${toolName}` };
  }
  if (toolName === ToolNames.SHELL) {
    // The arguments are unchecked. A command that is missing or no string counts as empty and
    // gives the reason `shell:empty`.
    const command = typeof args['command'] === 'string' ? args['command'] : '';
    const given = args['directory'];
    const folder = typeof given === 'string' && given ? given : workingDirectory;
    // The cheap checks stand first, so the command is analysed only when they have passed. A
    // single file in the overlay is enough to refuse every command, whatever folder it runs in.
    const isAllowed =
      command !== '' &&
      args['is_background'] !== true &&
      // With an `&` at its end it would go on when the work is dropped.
      !normalizeMonitorCommand(command).strippedTrailingAmp &&
      overlayFs.getFiles().length === 0 &&
      (await isReadOnly(command, folder));
    if (isAllowed) return { action: 'allow' };
    return { action: 'boundary', reason: `shell:${command.slice(0, 50) || 'empty'}` };
  }
  // Both kinds stop the work alike; they differ only in the reason that is given.
  const kind = BOUNDARY_TOOLS.has(toolName) ? 'denied_tool' : 'unknown_tool';
  return { action: 'boundary', reason: `${kind}:${toolName}` };
}

/**
 * The folder is empty only when neither the arguments nor the caller named one. Then the command
 * is judged without a place.
 */
function isReadOnly(command: string, folder: string): Promise<boolean> {
  return folder
    ? isShellCommandReadOnlyASTInDirectory(command, folder)
    : isShellCommandReadOnlyAST(command);
}

/** Only reading a file knows of the overlay. */
async function seesOldFiles(
  toolName: string,
  args: Record<string, unknown>,
  overlayFs: Pick<OverlayFileSystem, 'getFiles' | 'hasChangesIn'>,
  workingDirectory: string,
): Promise<boolean> {
  if (toolName === ToolNames.READ_FILE || overlayFs.getFiles().length === 0) return false;
  // No path is looked at here: one changed file anywhere makes the answer of this tool count as
  // old.
  if (toolName === ToolNames.LSP) return true;
  if (!SEARCHES.has(toolName)) return false;
  const folder = typeof args['path'] === 'string' ? args['path'] : '';
  // A search stays allowed while the changes lie outside its folder. A missing path is passed on
  // as an empty one.
  return overlayFs.hasChangesIn(resolvePath(workingDirectory, folder));
}

/**
 * These matter only while they are in `SAFE_READ_ONLY_TOOLS` too. A reader of files that is added
 * there but not here would be allowed in spite of changes in the overlay.
 */
const SEARCHES: ReadonlySet<string> = new Set([
  ToolNames.LIST_DIRECTORY,
  ToolNames.GLOB,
  ToolNames.GREP_SEARCH,
]);

export const SAFE_READ_ONLY_TOOLS: ReadonlySet<string> = new Set([
  ToolNames.READ_FILE,
  ToolNames.LIST_DIRECTORY,
  ToolNames.GLOB,
  ToolNames.GREP_SEARCH,
  ToolNames.LSP,
  ToolNames.TASK_LIST,
  ToolNames.LIST_AGENTS,
]);

export const WRITE_TOOLS: ReadonlySet<string> = new Set([
  ToolNames.EDIT,
  ToolNames.WRITE_FILE,
  ToolNames.NOTEBOOK_EDIT,
]);

const WRITING_MODES: ReadonlySet<ApprovalMode> = new Set([
  ApprovalMode.AUTO_EDIT,
  ApprovalMode.AUTO,
  ApprovalMode.YOLO,
]);

/** They ask the user, start something, or reach others. What is on no list stops the work too. */
const BOUNDARY_TOOLS: ReadonlySet<string> = new Set([
  ToolNames.ASK_USER_QUESTION,
  ToolNames.AGENT,
  ToolNames.SKILL,
  ToolNames.TODO_WRITE,
  ToolNames.WEB_FETCH,
  ToolNames.WEB_SEARCH,
  ToolNames.WORKFLOW,
  ToolNames.SEND_MESSAGE,
  ToolNames.ENTER_PLAN_MODE,
  ToolNames.EXIT_PLAN_MODE,
  ToolNames.ENTER_WORKTREE,
  ToolNames.EXIT_WORKTREE,
  ToolNames.CRON_CREATE,
  ToolNames.CRON_DELETE,
  ToolNames.LOOP_WAKEUP,
]);
