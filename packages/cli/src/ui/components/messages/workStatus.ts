import { formatDuration } from '@tarn-code/core/utils/text/formatters';
import { t } from '../../../i18n/translate.ts';
import { ICON } from '../../themes/icons.ts';
import { theme } from '../../themes/semanticColors.ts';

/** Work that goes on beside the conversation, such as that of another agent. */
export interface WorkRow {
  status: string;
  /** Both in milliseconds since 1970. */
  startTime?: number;
  endTime?: number;
  /** For work whose start nobody has noted. */
  fallbackElapsedMs?: number;
}

export function statusGlyph(status: string): { glyph: string; color: string | undefined } {
  switch (status) {
    case 'running':
    case 'background':
      return { glyph: ICON.CIRCLE_EMPTY, color: theme.status.warning };
    case 'completed':
      return { glyph: '✔', color: theme.status.success };
    case 'failed':
      return { glyph: '✖', color: theme.status.error };
    case 'cancelled':
      return { glyph: '✖', color: theme.status.warning };
    default:
      return { glyph: '·', color: theme.text.secondary };
  }
}

/** How long the work has taken so far, in whole seconds. */
export function elapsedLabel(row: WorkRow, now: number): string {
  const { startTime, endTime = now, fallbackElapsedMs } = row;
  const elapsed = startTime === undefined ? fallbackElapsedMs : endTime - startTime;
  if (elapsed === undefined) return '';
  const wholeSeconds = Math.floor(Math.max(0, elapsed) / 1000) * 1000;
  return formatDuration(wholeSeconds, { hideTrailingZeros: true });
}

export function countCalls(count: number): string {
  return count === 1 ? t('1 call') : t('{{count}} calls', { count: String(count) });
}
