import type { ShellExit } from '../execution/executionTypes.ts';
import { getSignalName } from '../execution/shellExit.ts';
import type { BackgroundShellRegistry } from './backgroundShellRegistry.ts';

/** A command that ended by itself is completed, whatever its exit code says. */
export function settleBackgroundShell(
  registry: Pick<BackgroundShellRegistry, 'complete' | 'fail'>,
  shellId: string,
  { exitCode, signal, error }: ShellExit,
): void {
  const endTime = Date.now();
  if (error) registry.fail(shellId, error.message, endTime);
  else if (signal !== undefined)
    registry.fail(shellId, `Ended by ${getSignalName(signal)}`, endTime);
  else registry.complete(shellId, exitCode ?? 0, endTime);
}
