/** Reports on speed, skills and tokens as plain text. */
import type {
  GenerationMetrics,
  SkillMetrics,
} from '@tarn-code/core/telemetry/usage/sessionMetrics';
import type {
  TokenUsageGroup,
  TokenUsageSummary,
  UsagePeriod,
} from '@tarn-code/core/telemetry/usage/tokenUsage';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { formatDuration } from '@tarn-code/core/utils/text/formatters';
import { t } from '../../i18n/translate.ts';
import { formatInteger } from '../../text/numbers.ts';
import { makeVisibleLine } from '../../text/visibleText.ts';
import { failWith, inform } from '../model/answers.ts';
import type { CommandContext, SlashCommandResult } from '../model/slashCommand.ts';

/** Nothing before the first answer whose speed is known. */
export function formatGenerationMetrics(metrics: GenerationMetrics | undefined): string[] {
  const last = metrics?.last;
  // Callers get an empty list, not a heading without figures.
  if (!last) return [];
  const { timedRequests, totalTtftMs } = metrics;
  // Guards the division: 900 ms over 2 requests give 450 ms, and no timed request gives the dash.
  const averageTtft = timedRequests > 0 ? formatDuration(totalTtftMs / timedRequests) : UNKNOWN;
  return [
    '',
    `${t('Generation Metrics')} (${t('Latest Request')})`,
    `${t('Model')}: ${last.model}`,
    `TTFT: ${formatDuration(last.ttftMs)}`,
    `${t('Generation Time')}: ${formatDuration(last.generationDurationMs)}`,
    `${t('Output Tokens')}: ${formatInteger(last.outputTokens)}`,
    `TPS: ${formatThroughput(last.outputTokens, last.generationDurationMs)}`,
    `${t('Requests')}: ${formatInteger(timedRequests)}`,
    `${t('Average TTFT')}: ${averageTtft}`,
    `${t('Session TPS')}: ${formatThroughput(
      metrics.totalThroughputOutputTokens,
      metrics.totalGenerationDurationMs,
    )}`,
  ];
}

/**
 * Shown in place of a figure that would need a division by zero. It may stand below the function
 * that uses it, since it is read only when that function is called.
 */
const UNKNOWN = '—';

/**
 * Turns milliseconds into seconds first: 100 tokens in 2,000 ms give "50.0 tok/s". A duration of 0
 * gives the dash instead of "Infinity".
 */
function formatThroughput(tokens: number, ms: number): string {
  return ms > 0 ? `${(tokens / (ms / 1000)).toFixed(1)} tok/s` : UNKNOWN;
}

export function formatSkillStats(skills: SkillMetrics | undefined): string {
  // The most used skill comes first. Equal counts subtract to 0, which lets the comparison of
  // names decide, so the order doesn't depend on which skill was recorded first.
  const names = Object.entries(skills?.byName ?? {}).sort(
    ([a, { count: ofA }], [b, { count: ofB }]) => ofB - ofA || a.localeCompare(b),
  );
  // Totals alone are not reported: without a single named skill the answer is this sentence,
  // whatever the other counts say.
  if (!skills || names.length === 0) return t('No skill usage data yet.');
  return [
    t('Skill calls: {{total}} ({{success}} ok, {{fail}} fail)', {
      total: formatInteger(skills.totalCalls),
      success: formatInteger(skills.totalSuccess),
      fail: formatInteger(skills.totalFail),
    }),
    ...names.map(([name, { count, success, fail }]) => {
      const counts = t('{{count}} ({{success}} ok, {{fail}} fail)', {
        count: formatInteger(count),
        success: formatInteger(success),
        fail: formatInteger(fail),
      });
      return `  ${name}: ${counts}`;
    }),
  ].join('\n');
}

/**
 * Joins the totals and four groupings of the same period into one text. Cached tokens are part of
 * the input, so adding the rows of the breakdown would count them twice.
 */
