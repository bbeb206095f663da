const text = { type: 'string' };
const count = { type: 'number', minimum: 0 };

/** Unknown members are refused, so that nothing gets into a page by accident. */
function object(
  required: Record<string, object>,
  optional: Record<string, object> = {},
): Record<string, unknown> {
  return {
    ...{ type: 'object', properties: { ...required, ...optional } },
    ...{ required: Object.keys(required), additionalProperties: false },
  };
}
const list = (items: object) => ({ type: 'array', items });
const one = (...values: string[]) => ({ type: 'string', enum: values });

const todoList = object(
  {
    kind: one('todo_list'),
    entries: list(
      object(
        { id: text, content: text, status: one('pending', 'in_progress', 'completed') },
        { priority: text, blockedBy: list(text) },
      ),
    ),
  },
  { truncated: { const: true }, planId: text, revision: count },
);

const time = { time: { type: 'number' } };
const block = {
  oneOf: [
    object({ kind: one('user', 'assistant', 'thinking', 'notice', 'gap'), text }, time),
    object({ kind: one('image'), label: text }, time),
    object({ kind: one('plan'), plan: todoList }, time),
    object(
      {
        ...{ kind: one('tool'), title: text, toolKind: text },
        status: one('pending', 'in_progress', 'completed', 'failed'),
      },
      {
        ...{ ...time, command: text },
        diffs: list(object({ path: text, oldText: text, newText: text })),
        result: {
          oneOf: [
            object({ kind: one('text'), text }),
            object({ kind: one('generic'), summary: text }),
            todoList,
          ],
        },
      },
    ),
  ],
};

const flag = { type: 'boolean' };

export const EXPORT_DOCUMENT_SCHEMA = object({
  version: { const: 1 },
  rendererVersion: text,
  blocks: list(block),
  diagnostics: list(
    object({ code: text, severity: one('info', 'warning', 'error'), count: { type: 'integer' } }),
  ),
  metadata: object(
    { complete: flag, truncated: flag, exportedAt: text },
    {
      ...{ startedAt: text, repository: text, branch: text, model: text },
      ...{ promptCount: count, totalTokens: count, contextUsagePercent: count },
      ...{ filesWritten: count, linesAdded: count, linesRemoved: count },
    },
  ),
});
