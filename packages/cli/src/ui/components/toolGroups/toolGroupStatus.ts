import { describeBehindName } from '@tarn-code/core/tools/base/describeBehindName';
import { ToolDisplayNames } from '@tarn-code/core/tools/base/toolNames';
import { formatDuration } from '@tarn-code/core/utils/text/formatters';
import { t } from '../../../i18n/translate.ts';
import { getCachedStringWidth } from '../../../text/textWidth.ts';
import { joinVisibleLines } from '../../../text/visibleText.ts';
import type { ToolCallDisplay, ToolDisplayStatus } from '../../history/historyItem.ts';
import { wrapText } from '../../markdown/wrapText.ts';

/** What a group as a whole is doing, or what has become of it. */
export function getOverallStatus(calls: readonly ToolCallDisplay[]): ToolDisplayStatus {
  return PRECEDENCE.find(status => calls.some(call => call.status === status)) ?? 'Success';
}

const PRECEDENCE: readonly ToolDisplayStatus[] = [
  'Confirming',
  'Executing',
  'Error',
  'Canceled',
  'Pending',
];

/** Between the elapsed time and what stands before it. */
export const ELAPSED_TIME_MARGIN = 1;

/** The cells to keep free, so that a line does not jump with each second. */
export function getElapsedTimeReservedWidth(
  call: ToolCallDisplay | undefined,
  overallStatus: ToolDisplayStatus,
): number {
  if (overallStatus !== 'Executing') return 0;
  const timeoutMs = call && readShellTimeout(call);
  const timeout = timeoutMs && formatDuration(timeoutMs, { hideTrailingZeros: true });
  const label = timeout ? formatElapsed(timeout, timeout) : RUNNING_PLACEHOLDER;
  return ELAPSED_TIME_MARGIN + getCachedStringWidth(label);
}

const RUNNING_PLACEHOLDER = '0m 00s';

export function formatElapsed(elapsed: string, timeout: string): string {
  return `(${elapsed} · timeout ${timeout})`;
}

/** What the model has given a command at most, in milliseconds. */
export function readShellTimeout({ name, args }: ToolCallDisplay): number | undefined {
  const timeout = name === ToolDisplayNames.SHELL ? args?.['timeout'] : undefined;
  return typeof timeout === 'number' && timeout > 0 ? timeout : undefined;
}

/** A description for one line. Raw arguments in JSON say nothing to people. */
export function safeDescription(description: string | undefined): string | undefined {
  if (!description) return undefined;
  const text = description
    .replace(ESCAPE_SEQUENCES, '')
    .replace(/[\x00-\x1f\x7f]/g, ' ')
    .trim();
  return text === '' || isJsonStructure(text) ? undefined : text;
}

const ESCAPE_SEQUENCES =
  /\x1b(?:\][^\x07\x1b]*(?:\x07|\x1b\\)|[()][A-Z0-9]|\[[\d;]*[A-Za-z]|[\s\S])/g;

