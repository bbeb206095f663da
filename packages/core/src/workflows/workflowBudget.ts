import { resolveMaxTokensPerWorkflow } from './workflowLimits.ts';

/** The output tokens that the agents of a run may use, and have used. */
export class WorkflowBudget {
  /** Null when there is no cap. */
  readonly total: number | null;
  private spentTokens = 0;

  constructor(total: number | null) {
    this.total = total;
  }

  static fromEnv(): WorkflowBudget {
    return new WorkflowBudget(resolveMaxTokensPerWorkflow());
  }

  spent(): number {
    return this.spentTokens;
  }

  isExceeded(): boolean {
    return this.total !== null && this.spentTokens > this.total;
  }

  /** An agent that failed early reports nothing; the count never goes back. */
  recordSpent(delta: number): void {
    if (Number.isFinite(delta) && delta > 0) this.spentTokens += delta;
  }
}

export class WorkflowBudgetExceededError extends Error {
  readonly runId: string;
  readonly budgetTotal: number;
  readonly spent: number;

  constructor(runId: string, budgetTotal: number, spent: number) {
    super(
      `Workflow ${runId} exceeded the token budget (${spent} / ${budgetTotal} output tokens spent).`,
    );
    this.name = 'WorkflowBudgetExceededError';
    this.runId = runId;
    this.budgetTotal = budgetTotal;
    this.spent = spent;
  }
}
