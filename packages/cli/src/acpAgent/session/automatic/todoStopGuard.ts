import type { ConversationEvent } from '@tarn-code/core/engine/conversation/conversation';
import {
  extractTodoPlanFromDisplay,
  type TranscriptTodo,
} from '@tarn-code/core/sessions/updates/todoPlans';
import { ToolNames } from '@tarn-code/core/tools/base/toolNames';

export interface TodoGuardStatus {
  attempt: number;
  maxAttempts: number;
  unfinishedCount: number;
}

/** Counts how often a turn was taken up again for its open todo items, and whether that has helped. */
export class TodoStopGuard {
  private todos: readonly TranscriptTodo[] = [];
  private attempt = 0;
  private isExhaustionReported = false;

  /** Only what the model plans from now on counts: the user may want something else by now. */
  reset(): void {
    this.todos = [];
    this.attempt = 0;
    this.isExhaustionReported = false;
  }

  /** Follows the todo list of the running turn. */
  take(event: ConversationEvent): void {
    if (event.type !== 'calls_finished') return;
    for (const { request, response } of event.calls) {
      if (request.name !== ToolNames.TODO_WRITE) continue;
      const plan = extractTodoPlanFromDisplay(response.resultDisplay);
      if (!plan) continue;
      if (countFinished(plan.todos) > countFinished(this.todos)) this.attempt = 0;
      this.todos = plan.todos;
    }
  }

  get status(): TodoGuardStatus {
    const unfinishedCount = this.todos.length - countFinished(this.todos);
    return { attempt: this.attempt, maxAttempts: MAX_ATTEMPTS, unfinishedCount };
  }

  isExhausted(): boolean {
    return this.attempt >= MAX_ATTEMPTS;
  }

  /** True once for each time that the attempts have run out. */
  markExhaustionReported(): boolean {
    const isFirst = !this.isExhaustionReported;
    this.isExhaustionReported = true;
    return isFirst;
  }

  /** What the model is told. It counts as an attempt. */
  beginAttempt(): string {
    this.attempt++;
    this.isExhaustionReported = false;
    const { unfinishedCount } = this.status;
    return `${PREFIX}${unfinishedCount}${BODY}${this.isExhausted() ? FINAL : ''}`;
  }
}

function countFinished(todos: readonly TranscriptTodo[]): number {
  return todos.filter(({ status }) => status === 'completed').length;
}

const MAX_ATTEMPTS = 3;
const PREFIX = '[Todo Stop Guard] Unfinished todo items: ';
const BODY =
  " of them are still open. Go on with the next one. Mark what is done or no longer needed, and ask the user if you can't go on.";
const FINAL = ' This is the last automatic continuation.';
