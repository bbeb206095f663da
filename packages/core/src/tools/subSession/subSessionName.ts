import { stripDisplayControlChars } from '../../sessions/recording/notificationLabel.ts';
import { stripTerminalControlSequences } from '../../utils/text/sanitizeText.ts';

/** What the user reads for another session that the model has started. */
export function subSessionName(label: string): string {
  const clean = stripDisplayControlChars(stripTerminalControlSequences(label))
    .trim()
    .replace(/\s+/g, ' ');
  if (clean.length <= MAX_NAME_LENGTH) return `🧵 ${clean}`;
  // Half of a pair would be no character.
  const kept = clean.slice(0, MAX_NAME_LENGTH - 1).replace(/[\uD800-\uDBFF]$/, '');
  return `🧵 ${kept}…`;
}

const MAX_NAME_LENGTH = 80;
