import type { Content, Part } from '../../engine/content/contentTypes.ts';
import { getStartupContextLength } from '../../engine/content/startupEntries.ts';
import { isSystemReminderPart } from '../../engine/content/systemReminderTags.ts';

/**
 * What a fork takes over of a conversation: all of it, or its last turns. A turn begins with what the
 * user has said. Gives a copy, so that neither side changes what the other one knows.
 */
export function selectForkHistory(history: readonly Content[], forkTurns?: number): Content[] {
  if (forkTurns === undefined) return structuredClone([...history]);
  const first = getStartupContextLength(history, { includeCompressed: true });
  const starts = history.flatMap((entry, index) =>
    index >= first && startsTurn(entry) ? [index] : [],
  );
  const start = starts.at(-forkTurns) ?? starts[0];
  return start === undefined ? [] : structuredClone(history.slice(start));
}

function startsTurn(entry: Content): boolean {
  const isSaid = (part: Part, index: number) =>
    !part.functionResponse &&
    !isSystemReminderPart(entry, index) &&
    (part.text === undefined || part.text.trim() !== '');
  return entry.role === 'user' && (entry.parts ?? []).some(isSaid);
}

/** The end of a history, in a form that providers accept. */
export function takeRecentHistory(history: readonly Content[], count: number): readonly Content[] {
  const recent = history.slice(-count);
  // Results without their calls are refused.
  const start = recent.findIndex(
    ({ role, parts = [] }) => role === 'user' && !parts.some(part => part.functionResponse),
  );
  if (start >= 0) return recent.slice(start);
  // Long work on one prompt: its calls are all that there is to know.
  const firstAnswer = recent.findIndex(({ role }) => role === 'model');
  return firstAnswer < 0 ? [] : [EARLIER_PART, ...recent.slice(firstAnswer)];
}

const EARLIER_PART: Content = {
  role: 'user',
  parts: [{ text: '(The earlier part of the conversation is left out here.)' }],
};

/** For a request that offers no tools: providers refuse calls in it, but the results are worth knowing. */
export function writeOutCalls(history: readonly Content[]): Content[] {
  return history.map(entry => ({
    ...entry,
    parts: entry.parts?.map(part => {
      const { functionCall: call, functionResponse: answer } = part;
      if (call) return { text: `[Call of ${call.name}: ${JSON.stringify(call.args ?? {})}]` };
      if (!answer) return part;
      const { output, error } = answer.response ?? {};
      const text = [output, error].find(value => typeof value === 'string');
      return { text: `[Result of ${answer.name}]\n${text ?? JSON.stringify(answer.response)}` };
    }),
  }));
}
