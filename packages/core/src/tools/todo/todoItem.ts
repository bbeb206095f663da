export const TODO_STATUSES = ['pending', 'in_progress', 'completed'] as const;
export type TodoStatus = (typeof TODO_STATUSES)[number];

export interface TodoItem {
  /** Stays the same from one write to the next. */
  id: string;
  content: string;
  status: TodoStatus;
  /** The items that must be finished first. */
  blockedBy?: string[];
}

export function isTodoItem(value: unknown): value is TodoItem {
  if (typeof value !== 'object' || value === null) return false;
  const { id, content, status }: Partial<Record<keyof TodoItem, unknown>> = value;
  return (
    typeof id === 'string' &&
    typeof content === 'string' &&
    TODO_STATUSES.some(each => each === status)
  );
}
