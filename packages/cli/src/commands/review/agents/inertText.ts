import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';

/**
 * A path as it may stand in the instructions of a reviewer. Strangers choose the names of files, and
 * one could hold a line break and an order.
 */
export function inertPath(path: string): string {
  const line = sanitizeLine(path).replaceAll('`', "'");
  return `\`${line.length > MAX_PATH_CHARS ? `${line.slice(0, MAX_PATH_CHARS)}…` : line}\``;
}

const MAX_PATH_CHARS = 240;
