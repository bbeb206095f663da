import { readFileSync } from 'node:fs';

/**
 * Whether a process still does anything. One that was killed needs a moment to go, and stays in the
 * system's table until its parent has asked for it: wait for its end with `expect.poll`.
 */
export function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0);
  } catch {
    return false;
  }
  if (process.platform !== 'linux') return true;
  try {
    // The state stands behind the command's name.
    return !/\) [ZX] [^)]*$/.test(readFileSync(`/proc/${pid}/stat`, 'utf8'));
  } catch {
    return false;
  }
}
