/** Why a process is large, as text: what runs out, what grows, and what the conversation keeps. */
import { readFile } from 'node:fs/promises';
import type { Content } from '@tarn-code/core/engine/content/contentTypes';
import type {
  HeapSpace,
  InternalCount,
  MemoryDiagnostics,
  MemorySample,
} from '@tarn-code/core/runtime/memoryPressure/memoryDiagnostics';
import { collectProcessTreeMemoryUsage } from '@tarn-code/core/runtime/memoryPressure/memoryProbes';
import { formatDuration, formatMemoryUsage } from '@tarn-code/core/utils/text/formatters';
import { t } from '../i18n/translate.ts';
import { formatInteger } from '../text/numbers.ts';

/**
 * Sizes are string lengths in characters, not bytes of memory. With no results all counts are 0.
 */
export interface ToolResultRetention {
  resultCount: number;
  retainedChars: number;
  largestChars: number;
  /** Above the budget for the output of a tool. */
  oversizedCount: number;
  oversizedInUiCount: number;
  oversizedInCompressionInput: boolean;
}

/** The history that the model reads, and whether an entry of the screen still holds a whole text. */
export function measureToolResults(
  history: readonly Content[],
  budgetChars: number,
  isOnScreen: (callId: string, chars: number) => boolean,
): ToolResultRetention {
  // Flattens entries to parts and parts to tool results. An entry without parts and a part without
  // a tool result turn into empty lists and so vanish.
  const results = history
    .flatMap(({ parts = [] }) => parts)
    .flatMap(({ functionResponse }) => functionResponse ?? [])
    .map(({ id = '', response }) => {
      // A plain text output is measured by itself, anything else as the JSON of the whole
      // response: `{output: 'abc'}` counts 3, `{error: 'x'}` counts 13.
      const output = response['output'];
      return { id, chars: (typeof output === 'string' ? output : JSON.stringify(response)).length };
    });
  // A result of exactly the budget is not oversized.
  const oversized = results.filter(({ chars }) => chars > budgetChars);
  return {
    resultCount: results.length,
    retainedChars: results.reduce((sum, { chars }) => sum + chars, 0),
    largestChars: results.reduce((most, { chars }) => Math.max(most, chars), 0),
    oversizedCount: oversized.length,
    oversizedInUiCount: oversized.filter(({ id, chars }) => isOnScreen(id, chars)).length,
    // A summary is made of the very history that the model reads.
    oversizedInCompressionInput: oversized.length > 0,
  };
}

export function formatProcessMemory({
  process: info,
  memory,
  heapStatistics,
  activeHandles,
  activeRequests,
}: MemoryDiagnostics): string {
  // Follows the used heap on the same line: a slash and the limit, or a note in brackets when the
  // heap statistics are missing.
  const limit = heapStatistics
    ? ` / ${formatBytes(heapStatistics.heapSizeLimit)}`
    : ` (${t('unavailable')})`;
  return [
    t('Process memory'),
    `  PID: ${info.pid}, Node.js ${info.runtimeVersion}, ${info.platform} ${info.arch}, ${formatDuration(info.uptimeSeconds * 1000)}`,
    `  RSS: ${formatBytes(memory.rss)}`,
    `  ${t('Heap used')}: ${formatBytes(memory.heapUsed)}${limit}`,
    `  ${t('External')}: ${formatBytes(memory.external)}`,
    `  ${t('Array buffers')}: ${formatBytes(memory.arrayBuffers)}`,
    `  ${t('Active handles')}: ${formatInternal(activeHandles)}`,
    `  ${t('Active requests')}: ${formatInternal(activeRequests)}`,
  ].join('\n');
}

/**
 * The flag outranks the count, so a number that could not be determined is never shown as if it
 * had been measured.
 */
function formatInternal({ count, unavailable }: InternalCount): string {
  return unavailable ? t('unavailable') : String(count);
}

export function formatMemoryPressureSamples(samples: readonly MemorySample[]): string {
  const first = samples[0];
  const last = samples.at(-1);
  // Compares only the last sample with the first, so a peak between them shows in the lines below
  // but not here. Fewer than two samples give undefined, which formatBytes turns into a dash,
  // because a 0 would claim that nothing had grown.
  const delta = (field: 'rss' | 'heapUsed') =>
    samples.length > 1 && first && last ? last[field] - first[field] : undefined;
  return [
    t('Memory pressure samples'),
    `  ${t('Sample count')}: ${samples.length}`,
    `  ${t('RSS delta')}: ${formatBytes(delta('rss'))}`,
    `  ${t('Heap used delta')}: ${formatBytes(delta('heapUsed'))}`,
    ...samples.map(({ index, timestamp, ...usage }) => {
      const figures = [
        `RSS ${formatBytes(usage.rss)}`,
        `${t('heap used')} ${formatBytes(usage.heapUsed)}`,
        `${t('external')} ${formatBytes(usage.external)}`,
        `${t('array buffers')} ${formatBytes(usage.arrayBuffers)}`,
      ];
      return `  #${index} ${timestamp}: ${figures.join(', ')}`;
    }),
  ].join('\n');
}

