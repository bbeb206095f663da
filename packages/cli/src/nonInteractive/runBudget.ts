import { FatalBudgetExceededError } from '@tarn-code/core/utils/errors/fatalErrors';

/** What one prompt may cost before the run is stopped; below zero means no limit. */
export class RunBudget {
  private readonly maxToolCalls: number;
  private readonly timer: NodeJS.Timeout | undefined;
  private toolCalls = 0;

  constructor(limits: { seconds: number; toolCalls: number }, abort: AbortController) {
    this.maxToolCalls = limits.toolCalls;
    if (limits.seconds < 0) return;
    const error = new FatalBudgetExceededError(
      `Stopped: the run has reached its time limit of ${limits.seconds}s (--max-wall-time).`,
    );
    this.timer = setTimeout(() => abort.abort(error), limits.seconds * 1_000);
  }

  /** Call it before the calls run. */
  spendToolCalls(count: number): void {
    this.toolCalls += count;
    if (this.maxToolCalls < 0 || this.toolCalls <= this.maxToolCalls) return;
    throw new FatalBudgetExceededError(
      `Stopped: the run has reached its limit of ${this.maxToolCalls} tool calls (--max-tool-calls).`,
    );
  }

  stop(): void {
    clearTimeout(this.timer);
  }
}
