/** Ties the turns of the session's own conversation to its goal, for every front end alike. */
import { createHash } from 'node:crypto';
import type { Config } from '../config/config.ts';
import { getSessionConfig } from '../config/derivedConfig.ts';
import { keepForSession } from '../config/sessionState.ts';
import type { ConversationEnd } from '../engine/conversation/conversation.ts';
import { getInbox, type InboxEntry } from '../engine/conversation/inbox.ts';
import type { CompletedToolCall } from '../engine/scheduler/toolCallRecords.ts';
import { createDebugLogger } from '../log/debugLogger.ts';
import { todoWorkChainContext } from '../runtime/asyncContexts.ts';
import { ToolNames } from '../tools/base/toolNames.ts';
import {
  GOAL_PAUSE_REASON_HEADLESS_RUN_ENDED,
  GOAL_PAUSE_REASON_STOP_HOOK_CAP,
} from './goalReasons.ts';
import type { GoalRuntime } from './goalRuntime.ts';
import type { GoalTurnEnd, GoalTurnHost } from './goalRuntimeTypes.ts';
import { takeAgentSpend } from './goalSpend.ts';
import type { GoalTurnPermit } from './goalState.ts';
import { formatGoalState } from './goalText.ts';
import { ensureGoalRuntime } from './sessionGoals.ts';

interface GoalTurns {
  runtime: GoalRuntime | undefined;
  /** Waits for its turn. */
  entry: InboxEntry | undefined;
  /** Calls with their results, as hashes. */
  seen: Set<string>;
}

const turnsOf = keepForSession<GoalTurns>(() => ({
  runtime: undefined,
  entry: undefined,
  seen: new Set(),
}));

/** From now on the goal opens turns of its own, behind everything that others have to say. */
export function bindGoalTurns(config: Config, runtime: GoalRuntime): void {
  const session = getSessionConfig(config);
  const turns = turnsOf(session);
  if (turns.runtime === runtime) return;
  turns.runtime = runtime;
  const inbox = getInbox(session);
  const host: GoalTurnHost = {
    requestTurn: cause => {
      host.withdrawTurn();
      const entry: InboxEntry = {
        kind: 'goal',
        continuedPromptId: todoWorkChainContext.getStore(),
        displayText: 'Going on with the goal',
        modelText: async () => describeTurn(session, runtime),
        // The model may end its turn to wait for its agents, and must not be asked why it does nothing.
        ...(cause === 'turn_finished' && { waitsForWork: true }),
      };
      turns.entry = entry;
      inbox.add(entry);
    },
    withdrawTurn: () => {
      if (turns.entry) inbox.remove(turns.entry);
      turns.entry = undefined;
    },
    giveUpTurn: reason => logger.debug(`A goal turn works for nothing any more: ${reason}`),
  };
  session.bindGoalTurnHost(host);
  // A run without a screen must not end while the goal is being checked.
  const removeSource = inbox.addSource({
    kind: 'goal',
    take: () => undefined,
    hasPending: () => turns.runtime === runtime && runtime.isChecking(),
  });
  runtime.subscribe(() => {
    if (turns.runtime === runtime) inbox.tell();
    else removeSource();
  });
}

function describeTurn(config: Config, runtime: GoalRuntime): string {
  const permit = permitsOf.get(config);
  return permit
    ? runtime.describeTurn(permit)
    : 'The Goal has ended meanwhile. There is nothing to do.';
}

/** For a session that is opened again, and for one that is given its first goal. */
export async function startGoalTurns(config: Config): Promise<GoalRuntime> {
  const runtime = await ensureGoalRuntime(getSessionConfig(config));
  bindGoalTurns(config, runtime);
  await runtime.activateRestoredWork();
  return runtime;
}

/**
 * After a rewind: the goal is that of the conversation that is left. It goes on only if the agent has
 * worked for one until now; else the user did not want that, or no longer.
 */
export async function takeGoalBack(config: Config): Promise<void> {
  const wasActive = config.getGoalRuntime()?.getSnapshot().goal?.status === 'active';
  await config.rebaseGoalRuntimeFromActiveTranscript();
  const runtime = config.getGoalRuntime();
  if (!runtime) return;
  if (!wasActive && runtime.getSnapshot().goal?.status === 'active') {
    await runtime.dispatch({ action: 'pause', reason: GOAL_PAUSE_REASON_REWIND });
  }
  bindGoalTurns(config, runtime);
  await runtime.activateRestoredWork();
}

const GOAL_PAUSE_REASON_REWIND = 'The conversation was taken back. Resume it to go on.';

/** A run without a screen ends. What is left of the goal waits until the session is resumed. */
export async function endGoalRun(config: Config): Promise<{ text: string; isMet: boolean }> {
  const runtime = config.getGoalRuntime();
  if (runtime?.getSnapshot().goal?.status === 'active') {
    await runtime.dispatch({ action: 'pause', reason: GOAL_PAUSE_REASON_HEADLESS_RUN_ENDED });
  }
  const { goal = null } = runtime?.getSnapshot() ?? {};
  return { text: formatGoalState({ goal }, 'get'), isMet: goal?.status === 'complete' };
}

