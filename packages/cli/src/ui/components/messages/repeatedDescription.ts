import { ToolDisplayNames } from '@tarn-code/core/tools/base/toolNames';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import type { ToolCallDisplay } from '../../history/historyItem.ts';

/** What stands behind the name of a call, without what the rows below it say anyway. */
export function describeUnlessRepeated(tool: ToolCallDisplay, isAsked: boolean): string {
  const { name, args, description, status, confirmationDetails: details } = tool;
  // The answers stand behind their questions.
  if (name === ToolDisplayNames.ASK_USER_QUESTION && status === 'Success') return '';
  if (!isAsked) return description;
  switch (details?.type) {
    case 'exec':
      // The question shows the whole command, but not what it is for.
      return typeof args?.['description'] === 'string' ? args['description'] : '';
    case 'mcp':
    case 'ask_user_question':
      return '';
    case 'info':
      return details.prompt.includes(description) ||
        isDescriptionRepeatedInPrompt(description, details.prompt)
        ? ''
        : description;
    default:
      return description;
  }
}

/** Whether a call's description, a record of texts, says nothing that the prompt does not say. */
export function isDescriptionRepeatedInPrompt(description: string, prompt: string): boolean {
  const record = parseJson(description);
  if (typeof record !== 'object' || record === null || Array.isArray(record)) return false;
  const values: unknown[] = Object.values(record);
  const said = new Set(prompt.split('\n').map(parseJson));
  return values.length > 0 && values.every(value => typeof value === 'string' && said.has(value));
}
