import { useEffect, useSyncExternalStore } from 'react';
import type { QueuedSubmission } from '../../prompt/promptQueue.ts';
import type {
  PromptSubmitter,
  PromptSubmitterOptions,
  SubmissionState,
} from './promptSubmitter.ts';

export interface SubmitPrompt extends SubmissionState {
  /** Takes everything that is submitted, wherever it comes from. */
  handleFinalSubmit: PromptSubmitter['submit'];
  queuedSubmissions: readonly QueuedSubmission[];
  submitter: PromptSubmitter;
}

/**
 * The submitter is made by the caller with `useState`, since the turn hook takes its `steering`. When
 * `isIdle` and `isReady` are both true in a drawing, what has waited goes out.
 */
export function useSubmitPrompt(
  submitter: PromptSubmitter,
  { isIdle, ...options }: PromptSubmitterOptions & { isIdle: boolean },
): SubmitPrompt {
  submitter.connect(options);
  const isReady = options.isReady();
  const state = useSyncExternalStore(submitter.state.subscribe, submitter.state.get);
  const queuedSubmissions = useSyncExternalStore(
    submitter.queue.state.subscribe,
    submitter.queue.state.get,
  );
  useEffect(() => {
    if (isIdle && isReady) submitter.drain();
  }, [submitter, isIdle, isReady]);
  return { ...state, handleFinalSubmit: submitter.submit, queuedSubmissions, submitter };
}
