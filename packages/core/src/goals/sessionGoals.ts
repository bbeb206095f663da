/** The goals of a session live in its transcript, so their runtime follows the recorder. */

import { keepForSession, keepForWindow } from '../config/sessionState.ts';
import type { ChatRecordingService } from '../sessions/recording/chatRecordingService.ts';
import type { ResumedSessionData } from '../sessions/records/chatRecord.ts';
import { restoreOf } from '../sessions/resume/restoreState.ts';
import { GoalPersistenceUnavailableError } from './goalErrors.ts';
import type { GoalRuntime } from './goalRuntime.ts';
import type { GoalListener, GoalTurnHost } from './goalRuntimeTypes.ts';

/** What the goals ask of a session. */
export interface GoalOwner {
  goalRuntime: GoalRuntime | undefined;
  getGoalRuntime(): GoalRuntime | undefined;
  getChatRecordingService(): ChatRecordingService | undefined;
  getResumedSessionData(): ResumedSessionData | undefined;
  /** Makes the service anew. */
  startService(name: 'goalRuntime'): Promise<void>;
}

interface GoalState {
  ready: Promise<GoalRuntime> | undefined;
  /** Waits until the transcript can be written. */
  pendingRestore:
    | {
        runtime: GoalRuntime;
        resolve(runtime: GoalRuntime): void;
        reject(reason: unknown): void;
      }
    | undefined;
  turnHost: GoalTurnHost | undefined;
  unbindTurnHost: (() => void) | undefined;
  /** Rises with each host: the unbind function of an earlier one does nothing any more. */
  turnHostGeneration: number;
  /** The user sets a goal. */
  isWanted: boolean;
}

const goalsOf = keepForSession<GoalState>(() => ({
  ready: undefined,
  pendingRestore: undefined,
  turnHost: undefined,
  unbindTurnHost: undefined,
  turnHostGeneration: 0,
  isWanted: false,
}));

const listenersOf = keepForWindow(() => new Set<GoalListener>());

/** Most sessions have no goal, and load nothing for one. */
export async function needsGoalRuntime(
  config: Pick<GoalOwner, 'getResumedSessionData'>,
): Promise<boolean> {
  if (goalsOf(config).isWanted) return true;
  const resumed = config.getResumedSessionData();
  if (!resumed) return false;
  const { isGoalRecoveryCandidate } = await import('./goalRecovery.ts');
  return resumed.conversation.messages.some(isGoalRecoveryCandidate);
}

/** Of each session that the window shows, whenever it comes to have one. Gives a function that unsubscribes. */
export function subscribeToGoals(config: GoalOwner, listener: GoalListener): () => void {
  const listeners = listenersOf(config);
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

function follow(config: GoalOwner, runtime: GoalRuntime): void {
  runtime.subscribe((...change) => {
    for (const listener of [...listenersOf(config)]) listener(...change);
  });
}

/** For a session that is given its first goal. */
export async function ensureGoalRuntime(config: GoalOwner): Promise<GoalRuntime> {
  // It would wait for ever for a transcript from which it could be restored.
  if (!config.getChatRecordingService()?.isSaving) throw new GoalPersistenceUnavailableError();
  if (!config.getGoalRuntime()) {
    goalsOf(config).isWanted = true;
    await config.startService('goalRuntime');
    prepareGoalRuntime(config);
  }
  const runtime = await getGoalRuntimeReady(config);
  if (!runtime) throw new GoalPersistenceUnavailableError();
  return runtime;
}

/** Brings back the goals of a resumed session. What was under way waits until its history is shown. */
export function prepareGoalRuntime(config: GoalOwner): void {
  const runtime = config.getGoalRuntime();
  if (!runtime) return;
  const goals = goalsOf(config);
  follow(config, runtime);
  const ready = new Promise<GoalRuntime>((resolve, reject) => {
    goals.pendingRestore = { runtime, resolve, reject };
  });
  // The first caller that needs it gets the failure.
  ready.catch(() => {});
  goals.ready = ready;
  const restore = restoreOf(config);
  if (restore.sessionRestoreRuntime) {
    restore.goalRestoreActivation = async () => (await ready).activateRestoredWork();
  }
  if (config.getChatRecordingService()) startPendingGoalRestore(config);
}

/** Called when the recorder accepts writes. */
export function startPendingGoalRestore(config: GoalOwner): void {
  const goals = goalsOf(config);
  const pending = goals.pendingRestore;
  if (!pending) return;
  goals.pendingRestore = undefined;
  const { runtime, resolve, reject } = pending;
  if (runtime !== config.getGoalRuntime()) {
    reject(
      new GoalPersistenceUnavailableError(
        'Goal runtime was replaced before the session writer became available',
      ),
    );
    return;
  }
  // Read only now: the transcript may be newer than what the session was made with.
  const records = config.getResumedSessionData()?.conversation.messages ?? [];
  Promise.resolve()
    .then(() => runtime.restore(records))
    .then(() => resolve(runtime), reject);
}

/** After a rewind: the goals are those of the conversation that is left. */
export async function rebaseGoalRuntimeFromActiveTranscript(config: GoalOwner): Promise<void> {
  const runtime = config.getGoalRuntime();
  const recorder = config.getChatRecordingService();
  if (!recorder) throw new GoalPersistenceUnavailableError();
  const records = await recorder.readActiveTranscriptChain();
  const goals = goalsOf(config);
  const hadGoal = runtime?.getSnapshot().goal;
  goals.unbindTurnHost?.();
  goals.unbindTurnHost = undefined;
  runtime?.dispose();
  await config.startService('goalRuntime');
  const next = config.goalRuntime;
  if (!next) return;
  follow(config, next);
  goals.ready = (async () => {
    await next.restore(records);
    return next;
  })();
  await goals.ready;
  // A goal that is left tells of itself when it goes on. Of one that is gone nothing else would.
  if (!hadGoal || next.getSnapshot().goal) return;
  for (const listener of [...listenersOf(config)]) listener(next.getSnapshot(), 'clear', true);
}

/** Gives a function that ends this bond, and does nothing once there is a newer one. */
export function bindGoalTurnHost(config: GoalOwner, host: GoalTurnHost): () => void {
  const runtime = Object.hasOwn(config, 'goalRuntime') ? config.goalRuntime : undefined;
  if (!runtime) throw new GoalPersistenceUnavailableError();
  const goals = goalsOf(config);
  const generation = ++goals.turnHostGeneration;
  goals.unbindTurnHost?.();
  goals.turnHost = host;
  goals.unbindTurnHost = runtime.bindHost(host);
  return () => {
    if (goals.turnHostGeneration !== generation || goals.turnHost !== host) return;
    goals.unbindTurnHost?.();
    goals.turnHost = undefined;
    goals.unbindTurnHost = undefined;
  };
}

export function getGoalRuntimeReady(config: GoalOwner): Promise<GoalRuntime | undefined> {
  return goalsOf(config).ready ?? Promise.resolve(config.goalRuntime);
}
