/*
 * Connects a `GoalRuntime` to the session's config: goal states are written to the chat recording,
 * the transcript is read from it, and judging and condensing use the same config.
 */
import type { Config } from '../config/config.ts';
import { condenseEvidence } from './goalCheckpoint.ts';
import { GoalPersistenceUnavailableError } from './goalErrors.ts';
import { GoalRuntime } from './goalRuntime.ts';
import { createGoalVerifier } from './goalVerifier.ts';

export function createGoalRuntime(config: Config): GoalRuntime {
  const budget = config.getGoalTokenBudget();
  const seconds = config.getGoalCheckpointTimeoutSeconds();
  return new GoalRuntime({
    // Looks for the recorder at each call. Without one, writing fails, while reading gives an
    // empty list.
    journal: async (recordUuid, payload) => {
      const recorder = config.getChatRecordingService();
      if (!recorder) throw new GoalPersistenceUnavailableError();
      await recorder.recordGoalState(recordUuid, { ...payload, snapshot: { ...payload.snapshot } });
    },
    readTranscript: async () =>
      (await config.getChatRecordingService()?.readActiveTranscriptChain()) ?? [],
    verify: createGoalVerifier(config),
    condense: (input, signal) =>
      condenseEvidence(config, input, signal, seconds === undefined ? undefined : seconds * 1_000),
    ...(budget > 0 && { tokenBudget: budget }),
  });
}
