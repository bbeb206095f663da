/** The goals of a session live in its transcript, so their runtime follows the recorder. */
import { GoalPersistenceUnavailableError } from '../../goals/goalErrors.ts';
import type { Config } from '../config.ts';
import type { GoalRuntime, GoalTurnHost } from '../services.ts';

/** Brings back the goals of a resumed session. What was under way waits until its history is shown. */
export function prepareGoalRuntime(config: Config): void {
  const runtime = config.getGoalRuntime();
  if (!runtime) return;
  const ready = new Promise<GoalRuntime>((resolve, reject) => {
    config.pendingGoalRestore = { runtime, resolve, reject };
  });
  // Whoever needs it gets the failure.
  ready.catch(() => {});
  config.goalRuntimeReady = ready;
  if (config.sessionRestoreRuntime) {
    config.goalRestoreActivation = async () => (await ready).activateRestoredWork?.();
  }
  if (config.getChatRecordingService()) startPendingGoalRestore(config);
}

/** Called when the recorder accepts writes. */
export function startPendingGoalRestore(config: Config): void {
  const pending = config.pendingGoalRestore;
  if (!pending) return;
  config.pendingGoalRestore = undefined;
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
export async function rebaseGoalRuntimeFromActiveTranscript(config: Config): Promise<void> {
  const runtime = config.getGoalRuntime();
  const recorder = config.getChatRecordingService();
  if (!recorder) throw new GoalPersistenceUnavailableError();
  const records = await recorder.readActiveTranscriptChain();
  config.goalTurnHostUnbind?.();
  config.goalTurnHostUnbind = undefined;
  runtime?.dispose();
  const next = await config.factories.goalRuntime?.(config, {});
  config.goalRuntime = next;
  if (!next) return;
  config.goalRuntimeReady = (async () => {
    await next.restore(records);
    return next;
  })();
  await config.goalRuntimeReady;
}

/** Gives a function that ends this bond, and does nothing once there is a newer one. */
export function bindGoalTurnHost(config: Config, host: GoalTurnHost): () => void {
  const runtime = Object.hasOwn(config, 'goalRuntime') ? config.goalRuntime : undefined;
  if (!runtime) throw new GoalPersistenceUnavailableError();
  const generation = ++config.goalTurnHostGeneration;
  config.goalTurnHostUnbind?.();
  config.goalTurnHost = host;
  config.goalTurnHostUnbind = runtime.bindHost?.(host);
  return () => {
    if (config.goalTurnHostGeneration !== generation || config.goalTurnHost !== host) return;
    config.goalTurnHostUnbind?.();
    config.goalTurnHost = undefined;
    config.goalTurnHostUnbind = undefined;
  };
}
