import { readClosingJson } from '../engine/chat/writtenCallForms.ts';
import { isRecord } from '../utils/json/isRecord.ts';
import type { JsonSchema } from '../utils/json/schemaCoercion.ts';
import { defineTool } from './base/defineTool.ts';
import { getUnknownArguments } from './base/foreignArguments.ts';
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

/**
 * Many models write the value as their last words, alone or in a code block. Only one that has nothing else
 * in it than what the schema describes is meant as the answer.
 */
export function readWrittenValue(text: string, schema: JsonSchema): object | undefined {
  const value = readClosingJson(text);
  if (!isRecord(value) || Object.keys(value).length === 0) return undefined;
  if (getUnknownArguments(value, schema).length > 0) return undefined;
  const tool = new SyntheticOutputTool(schema);
  return tool.validateToolParams(value) === null ? value : undefined;
}

class StructuredOutputInvocation extends BaseToolInvocation<object> {
  getDescription(): string {
    return 'The final answer';
  }

  async execute(): Promise<ToolResult> {
    return { llmContent: 'The answer is taken. Stop here.', returnDisplay: '' };
  }
}
