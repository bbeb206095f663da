import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { isDeepStrictEqual } from 'node:util';
import type { Config } from '../../config/config.ts';
import { detectTodoChanges, type TodoChanges } from '../../hooks/todoChanges.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { subagentIdentityContext, subagentNameContext } from '../../runtime/asyncContexts.ts';
import { getTodoFilePath } from '../../sessions/store/todoPath.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { moveCorruptFileAside } from '../../utils/files/atomicWrite.ts';
import { SchemaValidator } from '../../utils/json/schemaValidator.ts';
import { defineTool } from '../base/defineTool.ts';
import { BaseToolInvocation } from '../base/toolBase.ts';
import { ToolNames } from '../base/toolNames.ts';
import { Kind, ToolErrorType, type ToolResult } from '../base/toolTypes.ts';
import { refreshActiveTodoReminder } from './activeTodoReminder.ts';
import { readTodoPlanFromFile, type TodoPlan, writeTodosToFile } from './todoFile.ts';
import { TODO_STATUSES, type TodoItem } from './todoItem.ts';
import { findTodoListFault } from './todoValidation.ts';

export interface TodoWriteParams {
  /** The whole list: it takes the place of the one before. */
  todos: TodoItem[];
}

/**
 * Names just what the tool uses of the config, so a smaller object will do.
 */
type TodoToolConfig = Pick<
  Config,
  'getSessionId' | 'getHookSystem' | 'setActiveTodoReminder' | 'isSessionWorkflowEnabled'
>;

const DESCRIPTION = `Keeps the todo list of the current task, which the user sees. Use it when the task takes three or more steps, or when the user asks for several things or for a list.

- Each call replaces the whole list: send every item, also those that have not changed, and keep their ids.
- Mark one item in_progress before you begin with it, and completed as soon as it is done, never while tests fail or parts are missing.`;

const SCHEMA = {
  type: 'object',
  properties: {
    todos: {
      type: 'array',
      description: 'The whole new list.',
      items: {
        type: 'object',
        properties: {
          id: { type: 'string' },
          content: { type: 'string', description: 'What is to be done.' },
          status: { type: 'string', enum: TODO_STATUSES },
          blockedBy: {
            type: 'array',
            items: { type: 'string' },
            description: 'Ids of items to finish first.',
          },
        },
        required: ['id', 'content', 'status'],
      },
    },
  },
  required: ['todos'],
};

export const TodoWriteTool = defineTool<TodoWriteParams, TodoToolConfig>({
  name: ToolNames.TODO_WRITE,
  description: DESCRIPTION,
  kind: Kind.Think,
  schema: SCHEMA,
  isOutputMarkdown: false,
  // `validate` changes `params` in place, so it has to run before the check of the list. A list
  // sent as JSON text would otherwise be refused as no list. The verdict comes from
  // `findTodoListFault` alone.
  validateArguments(params) {
    // Its messages are not wanted, but it mends a list that came as text.
    SchemaValidator.validate(SCHEMA, params);
    return findTodoListFault(params['todos']) ?? null;
  },
  invoke: (params, config) => {
    // List and action are settled here and stay fixed for the call, so the description shown and
    // the file written belong together.
    const listId = getListId(config);
    const action = existsSync(getTodoFilePath(listId)) ? 'update' : 'create';
    return new TodoWriteInvocation(params, config, listId, action);
  },
});

/** Subagents share the session's id, but their lists must not take the place of the user's plan. */
function getListId(config: TodoToolConfig): string {
  // The identity's id goes before the name. Characters that don't suit a file name become "_":
  // agent "a/b c" in session "s" gets the list "s-agent-a_b_c".
  const agent = subagentIdentityContext.getStore()?.id ?? subagentNameContext.getStore();
  const sessionId = config.getSessionId();
  return agent ? `${sessionId}-agent-${agent.replace(/[^\w.-]/g, '_')}` : sessionId;
}

/**
 * One call, bound to its list. `execute` does the reading, asking and writing in a fixed order.
 */
class TodoWriteInvocation extends BaseToolInvocation<TodoWriteParams> {
  private readonly config: TodoToolConfig;
  private readonly listId: string;
  private readonly action: 'create' | 'update';

  constructor(
    params: TodoWriteParams,
    config: TodoToolConfig,
    listId: string,
    action: 'create' | 'update',
  ) {
    super(params);
    this.config = config;
    this.listId = listId;
    this.action = action;
  }

  getDescription(): string {
    return this.action === 'create' ? 'Create todos' : 'Update todos';
  }

