/*
 * Runs the hooks of one firing, side by side or one after another, and gives back their results.
 * Both ways lead through `executeHook`, which shortens the texts meant for the model, to
 * `runHook`, which picks the runner by the hook's type and turns a throw into a failed result. A
 * command is first judged together with its folder: it starts there, starts in another folder, or
 * is left out. A background hook reports success at once, and its real ending goes to
 * `asyncRegistry`. That registry and the set of hooks the user was told about last as long as the
 * runner.
 */
import { relative } from 'node:path';
import type { Storage } from '../../config/storage/storage.ts';
import { mayRunProjectCode } from '../../config/trustVerdict.ts';
import type { SessionValues } from '../../config/values.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { findReviewedTree } from '../../permissions/foreignTrees.ts';
import { checksFiles, namesPlaceOfCode } from '../../shell/commands/codeOfFolder.ts';
import { chooseStart } from '../../shell/execution/untrustedStart.ts';
import { getErrorMessage, normalizeError } from '../../utils/errors/errors.ts';
import { quoteForShell } from '../../utils/process/processRunner.ts';
import { AsyncHookRegistry, generateHookId } from '../asyncHookRegistry.ts';
import { nameToolsForHook } from '../foreignToolNames.ts';
import {
  type CommandHookConfig,
  type FunctionHookContext,
  getHookId,
  type HookConfig,
  type HookEventName,
  type HookExecutionResult,
  type HookInput,
  type HookMessage,
  type HookOutput,
} from '../hookTypes.ts';
import { shortenModelTexts } from '../modelTexts.ts';
import { surviveExit } from '../survivingHooks.ts';
import { executeCommandHook } from './commandHookRunner.ts';
import { executeFunctionHook } from './functionHookRunner.ts';
import { getHookTimeout, HookCancelledError, HookTimeoutError } from './hookResults.ts';
import { HttpHookRunner } from './httpHookRunner.ts';
import { type PromptHookHost, PromptHookRunner } from './promptHookRunner.ts';

/**
 * Both are called outside the `catch` of `runHook`, so one that throws rejects the whole run.
 */
export interface HookRunCallbacks {
  onStart?: (hook: HookConfig, eventName: HookEventName) => void;
  onEnd?: (hook: HookConfig, result: HookExecutionResult) => void;
}

export interface HookRunnerConfig
  extends PromptHookHost,
    Pick<SessionValues, 'getAllowedHttpHookUrls' | 'getAllowPrivateNetworkHooks'> {
  getStorage(): Storage;
  /**
   * Asked again for each command, so a change of trust counts from the next hook on.
   */
  isTrustedFolder(): boolean | undefined;
  /**
   * Handed on as a bare function, so it has to work without `this`.
   */
  readFolderTrust(folder: string): boolean | undefined;
}

/** Runs the hooks of one firing, each by its kind. A hook's failure is a result, never an error. */
export class HookRunner {
  readonly httpRunner: HttpHookRunner;
  readonly asyncRegistry: AsyncHookRegistry;
  private readonly config: HookRunnerConfig;
  private readonly promptRunner: PromptHookRunner;
  private readonly tellUser: (message: HookMessage) => void;
  /**
   * Ids of hooks that the user has had a warning about. One set serves both outcomes, so a hook
   * that was moved once is not announced again when it is left out later.
   */
  private readonly toldHooks = new Set<string>();

  constructor(config: HookRunnerConfig, tellUser: (message: HookMessage) => void = () => {}) {
    this.config = config;
    this.tellUser = tellUser;
    // Both settings are asked for once, when the runner is made.
    this.httpRunner = new HttpHookRunner(
      config.getAllowedHttpHookUrls(),
      config.getAllowPrivateNetworkHooks(),
    );
    this.promptRunner = new PromptHookRunner(config);
    this.asyncRegistry = new AsyncHookRegistry(tellUser);
  }

  /** The results stand in the order of the hooks. */
  async executeHooksParallel(
    hooks: readonly HookConfig[],
    eventName: HookEventName,
    input: HookInput,
    { onStart, onEnd }: HookRunCallbacks = {},
    context: FunctionHookContext = {},
  ): Promise<HookExecutionResult[]> {
    // Each hook gets the same input and sees nothing of the others' answers. `onEnd` comes in the
    // order in which they finish, which may differ from the order of the results.
    return Promise.all(
      hooks.map(async hook => {
        onStart?.(hook, eventName);
        const result = await this.executeHook(hook, eventName, input, context);
        onEnd?.(hook, result);
        return result;
      }),
    );
  }

  /**
   * Lets each hook build on the ones before it. A refusal doesn't end the loop: later hooks still
   * run, with the input as it stood. After a cancellation the list is shorter than `hooks`, since
   * those that never started have no entry.
   */
  async executeHooksSequential(
    hooks: readonly HookConfig[],
    eventName: HookEventName,
    input: HookInput,
    { onStart, onEnd }: HookRunCallbacks = {},
    context: FunctionHookContext = {},
  ): Promise<HookExecutionResult[]> {
    const results: HookExecutionResult[] = [];
    let current = input;
    for (const hook of hooks) {
      if (context.signal?.aborted) break;
      onStart?.(hook, eventName);
      const result = await this.executeHook(hook, eventName, current, context);
      onEnd?.(hook, result);
      results.push(result);
      // A failed or blocking hook may carry output too, but must not change what the next one
      // sees.
      if (result.success && result.output) {
        current = applyHookOutputToInput(eventName, current, result.output);
      }
    }
    return results;
  }

