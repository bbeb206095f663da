import type { Content, Part } from '../../engine/content/contentTypes.ts';

/** What an agent that goes on from the conversation gets of it: it must end in a complete answer. */
export function buildAgentHistory(
  parentHistory: readonly Content[],
  placeholder = 'Background extraction started.',
): Content[] {
  const history = [...parentHistory];
  const last = history.at(-1);
  if (last && last.role !== 'model') return buildAgentHistory(history.slice(0, -1), placeholder);
  const calls = last?.parts?.flatMap(({ functionCall }) => functionCall ?? []) ?? [];
  if (calls.length === 0) return history;
  const parts = calls.map(
    ({ id, name = '' }): Part => ({
      functionResponse: { ...(id && { id }), name, response: { output: placeholder } },
    }),
  );
  const acknowledgement: Content = { role: 'model', parts: [{ text: 'Acknowledged.' }] };
  return [...history, { role: 'user', parts }, acknowledgement];
}