  async execute(signal: AbortSignal): Promise<ToolResult> {
    const { todos } = this.params;
    const { config, listId } = this;
    // False for a subagent, whose list id carries a suffix and so differs from the session's id.
    const isOfSession = listId === config.getSessionId() && config.isSessionWorkflowEnabled();
    const flags = isOfSession ? ({ sessionWorkflow: true } as const) : {};
    const old = await readPlan(listId);
    // The order of the items counts as well. The test for `update` matters when no file exists:
    // the old list then reads as empty, and a first write of an empty list would look unchanged
    // and leave no file.
    if (this.action === 'update' && isDeepStrictEqual(old.todos, todos)) {
      refreshActiveTodoReminder(this.config, todos);
      return describeTodoChange(
        'The todo list has not changed.',
        { ...old, todos },
        { ...flags, unchanged: true },
      );
    }
    const changes = detectTodoChanges(old.todos, todos);
    // Asked before the write, so that an objection leaves the file untouched.
    const objections = await this.fireHooks(changes, old, 'validation', signal);
    // `fireHooks` swallows errors, so an abort during the hooks has to be caught here, before
    // anything is written.
    signal.throwIfAborted();
    if (objections.length > 0) return createTodoRefusal(objections.join('\n'));

    const hasOpenItems = old.todos.some(({ status }) => status !== 'completed');
    // The plan goes on while the old list has an open item. With "1" pending and "2" completed the
    // id stays; with both completed, or with an empty list, a new one is drawn. An old list that
    // has no id gets one too.
    const planId = (hasOpenItems && old.planId) || randomUUID();
    await writeTodosToFile(todos, planId, this.listId);
    // The list is already written, so objections from this phase are ignored.
    await this.fireHooks(changes, old, 'postWrite', signal);
    refreshActiveTodoReminder(this.config, todos);
    return describeTodoChange('The todo list is saved.', { planId, todos }, flags);
  }

  /** Gives the reasons of the hooks that refuse something. */
  private async fireHooks(
    { created, completed }: TodoChanges,
    old: TodoPlan,
    phase: 'validation' | 'postWrite',
    signal: AbortSignal,
  ): Promise<string[]> {
    const hooks = this.config.getHookSystem();
    if (!hooks) return [];
    const list = { all_todos: this.params.todos, phase };
    // The former status by id, for the items now completed.
    const before = new Map(old.todos.map(({ id, status }) => [id, status]));
    const objections: string[] = [];
    // One try around all hooks: the first that throws ends the round with a warning. The write
    // goes ahead unless an earlier hook has objected, because objections gathered so far still
    // count.
    try {
      if (hooks.hasHooksForEvent('TodoCreated')) {
        for (const { id, content, status } of created) {
          const item = { todo_id: id, todo_content: content, todo_status: status };
          const output = await hooks.fire('TodoCreated', { ...item, ...list }, signal);
          objections.push(...readObjection(output));
        }
      }
      if (hooks.hasHooksForEvent('TodoCompleted')) {
        for (const { id, content } of completed) {
          // An item that the old list lacks is reported as formerly pending.
          const previous_status = before.get(id) ?? 'pending';
          const item = { todo_id: id, todo_content: content, previous_status };
          const output = await hooks.fire('TodoCompleted', { ...item, ...list }, signal);
          objections.push(...readObjection(output));
        }
      }
    } catch (error) {
      log.warn(`The hooks for a todo list failed: ${getErrorMessage(error)}`);
    }
    return objections;
  }
}

/**
 * Taken from the config's own type, so that it follows when the hook system changes.
 */
type Fire = NonNullable<NonNullable<ReturnType<Config['getHookSystem']>>['fire']>;

/**
 * An empty list means no objection. A hook objects by blocking or by asking to stop; if it blocks
 * without a reason, the general one stands in. The list form lets the caller spread the result.
 */
function readObjection(output: Awaited<ReturnType<Fire>>): string[] {
  if (!output) return [];
  const { blocked, reason } = output.getBlockingError();
  if (!blocked && !output.shouldStopExecution()) return [];
  return [reason || output.getEffectiveReason()];
}

/** A file that can't be read would otherwise stop every write of the session. */
async function readPlan(listId: string): Promise<TodoPlan> {
  try {
    return await readTodoPlanFromFile(listId);
  } catch (error) {
    // Only broken JSON is treated as damage. Other errors, such as missing rights, go on to the
    // caller, as the file may be whole.
    if (!(error instanceof SyntaxError)) throw error;
    // Moved before the new list is written to the same path, which would otherwise replace the old
    // content.
    const aside = moveCorruptFileAside(getTodoFilePath(listId));
    log.warn(`The todo list was damaged and begins anew; the old file is kept as ${aside}.`);
    return { todos: [] };
  }
}

/**
 * The reason reaches the model, the user and the error alike, and the error type marks the call as
 * denied.
 */
function createTodoRefusal(reason: string): ToolResult {
  const message = `The todo list was not changed, because a hook of the user refuses it: ${reason}`;
  return {
    llmContent: message,
    returnDisplay: message,
    error: { message, type: ToolErrorType.EXECUTION_DENIED },
  };
}

function describeTodoChange(
  message: string,
  { planId, todos }: TodoPlan,
  flags: { unchanged?: true; sessionWorkflow?: true },
): ToolResult {
  return {
    // The list itself stands in the call.
    llmContent: message,
    returnDisplay: { type: 'todo_list', todos, ...(planId && { planId }), ...flags },
  };
}

const log = createDebugLogger('TODO');
