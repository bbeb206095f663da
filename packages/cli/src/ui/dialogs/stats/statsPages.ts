/** The pages of the statistics as drawn rows, which scroll where they don't fit. */
import type { ModelProviders } from '@tarn-code/core/models/modelRegistry';
import {
  getPreviousRangeBounds,
  getTimeRangeBounds,
  type Period,
  type TimeRange,
} from '@tarn-code/core/telemetry/usage/timeRanges';
import type { SessionUsageRecord } from '@tarn-code/core/telemetry/usage/tokenUsage';
import { inRange, type ModelUsage, modelTokens } from '@tarn-code/core/telemetry/usage/usageDays';
import { fmtTokens } from '@tarn-code/core/utils/text/formatters';
import { t } from '../../../i18n/translate.ts';
import { formatInteger } from '../../../text/numbers.ts';
import { padAligned } from '../../../text/padAligned.ts';
import { stringWidth, takeWidth } from '../../../text/textWidth.ts';
import { makeVisibleLine } from '../../../text/visibleText.ts';
import type { DrawnRow } from '../../components/messages/drawDiff.ts';
import { colorize } from '../../markdown/colorCarry.ts';
import { theme } from '../../themes/semanticColors.ts';
import { calculateCost, findPricing, formatCost } from './cost.ts';
import { calculateStreaks } from './streaks.ts';
import { buildHeatmap, buildTokensPerDay, drawHeatmap, LEVEL_SIGNS } from './usageHeatmap.ts';

/**
 * What both pages are drawn from; each page picks its own period out of all the records.
 */
export interface StatsData {
  records: readonly SessionUsageRecord[];
  /** They may name prices. */
  modelProviders: ModelProviders | undefined;
}

/**
 * Only the figures at the top keep to `range`. The heatmap and the streaks are taken from all
 * records.
 */
export function drawOverview(data: StatsData, range: TimeRange, width: number): DrawnRow[] {
  // One moment serves all calls below, so that a midnight in between can't put the figures, the
  // streaks and the heatmap on different days.
  const now = Date.now();
  const heatmap = buildHeatmap(data.records, 0, now);
  // The heatmap has entries only for days with usage, so its keys are just the days that a streak
  // is made of.
  const { currentStreak, longestStreak } = calculateStreaks([...heatmap.keys()], now);
  const totals = addUp(data, getTimeRangeBounds(range, now));
  const earlier = getPreviousRangeBounds(range, now);
  // Undefined for a range without an earlier period, such as `all`; the figures then show no
  // change.
  const before = earlier && addUp(data, earlier);
  const figure = (label: string, name: 'tokens' | 'requests' | 'sessions') =>
    `${label}: ${formatInteger(totals[name])}${describeChange(totals[name], before?.[name])}`;
  // A week takes one column: a width of 40 gives 40 weeks, 120 gives 53, and a width of 0 still
  // gives one.
  const weeks = Math.max(1, Math.min(MAX_WEEKS, width));
  return toRows([
    figure(t('Tokens'), 'tokens'),
    figure(t('Requests'), 'requests'),
    figure(t('Sessions'), 'sessions'),
    ...(totals.cost === undefined ? [] : [`${t('Cost')}: ${formatCost(totals.cost)}`]),
    '',
    // Whatever period was chosen for the figures above.
    colorize(t('The last {{count}} weeks', { count: String(weeks) }), theme.text.secondary),
    ...drawHeatmap(heatmap, weeks, now).map(row => colorize(row, theme.status.success)),
    colorize(t('Less {{levels}} more', { levels: LEVEL_SIGNS.join('') }), theme.text.secondary),
    t('Days in a row: {{current}}, longest: {{longest}}', {
      current: String(currentStreak),
      longest: String(longestStreak),
    }),
  ]);
}

/**
 * This counts the week of today, so the heatmap reaches back 52 weeks before it.
 */
const MAX_WEEKS = 53;

/**
 * Sums the usage per model for the table, then lists the same period day by day. The cost column
 * appears only if at least one model has a known cost.
 */
export function drawModels(data: StatsData, range: TimeRange): DrawnRow[] {
  const { start, end } = getTimeRangeBounds(range);
  // The model with the most tokens comes first. The place in this order also picks the colour of
  // its row.
  const models = [...sumByModel(inRange(data.records, start, end))].sort(
    ([, a], [, b]) => modelTokens(b) - modelTokens(a),
  );
  if (models.length === 0) return toRows([t('No usage data.')]);
  // Worked out before any row is drawn, because the header must already know whether there is a
  // cost column.
  const costs = new Map(models.map(([name, usage]) => [name, getCost(data, name, usage)]));
  const hasCosts = [...costs.values()].some(cost => cost !== undefined);
  const headings = [t('Model'), t('Req.'), t('In/Out'), t('Thoughts'), t('Cache'), t('Latency')];
  const header = headings.map((text, index) => fitCell(text, COLUMNS[index]!)).join('');
  const cost = (name: string) => {
    const known = costs.get(name);
    // Compared with undefined, so that a cost of 0 would still be printed as a figure.
    return known === undefined ? '—' : formatCost(known);
  };
  // The rows come with the oldest day first; turned round, the newest day is on top, and within a
  // day the model used last.
  const perDay = buildTokensPerDay(data.records, start, end).reverse();
  return toRows([
    colorize(header + (hasCosts ? t('Cost') : ''), theme.text.secondary),
    ...models.map(
      ([name, usage], index) =>
        drawModelTableRow(name, usage, index) + (hasCosts ? cost(name) : ''),
    ),
    '',
    colorize(t('Tokens per day'), theme.text.secondary),
    ...perDay.map(
      ({ date, model, tokens }) =>
        `${date}  ${fmtTokens(tokens).padStart(6)}  ${makeVisibleLine(model)}`,
    ),
  ]);
}

