import type { TodoItem } from '../tools/todo/todoItem.ts';

export interface TodoChanges {
  created: TodoItem[];
  completed: TodoItem[];
}

/** What hooks hear of a new list. Items that are gone are no news. */
export function detectTodoChanges(
  oldTodos: readonly TodoItem[],
  newTodos: readonly TodoItem[],
): TodoChanges {
  const before = new Map(oldTodos.map(todo => [todo.id, todo]));
  return {
    created: newTodos.filter(({ id }) => !before.has(id)),
    completed: newTodos.filter(({ id, status }) => {
      const earlier = before.get(id);
      return earlier !== undefined && earlier.status !== 'completed' && status === 'completed';
    }),
  };
}
