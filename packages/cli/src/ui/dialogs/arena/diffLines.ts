/*
 * Splits a diff into the rows to show and gives each row a colour by how it starts.
 */
import { theme } from '../../themes/semanticColors.ts';

/** More than anybody reads in a dialog. */
const MAX_LINES = 5_000;

export function getVisibleDiffLines(diff: string): string[] {
  const lines = diff.trimEnd().split('\n');
  // An empty diff splits into one empty string, which becomes no rows. With 5,003 lines the result
  // is 5,000 lines and "… 3 more lines".
  if (lines.length <= MAX_LINES) return lines[0] === '' ? [] : lines;
  return [...lines.slice(0, MAX_LINES), `… ${lines.length - MAX_LINES} more lines`];
}

export function getDiffLineColor(line: string): string | undefined {
  if (line.startsWith('+') && !line.startsWith('+++')) return theme.status.success;
  if (line.startsWith('-') && !line.startsWith('---')) return theme.status.error;
  const isHeader = ['diff --git', '@@', '---', '+++'].some(start => line.startsWith(start));
  return isHeader ? theme.text.accent : theme.text.secondary;
}
