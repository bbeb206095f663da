/** Processes that end together: those of a group, or on Windows a process with all that it started. */
import { win32 } from 'node:path';
import { hasErrorCode } from '../errors/errors.ts';

/** False when there is no such group any more. Fails when the system refuses. */
export function signalGroup(pgid: number, signal: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(-pgid, signal);
  } catch (error) {
    if (hasErrorCode(error, 'ESRCH')) return false;
    throw error;
  }
}

/** Ends a process tree on Windows. */
export function getTaskkillCommand(
  pid: number,
  env: NodeJS.ProcessEnv = process.env,
): { program: string; args: string[] } {
  return { program: getTaskkillPath(env), args: ['/f', '/t', '/pid', String(pid)] };
}

/** By its full path: the search path may lead to a program of the project. */
function getTaskkillPath(env: NodeJS.ProcessEnv): string {
  return win32.join(env['SystemRoot'] || 'C:\\Windows', 'System32', 'taskkill.exe');
}
