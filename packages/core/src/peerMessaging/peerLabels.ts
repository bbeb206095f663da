import { sanitizeLogText } from '../utils/text/sanitizeText.ts';

/** Names and folders of others, in one line and without anything that hides. */
export function flattenPeerLabel(text: string): string {
  return sanitizeLogText(text, Number.POSITIVE_INFINITY);
}
