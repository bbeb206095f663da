/** Refuses commands whose git would work on another repository than that of the workspace. */
import { resolve } from 'node:path';
import { normalizeMonitorCommand } from '@tarn-code/core/shell/commands/monitorCommand';
import {
  getShellConfiguration,
  type ShellConfiguration,
} from '@tarn-code/core/shell/execution/shellConfiguration';
import { ToolNames } from '@tarn-code/core/tools/base/toolNames';
import { realpathNearestExistingAsync } from '@tarn-code/core/utils/paths/symlinks';
import { readCommandLine } from './commandLines.ts';
import type { ToolGuardDecision, ToolGuardRequest } from './guardRequest.ts';
import { createShellState } from './shellState.ts';
import { isWindowsShell } from './windowsShells.ts';

/** The shell that will read the commands. */
export interface ShellPlatform {
  platform: NodeJS.Platform;
  shell: ShellConfiguration['shell'];
}

const MAX_LINES = 2_000;

/**
 * Goes by the text alone: a script that runs git elsewhere is not seen. It keeps sessions from working
 * in each other's repositories by mistake, and is no sandbox.
 */
export async function evaluateBuiltInGuard(
  { toolName, args, effectiveCwd, workingDirectory }: ToolGuardRequest,
  { platform, shell }: ShellPlatform = {
    platform: process.platform,
    shell: getShellConfiguration().shell,
  },
): Promise<ToolGuardDecision> {
  const { command, directory } = args;
  const isMonitor = toolName === ToolNames.MONITOR;
  if ((!isMonitor && toolName !== ToolNames.SHELL) || typeof command !== 'string') {
    return { allowed: true };
  }
  const line = isMonitor ? normalizeMonitorCommand(command).spawnCommand : command;
  const folder = resolve(
    workingDirectory ?? effectiveCwd,
    typeof directory === 'string' ? directory : '',
  );
  const reading = {
    canonicalEffectiveCwd: await realpathNearestExistingAsync(effectiveCwd),
    known: new Map(),
    start: folder,
    linesLeft: MAX_LINES,
    platform,
    shell,
  };
  const state = createShellState(folder, isWindowsShell(platform, shell));
  return (await readCommandLine(line, state, reading, 0)) ?? { allowed: true };
}
