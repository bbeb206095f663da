import type { ChildProcess } from 'node:child_process';

/**
 * While too many files are open, a program has neither a process nor pipes, and the reason comes a
 * moment later as an event. This fails at once, so that only the one start fails.
 */
export function assertHasPipes(child: ChildProcess): void {
  if (child.pid !== undefined || child.stdout) return;
  child.once('error', () => {});
  throw Object.assign(new Error('Too many files are open.'), { code: 'EMFILE' });
}
