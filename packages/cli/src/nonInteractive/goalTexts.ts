/*
 * Gets a user's turn its permit while a goal is active, and words goal states and loop stops for
 * the user. The claim tries at once and otherwise waits on the runtime's subscription until a
 * permit is there, the goal is no longer active or the signal aborts. The formatters keep no
 * state: they build their text from the arguments and the fixed tables.
 */
import type { GoalSnapshot } from '@tarn-code/core/engine/client/activeGoal';
import { LOOP_TYPE_LABELS } from '@tarn-code/core/engine/loopDetection/repeatedToolCalls';

/** What a turn that works for a goal asks of the goal's runtime. */
export interface GoalTurns<Permit> {
  getSnapshot(): GoalSnapshot;
  permitForTurn(turnKey: string): Permit | undefined;
  beginTurn(turnKey: string): Permit | undefined;
  subscribe(listener: () => void): () => void;
}

/**
 * The permit for a user's turn while a goal is active. Waits while the goal is busy; gives nothing
 * when the goal has ended or the wait was cancelled.
 */
export async function claimUserGoalTurn<Permit>(
  goals: GoalTurns<Permit>,
  turnKey: string,
  signal: AbortSignal,
): Promise<Permit | undefined> {
  const isActive = () => goals.getSnapshot().goal?.status === 'active';
  // A new turn is begun at most once per claim, and only if the key has no permit yet; the wait
  // below merely looks the permit up.
  const permit = goals.permitForTurn(turnKey) ?? goals.beginTurn(turnKey);
  // A signal that has already aborted fires no further event, so waiting on it could last forever.
  if (permit !== undefined || !isActive() || signal.aborted) return permit;
  return new Promise((resolve, reject) => {
    let unsubscribe = () => {};
    // Both listeners go before the promise settles, so that a finished claim leaves nothing behind
    // on the runtime or the signal.
    const finish = (end: () => void) => {
      unsubscribe();
      signal.removeEventListener('abort', giveUp);
      end();
    };
    const giveUp = () => finish(() => resolve(undefined));
    const ask = () => {
      try {
        const granted = goals.permitForTurn(turnKey);
        if (granted !== undefined || !isActive()) finish(() => resolve(granted));
      } catch (error) {
        // The error reaches whoever awaits the claim, not the runtime that is calling its
        // listeners.
        finish(() => reject(error));
      }
    };
    signal.addEventListener('abort', giveUp, { once: true });
    unsubscribe = goals.subscribe(ask);
    // A change from before the subscription is not announced again, so the state is looked at once
    // more.
    ask();
  });
}

/** A goal's snapshot with the members that only texts need. */
export interface ReportedGoalSnapshot {
  goal?: NonNullable<GoalSnapshot['goal']> & { tokensUsed: number; tokenBudget?: number };
}

export function formatGoalState({ goal }: ReportedGoalSnapshot, operation: string): string {
  if (!goal) return operation === 'clear' ? 'Goal cleared.' : 'No Goal is set.';
  const { status, objective, turnCount, tokensUsed, tokenBudget, lastReason } = goal;
  const shown = status === 'usage_limited' ? 'usage limited' : status;
  const usage: string[] = [];
  if (turnCount > 0) usage.push(`${turnCount} ${turnCount === 1 ? 'turn' : 'turns'}`);
  if (tokensUsed > 0) {
    // The budget shows only beside used tokens: 3 turns and 1500 of 20000 tokens give "Usage: 3
    // turns · 1,500 of 20,000 tokens".
    const budget = tokenBudget === undefined ? '' : ` of ${formatCount(tokenBudget)}`;
    usage.push(`${formatCount(tokensUsed)}${budget} tokens`);
  }
  const lines = [`Goal ${shown}: ${objective}`];
  if (usage.length > 0) lines.push(`Usage: ${usage.join(' · ')}`);
  if (status !== 'active' && lastReason) lines.push(`Reason: ${lastReason}`);
  return lines.join('\n');
}

function formatCount(count: number): string {
  return count.toLocaleString('en-US');
}

export function formatLoopDetectedMessage(loopType?: string): string {
  // Comparing own entries keeps a type such as "constructor" from finding an inherited member; an
  // unknown type gets no detail.
  const label = Object.entries(LOOP_TYPE_LABELS).find(([type]) => type === loopType)?.[1];
  const detail = label ? ` (${loopType}: ${label})` : '';
  return `Loop detection halted the run${detail}.${adviseOnLoop(loopType)}`;
}

function adviseOnLoop(loopType: string | undefined): string {
  if (loopType === 'turn_tool_call_cap') return CAP_ADVICE;
  // A missing or unknown type also gets the advice about the setting.
  return loopType && ALWAYS_ON.has(loopType)
    ? ' This is an always-on guard and cannot be disabled via `model.skipLoopDetection`.'
    : ' Set the `model.skipLoopDetection` setting to true to disable.';
}

const CAP_ADVICE =
  ' A per-turn tool-call cap was reached. The default is adaptive (allows up to 1000 diverse calls, halting only on repeated calls); an explicitly set `model.maxToolCallsPerTurn` is a hard cap. If the model was repeating the same call, investigate the repetition; otherwise unset the value to use the adaptive default, or raise it (set 0 to disable).';

const ALWAYS_ON: ReadonlySet<string> = new Set([
  'consecutive_identical_tool_calls',
  'shell_command_stagnation',
  'global_tool_call_duplicate',
  'invalid_tool_params_stagnation',
  'repeated_tool_execution_failure',
]);
