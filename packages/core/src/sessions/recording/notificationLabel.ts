export const NOTIFICATION_LABEL_MAX_LENGTH = 80;

/** One short line for a notice, whatever a task was called. */
export function truncateNotificationLabel(text: string): string {
  const label = stripDisplayControlChars(text).replace(/\s+/g, ' ').trim();
  const characters = Array.from(label);
  if (characters.length <= NOTIFICATION_LABEL_MAX_LENGTH) return label;
  return `${characters.slice(0, NOTIFICATION_LABEL_MAX_LENGTH - 3).join('')}...`;
}

/** Takes out control characters but tabs, and what turns the reading direction round. */
export function stripDisplayControlChars(text: string): string {
  return text.replace(/[\x00-\x08\x0a-\x1f\x80-\x9f]|\p{Bidi_Control}/gu, '');
}
