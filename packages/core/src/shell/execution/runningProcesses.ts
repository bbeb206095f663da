import { spawn, spawnSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';
import type { Terminal } from '@xterm/headless';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { mayOutliveOwner } from '../../runtime/endWithOwner.ts';
import { registerCleanup, registerSyncCleanup } from '../../runtime/exitCleanup.ts';
import { getErrorMessage, hasErrorCode } from '../../utils/errors/errors.ts';
import { findDetachedGroups } from './detachedGroups.ts';

/** The part of a pseudo-terminal that others use while a command runs in it. */
export interface RunningTerminal {
  ptyProcess: {
    write(text: string): void;
    resize(columns: number, rows: number): void;
    kill(): void;
  };
  headlessTerminal: Terminal;
  /** Shows the caller what is visible now. */
  refresh(): void;
  /** Told when the user types something. */
  keysCame(): void;
}

export const activePtys = new Map<number, RunningTerminal>();

/** Leaders of process groups, those in the background included. */
export const activeChildProcesses = new Set<number>();

/** Groups that were told to end and may still hold a program that doesn't listen. */
const endingGroups = new Set<number>();

/** Groups whose command has ended, while something that it started runs on. */
const leftGroups = new Set<number>();
let leftGroupsTimer: NodeJS.Timeout | undefined;

/**
 * To be called when a command has started. `tail /dev/zero` takes all memory that there is. Then Linux ends the
 * program with the highest score, which shall be this one and not the user's editor. What it starts inherits that.
 */
export function offerToFreeMemory(pid: number): void {
  if (process.platform === 'linux' || process.platform === 'android')
    quietly(() => writeFileSync(`/proc/${pid}/oom_score_adj`, '500'));
}

/**
 * To be called when a command has ended. What it left running ends with this process, unless its whole group
 * was killed.
 */
export function releaseCommand(pid: number, isGroupKilled = false): void {
  activePtys.delete(pid);
  activeChildProcesses.delete(pid);
  if (process.platform === 'win32' || isGroupKilled || !isGroupAlive(pid)) {
    mayOutliveOwner(-pid);
    return;
  }
  leftGroups.add(pid);
  // Once a group is empty, its number may become that of a stranger.
  leftGroupsTimer ??= setInterval(forgetEmptyGroups, LOOK_AFTER_LEFT_MS).unref();
}

function forgetEmptyGroups(): void {
  for (const pid of leftGroups) {
    if (isGroupAlive(pid)) continue;
    leftGroups.delete(pid);
    mayOutliveOwner(-pid);
  }
  if (leftGroups.size > 0) return;
  clearInterval(leftGroupsTimer);
  leftGroupsTimer = undefined;
}

export interface KillOptions {
  graceMs: number;
  /** For a process that can't be reached through its group. */
  killDirectly: () => void;
}

/** Ends a process with everything it started. */
export function endProcessGroup(pid: number, { graceMs, killDirectly }: KillOptions): void {
  if (process.platform === 'win32') {
    endWindowsTree(pid, killDirectly);
    return;
  }
  const detached = findDetachedGroups(pid);
  if (!endGroup(pid, graceMs)) killDirectly();
  for (const group of detached) endGroup(group, graceMs);
}

/** False when it can't be reached. */
function endGroup(pid: number, graceMs: number): boolean {
  try {
    process.kill(-pid, 'SIGTERM');
  } catch {
    return false;
  }
  void killWhatStays(pid, graceMs);
  return true;
}

/** The same for a command in the background. Gives a message when it can't be ended. */
export function stopInBackground(pid: number): string | undefined {
  let problem: string | undefined;
  const killDirectly = () => {
    try {
      process.kill(pid, 'SIGKILL');
    } catch (error) {
      const isGone = hasErrorCode(error, 'ESRCH');
      if (!isGone) problem = getErrorMessage(error);
    }
  };
  endProcessGroup(pid, { graceMs: BACKGROUND_GRACE_MS, killDirectly });
  return problem;
}

/** False when something of it still lives after the time that it has for its end. */
export async function waitForGroupEnd(pid: number): Promise<boolean> {
  if (process.platform === 'win32') return false;
  const end = Date.now() + BACKGROUND_GRACE_MS + LOOK_AGAIN_MS;
  while (isGroupAlive(pid)) {
    if (Date.now() >= end) return false;
    await delay(LOOK_AGAIN_MS);
  }
  return true;
}

/**
 * The leader may have gone while a program that it started ignores the request to end. The number
 * of a group is not given away again as long as it has a member.
 */
async function killWhatStays(pid: number, graceMs: number): Promise<void> {
  endingGroups.add(pid);
  const end = Date.now() + graceMs;
  while (isGroupAlive(pid)) {
    if (Date.now() >= end) {
      killGroup(pid);
      break;
    }
    await delay(LOOK_AGAIN_MS, undefined, { ref: false });
  }
  endingGroups.delete(pid);
}

function endWindowsTree(pid: number, killDirectly: () => void): void {
  const fail = (cause: string) => {
    log.warn(`taskkill for process ${pid} ${cause}; killing it directly.`);
    killDirectly();
  };
  const taskkill = spawn('taskkill', ['/f', '/t', '/pid', String(pid)], {
    stdio: 'ignore',
    windowsHide: true,
  });
  taskkill.on('error', error => fail(`failed to launch (${getErrorMessage(error)})`));
  taskkill.on('exit', code => {
    if (code !== 0) fail(`exited ${code}`);
  });
}

export function isGroupAlive(pid: number): boolean {
  try {
    process.kill(process.platform === 'win32' ? pid : -pid, 0);
    return true;
  } catch {
    return false;
  }
}

/** Keeps no process alive that has nothing else to do. */
export async function waitForEmptyGroup(pid: number): Promise<void> {
  if (process.platform === 'win32') return;
  while (isGroupAlive(pid)) await delay(LOOK_AFTER_GROUP_MS, undefined, { ref: false });
}

/** For the end of this process: nothing waits any more. */
export function killRunningProcesses(): void {
  for (const [pid, { ptyProcess, headlessTerminal }] of activePtys) {
    killGroup(pid);
    quietly(() => ptyProcess.kill());
    quietly(() => headlessTerminal.dispose());
  }
  for (const pid of [...activeChildProcesses, ...endingGroups, ...leftGroups]) killGroup(pid);
  activePtys.clear();
  activeChildProcesses.clear();
  endingGroups.clear();
  leftGroups.clear();
}

function killGroup(pid: number): void {
  if (process.platform === 'win32') {
    spawnSync('taskkill', ['/f', '/t', '/pid', String(pid)], {
      stdio: 'ignore',
      windowsHide: true,
    });
    return;
  }
  quietly(() => process.kill(-pid, 'SIGKILL'));
}

/**
 * Lets no command outlive this process. Sessions call it before they register their own end, so
 * that commands in the background are first asked to stop by the session they belong to.
 */
export function endCommandsAtExit(): void {
  if (isRegistered) return;
  isRegistered = true;
  registerSyncCleanup(killRunningProcesses);
  registerCleanup(async () => {
    for (const pid of [...activePtys.keys(), ...activeChildProcesses, ...leftGroups]) {
      endProcessGroup(pid, { graceMs: EXIT_GRACE_MS, killDirectly: () => {} });
    }
    const end = Date.now() + EXIT_GRACE_MS;
    while (Date.now() < end && [...endingGroups].some(isGroupAlive)) await delay(LOOK_AGAIN_MS);
  });
}

let isRegistered = false;

function quietly(act: () => void): void {
  try {
    act();
  } catch {
    // It has just ended.
  }
}

const LOOK_AGAIN_MS = 50;
const LOOK_AFTER_GROUP_MS = 200;
const LOOK_AFTER_LEFT_MS = 1_000;
const BACKGROUND_GRACE_MS = 5_000;
const EXIT_GRACE_MS = 2_000;
const log = createDebugLogger('SHELL');
