/** Hooks for which the session does not wait may still be at work when the program ends. */
import { isExitCleanupRunning, registerCleanup } from '../runtime/exitCleanup.ts';
import {
  endHooksAtExit,
  HOOK_PROCESS_GROUP_POLL_MS,
  HOOK_TERMINATE_GRACE_MS,
} from './runners/hookProcessTree.ts';

/** Reported for a hook that the end of the program did not wait for any longer. */
export const SURVIVING_HOOK_TIMEOUT_EXIT_CODE = 124;
const SURVIVING_HOOK_SUPERVISOR_GRACE_MS = HOOK_TERMINATE_GRACE_MS + 2 * HOOK_PROCESS_GROUP_POLL_MS;
/** What an exit routine gets, of which a part is kept for ending the hook. */
const EXIT_ROUTINE_MS = 5_000;

const HOOK_LIMIT_MS = EXIT_ROUTINE_MS - SURVIVING_HOOK_SUPERVISOR_GRACE_MS;

export class LeftBehindError extends Error {
  override readonly name = 'LeftBehindError';

  constructor() {
    super('The program has ended, and the hook took too long');
  }
}

/** For such hooks: when the program ends meanwhile, they may finish first. */
export async function surviveExit<Result>(
  run: (exit: AbortSignal) => Promise<Result>,
): Promise<Result> {
  // What is registered later runs earlier: this one has to come before the end of all hooks.
  endHooksAtExit();
  const limit = new ExitLimit();
  surviving.add(limit);
  const running = run(limit.signal);
  const settled = running.then(
    () => {},
    () => {},
  );
  const unregister = registerCleanup(() => {
    // The routines run one after the other, and the time is for all hooks together.
    for (const each of surviving) each.start();
    return settled;
  });
  void settled.then(() => {
    surviving.delete(limit);
    limit.stop();
    unregister();
  });
  return running;
}

const surviving = new Set<ExitLimit>();

/** For hooks that the end of the program waits for: what else has to be done then needs time too. */
export async function hurryAtExit<Result>(
  run: (exit: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const limit = new ExitLimit();
  if (isExitCleanupRunning()) limit.start();
  try {
    return await run(limit.signal);
  } finally {
    limit.stop();
  }
}

class ExitLimit {
  private readonly abort = new AbortController();
  private timer: NodeJS.Timeout | undefined;

  get signal(): AbortSignal {
    return this.abort.signal;
  }

  start(): void {
    this.timer ??= setTimeout(() => this.abort.abort(new LeftBehindError()), HOOK_LIMIT_MS);
  }

  stop(): void {
    clearTimeout(this.timer);
  }
}
