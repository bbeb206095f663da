import { spawn } from 'node:child_process';
import { closeSync, openSync } from 'node:fs';
import { normalizeError } from '../../utils/errors/errors.ts';
import type { ShellExit } from '../execution/executionTypes.ts';
import {
  activeChildProcesses,
  endCommandsAtExit,
  releaseCommand,
  waitForEmptyGroup,
} from '../execution/runningProcesses.ts';
import { toShellExit } from '../execution/shellExit.ts';
import { getShellStart, getSpawnOptions, type ShellPlace } from '../execution/shellStart.ts';

export interface StartedBackgroundShell {
  pid: number | undefined;
  /** Comes when nothing of it runs any more. Never fails. */
  ended: Promise<ShellExit>;
}

/** The command writes straight into the file, which must not be there yet. */
export function startBackgroundShell(
  command: string,
  place: ShellPlace,
  outputPath: string,
): StartedBackgroundShell {
  endCommandsAtExit();
  const shell = getShellStart(command);
  const file = openSync(outputPath, 'ax', 0o600);
  try {
    const child = spawn(shell.executable, shell.args, {
      ...getSpawnOptions(place, shell),
      stdio: ['ignore', file, file],
    });
    const { pid } = child;
    if (pid !== undefined) activeChildProcesses.add(pid);
    const ended = new Promise<ShellExit>(resolve => {
      child.on('error', error => resolve({ error: normalizeError(error) }));
      child.on('exit', (code, signal) => {
        const exit = toShellExit(code, signal);
        if (pid === undefined) return resolve(exit);
        releaseCommand(pid);
        // The shell may have gone while the server that it started listens on.
        void waitForEmptyGroup(pid).then(() => resolve(exit));
      });
    });
    return { pid, ended };
  } finally {
    closeSync(file);
  }
}
