import { spawn } from 'node:child_process';
import { closeSync, openSync } from 'node:fs';
import { endWithOwner } from '../../runtime/endWithOwner.ts';
import { normalizeError } from '../../utils/errors/errors.ts';
import type { ShellExit } from '../execution/executionTypes.ts';
import {
  activeChildProcesses,
  endCommandsAtExit,
  offerToFreeMemory,
  releaseCommand,
  stopInBackground,
  waitForEmptyGroup,
} from '../execution/runningProcesses.ts';
import { toShellExit } from '../execution/shellExit.ts';
import { getShellStart, getSpawnOptions, type ShellPlace } from '../execution/shellStart.ts';
import { watchOutputSize } from './outputLimit.ts';

export interface StartedBackgroundShell {
  pid: number | undefined;
  /** Comes when nothing of it runs any more. Never fails. */
  ended: Promise<ShellExit>;
}

/**
 * The command writes straight into the file, which must not be there yet. One that never ends writing is
 * ended before the disk is full.
 */
export function startBackgroundShell(
  command: string,
  place: ShellPlace,
  outputPath: string,
  maxBytes?: number,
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
    if (pid !== undefined) {
      activeChildProcesses.add(pid);
      offerToFreeMemory(pid);
      endWithOwner(-pid);
    }
    let error: Error | undefined;
    const endWatch = watchOutputSize(
      outputPath,
      reason => {
        if (pid === undefined) return;
        error = reason;
        stopInBackground(pid);
      },
      maxBytes,
    );
    const ended = new Promise<ShellExit>(resolve => {
      child.on('error', problem => resolve({ error: normalizeError(problem) }));
      child.on('exit', (code, signal) => {
        const exit = toShellExit(code, signal);
        if (pid === undefined) return resolve(exit);
        releaseCommand(pid);
        // The shell may have gone while the server that it started listens on.
        void waitForEmptyGroup(pid).then(() => resolve(error ? { error } : exit));
      });
    });
    void ended.then(() => endWatch());
    return { pid, ended };
  } finally {
    closeSync(file);
  }
}
