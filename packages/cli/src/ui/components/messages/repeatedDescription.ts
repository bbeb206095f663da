import { parseJson } from '@tarn-code/core/utils/json/parseJson';

/** Whether a call's description, a record of texts, says nothing that the prompt does not say. */
export function isDescriptionRepeatedInPrompt(description: string, prompt: string): boolean {
  const record = parseJson(description);
  if (typeof record !== 'object' || record === null || Array.isArray(record)) return false;
  const values: unknown[] = Object.values(record);
  const said = new Set(prompt.split('\n').map(parseJson));
  return values.length > 0 && values.every(value => typeof value === 'string' && said.has(value));
}
