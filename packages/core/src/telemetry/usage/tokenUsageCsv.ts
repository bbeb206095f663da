/*
 * Turns a usage summary into CSV text: the header, a row with the totals and then the rows of each
 * grouping in turn. All rows have the same columns, and those that don't apply to a grouping stay
 * empty. Each field is escaped before the commas are set.
 */
import type { TokenUsageGroup, TokenUsageSummary, TokenUsageTotals } from './tokenUsage.ts';

/**
 * The order must match the fields in toRow, as nothing else ties a number to its heading.
 */
const COLUMNS = [
  'period',
  'value',
  'group_type',
  'group_key',
  'model',
  'auth_type',
  'source',
  'requests',
  'input_tokens',
  'output_tokens',
  'cached_tokens',
  'thoughts_tokens',
  'total_tokens',
  'api_duration_ms',
];

export function formatTokenUsageSummaryAsCsv(summary: TokenUsageSummary): string {
  const { period, value, totals } = summary;
  const rows = [
    toRow(period, value, 'total', { key: 'total', ...totals }),
    ...groupRows(period, value, 'model', summary.byModel),
    ...groupRows(period, value, 'auth_type', summary.byAuthType),
    ...groupRows(period, value, 'model_auth_type', summary.byModelAndAuthType),
    ...groupRows(period, value, 'source', summary.bySource),
  ];
  return [COLUMNS.join(','), ...rows].join('\n');
}

function groupRows(
  period: string,
  value: string,
  groupType: string,
  groups: readonly TokenUsageGroup[],
): string[] {
  return groups.map(group => toRow(period, value, groupType, group));
}

function toRow(
  period: string,
  value: string,
  groupType: string,
  group: TokenUsageGroup & TokenUsageTotals,
): string {
  const fields = [
    period,
    value,
    groupType,
    group.key,
    group.model,
    group.authType,
    group.source,
    group.requests,
    group.inputTokens,
    group.outputTokens,
    group.cachedTokens,
    group.thoughtsTokens,
    group.totalTokens,
    group.apiDurationMs,
  ];
  return fields.map(csvEscape).join(',');
}

/** Spreadsheets run a field that looks like a formula, so such a field gets an apostrophe. */
export function csvEscape(value: unknown): string {
  const text = String(value ?? '');
  const harmless = /^(\s*[=+\-@]|[\t\r\n])/.test(text) ? `'${text}` : text;
  // Quoting comes after the apostrophe, so that this ends up inside: =1,2 becomes "'=1,2". Quotes
  // within the text are doubled.
  return /[",\r\n]/.test(harmless) ? `"${harmless.replaceAll('"', '""')}"` : harmless;
}
