/** Folds what the hooks of one firing have answered into one answer. */
import { createHookOutput, type DefaultHookOutput, getStrictestDecision } from './hookOutputs.ts';
import type { HookEventName, HookExecutionResult, HookOutput } from './hookTypes.ts';

/**
 * What the caller of an event gets back, whether or not a hook has answered.
 */
export interface AggregatedHookResult {
  /** No hook has failed. One that blocks hasn't. */
  success: boolean;
  /**
   * The answers as the hooks gave them, before merging and in the order of the results.
   */
  allOutputs: HookOutput[];
  /**
   * Holds an entry just for results that are unsuccessful and also carry an `error`; a block
   * without one leaves no trace here.
   */
  errors: Error[];
  /** Milliseconds. */
  totalDuration: number;
  /**
   * Left out when no hook gave an output, and for `StopFailure`, so callers have to check for it.
   */
  finalOutput?: DefaultHookOutput;
}

/**
 * Separates errors from answers, then has `mergeOutputs` fold the answers. A hook that failed but
 * still gave an output takes part in the merge as well.
 */
export function aggregateResults(
  results: readonly HookExecutionResult[],
  eventName: HookEventName,
): AggregatedHookResult {
  // A sum over the hooks, so for hooks that ran in parallel it can exceed the time that passed.
  const totalDuration = results.reduce((sum, { duration }) => sum + duration, 0);
  // The turn has failed already, and there is nothing left that a hook could say.
  if (eventName === 'StopFailure') {
    return { success: true, allOutputs: [], errors: [], totalDuration };
  }
  const errors = results.flatMap(({ success, error }) => (success || !error ? [] : [error]));
  // A missing output becomes an empty list, which `flatMap` drops, so `mergeOutputs` sees answers
  // only.
  const allOutputs = results.flatMap(({ output }) => output ?? []);
  const finalOutput = mergeOutputs(allOutputs, eventName);
  return {
    success: errors.length === 0,
    allOutputs,
    errors,
    totalDuration,
    ...(finalOutput && { finalOutput }),
  };
}

export function mergeOutputs(
  outputs: readonly HookOutput[],
  eventName: HookEventName,
): DefaultHookOutput | undefined {
  const [first, ...others] = outputs;
  if (!first) return undefined;
  // A lone answer skips the merges, which carry over just some fields: `mergeByStrictest`, for
  // one, leaves out `suppressOutput`.
  if (others.length === 0) return createHookOutput(eventName, first);
  if (eventName === 'PermissionRequest') {
    return createHookOutput(eventName, mergePermission(outputs));
  }
  // Events outside of the set, such as `SessionStart` or `Notification`, take the simple way,
  // where a later decision replaces an earlier one even if it is milder.
  const merge = ONE_IS_ENOUGH.has(eventName) ? mergeByStrictest : mergeSimple;
  return createHookOutput(eventName, merge(outputs));
}

/** One hook that blocks is enough here. */
const ONE_IS_ENOUGH: ReadonlySet<HookEventName> = new Set([
  ...(['PreToolUse', 'PostToolUse', 'PostToolUseFailure', 'PostToolBatch'] as const),
  ...(['Stop', 'SubagentStop', 'UserPromptSubmit', 'UserPromptExpansion'] as const),
  ...(['TodoCreated', 'TodoCompleted'] as const),
]);

/** Field by field, the last hook wins. */
export function mergeSimple(outputs: readonly HookOutput[]): HookOutput {
  // The assignment is shallow, so the last `hookSpecificOutput` replaces earlier ones whole.
  // Contexts and sequences are therefore gathered again from all outputs below; `{ kept: 1 }` from
  // a first hook is lost once a second one brings its own object.
  const { terminalSequence: _, ...merged }: HookOutput = Object.assign({}, ...outputs);
  return {
    ...merged,
    ...joinSpecific(merged.hookSpecificOutput, outputs),
    ...joinSequences(outputs),
  };
}

/**
 * The strictest decision wins wherever it stands in the list, and the reasons come from the hooks
 * that share it. Fields that aren't named in the result, such as `suppressOutput`, don't survive.
 */
