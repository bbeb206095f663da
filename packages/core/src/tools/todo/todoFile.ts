import { mkdir, readFile } from 'node:fs/promises';
import { getTodoFilePath, getTodoFolder } from '../../sessions/store/todoPath.ts';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { atomicWriteFile } from '../../utils/files/atomicWrite.ts';
import { isTodoItem, type TodoItem } from './todoItem.ts';

export interface TodoPlan {
  /** Names the plan that the list belongs to, from its first item to its last. */
  planId?: string;
  todos: TodoItem[];
}

/** A session without a file has an empty list. */
export async function readTodoPlanFromFile(sessionId?: string): Promise<TodoPlan> {
  const text = await readIfPresent(getTodoFilePath(sessionId));
  if (text === undefined) return { todos: [] };
  // Spreading turns a file that holds just `null` into an empty object, where destructuring null
  // itself would throw.
  const { planId, todos }: Partial<Record<keyof TodoPlan, unknown>> = { ...JSON.parse(text) };
  return {
    ...(typeof planId === 'string' && { planId }),
    todos: Array.isArray(todos) ? todos.filter(isTodoItem) : [],
  };
}

export async function writeTodosToFile(
  todos: readonly TodoItem[],
  planId?: string,
  sessionId?: string,
): Promise<void> {
  await mkdir(getTodoFolder(), { recursive: true });
  const content = { ...(planId && { planId }), todos, sessionId: sessionId ?? 'default' };
  await atomicWriteFile(getTodoFilePath(sessionId), JSON.stringify(content, null, 2));
}

async function readIfPresent(path: string): Promise<string | undefined> {
  try {
    return await readFile(path, 'utf8');
  } catch (error) {
    // Only a missing file means an empty list; a file that exists but can't be read must not pass
    // for one.
    if (hasErrorCode(error, 'ENOENT')) return undefined;
    throw error;
  }
}