export function formatTokenUsageSummary(summary: TokenUsageSummary): string {
  const { period, value, totals } = summary;
  // The templates of the token rows share the placeholder "tokens", so one helper can fill them
  // all.
  const tokens = (count: number) => ({ tokens: formatInteger(count) });
  return [
    period === 'day'
      ? t('Daily token usage for {{value}}', { value })
      : t('Monthly token usage for {{value}}', { value }),
    t('Total: {{tokens}} tokens', tokens(totals.totalTokens)),
    t('Requests: {{requests}}', { requests: formatInteger(totals.requests) }),
    '',
    t('Breakdown:'),
    `  ${t('Input: {{tokens}}', tokens(totals.inputTokens))}`,
    `  ${t('Output: {{tokens}}', tokens(totals.outputTokens))}`,
    `  ${t('Cached (included in Input): {{tokens}}', tokens(totals.cachedTokens))}`,
    `  ${t('Thoughts: {{tokens}}', tokens(totals.thoughtsTokens))}`,
    '',
    ...formatGroupLines(t('By model:'), summary.byModel),
    '',
    ...formatGroupLines(t('By auth type:'), summary.byAuthType),
    '',
    ...formatGroupLines(t('By model/auth type:'), summary.byModelAndAuthType),
    '',
    ...formatGroupLines(t('By source:'), summary.bySource),
    '',
    t('Note: generation timing (TTFT/TPS) belongs to generation metrics.'),
  ].join('\n');
}

/**
 * The title stays even without groups, so that each part of the summary is present and an empty
 * one says so.
 */
export function formatGroupLines(title: string, groups: readonly TokenUsageGroup[]): string[] {
  if (groups.length === 0) return [title, `  ${t('No usage data.')}`];
  const lines = groups.map(group =>
    t('{{label}}: {{tokens}} tokens ({{requests}} requests)', {
      label: makeVisibleLine(nameGroup(group)),
      tokens: formatInteger(group.totalTokens),
      requests: formatInteger(group.requests),
    }),
  );
  return [title, ...lines.map(line => `  ${line}`)];
}

/**
 * Takes the most telling name there is: "m (openai)" for a model with its auth type, then either
 * of them alone, then the source, and the key as a last resort. Empty strings are passed over like
 * absent fields.
 */
function nameGroup({ key, model, authType, source }: TokenUsageGroup): string {
  if (model && authType) return `${model} (${authType})`;
  return model || authType || source || key;
}

/**
 * An invalid period is explained with the format that was expected; any other error keeps its own
 * message.
 */
export async function describeUsageError(error: unknown): Promise<string> {
  // The check with instanceof needs the class itself at run time, which the type imports at the
  // top don't provide.
  const { UsagePeriodError } = await import('@tarn-code/core/telemetry/usage/tokenUsage');
  if (!(error instanceof UsagePeriodError)) return getErrorMessage(error);
  const { period, value } = error;
  return period === 'day'
    ? t('Invalid day value "{{value}}". Expected YYYY-MM-DD.', { value })
    : t('Invalid month value "{{value}}". Expected YYYY-MM.', { value });
}

/** For the day or month that the arguments name; else for the current one. */
export async function showTokenUsageStats(
  { ui, executionMode }: CommandContext,
  period: UsagePeriod,
  args: string,
): Promise<SlashCommandResult | undefined> {
  // Both branches fill this one value, so success and failure share the same way out below.
  let answer: { type: 'info' | 'error'; text: string };
  try {
    // Loaded inside of the try, so that a module that fails to load is answered like a failed
    // query and not thrown at the caller.
    const { queryTokenUsage } = await import('@tarn-code/core/telemetry/usage/tokenUsage');
    const text = formatTokenUsageSummary(await queryTokenUsage({ period, value: args.trim() }));
    answer = { type: 'info', text };
  } catch (error) {
    const text = t('Failed to load token usage stats: {{error}}', {
      error: await describeUsageError(error),
    });
    answer = { type: 'error', text };
  }
  // Outside of the interactive mode the text has to be returned, and a failure stays recognizable
  // as one because it goes through failWith.
  if (executionMode !== 'interactive') {
    return answer.type === 'info' ? inform(answer.text) : failWith(answer.text);
  }
  // On screen the entry is the whole answer; its type tells an error from a report, and the caller
  // gets nothing back.
  ui.addItem(answer, Date.now());
  return undefined;
}
