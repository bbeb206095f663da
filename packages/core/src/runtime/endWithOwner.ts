/**
 * A program that is killed by force can end nothing any more. A small shell beside it ends what must not
 * run on alone: its input closes together with this process, however that has ended.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { Socket } from 'node:net';
import { createDebugLogger } from '../log/debugLogger.ts';

/**
 * Starts that shell. Called before the first command, which may be at work before another process could be
 * started, and this one killed. What has not ended after the grace is ended by force.
 */
export function prepareEndWithOwner(graceSeconds?: number): void {
  if (process.platform !== 'win32') guard ??= startGuard(graceSeconds);
}

/** Takes what `process.kill` takes: a negative number means a group. */
export function endWithOwner(target: number): void {
  if (process.platform === 'win32') return;
  targets.add(target);
  tellGuard();
}

/** For what has ended, and for what is meant to go on. */
export function mayOutliveOwner(target: number): void {
  if (targets.delete(target)) tellGuard();
}

const targets = new Set<number>();
let guard: ChildProcess | undefined;

/** One shell serves for all, so that a command costs a line and no further process. */
function tellGuard(): void {
  guard ??= startGuard();
  guard.stdin?.write(`${[...targets].join(' ')}\n`);
}

function startGuard(graceSeconds = 2): ChildProcess {
  const child = spawn('sh', ['-c', GUARD_SCRIPT, 'sh', String(graceSeconds)], {
    stdio: ['pipe', 'ignore', 'ignore'],
    // Neither keys nor a signal for all of this program's group reach it, and it holds no folder.
    detached: true,
    cwd: '/',
    env: { PATH: process.env['PATH'] },
  });
  const forget = () => {
    if (guard === child) guard = undefined;
  };
  child.on('error', error => {
    log.warn('Commands will run on when this program is killed:', error);
    forget();
  });
  child.on('exit', forget);
  child.stdin?.on('error', forget);
  child.unref();
  if (child.stdin instanceof Socket) child.stdin.unref();
  return child;
}

/** Each line names all that has to end, and the last one counts. */
const GUARD_SCRIPT = `
while read -r line; do targets=$line; done
end() {
  left=
  for target in $targets; do kill -s "$1" -- "$target" && left="$left $target"; done
  targets=$left
}
end TERM
left_seconds=$1
while [ -n "$targets" ] && [ "$left_seconds" -gt 0 ]; do
  sleep 1
  left_seconds=$((left_seconds - 1))
  end 0
done
end KILL
`;

const log = createDebugLogger('SHELL');
