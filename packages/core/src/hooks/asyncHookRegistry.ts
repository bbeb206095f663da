/*
 * Keeps track of hooks that run in the background and sorts what they leave behind: messages go to
 * the user at once through a callback, while context for the model is collected until takeContexts
 * fetches it. A hook is registered, may have its output updated while it runs, and then ends in
 * one of four ways, each of which removes it from the shared map. The registry starts no process
 * and sets no timer; its callers report what has happened.
 */
import { createDebugLogger } from '../log/debugLogger.ts';
import { parseJson } from '../utils/json/parseJson.ts';
import { isFilledText } from '../utils/text/isFilledText.ts';
import type { HookEventName, HookMessage, HookOutput } from './hookTypes.ts';
import { shortenModelText } from './modelTexts.ts';

export interface AsyncHook {
  hookId: string;
  hookName: string;
  /**
   * Used here only for the texts about a timeout; whoever runs the hook has to watch the clock and
   * call `timeout`.
   */
  hookEvent: HookEventName;
  /** Milliseconds. */
  timeout: number;
}

export interface PendingAsyncHook extends AsyncHook {
  status: 'running' | 'completed' | 'failed' | 'timeout';
  stdout?: string;
  stderr?: string;
  output?: HookOutput;
  error?: Error;
}

/** Knows the hooks that run in the background, and passes on what they have to say at their end. */
export class AsyncHookRegistry {
  private readonly maxConcurrentHooks: number;
  private readonly tellUser: (message: HookMessage) => void;
  /**
   * Holds running hooks only. Its size is therefore the count that is checked against the limit,
   * and each ending frees a place.
   */
  private readonly running = new Map<string, PendingAsyncHook>();
  private contexts: string[] = [];

  constructor(
    tellUser: (message: HookMessage) => void = () => {},
    maxConcurrentHooks = MAX_CONCURRENT_HOOKS,
  ) {
    this.tellUser = tellUser;
    this.maxConcurrentHooks = maxConcurrentHooks;
  }

  canAcceptMore(): boolean {
    return this.running.size < this.maxConcurrentHooks;
  }

  getRunningCount(): number {
    return this.running.size;
  }

  /** Gives nothing when too many are running. */
  register(hook: AsyncHook): string | undefined {
    const limit = this.maxConcurrentHooks;
    if (!this.canAcceptMore()) {
      log.warn(`Async hook registration rejected: concurrency limit reached (${limit})`);
      return undefined;
    }
    const { hookId, hookName, hookEvent } = hook;
    // Stores a copy, so later changes of status and output do not reach the caller's object. An id
    // that is already running would be replaced.
    this.running.set(hookId, { ...hook, status: 'running' });
    log.debug(
      `Registered async hook: ${hookId} (${hookName}) for event ${hookEvent} [${this.running.size}/${limit}]`,
    );
    return hookId;
  }

  /**
   * Replaces the earlier output instead of adding to it, so callers pass the whole text so far. An
   * id that is no longer running is ignored without a warning.
   */
  updateOutput(hookId: string, stdout: string, stderr: string): void {
    const hook = this.running.get(hookId);
    if (hook) Object.assign(hook, { stdout, stderr });
  }

  /**
   * Output has to be handed over through updateOutput before this call, since what is passed on is
   * read from the stored stdout and stderr, not from `output`.
   */
  complete(hookId: string, output?: HookOutput): void {
    const hook = this.end(hookId, 'complete');
    if (!hook) return;
    Object.assign(hook, { status: 'completed', output });
    this.processCompletedOutput(hook);
    log.debug(`Async hook completed: ${hookId} (${hook.hookName})`);
  }

  fail(hookId: string, error: Error): void {
    const hook = this.end(hookId, 'fail');
    if (!hook) return;
    Object.assign(hook, { status: 'failed', error });
    this.tell(hook, 'error', `Async hook ${hook.hookName} failed: ${error.message}`);
    log.debug(`Async hook failed: ${hookId} (${hook.hookName})`);
  }

  /** The user has ended it together with the turn, and needs no telling. */
  cancel(hookId: string): void {
    const hook = this.end(hookId, 'cancel');
    if (hook) log.debug(`Async hook cancelled: ${hookId} (${hook.hookName})`);
  }

  /** The runner of the hook has ended its processes by now. */
  timeout(hookId: string): void {
    const hook = this.end(hookId, 'timeout');
    if (!hook) return;
    const error = new Error(`Hook timed out after ${hook.timeout}ms`);
    Object.assign(hook, { status: 'timeout', error });
    this.tell(hook, 'warning', `Async hook ${hook.hookName} timed out after ${hook.timeout}ms`);
    log.debug(`Async hook timed out: ${hookId} (${hook.hookName})`);
  }

  /** For the model. Given once. */
  takeContexts(): string[] {
    // The list is swapped for a new one, so the caller owns what it gets and later contexts do not
    // appear in it.
    const taken = this.contexts;
    this.contexts = [];
    return taken;
  }

  /**
   * Common to all four endings. Because the hook leaves the map here, the first ending wins: if
   * `timeout` comes after `complete`, it finds nothing, logs a warning, and the user gets no
   * second message.
   */
  private end(hookId: string, action: string): PendingAsyncHook | undefined {
    const hook = this.running.get(hookId);
    if (!hook) log.warn(`Attempted to ${action} unknown hook: ${hookId}`);
    this.running.delete(hookId);
    return hook;
  }

  private processCompletedOutput(hook: PendingAsyncHook): void {
    const stdout = hook.stdout?.trim() ?? '';
    const stderr = hook.stderr?.trim() ?? '';
    const answer = parseJson(stdout);
    // Output that gives no JSON value is taken as plain words for the user; empty output says
    // nothing.
    if (answer === undefined || answer === null) {
      if (stdout) this.tell(hook, 'info', stdout);
    } else if (typeof answer === 'object') {
      const { systemMessage, hookSpecificOutput }: HookOutput = answer;
      const context = hookSpecificOutput?.additionalContext;
      // One answer can do both: the system message goes to the user now, the additional context
      // waits for the model in shortened form.
      if (isFilledText(systemMessage)) this.tell(hook, 'system', systemMessage);
      if (isFilledText(context)) this.contexts.push(shortenModelText(context, hook.hookName));
    }
    // Told whatever stdout held, so a hook that completed can still produce a warning.
    if (stderr) this.tell(hook, 'warning', stderr);
  }

  private tell(
    { hookName, hookEvent }: PendingAsyncHook,
    type: HookMessage['type'],
    text: string,
  ): void {
    this.tellUser({ type, text, hookName, event: hookEvent, isLate: true });
  }
}

export function generateHookId(): string {
  // The slice drops the leading "0." of the random number and keeps up to seven characters, which
  // tell apart hooks made in the same millisecond.
  return `hook_${Date.now()}_${Math.random().toString(36).slice(2, 9)}`;
}

/**
 * Stands below the class, but is read only when a constructor runs without a limit of its own, by
 * which time the module has loaded.
 */
const MAX_CONCURRENT_HOOKS = 10;
const log = createDebugLogger('HOOKS');
