/**
 * Results that the screen draws, as plain text: for runs without one, for editors, and for an
 * interface that only knows text.
 */
import { CompressionStatus } from '@tarn-code/core/engine/compression/compressionStatus';
import { fmtCategoryRow } from '@tarn-code/core/memory/contextFiles/usageRows';
import type { SessionMetrics } from '@tarn-code/core/telemetry/usage/sessionMetrics';
import type { DoctorCheck } from '../../diagnostics/doctorChecks.ts';
import { t } from '../../i18n/translate.ts';
import { formatInteger, formatShare } from '../../text/numbers.ts';
import { stringWidth, truncateToWidth } from '../../text/textWidth.ts';
import type { CompressionRecord, HistoryItemContent } from '../../ui/history/historyItem.ts';
import type { ContextUsage } from './contextData.ts';
import { getSessionFigures } from './sessionFigures.ts';
import { formatGenerationMetrics } from './usageReports.ts';

/**
 * A type added here also needs a case in `toResultText`. That switch has no default, so under
 * strict null checks the compiler reports the missing return.
 */
type ResultType =
  | 'stats'
  | 'context_usage'
  | 'doctor'
  | 'tools_list'
  | 'summary'
  | 'compression'
  | 'insight_ready'
  | 'insight_error';
/**
 * Narrows the history union to the members whose `type` is listed above, so that each case of the
 * switch sees the fields of its own item.
 */
export type ResultItem = Extract<HistoryItemContent, { type: ResultType }>;

export interface ListedTool {
  name: string;
  displayName: string;
  description: string;
  /** The model is not told of it before it looks for such a tool. */
  deferred: boolean;
}

/**
 * `stage` matters only while `isPending` is set, and `filePath` only afterwards.
 */
export interface SummaryState {
  isPending: boolean;
  stage?: 'generating' | 'saving';
  filePath?: string;
}

export function toResultText(item: ResultItem): string {
  switch (item.type) {
    case 'stats':
      return [
        ...renderStatsSections(item.durationMs, item.metrics),
        ...formatGenerationMetrics(item.metrics.generation),
      ].join('\n');
    case 'context_usage':
      // No width is passed, so names are never cut in this form.
      return [describeContextUse(item.usage), '', ...renderContextRows(item.usage)].join('\n');
    case 'doctor':
      return projectDoctor(item.checks);
    case 'tools_list':
      return projectToolsList(item.tools, item.showDescriptions);
    case 'summary':
      return projectSummary(item.summary);
    case 'compression':
      return projectCompression(item.compression);
    case 'insight_ready':
      return item.isOpened
        ? t('The report is open in your browser: {{path}}', { path: item.path })
        : t('The report is ready. Open it in a browser: {{path}}', { path: item.path });
    case 'insight_error':
      return item.text;
  }
}

export function renderStatsSections(durationMs: number, metrics: SessionMetrics): string[] {
  // The empty line goes before each section but the first, so the text neither starts nor ends
  // with one.
  return getSessionFigures(durationMs, metrics).flatMap(({ title, rows }, index) => [
    ...(index > 0 ? [''] : []),
    title,
    ...rows.map(({ label, value }) => `  ${label}: ${value}`),
  ]);
}

/** What a terminal shows that was left as it had been found. */
export function projectQuit(durationMs: number, metrics: SessionMetrics): string {
  return [t('Agent powering down. Goodbye!'), '', ...renderStatsSections(durationMs, metrics)].join(
    '\n',
  );
}

export function describeContextUse(usage: ContextUsage): string {
  const { model, used_tokens, window_size_tokens, estimated } = usage;
  // Only the used tokens get the `~` of an estimate; the window is shown as given. An empty model
  // name is replaced by a text, so the line never starts with a bare colon.
  return t('{{model}}: {{used}} of {{window}} tokens used ({{share}})', {
    model: model || t('not set'),
    used: `${estimated ? '~' : ''}${formatInteger(used_tokens)}`,
    window: formatInteger(window_size_tokens),
    share: formatShare(used_tokens, window_size_tokens),
  });
}

/** In a given width long names are cut, so that the figures are seen. */
export function renderContextRows(usage: ContextUsage, width?: number): string[] {
  const { breakdown, window_size_tokens: window, compaction_reserve_tokens: reserve } = usage;
  // `width` is left out altogether when it is missing or zero, and then no row is shortened
  // either.
  const texts = { unit: t('tokens'), measure: stringWidth, ...(width && { width }) };
  const row = (label: string, tokens: number) => {
    const text = fmtCategoryRow(label, tokens, window, undefined, texts);
    // The row is laid out with its full label first and then measured in terminal columns, not
    // characters. If it is 10 columns too wide, a label of 25 columns is cut to 15 and the row is
    // laid out again. At least one column is left to the label, so a very small width can still be
    // exceeded.
    const excess = width ? stringWidth(text) - width : 0;
    if (excess <= 0) return text;
    const shortLabel = truncateToWidth(label, Math.max(1, stringWidth(label) - excess));
    return fmtCategoryRow(shortLabel, tokens, window, undefined, texts);
  };
  // A window of 100,000 with 9,000 used and 20,000 in reserve leaves 71,000. When use and reserve
  // together exceed the window, the row shows 0 and not a negative number.
  const free = Math.max(0, window - usage.used_tokens - reserve);
  // The usage may lack any of these lists. One that is missing or empty loses its title as well,
  // so no heading stands alone.
  const details = [
    { title: t('Tools'), rows: usage.tools },
    { title: t('Memory files'), rows: usage.memory_files },
    { title: t('Skills'), rows: usage.skills },
  ];
  return [
    t('Estimated usage by category'),
    row(t('System prompt'), breakdown.system_prompt_tokens),
    row(t('Built-in tools'), breakdown.builtin_tools_tokens),
    row(t('MCP tools'), breakdown.mcp_tools_tokens),
    row(t('Memory files'), breakdown.memory_files_tokens),
    row(t('Skills'), breakdown.skills_tokens),
    row(t('Messages'), breakdown.messages_tokens),
    row(t('Free space'), free),
    row(t('Reserve for compaction'), reserve),
    ...details.flatMap(({ title, rows = [] }) =>
      rows.length > 0 ? ['', title, ...rows.map(({ name, tokens }) => row(name, tokens))] : [],
    ),
  ];
}

