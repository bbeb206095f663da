import {
  createRepeatedToolFailureGuardState,
  type RepeatedToolFailureGuardState,
} from '../loopDetection/repeatedToolCalls.ts';

/** What is kept while the agent works on one prompt, over all answers that this takes. */
export interface PromptWork {
  toolFailures: RepeatedToolFailureGuardState;
  /** How often in a row hooks have kept the agent from stopping. */
  stopHookBlocks: number;
  /** Provider ids of calls that came again and were told so. */
  answeredAsDuplicate: Set<string>;
  /** The files as they were; tools must not run before that is saved. */
  snapshot: Promise<void>;
}

export function createPromptWork(): PromptWork {
  return {
    toolFailures: createRepeatedToolFailureGuardState(),
    stopHookBlocks: 0,
    answeredAsDuplicate: new Set(),
    snapshot: Promise.resolve(),
  };
}
