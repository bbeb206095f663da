import { FatalBudgetExceededError } from '@tarn-code/core/utils/errors/fatalErrors';

/** Stops the run when its time is up; below zero there is no limit. Gives a function that ends the clock. */
export function limitTime(seconds: number, abort: AbortController): () => void {
  if (seconds < 0) return () => {};
  const error = new FatalBudgetExceededError(
    `Stopped: the run has reached its time limit of ${seconds}s (--max-wall-time).`,
  );
  const timer = setTimeout(() => abort.abort(error), seconds * 1_000);
  return () => clearTimeout(timer);
}