export function projectToolsList(tools: readonly ListedTool[], showDescriptions: boolean): string {
  const lines = tools.flatMap(tool => {
    const { name, displayName, description } = tool;
    const text = showDescriptions ? description.trim() : '';
    // The name in parentheses appears only along with descriptions. Further lines of a description
    // are indented like its first; the lookahead skips empty lines, so these get no trailing
    // spaces. A blank description adds no line.
    return [
      ` - ${displayName || name}${showDescriptions ? ` (${name})` : ''}${markDeferred(tool)}`,
      ...(text ? [`   ${text.replace(/\n(?=.)/g, '\n   ')}`] : []),
    ];
  });
  return [
    t('Available Tarn Code CLI tools:'),
    '',
    ...(lines.length > 0 ? lines : [` ${t('No tools available')}`]),
  ].join('\n');
}

/**
 * Brings its own leading space and is empty for other tools, so it can be appended to a name
 * without a test.
 */
export function markDeferred({ deferred }: ListedTool): string {
  return deferred ? ` [${t('on demand')}]` : '';
}

export function projectDoctor(checks: readonly DoctorCheck[]): string {
  // Each group ends with an empty line, which also sets the last one apart from the summary.
  const lines = groupChecks(checks).flatMap(({ category, checks: ofCategory }) => [
    category,
    ...ofCategory.flatMap(({ status, name, message, detail }) => [
      ` ${CHECK_SIGNS[status]} ${name}: ${message}`,
      ...(detail ? [`     -> ${detail}`] : []),
    ]),
    '',
  ]);
  return [t('Doctor Report'), '', ...lines, summarizeChecks(checks)].join('\n');
}

/**
 * Signs are looked up by the status of a check, so each status that a check can have needs an
 * entry here.
 */
export const CHECK_SIGNS = { pass: '✓', warn: '⚠', fail: '✗' } as const;

/** Categories come in the order in which they first occur. */
export function groupChecks(
  checks: readonly DoctorCheck[],
): Array<{ category: string; checks: DoctorCheck[] }> {
  // A `Set` keeps the order of insertion. Checks of one category are brought together even when
  // others lie between them: categories A, B, A give A with two checks and then B with one.
  const categories = [...new Set(checks.map(({ category }) => category))];
  return categories.map(category => ({
    category,
    checks: checks.filter(check => check.category === category),
  }));
}

/**
 * Counts across all categories; a status that no check has is still shown, as 0.
 */
export function summarizeChecks(checks: readonly DoctorCheck[]): string {
  const count = (wanted: DoctorCheck['status']) =>
    String(checks.filter(({ status }) => status === wanted).length);
  return t('-- {{pass}} passed, {{warn}} warnings, {{fail}} failures', {
    pass: count('pass'),
    warn: count('warn'),
    fail: count('fail'),
  });
}

export function projectSummary({ isPending, stage, filePath }: SummaryState): string {
  // While the work is pending, a missing `stage` gives the general text. Once it is done, the path
  // is added only if it is known.
  if (isPending) {
    if (stage === 'generating') return t('Generating project summary...');
    return stage === 'saving' ? t('Saving project summary...') : t('Processing summary...');
  }
  const done = t('Project summary generated and saved successfully!');
  return filePath ? `${done} ${t('Saved to: {{path}}', { path: filePath })}` : done;
}

export function projectCompression(compression: CompressionRecord): string {
  // Has to come before the status is looked at: a pending record gets this text whatever its
  // counts and status say.
  if (compression.isPending) return t('Compressing chat history');
  // Counts that the record lacks are taken as 0, which also makes the history count as small
  // below.
  const { originalTokenCount = 0, newTokenCount = 0, compressionStatus } = compression;
  switch (compressionStatus) {
    case CompressionStatus.COMPRESSED:
      return t('Chat history compressed from {{original}} to {{new}} tokens.', {
        original: formatCount(originalTokenCount, compression.originalTokenCountIsEstimated),
        new: formatCount(newTokenCount, compression.newTokenCountIsEstimated),
      });
    case CompressionStatus.COMPRESSION_FAILED_INFLATED_TOKEN_COUNT:
      // With 49,999 tokens the text puts the failure down to the size of the history; from 50,000
      // on it points to the compression prompt.
      return originalTokenCount < SMALL_HISTORY_TOKENS
        ? t('Compression was not beneficial for this history size.')
        : t(
            'Chat history compression did not reduce size. This may indicate issues with the compression prompt.',
          );
    case CompressionStatus.COMPRESSION_FAILED_TOKEN_COUNT_ERROR:
      return t('Could not compress chat history due to a token counting error.');
    case CompressionStatus.NOOP:
      return t('Nothing to compress.');
    // A record without a status, or with one not handled above, gives an empty text and not an
    // error.
    default:
      return '';
  }
}

const SMALL_HISTORY_TOKENS = 50_000;

/**
 * The digits are not grouped: an estimated 1200 becomes `~1200`.
 */
function formatCount(count: number, isEstimated = false): string {
  return `${isEstimated ? '~' : ''}${count}`;
}
