import { TODO_STATUSES } from './todoItem.ts';

/** Says what is wrong with a list that the model has sent. */
export function findTodoListFault(todos: unknown): string | undefined {
  if (!Array.isArray(todos)) return '"todos" must be a list of items.';
  const ids = new Set<unknown>();
  for (const todo of todos) {
    const fault = findItemFault(todo);
    if (fault) return fault;
    // `findItemFault` has passed the item by now, so its id is a filled string.
    if (ids.has(todo.id)) return `The id "${todo.id}" is there twice. Each item needs its own.`;
    ids.add(todo.id);
  }
  // A second pass, because a blocker may stand further down: item "1" may wait for "2" only once
  // all ids are known.
  for (const { id, blockedBy = [] } of todos) {
    const unknown = blockedBy.find((other: unknown) => !ids.has(other) || other === id);
    if (unknown !== undefined) {
      return `Item "${id}" is blocked by "${unknown}", which is no other item of the list.`;
    }
  }
  return undefined;
}

function findItemFault(todo: unknown): string | undefined {
  if (typeof todo !== 'object' || todo === null) return 'Each todo item must be an object.';
  const { id, content, status, blockedBy }: Record<string, unknown> = { ...todo };
  if (!isFilled(id)) return 'Each todo item needs an "id", a text that is not empty.';
  if (!isFilled(content)) return `Todo item "${id}" needs a "content" that is not empty.`;
  if (!TODO_STATUSES.some(each => each === status)) {
    return `The status of todo item "${id}" must be one of: ${TODO_STATUSES.join(', ')}.`;
  }
  // A missing `blockedBy` is fine, but null is not.
  const isList = Array.isArray(blockedBy) && blockedBy.every(isFilled);
  if (blockedBy !== undefined && !isList) return `"blockedBy" of item "${id}" must list ids.`;
  return undefined;
}

function isFilled(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '';
}
