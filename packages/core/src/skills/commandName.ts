import { sanitizeLine } from '../utils/text/sanitizeText.ts';

/** Blanks and slashes in the middle of a name can't be told from what stands around it. */
export function toCommandName(name: string): string {
  return sanitizeLine(name).replace(/[\s/]+/g, '_');
}
