import { TODO_STATUSES, type TodoItem } from '../../tools/todo/todoItem.ts';
import { isRecord } from '../../utils/json/isRecord.ts';
import { readText } from '../../utils/json/members.ts';

export type TranscriptTodo = Partial<Pick<TodoItem, 'id'>> & Omit<TodoItem, 'id'>;

export interface TranscriptTodoPlan {
  planId?: string;
  sessionWorkflow?: true;
  todos: TranscriptTodo[];
}

/** The plan that the todo tool has shown, or what it was given when its answer is lost. */
export function extractTranscriptTodoPlan(
  resultDisplay: unknown,
  args: unknown,
): TranscriptTodoPlan | undefined {
  const plan = extractTodoPlanFromDisplay(resultDisplay);
  // The arguments count only when there is no display at all. One that holds no plan, such as a
  // plain text, ends the search here.
  if (plan || (resultDisplay !== undefined && resultDisplay !== null)) return plan;
  const todos = isRecord(args) ? args['todos'] : undefined;
  return Array.isArray(todos) ? { todos: normalizeTodos(todos) } : undefined;
}

export function extractTodoPlanFromDisplay(value: unknown): TranscriptTodoPlan | undefined {
  // A display may also come as JSON text. Text that can't be parsed becomes undefined and fails
  // the next test.
  const display = typeof value === 'string' ? parse(value) : value;
  if (!isRecord(display) || display['type'] !== 'todo_list') return undefined;
  const { todos, sessionWorkflow } = display;
  if (!Array.isArray(todos)) return undefined;
  const planId = readText(display, 'planId');
  return {
    ...(planId !== undefined && { planId }),
    ...(sessionWorkflow === true && { sessionWorkflow }),
    todos: normalizeTodos(todos),
  };
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

export function normalizeTodos(values: readonly unknown[]): TranscriptTodo[] {
  return values.flatMap((value): TranscriptTodo[] => {
    if (!isRecord(value)) return [];
    const { id, content, blockedBy } = value;
    const status = TODO_STATUSES.find(each => each === value['status']);
    if (typeof content !== 'string' || !status) return [];
    const isList = Array.isArray(blockedBy) && blockedBy.every(it => typeof it === 'string');
    return [
      { ...(typeof id === 'string' && { id }), content, status, ...(isList && { blockedBy }) },
    ];
  });
}