function mergeByStrictest(outputs: readonly HookOutput[]): HookOutput {
  const decisions = outputs.map(getStrictestDecision);
  const decision = STRICTEST_FIRST.find(each => decisions.includes(each));
  // With deny "one", allow "fine" and block "two", the decision is `block` and the reasons are
  // "one" and "two"; "fine" would only confuse, as it speaks for the opposite.
  const deciding = outputs.filter((_, index) => isAsStrict(decisions[index], decision));
  // Only an explicit `false` is a stop; a hook that leaves `continue` out asks for nothing.
  const stopping = outputs.filter(output => output.continue === false);
  // Later hooks win key by key. The fresh target object matters, since keys are deleted from it
  // below and the hooks' own outputs must stay as they are.
  const specific: Record<string, unknown> = Object.assign(
    {},
    ...outputs.map(output => output.hookSpecificOutput),
  );
  // Both stand in the merged answer's own fields.
  delete specific['permissionDecision'];
  delete specific['permissionDecisionReason'];
  // The assignment above has kept just the last list, so the artifacts of all hooks are collected
  // here, in hook order.
  const artifacts = outputs.flatMap(output => output.hookSpecificOutput?.['artifacts'] ?? []);
  if (artifacts.length > 0) specific['artifacts'] = artifacts;
  // A hook that suppresses its output silences its own message, not those of the others.
  const visible = outputs.filter(({ suppressOutput }) => !suppressOutput);
  return {
    ...(stopping.length > 0 && { continue: false }),
    ...joinTexts(
      'stopReason',
      stopping.map(({ stopReason }) => stopReason),
    ),
    ...joinTexts(
      'systemMessage',
      visible.map(({ systemMessage }) => systemMessage),
    ),
    ...(decision && { decision }),
    ...joinTexts('reason', (decision ? deciding : outputs).flatMap(readReasons)),
    ...joinSpecific(specific, outputs),
    ...joinSequences(outputs),
  };
}

/**
 * The order is the ranking: the first entry that any hook has chosen wins.
 */
const STRICTEST_FIRST = ['block', 'deny', 'ask', 'allow'] as const;

/**
 * `block` and `deny` count as equally strict, so the reasons of both are kept when they meet.
 */
function isAsStrict(decision: HookOutput['decision'], strictest: HookOutput['decision']): boolean {
  const isBlocking = (each: HookOutput['decision']) => each === 'block' || each === 'deny';
  return decision === strictest || (isBlocking(decision) && isBlocking(strictest));
}

/** Without a stop there is no reason of a stop, but what it says may be why the agent is to go on. */
function readReasons(output: HookOutput): unknown[] {
  // The set drops a reason that merely repeats the stop reason. Entries that are undefined are
  // left for `joinTexts` to remove.
  const { reason, stopReason, hookSpecificOutput } = output;
  const said = reason || hookSpecificOutput?.['permissionDecisionReason'];
  return [...new Set([output.continue === false ? undefined : stopReason, said])];
}

/** One hook that denies wins; an approval counts only when none does. */
function mergePermission(outputs: readonly HookOutput[]): HookOutput {
  const answers = outputs.map(output => ({
    output,
    answer: createHookOutput('PermissionRequest', output).getPermissionAnswer(),
  }));
  // The search tries `deny` first, so one denial beats any number of approvals. It finds nothing
  // when no hook has answered.
  const behavior = (['deny', 'allow'] as const).find(each =>
    answers.some(({ answer }) => answer?.behavior === each),
  );
  // Without a behavior this list is empty, and then the merged answer has neither a reason nor a
  // changed input.
  const deciding = answers.filter(({ answer }) => behavior && answer?.behavior === behavior);
  // Only hooks on the winning side may change the input, and the last of them that does so wins.
  const updatedInput = deciding.findLast(({ answer }) => answer?.updatedInput)?.answer
    ?.updatedInput;
  return {
    ...joinTexts(
      'systemMessage',
      outputs.map(({ systemMessage }) => systemMessage),
    ),
    ...(behavior && { decision: behavior }),
    ...joinTexts(
      'reason',
      deciding.map(({ output, answer }) => answer?.message ?? output.reason),
    ),
    ...joinSpecific(updatedInput && { updatedInput }, outputs),
    ...joinSequences(outputs),
  };
}

/**
 * The joined contexts are spread last to replace the single one that `specific` may have kept.
 * With nothing to tell, the key itself is left out.
 */
function joinSpecific(
  specific: HookOutput['hookSpecificOutput'],
  outputs: readonly HookOutput[],
): Pick<HookOutput, 'hookSpecificOutput'> {
  const contexts = outputs.map(output => output.hookSpecificOutput?.additionalContext);
  const hookSpecificOutput = { ...specific, ...joinTexts('additionalContext', contexts) };
  return Object.keys(hookSpecificOutput).length > 0 ? { hookSpecificOutput } : {};
}

/**
 * Joined without a separator, as any character between the sequences would reach the terminal too:
 * "A" and "B" give "AB".
 */
function joinSequences(outputs: readonly HookOutput[]): Pick<HookOutput, 'terminalSequence'> {
  const terminalSequence = outputs.map(output => output.terminalSequence ?? '').join('');
  return terminalSequence ? { terminalSequence } : {};
}

/**
 * Skips whatever is empty or no text. Without any text it returns an empty object, so that
 * spreading it adds no key and overwrites nothing.
 */
function joinTexts<Name extends string>(
  name: Name,
  texts: readonly unknown[],
): { [Key in Name]?: string } {
  const present = texts.filter(text => typeof text === 'string' && text !== '');
  const joined: { [Key in Name]?: string } = {};
  if (present.length > 0) joined[name] = present.join('\n');
  return joined;
}
