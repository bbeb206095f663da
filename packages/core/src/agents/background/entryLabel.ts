import { cutText } from '../../utils/text/formatters.ts';
import type { BackgroundAgentEntry } from './backgroundTaskRegistry.ts';

const MAX_LABEL_LENGTH = 60;

/** What an agent is called in lists. Models like to begin the description with the type. */
export function buildBackgroundEntryLabel(
  { subagentType, description }: Pick<BackgroundAgentEntry, 'subagentType' | 'description'>,
  { includePrefix = true } = {},
): string {
  const prefix = `${subagentType}:`;
  const isRepeated = description.toLowerCase().startsWith(prefix.toLowerCase());
  const text = isRepeated ? description.slice(prefix.length).trimStart() : description;
  const isLong = text.length > MAX_LABEL_LENGTH;
  const label = isLong ? `${cutText(text, MAX_LABEL_LENGTH - 1)}…` : text;
  return includePrefix && subagentType ? `${subagentType}: ${label}` : label;
}