function isJsonStructure(text: string): boolean {
  if (!/^[{[]/.test(text)) return false;
  try {
    JSON.parse(text);
    return true;
  } catch {
    return false;
  }
}

/** Names the call that a summary like "Read 3 files" does not tell from the others. */
export function getActiveToolHint(calls: readonly ToolCallDisplay[]): string | undefined {
  if (calls.length < 2) return undefined;
  const active = findActiveCall(calls);
  if (!active) return undefined;
  const category = getCategory(active);
  const related = calls.filter(call => getCategory(call) === category);
  if (related.length < 2 || showsDescriptions(category, related)) return undefined;
  return safeDescription(joinVisibleLines(active.description));
}

function findActiveCall(calls: readonly ToolCallDisplay[]): ToolCallDisplay | undefined {
  const status = ACTIVE_STATUSES.find(it => calls.some(call => call.status === it));
  return calls.findLast(call => call.status === status);
}

const ACTIVE_STATUSES: readonly ToolDisplayStatus[] = ['Confirming', 'Executing', 'Pending'];

/** Looking around needs no more than a line: what came of it, the model tells. */
export function isQuietGroup(calls: readonly ToolCallDisplay[]): boolean {
  return (
    calls.length > 0 &&
    calls.every(
      call => QUIET_CATEGORIES.includes(getCategory(call)) && QUIET_STATUSES.includes(call.status),
    )
  );
}

const QUIET_CATEGORIES: readonly string[] = ['Read', 'List', 'Search'];
const QUIET_STATUSES: readonly ToolDisplayStatus[] = ['Success', 'Executing', 'Pending'];

/** How many rows a group takes that is shown as one summary. */
export function estimateCompactToolGroupHeight(
  calls: readonly ToolCallDisplay[],
  contentWidth: number,
): number {
  if (calls.length === 0) return 0;
  const status = getOverallStatus(calls);
  const isActive = ACTIVE_STATUSES.includes(status);
  const summary = summarizeToolGroup(calls) + (isActive ? '…' : '');
  const reserved = getElapsedTimeReservedWidth(findActiveCall(calls), status);
  const width = Math.max(1, contentWidth - STATUS_WIDTH - reserved);
  const hintHeight = getActiveToolHint(calls) ? 1 : 0;
  return Math.max(1, wrapText(summary, width, { hard: true }).length) + hintHeight;
}

/** The sign before the summary, and a blank. */
const STATUS_WIDTH = 2;

/** "Read 3 files, Bash npm test" */
export function summarizeToolGroup(calls: readonly ToolCallDisplay[]): string {
  const categories = new Set(calls.map(getCategory));
  return [...categories]
    .map(category => {
      const group = calls.filter(call => getCategory(call) === category);
      const counted = CATEGORIES[category]?.summary;
      if (counted && !showsDescriptions(category, group)) {
        return counted(String(group.length));
      }
      const descriptions = group.map(describeBriefly).filter(Boolean);
      return [category, descriptions.join(', ')].join(' ').trim();
    })
    .join(', ');
}

function describeBriefly({ name, description }: ToolCallDisplay): string | undefined {
  return safeDescription(describeBehindName(name, joinVisibleLines(description)));
}

/** Tools that do the same kind of thing are counted together; others by their name. */
function getCategory({ name }: ToolCallDisplay): string {
  const found = Object.entries(CATEGORIES).find(([, { tools }]) => tools.includes(name));
  return found?.[0] ?? name;
}

const { READ_FILE, LIST_DIRECTORY, GREP_SEARCH, GLOB, EDIT, WRITE_FILE, NOTEBOOK_EDIT, SHELL } =
  ToolDisplayNames;

const CATEGORIES: Readonly<
  Record<string, { tools: readonly string[]; summary: (count: string) => string }>
> = {
  Read: {
    // The other is what a prompt mentions, as below.
    tools: [READ_FILE, 'Read File'],
    summary: count => t('Read {{count}} files', { count }),
  },
  List: {
    tools: [LIST_DIRECTORY, 'Read Directory'],
    summary: count => t('Listed {{count}} folders', { count }),
  },
  Search: {
    tools: [GREP_SEARCH, GLOB],
    summary: count => t('Searched {{count}} times', { count }),
  },
  Edit: {
    tools: [EDIT, WRITE_FILE, NOTEBOOK_EDIT],
    summary: count => t('Edited {{count}} files', { count }),
  },
  Run: { tools: [SHELL], summary: count => t('Ran {{count}} commands', { count }) },
};

/** One or two short descriptions say more than a number. */
function showsDescriptions(category: string, calls: readonly ToolCallDisplay[]): boolean {
  if (calls.length === 1 || !CATEGORIES[category]) return calls.length === 1;
  const length = calls.reduce((sum, { description }) => sum + description.length, 0);
  return calls.length <= 2 && length <= SHORT_DESCRIPTIONS;
}

const SHORT_DESCRIPTIONS = 60;
