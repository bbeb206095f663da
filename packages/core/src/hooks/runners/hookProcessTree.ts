/** Ends hooks together with everything they have started, at the latest with this process. */
import type { ChildProcess } from 'node:child_process';
import { setTimeout as delay } from 'node:timers/promises';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { registerSyncCleanup } from '../../runtime/exitCleanup.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { getTaskkillCommand, signalGroup } from '../../utils/process/processGroups.ts';
import { execCommand } from '../../utils/process/processRunner.ts';

export const HOOK_TERMINATE_GRACE_MS = 2_000;
export const HOOK_PROCESS_GROUP_POLL_MS = 50;

/** Never fails. */
export async function terminateHookProcessTree(child: ChildProcess): Promise<void> {
  try {
    if (process.platform === 'win32') await terminateWindowsHookProcessTree(child);
    else if (child.pid !== undefined) {
      await terminatePosixProcessGroup(child.pid, signal => child.kill(signal));
    }
  } catch (error) {
    log.warn(`Unexpected hook process tree cleanup failure: ${getErrorMessage(error)}`);
  }
}

/** Asks first. `killDirectly` reaches the leader when its group can't be reached. */
export async function terminatePosixProcessGroup(
  pid: number,
  killDirectly: (signal: NodeJS.Signals) => void,
  graceMs = HOOK_TERMINATE_GRACE_MS,
): Promise<void> {
  const asked = signalProcessGroup(pid, 'SIGTERM');
  if (asked === 'gone') return;
  if (asked === 'failed') killDirectly('SIGTERM');
  if (await waitForProcessGroupExit(pid, graceMs)) return;
  log.debug(
    `Hook process group ${pid} did not exit within ${graceMs}ms after SIGTERM; escalating to SIGKILL`,
  );
  if (signalProcessGroup(pid, 'SIGKILL') === 'failed') killDirectly('SIGKILL');
}

function signalProcessGroup(pid: number, signal: NodeJS.Signals | 0): 'sent' | 'gone' | 'failed' {
  try {
    return signalGroup(pid, signal) ? 'sent' : 'gone';
  } catch (error) {
    log.warn(`Failed to send ${signal} to hook process group ${pid}: ${getErrorMessage(error)}`);
    return 'failed';
  }
}

async function waitForProcessGroupExit(pid: number, graceMs: number): Promise<boolean> {
  const end = Date.now() + graceMs;
  while (isGroupAlive(pid)) {
    const left = end - Date.now();
    if (left <= 0) return false;
    await delay(Math.min(HOOK_PROCESS_GROUP_POLL_MS, left));
  }
  return true;
}

function isGroupAlive(pid: number): boolean {
  try {
    process.kill(-pid, 0);
    return true;
  } catch {
    return false;
  }
}

async function terminateWindowsHookProcessTree(child: ChildProcess): Promise<void> {
  const { pid } = child;
  if (pid === undefined) {
    child.kill('SIGKILL');
    return;
  }
  try {
    const { program, args } = getTaskkillCommand(pid);
    await execCommand(program, args, { timeout: WINDOWS_TASKKILL_TIMEOUT_MS });
  } catch (error) {
    log.warn(`taskkill failed for hook process tree ${pid}: ${getErrorMessage(error)}`);
    child.kill('SIGKILL');
  }
}

const WINDOWS_TASKKILL_TIMEOUT_MS = 2_000;

/** The groups of all hooks that run now, whichever session they belong to. */
const activeGroups = new Set<number>();

/** Starts a hook that leads a group of its own, and knows it from the very beginning. */
export function startActivePosixHookProcess<Child extends ChildProcess>(start: () => Child): Child {
  endHooksAtExit();
  // Before the hook exists: a signal that comes right after its start must find the listener.
  if (activeGroups.size === 0) process.prependListener('SIGQUIT', onQuit);
  try {
    const child = start();
    if (child.pid !== undefined) activeGroups.add(child.pid);
    return child;
  } finally {
    if (activeGroups.size === 0) process.removeListener('SIGQUIT', onQuit);
  }
}

/** False when the end of this process has ended the hook. */
export function unregisterActivePosixHookProcess(pid: number): boolean {
  const wasActive = activeGroups.delete(pid);
  if (activeGroups.size === 0) process.removeListener('SIGQUIT', onQuit);
  return wasActive;
}

function killActiveHookProcesses(): void {
  for (const pid of activeGroups) signalProcessGroup(pid, 'SIGKILL');
  activeGroups.clear();
  process.removeListener('SIGQUIT', onQuit);
}

/**
 * The other signals that end a process come to the exit routines. This one doesn't: a listener has
 * switched off its usual effect, which is brought back here.
 */
function onQuit(): void {
  killActiveHookProcesses();
  process.kill(process.pid, 'SIGQUIT');
}

/** A routine is gone once it has run, and hooks still start after that: those for the session's end. */
export function endHooksAtExit(): void {
  if (isRegistered) return;
  isRegistered = true;
  registerSyncCleanup(() => {
    isRegistered = false;
    killActiveHookProcesses();
  });
}

let isRegistered = false;
const log = createDebugLogger('TRUSTED_HOOKS');
