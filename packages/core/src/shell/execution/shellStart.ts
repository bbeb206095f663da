import type { SpawnOptions } from 'node:child_process';
import type { ShellExecutionRequest } from './executionTypes.ts';
import { getShellConfiguration } from './shellConfiguration.ts';
import { applyUtf8Prefix, buildCommandEnvironment } from './shellEnvironment.ts';

export interface ShellStart {
  executable: string;
  args: string[];
  /** `cmd` takes its line as it is: usual quoting would put backslashes into it. */
  isVerbatim: boolean;
}

/** How the platform's shell is started for one command. */
export function getShellStart(command: string): ShellStart {
  const { executable, argsPrefix, shell } = getShellConfiguration();
  const line = applyUtf8Prefix(command, shell);
  if (shell !== 'cmd') return { executable, args: [...argsPrefix, line], isVerbatim: false };
  return { executable, args: [...argsPrefix, `"${line}"`], isVerbatim: true };
}

export type ShellPlace = Pick<ShellExecutionRequest, 'directory' | 'settings' | 'session'>;

/** For a shell without a terminal. */
export function getSpawnOptions(
  { directory, settings, session }: ShellPlace,
  { isVerbatim }: ShellStart,
) {
  return {
    cwd: directory,
    env: buildCommandEnvironment(settings, session),
    // A group of its own, so that it can be ended with everything it started.
    detached: process.platform !== 'win32',
    windowsHide: true,
    windowsVerbatimArguments: isVerbatim,
  } satisfies SpawnOptions;
}