/** Model, requests, input and output, thoughts, cache, latency. */
const COLUMNS = [20, 7, 14, 9, 7, 8] as const;

/**
 * The last cell is padded too, so a cost put behind the row starts after 65 columns (20 + 7 + 14 +
 * 9 + 7 + 8), right under its heading.
 */
export function drawModelTableRow(name: string, usage: ModelUsage, index: number): string {
  const { requests, inputTokens, outputTokens, thoughtsTokens, cachedTokens, totalLatencyMs } =
    usage;
  // The colours go round: the fifth model gets that of the first again.
  const series = [theme.text.accent, theme.status.success, theme.status.warning, theme.text.link];
  // The share of the input that came from the cache: 30 of 120 tokens give 25. Without input it is
  // 0, as the division would give NaN.
  const cacheRate = inputTokens > 0 ? Math.round((cachedTokens / inputTokens) * 100) : 0;
  // The latency shown is the mean per request: 6000 ms over 4 requests become `1.5s`.
  const hasLatency = requests > 0 && totalLatencyMs > 0;
  const cells: ReadonlyArray<readonly [text: string, color: string | undefined]> = [
    [`● ${takeWidth(makeVisibleLine(name), MODEL_COLUMNS)}`, series[index % series.length]],
    [String(requests), undefined],
    [`${fmtTokens(inputTokens)}/${fmtTokens(outputTokens)}`, undefined],
    [fmtTokens(thoughtsTokens), theme.text.secondary],
    [`${cacheRate}%`, getCacheColor(cacheRate)],
    [hasLatency ? `${(totalLatencyMs / requests / 1000).toFixed(1)}s` : '—', theme.text.accent],
  ];
  return cells
    .map(([text, color], column) => {
      // Cut and padded before the colour goes on, so that measuring sees nothing but the text.
      const cell = fitCell(text, COLUMNS[column]!);
      return color ? colorize(cell, color) : cell;
    })
    .join('');
}

/**
 * The 20 columns of the first cell, less the dot and its blank, less the blank that `fitCell`
 * keeps free at the end.
 */
const MODEL_COLUMNS = 17;

/**
 * 50 percent and more, 20 to 49, and less than 20 are told apart.
 */
function getCacheColor(rate: number): string | undefined {
  if (rate >= 50) return theme.status.success;
  return rate >= 20 ? theme.status.warning : theme.text.secondary;
}

/** One blank at least stands between two cells. */
function fitCell(text: string, width: number): string {
  // Cut to one column less than the cell, so the padding has at least one blank to add. The width
  // is measured again because a wide character may not fit and leave the text shorter still.
  const short = takeWidth(text, width - 1);
  return padAligned(short, stringWidth(short), width, 'left');
}

function toRows(lines: readonly string[]): DrawnRow[] {
  return lines.map(text => ({ text }));
}

/**
 * The cost stays undefined until a model with a known cost turns up, which keeps the cost line off
 * the page. Models without one add their tokens and requests but nothing to the cost.
 */
function addUp(data: StatsData, { start, end }: Period) {
  const records = inRange(data.records, start, end);
  const totals = {
    sessions: records.length,
    tokens: 0,
    requests: 0,
    cost: undefined as number | undefined,
  };
  // Summed per model first, because each model has its own price.
  for (const [name, usage] of sumByModel(records)) {
    const cost = getCost(data, name, usage);
    totals.tokens += modelTokens(usage);
    totals.requests += usage.requests;
    if (cost !== undefined) totals.cost = (totals.cost ?? 0) + cost;
  }
  return totals;
}

/**
 * Builds a new object at each step, so the records passed in stay unchanged. The total goes
 * through `modelTokens` rather than being read directly, so usage with a stored total of 0 still
 * counts.
 */
function sumByModel(records: readonly SessionUsageRecord[]): Map<string, ModelUsage> {
  const sums = new Map<string, ModelUsage>();
  for (const [name, usage] of records.flatMap(({ models }) => Object.entries(models))) {
    const before = sums.get(name);
    const plus = (field: keyof ModelUsage) => (before?.[field] ?? 0) + usage[field];
    sums.set(name, {
      requests: plus('requests'),
      inputTokens: plus('inputTokens'),
      outputTokens: plus('outputTokens'),
      thoughtsTokens: plus('thoughtsTokens'),
      cachedTokens: plus('cachedTokens'),
      totalTokens: (before?.totalTokens ?? 0) + modelTokens(usage),
      totalLatencyMs: plus('totalLatencyMs'),
    });
  }
  return sums;
}

/**
 * Undefined where no usable price is found for the name, and also where there are no tokens.
 */
function getCost(
  { modelProviders }: StatsData,
  name: string,
  { inputTokens, outputTokens }: ModelUsage,
): number | undefined {
  return calculateCost(inputTokens, outputTokens, findPricing(modelProviders, name));
}

/** Nothing where there was nothing before. */
function describeChange(value: number, before: number | undefined): string {
  // An earlier 0 is treated like a missing value, since there is nothing to divide by.
  if (!before) return '';
  const percent = Math.round((value / before - 1) * 100);
  // A negative number brings its own sign: 150 after 100 gives ` (+50%)`, 80 after 100 gives `
  // (-20%)`.
  return ` (${percent >= 0 ? '+' : ''}${percent}%)`;
}