  async executeHook(
    hook: HookConfig,
    eventName: HookEventName,
    input: HookInput,
    context: FunctionHookContext,
  ): Promise<HookExecutionResult> {
    // Shortening happens here, after the switch over the types, so it holds for each kind alike.
    const result = await this.runHook(hook, eventName, input, context);
    const { output } = result;
    return output ? { ...result, output: shortenModelTexts(output, getHookId(hook)) } : result;
  }

  private async runHook(
    hook: HookConfig,
    eventName: HookEventName,
    givenInput: HookInput,
    context: FunctionHookContext,
  ): Promise<HookExecutionResult> {
    // Used only when something throws; otherwise the runner that was called gives the duration.
    const startTime = Date.now();
    // The names are fitted to this one hook. The sequential loop goes on with the input it holds
    // itself.
    const input = nameToolsForHook(hook, givenInput);
    const { signal } = context;
    try {
      switch (hook.type) {
        case 'command':
          if (hook.async) return this.startInBackground(hook, eventName, input, signal);
          // Without `await`, a rejection would leave this method past the `catch` below.
          return await this.executeCommand(hook, eventName, input, signal);
        case 'http':
          return await this.httpRunner.execute(hook, eventName, input, signal);
        case 'prompt':
          return await this.promptRunner.execute(hook, eventName, input, signal);
        case 'function':
          return await executeFunctionHook(hook, eventName, input, context);
      }
    } catch (error) {
      const duration = Date.now() - startTime;
      const failure = { success: false, error: normalizeError(error), duration };
      return { hookConfig: hook, eventName, ...failure };
    }
  }

  /**
   * Decides where a command may start, then runs it. The checks work on a rewritten text, while
   * the hook that starts is built from the original one.
   */
  private async executeCommand(
    hook: CommandHookConfig,
    eventName: HookEventName,
    input: HookInput,
    signal: AbortSignal | undefined,
  ): Promise<HookExecutionResult> {
    const projectDir = this.config.getStorage().getProjectDir();
    const session = { id: input.session_id, projectDir };
    const isTrusted = mayRunProjectCode(this.config.isTrustedFolder());
    // An absolute path looks like a program that the user has chosen himself, which this one is not.
    const { command, env = {} } = nameWorkspace(hook, folder => relative(input.cwd, folder) || '.');
    // Variables can decide which code a command runs, so those that name such a place are judged
    // with it. With one of two variables chosen, `line` is one assignment and the command, joined
    // by `; `. It is only examined, never run.
    const steering = Object.entries(env).filter(namesPlaceOfCode);
    const assignments = steering.map(([name, value]) => `${name}=${quoteForShell(value)}`);
    const line = [...assignments, command].join('; ');
    // Such a program looks into all folders, also into that of a pull request.
    const isReviewing =
      isTrusted &&
      findReviewedTree(input.cwd, this.config.readFolderTrust) !== undefined &&
      checksFiles(input.cwd, line);
    // A reviewed tree rules the command out before any other start is considered.
    const start = isReviewing ? undefined : chooseStart(input.cwd, line, isTrusted);
    if (!start) {
      const place = isReviewing ? 'a pull request in this checkout' : 'this folder';
      return this.leaveOut(hook, eventName, place);
    }
    // A start elsewhere still runs the command, but files it looks for by relative paths are not
    // there, so the user is told.
    const isMoved = start.folder !== input.cwd;
    if (isMoved) {
      const outcome = 'starts in an empty folder: here it may run programs of this folder';
      this.tellOfOtherStart(hook, eventName, outcome);
    }
    // The workspace path in the command has to follow the move, or it would lead back into the
    // folder just avoided. The result then carries this rewritten hook as its `hookConfig`.
    const started = isMoved ? nameWorkspace(hook, () => start.folder) : hook;
    return executeCommandHook(started, eventName, input, session, Date.now(), signal, start);
  }

  /**
   * Nothing has run, yet the result is a success, so the firing goes on. For `PreToolUse` it also
   * carries `ask`, which leaves the call to the user; for `UserPromptSubmit`, say, it has no
   * output at all.
   */
  private leaveOut(
    hook: CommandHookConfig,
    eventName: HookEventName,
    place: string,
  ): HookExecutionResult {
    const outcome = `was left out: it may run code of ${place}`;
    const reason = this.tellOfOtherStart(hook, eventName, outcome);
    // It may have been the guard of that call.
    const mayGuard = eventName === 'PreToolUse';
    return {
      ...{ hookConfig: hook, eventName, success: true, duration: 0 },
      ...(mayGuard && { output: { decision: 'ask', reason } }),
    };
  }

