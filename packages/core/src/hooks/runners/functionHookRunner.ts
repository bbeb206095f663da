/*
 * Runs a hook that is a function in this process and turns its answer, its error, a timeout or a
 * cancellation into a result. The timer and the caller's signal both abort one controller, whose
 * reason tells which of them came first. The callback races against that abort, and the timer and
 * the listener are removed whichever wins.
 */
import { createDebugLogger } from '../../log/debugLogger.ts';
import { normalizeError } from '../../utils/errors/errors.ts';
import type {
  FunctionHookConfig,
  FunctionHookContext,
  HookEventName,
  HookExecutionResult,
  HookInput,
  HookOutput,
} from '../hookTypes.ts';
import { getHookTimeout, HookCancelledError, HookTimeoutError } from './hookResults.ts';

/** Calls a function of the program itself. One that never answers holds nothing up. */
export async function executeFunctionHook(
  hook: FunctionHookConfig,
  eventName: HookEventName,
  input: HookInput,
  context: FunctionHookContext,
): Promise<HookExecutionResult> {
  const startTime = Date.now();
  const timeout = getHookTimeout(hook);
  const limit = new AbortController();
  const cancel = () => limit.abort(new HookCancelledError());
  const timer = setTimeout(() => limit.abort(new HookTimeoutError(timeout)), timeout);
  context.signal?.addEventListener('abort', cancel, { once: true });
  const finish = (ending: Pick<HookExecutionResult, 'success' | 'output' | 'error'>) => ({
    hookConfig: hook,
    eventName,
    duration: Date.now() - startTime,
    ...ending,
  });
  try {
    // A signal that is already aborted sends no event, so the listener alone would miss it.
    if (context.signal?.aborted) cancel();
    const { signal } = limit;
    // A callback that ignores the signal runs on after losing the race; its late answer or error
    // is dropped.
    const output = await Promise.race([
      call(hook, input, { ...context, signal }),
      rejectOn(signal),
    ]);
    // Still inside the `try`: if this throws, the hook counts as failed.
    hook.onHookSuccess?.();
    return finish({ success: true, ...(output && { output }) });
  } catch (error) {
    log.warn(`Function hook ${hook.name ?? hook.id} failed:`, error);
    // These two keep their class, by which callers tell a timeout from a cancellation; the hook's
    // own message replaces other errors only.
    const isOurs = error instanceof HookCancelledError || error instanceof HookTimeoutError;
    const message = isOurs ? undefined : hook.errorMessage;
    const cause = message ? new Error(message, { cause: error }) : normalizeError(error);
    return finish({ success: false, error: cause });
  } finally {
    clearTimeout(timer);
    context.signal?.removeEventListener('abort', cancel);
  }
}

async function call(
  hook: FunctionHookConfig,
  input: HookInput,
  context: FunctionHookContext,
): Promise<HookOutput | undefined> {
  // A hook cancelled beforehand is never called. Being `async`, this function also turns a
  // synchronous throw into a rejection.
  context.signal?.throwIfAborted();
  return hook.callback(input, context);
}

function rejectOn(signal: AbortSignal): Promise<never> {
  return new Promise((_, reject) => {
    const fail = () => reject(signal.reason);
    if (signal.aborted) fail();
    else signal.addEventListener('abort', fail, { once: true });
  });
}

const log = createDebugLogger('TRUSTED_HOOKS');
