import type { ShellExit } from '../execution/executionTypes.ts';
import { getSignalName } from '../execution/shellExit.ts';
import type { BackgroundShellRegistry } from './backgroundShellRegistry.ts';

/** A signal that asks a command to end counts as a wish, also when another program has sent it. */
export function settleBackgroundShell(
  registry: Pick<BackgroundShellRegistry, 'complete' | 'fail' | 'cancel'>,
  shellId: string,
  { exitCode = 0, signal, error }: ShellExit,
): void {
  const endTime = Date.now();
  if (error) registry.fail(shellId, error.message, endTime);
  else if (signal !== undefined) {
    const name = getSignalName(signal);
    if (POLITE_SIGNALS.has(name)) registry.cancel(shellId, endTime);
    else registry.fail(shellId, `Ended by ${name}`, endTime);
  } else if (exitCode !== 0) registry.fail(shellId, `Exit code: ${exitCode}`, endTime);
  else registry.complete(shellId, exitCode, endTime);
}

const POLITE_SIGNALS: ReadonlySet<string> = new Set(['SIGTERM', 'SIGINT', 'SIGHUP']);
