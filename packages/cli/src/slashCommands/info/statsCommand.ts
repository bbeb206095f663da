/*
 * Shows usage figures of the session, a day or a month, and exports those of a day or month as
 * CSV. On a screen the plain command opens a dialog instead. Session and skill figures come from
 * the telemetry service through one shared reader, while the export queries token usage by period.
 */
import {
  copySessionMetrics,
  createSessionMetrics,
} from '@tarn-code/core/telemetry/usage/sessionMetrics';
import { uiTelemetryService } from '@tarn-code/core/telemetry/usage/uiTelemetry';
import { t } from '../../i18n/translate.ts';
import { failWith, inform } from '../model/answers.ts';
import type { CommandAction, CommandContext } from '../model/slashCommand.ts';
import { showResult } from '../shared/showResult.ts';
import { tokenizeArgs } from '../shared/tokenizeArgs.ts';
import {
  describeUsageError,
  formatSkillStats,
  showTokenUsageStats,
} from '../shared/usageReports.ts';

export const stats: CommandAction = async (context, args) =>
  context.executionMode === 'interactive'
    ? { type: 'dialog', dialog: 'stats' }
    : sessionStats(context, args);

export const sessionStats: CommandAction = async context =>
  showResult(context, {
    type: 'stats',
    durationMs: Date.now() - uiTelemetryService.getSessionStartTime(),
    // The live record goes on changing.
    metrics: copySessionMetrics(readMetrics(context)),
  });

export const skillStats: CommandAction = async context =>
  inform(formatSkillStats(readMetrics(context).skills));

export const dayStats: CommandAction = (context, args) => showTokenUsageStats(context, 'day', args);

export const monthStats: CommandAction = (context, args) =>
  showTokenUsageStats(context, 'month', args);

/** `day` or `month`, perhaps which one, and perhaps a file. */
export const exportStats: CommandAction = async ({ services: { config } }, args) => {
  const cwd = config?.getTargetDir() ?? process.cwd();
  try {
    const [period, ...rest] = tokenizeArgs(args);
    // Also one that is wrong, which would become the name of a file with other figures.
    const isValue = (word: string | undefined) => /^[\d-]+$/.test(word ?? '');
    // In `month 2025-01 out.csv` the second word is the value and `out.csv` the file; in `day
    // out.csv` there is no value. A word of digits and hyphens in this place is taken as the
    // value, so it can't name the file.
    const value = isValue(rest[0]) ? rest.shift() : undefined;
    // Once the value is taken off, at most one word may remain, the file. So `day a b` is refused
    // before the modules below are loaded.
    if ((period !== 'day' && period !== 'month') || rest.length > 1) {
      return failWith(t('Usage: /stats export day|month [value] [file]'));
    }
    const [{ queryTokenUsage }, { formatTokenUsageSummaryAsCsv }, { writeStatsExport }] =
      await Promise.all([
        import('@tarn-code/core/telemetry/usage/tokenUsage'),
        import('@tarn-code/core/telemetry/usage/tokenUsageCsv'),
        import('../shared/statsExport.ts'),
      ]);
    const summary = await queryTokenUsage({ period, ...(value && { value }) });
    // The default name uses the value from the summary, so it names a period even when none was
    // typed.
    const file = rest[0] ?? `token-usage-${summary.value}.csv`;
    const path = await writeStatsExport(cwd, file, `${formatTokenUsageSummaryAsCsv(summary)}\n`);
    return inform(t('The figures were written to {{path}}', { path }));
  } catch (error) {
    return failWith(await describeUsageError(error));
  }
};

function readMetrics({ services: { config } }: CommandContext) {
  const ofSession = uiTelemetryService.getSessionMetrics(config?.getSessionId() ?? '');
  // When the service has no record for the session, new metrics stand in, so callers need not
  // handle a missing one.
  return ofSession ?? createSessionMetrics();
}
