/**
 * Describes as a JSON Schema what a finished document may contain. Small helpers build closed
 * objects, lists and enumerations, and from these the parts are put together up to
 * `EXPORT_DOCUMENT_SCHEMA`, against which the validator checks a document before it is accepted.
 * The shapes repeat those of `documentTypes.ts` by hand, so a member added there has to be added
 * here too, or documents that use it are refused.
 */
const text = { type: 'string' };
/**
 * Fractions are allowed; only negative numbers are refused.
 */
const count = { type: 'number', minimum: 0 };

/** Unknown members are refused, so that nothing gets into a page by accident. */
function object(
  required: Record<string, object>,
  optional: Record<string, object> = {},
): Record<string, unknown> {
  // Whatever is in the first argument must be present, and what is in neither argument is an
  // error.
  return {
    type: 'object',
    properties: { ...required, ...optional },
    required: Object.keys(required),
    additionalProperties: false,
  };
}
const list = (items: object) => ({ type: 'array', items });
/**
 * With one value it serves as the tag that tells the variants of a `oneOf` apart.
 */
const one = (...values: string[]) => ({ type: 'string', enum: values });

/**
 * Used twice: as the content of a plan and as the result of a call.
 */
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

/**
 * Without a minimum, unlike `count`.
 */
const time = { time: { type: 'number' } };
/**
 * `oneOf` wants exactly one variant to fit. Each has a `kind` of its own, so two can't fit at
 * once; a new variant must keep to that.
 */
const input = {
  oneOf: [
    object({ kind: one('command'), command: text }, { cwd: text }),
    object(
      { kind: one('file_read'), path: text },
      { range: object({}, { offset: count, limit: count }) },
    ),
    object({ kind: one('web_fetch'), url: text }),
    object({ kind: one('subagent_delegation'), agentName: text, task: text }),
    object({
      kind: one('ask_user_question'),
      questions: list(
        object(
          { question: text, options: list(object({ label: text }, { description: text })) },
          { header: text },
        ),
      ),
    }),
  ],
};
const diffs = list(object({ path: text, patch: text }));
const result = {
  oneOf: [
    object({ kind: one('text'), text }),
    object({ kind: one('generic'), summary: text }),
    todoList,
  ],
};
/**
 * Each `kind` belongs to one variant here. A permission has no `status` or `toolKind`, and a tool
 * call no `outcome`.
 */
const block = {
  oneOf: [
    object({ kind: one('user', 'assistant', 'thinking', 'gap'), text }, time),
    object({ kind: one('notice'), text }, { ...time, source: one('background_notification') }),
    object({ kind: one('image'), label: text }, { ...time, mimeType: text, data: text }),
    object({ kind: one('shell'), command: text, output: text }, time),
    object(
      {
        kind: one('permission'),
        title: text,
        outcome: one('approved', 'rejected', 'cancelled', 'expired', 'resolved'),
      },
      { ...time, input, diffs, result },
    ),
    object({ kind: one('plan'), plan: todoList }, time),
    object(
      {
        kind: one('tool'),
        title: text,
        toolKind: text,
        status: one('pending', 'in_progress', 'completed', 'failed'),
      },
      {
        ...time,
        input,
        diffs,
        result,
      },
    ),
  ],
};

const flag = { type: 'boolean' };

/**
 * The version is a constant, so a document of another version fails here.
 */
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
      startedAt: text,
      repository: text,
      branch: text,
      model: text,
      promptCount: count,
      totalTokens: count,
      contextUsagePercent: count,
      filesWritten: count,
      linesAdded: count,
      linesRemoved: count,
    },
  ),
});