/** Nothing when there are none; otherwise those that hold the most. */
export function formatHeapSpaces(spaces: readonly HeapSpace[]): string | undefined {
  // Undefined rather than an empty text lets the caller tell that there is nothing to list.
  if (spaces.length === 0) return undefined;
  // toSorted works on a copy, so the order of the caller's list stays as it was.
  const largest = spaces.toSorted((a, b) => b.used - a.used).slice(0, SHOWN_SPACES);
  // Six spaces leave 2 hidden, which get a closing line of their own. With four or fewer that line
  // is dropped.
  const hidden = spaces.length - largest.length;
  return [
    ...largest.map(({ name, used, size }) => {
      const sizes = { used: formatMemoryUsage(used), size: formatMemoryUsage(size) };
      return `  - ${name}: ${t('used {{used}} / size {{size}}', sizes)}`;
    }),
    ...(hidden > 0 ? [`  - … ${t('{{count}} more', { count: String(hidden) })}`] : []),
  ].join('\n');
}

const SHOWN_SPACES = 4;

/** What the operating system says of the resident set, from its summary of the memory map. */
export function formatSmapsRollup(text: string | undefined): string {
  // An empty text is treated like one that could not be read.
  if (!text) return t('unavailable');
  // The lines are collapsed before the search, so indentation doesn't hide the entry: ` Rss:
  // 12   kB` becomes `Rss: 12 kB` and is returned in that form.
  const lines = text.split('\n').map(collapse);
  const resident = lines.find(line => line.startsWith('Rss:'));
  // Without such a line, the start of the text is shown to help find out what came instead.
  // Cutting it to 80 characters and collapsing it keeps the report to one short line.
  return resident ?? `${t('parse error')}: ${collapse(text.slice(0, 80))}`;
}

/**
 * Line feeds count as white space too, so a text of several lines becomes a single one.
 */
function collapse(text: string): string {
  return text.trim().replace(/\s+/g, ' ');
}

/**
 * Linux offers this file. Where it is missing or can't be read, the promise still resolves, to
 * undefined, and formatSmapsRollup says `unavailable`.
 */
export function readSmapsRollup(): Promise<string | undefined> {
  return readFile('/proc/self/smaps_rollup', 'utf8').catch(() => undefined);
}

/** With everything that was started from here; nothing where that can't be told. */
export async function formatProcessTree(): Promise<string | undefined> {
  try {
    // The figures come from outside this process and may fail to arrive. Any error ends in
    // undefined, so the rest of a report doesn't depend on them.
    const { processCount, treeRSS } = await collectProcessTreeMemoryUsage();
    return t('With {{count}} processes in all: {{rss}}', {
      count: String(processCount),
      rss: formatBytes(treeRSS),
    });
  } catch {
    return undefined;
  }
}

/**
 * The closing hint appears only if at least one result is above the budget, since otherwise there
 * is nothing that it could refer to.
 */
export function formatToolResultRetention(retention: ToolResultRetention): string {
  const chars = (count: number) => t('{{count}} chars', { count: formatInteger(count) });
  return [
    t('Tool result retention'),
    `  ${t('Tool results in history')}: ${retention.resultCount}`,
    `  ${t('Total retained')}: ${chars(retention.retainedChars)}`,
    `  ${t('Largest result')}: ${chars(retention.largestChars)}`,
    `  ${t('Oversized results (above tool budget)')}: ${retention.oversizedCount}`,
    `  ${t('Oversized also rendered in UI history')}: ${t('{{count}} item(s)', {
      count: String(retention.oversizedInUiCount),
    })}`,
    `  ${t('Oversized also in compression input')}: ${
      retention.oversizedInCompressionInput
        ? t('yes (shared by reference, no extra copy)')
        : t('no')
    }`,
    ...(retention.oversizedCount > 0
      ? [
          `  ${t(
            'Hint: oversized tool results stay in context and tax every later turn; /compress can reclaim space.',
          )}`,
        ]
      : []),
  ].join('\n');
}

/** Also of a difference, which may be negative, and of one that nobody knows. */
export function formatBytes(bytes: number | undefined): string {
  // Only undefined gives the dash; 0 is a known amount and is formatted as one.
  if (bytes === undefined) return '—';
  // The sign is taken off before formatting and put back in front, so the formatter gets positive
  // amounts only: -2048 becomes `-2.0 KB`.
  return bytes < 0 ? `-${formatMemoryUsage(-bytes)}` : formatMemoryUsage(bytes);
}
