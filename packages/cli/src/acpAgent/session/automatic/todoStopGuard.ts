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
  /** Missing until the model plans something: what it planned before, the user may not want any more. */
  private todos: readonly TranscriptTodo[] | undefined;
  /** An item that is opened again and finished again is no progress. */
  private readonly finished = new Set<string>();
  private attempt = 0;
  private isExhaustionReported = false;
  /** The user has the word. Only a prompt ends that, which gets a guard of its own. */
  isSuspended = false;

  /** Follows the todo list of the running turn. */
  take(event: ConversationEvent): void {
    if (event.type !== 'calls_finished') return;
    for (const { request, response } of event.calls) {
      if (request.name !== ToolNames.TODO_WRITE) continue;
      const plan = extractTodoPlanFromDisplay(response.resultDisplay);
      if (plan) this.follow(plan.todos);
    }
  }

  private follow(todos: readonly TranscriptTodo[]): void {
    const known = this.finished.size;
    for (const { id, content, status } of todos) {
      if (status === 'completed') this.finished.add(`${id}: ${content}`);
    }
    if (this.finished.size > known) this.attempt = 0;
    this.todos = todos;
  }

  get hasPlan(): boolean {
    return this.todos !== undefined;
  }

  get status(): TodoGuardStatus {
    const open = (this.todos ?? []).filter(({ status }) => status !== 'completed');
    return { attempt: this.attempt, maxAttempts: MAX_ATTEMPTS, unfinishedCount: open.length };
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

const MAX_ATTEMPTS = 3;
const PREFIX = '[Todo Stop Guard] Unfinished todo items: ';
const BODY =
  " of them are still open. Go on with the next one. Mark what is done or no longer needed, and ask the user if you can't go on.";
const FINAL = ' This is the last automatic continuation.';
