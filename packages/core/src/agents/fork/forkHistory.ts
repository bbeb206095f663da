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
