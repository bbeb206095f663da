import {
  createRepeatedToolFailureGuardState,
  type RepeatedToolFailureGuardState,
} from '../loopDetection/repeatedToolCalls.ts';

/** What is kept while the agent works on one prompt, over all answers that this takes. */
export interface PromptWork {
  toolFailures: RepeatedToolFailureGuardState;
  /** Why hooks have kept the agent from stopping, each time in a row. */
  stopHookReasons: string[];
  /** Provider ids of calls that came again and were told so. */
  answeredAsDuplicate: Set<string>;
  /** The files as they were; tools must not run before that is saved. */
  snapshot: Promise<void>;
}

export function createPromptWork(): PromptWork {
  return {
    toolFailures: createRepeatedToolFailureGuardState(),
    stopHookReasons: [],
    answeredAsDuplicate: new Set(),
    snapshot: Promise.resolve(),
  };
}