  /** A formatter of the project, for one, is not found elsewhere. */
  private tellOfOtherStart(hook: CommandHookConfig, event: HookEventName, outcome: string): string {
    const hookName = getHookId(hook);
    const text = `Your hook "${hookName}" ${outcome}, which you have not trusted.`;
    // The warning goes out once per hook, but the text is returned each time, since `leaveOut`
    // needs it as the reason of every `ask`.
    if (!this.toldHooks.has(hookName)) this.tellUser({ type: 'warning', text, hookName, event });
    this.toldHooks.add(hookName);
    return text;
  }

  /** The firing goes on at once. */
  private startInBackground(
    hook: CommandHookConfig,
    eventName: HookEventName,
    input: HookInput,
    signal: AbortSignal | undefined,
  ): HookExecutionResult {
    const hookName = getHookId(hook);
    // Gives no id when too many hooks are running; the hook is then skipped with a warning.
    const hookId = this.asyncRegistry.register({
      hookId: generateHookId(),
      hookName,
      hookEvent: eventName,
      timeout: getHookTimeout(hook),
    });
    if (hookId) {
      // Nobody awaits this promise, so its errors must be caught here. The hook stops on the
      // caller's signal or on the one for the program's exit, whichever comes first.
      surviveExit(exit =>
        this.executeCommandHookInBackground(
          hook,
          eventName,
          input,
          hookId,
          signal ? AbortSignal.any([signal, exit]) : exit,
        ),
      ).catch(error => log.error(`Async hook ${hookId} was lost: ${getErrorMessage(error)}`));
    } else {
      const text = `Async hook ${hookName} was skipped: too many are running already.`;
      this.tellUser({ type: 'warning', text, hookName, event: eventName });
    }
    // Says only that the firing may go on: the same result is given for a hook that was skipped.
    return { hookConfig: hook, eventName, success: true, duration: 0 };
  }

  /**
   * Runs the command and closes its entry in the registry in one of four ways. A blocking exit
   * code brings no error object, so it ends as a failure with the reason from its output.
   */
  async executeCommandHookInBackground(
    hook: CommandHookConfig,
    eventName: HookEventName,
    input: HookInput,
    hookId: string,
    signal?: AbortSignal,
  ): Promise<void> {
    log.debug(`Executing async hook in background: ${hookId}`);
    const registry = this.asyncRegistry;
    // This goes past `runHook`, so a throw here ends in the `catch` of `startInBackground`.
    const result = await this.executeCommand(hook, eventName, input, signal);
    // A hook that was left out has no texts, hence the empty defaults.
    const { success, output, error, stdout = '', stderr = '' } = result;
    if (success) {
      registry.updateOutput(hookId, stdout, stderr);
      registry.complete(hookId, output);
    } else if (error instanceof HookTimeoutError) {
      registry.timeout(hookId);
    } else if (isCancelled(result)) {
      registry.cancel(hookId);
    } else {
      // It comes too late to block anything, but what it says may matter.
      registry.fail(hookId, error ?? new Error(output?.reason || 'Unknown error'));
    }
  }
}

/** Writes another folder in the place of the one that the author of an extension has named by a variable. */
function nameWorkspace(
  hook: CommandHookConfig,
  rename: (folder: string) => string,
): CommandHookConfig {
  // For the check, with `/work/app` as both session folder and workspace, `/work/app/check.sh`
  // becomes `./check.sh`; a workspace `/work/app/pkg` would be written as `pkg`.
  const { workspacePath: folder, command, env = {} } = hook;
  // An empty search text would match between all characters.
  if (!folder) return hook;
  // A function as replacement keeps a `$` in a folder's name from being read as a pattern.
  const write = (text: string) => text.replaceAll(folder, () => rename(folder));
  const variables = Object.entries(env).map(([name, value]) => [name, write(value)]);
  return { ...hook, command: write(command), env: Object.fromEntries(variables) };
}

/** What a later hook of the same run gets to see. */
export function applyHookOutputToInput(
  eventName: HookEventName,
  input: HookInput,
  { hookSpecificOutput }: HookOutput,
): HookInput {
  const { additionalContext, updatedInput } = hookSpecificOutput ?? {};
  // Context is added after a blank line: "fix it" and "use tabs" give "fix it\n\nuse tabs". A
  // further hook adds to that longer prompt.
  if (eventName === 'UserPromptSubmit' && additionalContext) {
    return { ...input, prompt: `${input['prompt']}\n\n${additionalContext}` };
  }
  const mayChange = eventName === 'PreToolUse' || eventName === 'PermissionRequest';
  if (!mayChange || typeof updatedInput !== 'object' || updatedInput === null) return input;
  // The arguments are replaced as a whole, not merged: a field that the hook leaves out is gone
  // for the next one.
  return { ...input, tool_input: updatedInput };
}

/**
 * A timeout is an error of another class and doesn't count as cancelled.
 */
export function isCancelled({ error }: HookExecutionResult): boolean {
  return error instanceof HookCancelledError;
}

const log = createDebugLogger('TRUSTED_HOOKS');
