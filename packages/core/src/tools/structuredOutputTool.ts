import type { JsonSchema } from '../utils/json/schemaCoercion.ts';
import { defineTool } from './base/defineTool.ts';
import { BaseToolInvocation } from './base/toolBase.ts';
import { ToolNames } from './base/toolNames.ts';
import { Kind, type ToolResult } from './base/toolTypes.ts';

/**
 * Takes the answer of a run whose asker wants a value and no text. The arguments are the value. One
 * that does not fit is refused with what is wrong about it, so that the model can mend it.
 */
export const SyntheticOutputTool = defineTool<object, JsonSchema>({
  name: ToolNames.STRUCTURED_OUTPUT,
  description:
    'Hand in your final answer with this tool, once, when the task is done. Its arguments are the answer; what you write as text is not read. If it is refused, correct what the message names and call it again.',
  kind: Kind.Other,
  schema: schema => schema,
  isOutputMarkdown: false,
  alwaysLoad: true,
  invoke: params => new StructuredOutputInvocation(params),
});

class StructuredOutputInvocation extends BaseToolInvocation<object> {
  getDescription(): string {
    return 'The final answer';
  }

  async execute(): Promise<ToolResult> {
    return { llmContent: 'The answer is taken. Stop here.', returnDisplay: '' };
  }
}