/** The permit of the turn that runs. */
const permitsOf = new WeakMap<Config, GoalTurnPermit>();

/** One turn that works for the goal. `end` is called once, however the turn went. */
export interface GoalTurn {
  permit: GoalTurnPermit;
  noteCalls(calls: readonly CompletedToolCall[]): void;
  end(end: ConversationEnd): Promise<void>;
}

/**
 * Asks for the right to work for the goal. Waits while the goal is being checked. Gives nothing when
 * there is no goal to work for, or the wait was cancelled.
 */
export async function beginGoalTurn(
  config: Config,
  turnKey: string,
  { isTyped, signal }: { isTyped: boolean; signal: AbortSignal },
): Promise<GoalTurn | undefined> {
  const runtime = config.getGoalRuntime();
  if (!runtime) return undefined;
  const permit = await claimUserGoalTurn(runtime, turnKey, signal, isTyped);
  if (!permit) return undefined;
  permitsOf.set(config, permit);
  await offerGoalTools(config);
  let hasProgressed = isTyped;
  return {
    permit,
    noteCalls: calls => {
      for (const call of calls) if (isEvidence(call, turnsOf(config).seen)) hasProgressed = true;
      const size = calls.reduce((sum, { response }) => sum + (response.contentLength ?? 0), 0);
      runtime.noteEvidence(size);
    },
    end: async end => {
      permitsOf.delete(config);
      const spend = config.getChatRecordingService()?.getGoalTurnSpend();
      await runtime.finishTurn(permit, {
        ...describeOutcome(end),
        tokens: (spend?.turnId === permit.turnId ? spend.tokens : 0) + takeAgentSpend(config),
        progressed: hasProgressed,
      });
    },
  };
}

/** Sessions without a goal don't pay for them. */
async function offerGoalTools(config: Config): Promise<void> {
  const registry = config.getToolRegistry();
  const missing = [ToolNames.GET_GOAL, ToolNames.UPDATE_GOAL].filter(
    name => registry && !registry.isDeferredToolRevealed(name),
  );
  if (missing.length === 0) return;
  for (const name of missing) {
    registry?.revealDeferredTool(name);
    registry?.pinDeferredToolReveal(name);
  }
  await config.getLlmClient()?.setTools();
}

/** What was shown before shows nothing new. */
function isEvidence(call: CompletedToolCall, seen: Set<string>): boolean {
  const { status, request, response } = call;
  if (status !== 'success' || BOOKKEEPING.includes(request.name)) return false;
  const results = response.responseParts.map(part => part.functionResponse?.response ?? part);
  const hash = createHash('sha256');
  const key = hash.update(JSON.stringify([request.name, request.args, results])).digest('base64');
  if (seen.has(key)) return false;
  seen.add(key);
  return true;
}

const BOOKKEEPING: readonly string[] = [
  ToolNames.GET_GOAL,
  ToolNames.UPDATE_GOAL,
  ToolNames.TODO_WRITE,
];

function describeOutcome(end: ConversationEnd): Pick<GoalTurnEnd, 'outcome' | 'reason'> {
  switch (end.reason) {
    case 'finished':
      return end.isStoppedByHooks
        ? { outcome: 'failed', reason: GOAL_PAUSE_REASON_STOP_HOOK_CAP }
        : { outcome: 'finished' };
    case 'cancelled':
    case 'refused':
      return { outcome: 'cancelled' };
    case 'unsaved':
      return { outcome: 'failed', reason: 'The session can not be saved any more.' };
    case 'limit':
      return { outcome: 'failed', reason: end.message || 'The limit of this run is reached.' };
    case 'blocked':
    case 'loop':
    case 'error':
      return { outcome: 'failed', ...(end.message && { reason: end.message }) };
  }
}

type PermitSource = Pick<
  GoalRuntime,
  'getSnapshot' | 'permitForTurn' | 'beginTurn' | 'isQueued' | 'abandonTurn' | 'subscribe'
>;

/** First come, first served: who waits behind another one asks again at each change. */
export async function claimUserGoalTurn(
  goals: PermitSource,
  turnKey: string,
  signal: AbortSignal,
  isTyped = false,
): Promise<GoalTurnPermit | undefined> {
  const isActive = () => goals.getSnapshot().goal?.status === 'active' && !signal.aborted;
  const ask = () => {
    const permit = goals.permitForTurn(turnKey);
    return permit ?? (goals.isQueued(turnKey) ? undefined : goals.beginTurn(turnKey, { isTyped }));
  };
  if (!isActive()) return undefined;
  const first = ask();
  if (first || !isActive()) return first;
  return new Promise((resolve, reject) => {
    const finish = (settle: () => void) => {
      unsubscribe();
      signal.removeEventListener('abort', giveUp);
      settle();
    };
    const giveUp = () => {
      goals.abandonTurn(turnKey);
      finish(() => resolve(undefined));
    };
    const look = () => {
      try {
        const permit = ask();
        if (permit || !isActive()) finish(() => resolve(permit));
      } catch (error) {
        finish(() => reject(error));
      }
    };
    signal.addEventListener('abort', giveUp, { once: true });
    const unsubscribe = goals.subscribe(look);
  });
}

const logger = createDebugLogger('GOALS');
