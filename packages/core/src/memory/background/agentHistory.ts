import { buildFunctionResponseParts } from '../../agents/fork/forkMessages.ts';
import type { Content } from '../../engine/content/contentTypes.ts';

/** What an agent that goes on from the conversation gets of it: it must end in a complete answer. */
export function buildAgentHistory(
  parentHistory: readonly Content[],
  placeholder: string,
): Content[] {
  const history = [...parentHistory];
  const last = history.at(-1);
  if (last && last.role !== 'model') return buildAgentHistory(history.slice(0, -1), placeholder);
  const parts = last ? buildFunctionResponseParts(last, placeholder) : [];
  if (parts.length === 0) return history;
  const acknowledgement: Content = { role: 'model', parts: [{ text: 'Acknowledged.' }] };
  return [...history, { role: 'user', parts }, acknowledgement];
}
