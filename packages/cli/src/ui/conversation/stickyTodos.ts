/** The open steps of the work stay in sight above the prompt when their list has scrolled away. */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import type { HistoryItemContent } from '../history/historyItem.ts';

export interface Todo {
  id: string;
  content: string;
  status: string;
}

/** Nothing for what holds no list, or says that the list is the old one. */
export function extractTodosFromResultDisplay(display: unknown): readonly Todo[] | undefined {
  if (typeof display === 'string') {
    if (!display.startsWith('{')) return undefined;
    try {
      return readTodos(JSON.parse(display));
    } catch {
      return undefined;
    }
  }
  return isRecord(display) && display['unchanged'] === true ? undefined : readTodos(display);
}

function readTodos(display: unknown): readonly Todo[] | undefined {
  if (!isRecord(display) || display['type'] !== 'todo_list') return undefined;
  const { todos } = display;
  if (!Array.isArray(todos)) return undefined;
  return todos.filter(isRecord).map(({ id, content, status }) => ({
    id: String(id ?? ''),
    content: String(content ?? ''),
    status: String(status ?? ''),
  }));
}

interface TodoSnapshot {
  /** Of the entry that holds it. */
  index: number;
  /** Nothing for an empty list. */
  todos: readonly Todo[] | undefined;
}

export function findLatestTodoSnapshot(
  items: readonly HistoryItemContent[],
): TodoSnapshot | undefined {
  for (let index = items.length - 1; index >= 0; index--) {
    const item = items[index];
    if (item?.type !== 'tool_group') continue;
    for (const { resultDisplay } of item.tools.toReversed()) {
      const todos = extractTodosFromResultDisplay(resultDisplay);
      if (todos) return { index, todos: todos.length > 0 ? todos : undefined };
    }
  }
  return undefined;
}

export function getStickyTodos(
  history: readonly HistoryItemContent[],
  pendingItems: readonly HistoryItemContent[],
): readonly Todo[] | undefined {
  if (findLatestTodoSnapshot(pendingItems)) return undefined;
  const snapshot = findLatestTodoSnapshot(history);
  if (!snapshot?.todos) return undefined;
  const isRecent = snapshot.index >= history.length - RECENT_ITEMS;
  const isAnswered = history
    .slice(snapshot.index + 1)
    .some(item => item.type === 'user' && item.sentToModel !== false);
  const isDone = snapshot.todos.every(({ status }) => status === 'completed');
  return isRecent || isAnswered || isDone ? undefined : snapshot.todos;
}

const RECENT_ITEMS = 2;

/** The open ones, with what is being done first. */
export function getOrderedStickyTodos(todos: readonly Todo[]): readonly Todo[] {
  const open = todos.filter(({ status }) => status !== 'completed');
  const [active, waiting] = [true, false].map(isActive =>
    open.filter(({ status }) => (status === 'in_progress') === isActive),
  );
  return [...(active ?? []), ...(waiting ?? [])];
}

/** In rows, by the height of the terminal. */
export function clampStickyTodoVisibleItems(screenHeight: number, most: number): number {
  return Math.max(1, Math.min(most, Math.floor(screenHeight / 5)));
}
