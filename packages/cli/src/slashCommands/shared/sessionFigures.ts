/** What a session has done so far, in the order in which people read it. */
import type { SessionMetrics } from '@tarn-code/core/telemetry/usage/sessionMetrics';
import { computeSessionStats } from '@tarn-code/core/telemetry/usage/sessionStats';
import { formatDuration } from '@tarn-code/core/utils/text/formatters';
import { t } from '../../i18n/translate.ts';
import { formatInteger, formatShare } from '../../text/numbers.ts';
import { flattenModelsBySource } from './modelsBySource.ts';

/**
 * A title and the rows below it. The values are finished text, with numbers and durations already
 * formatted, so whoever draws a section only has to place them.
 */
export interface FigureSection {
  title: string;
  rows: ReadonlyArray<{ label: string; value: string }>;
}

/**
 * Totals over the whole session come first, then a row for each entry that the flattened model
 * list holds. The numbers are formatted before they go into the translated templates, which only
 * place them. Nothing is kept between calls, so later figures need a new call.
 */
export function getSessionFigures(durationMs: number, metrics: SessionMetrics): FigureSection[] {
  // The totals in the first section, apart from the duration handed in, come from this one result,
  // so its rows agree with each other.
  const stats = computeSessionStats(metrics);
  // Used on its own without errors, or inside the longer text: 12 requests with 2 errors read "12
  // (2 failed)".
  const requests = formatInteger(stats.totalRequests);
  // With no entries the second section is left out, so no title stands above an empty list. The
  // cached figure is worked out as a share of the prompt tokens of the same entry.
  const models = flattenModelsBySource(metrics.models);
  return [
    {
      title: t('Session'),
      rows: [
        { label: t('Duration'), value: formatDuration(durationMs) },
        {
          label: t('Requests'),
          value:
            stats.totalErrors === 0
              ? requests
              : t('{{count}} ({{failed}} failed)', {
                  count: requests,
                  failed: formatInteger(stats.totalErrors),
                }),
        },
        { label: t('Waited for the model'), value: formatDuration(stats.totalApiTimeMs) },
        {
          label: t('Tool calls'),
          value: t('{{count}} ({{success}} ok, {{fail}} fail)', {
            count: formatInteger(stats.totalToolCalls),
            success: formatInteger(stats.totalToolSuccess),
            fail: formatInteger(stats.totalToolFail),
          }),
        },
        { label: t('Time in tools'), value: formatDuration(stats.totalToolTimeMs) },
        {
          label: t('Changed lines'),
          value: `+${formatInteger(stats.totalLinesAdded)} -${formatInteger(stats.totalLinesRemoved)}`,
        },
      ],
    },
    ...(models.length === 0
      ? []
      : [
          {
            title: t('Tokens by model'),
            rows: models.map(({ label, metrics: { api, tokens } }) => ({
              label,
              value: t('{{requests}} req., {{input}} in ({{cached}} cached), {{output}} out', {
                input: formatInteger(tokens.prompt),
                cached: formatShare(tokens.cached, tokens.prompt),
                output: formatInteger(tokens.candidates),
                requests: formatInteger(api.totalRequests),
              }),
            })),
          },
        ]),
  ];
}
