/*
 * Turns the raw status line setting into a checked config and makes the texts of the preset items
 * from session data. getStatusLineConfig accepts a command or a preset, and the one table of items
 * decides which ids are known and in which order they stand. showPresetItems first derives names
 * and percentages with buildStatusLinePresetData, then lets each chosen item give its text or stay
 * away.
 */
import type { SessionMetrics } from '@tarn-code/core/telemetry/usage/sessionMetrics';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { shortenPath, tildeifyPath } from '@tarn-code/core/utils/paths/paths';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import { formatTokenCount } from '../../../text/tokenCount.ts';

export type StatusLineConfig =
  | {
      type: 'command';
      command: string;
      /**
       * Absent or at least 1; getStatusLineConfig drops anything smaller or not finite.
       */
      refreshInterval?: number;
      respectUserColors?: boolean;
      hideContextIndicator?: boolean;
    }
  | {
      type: 'preset';
      useThemeColors: boolean;
      /**
       * Known ids in the order of the table, without duplicates.
       */
      items: readonly string[];
      hideContextIndicator?: boolean;
    };

export interface StatusLineData {
  sessionId: string;
  version: string;
  modelDisplayName: string;
  reasoning?: string | undefined;
  currentDir: string;
  branch?: string | undefined;
  pullRequestNumber?: number | undefined;
  contextWindowSize: number;
  /**
   * Divided by contextWindowSize for the percentages, and may be the larger of the two.
   */
  currentUsage: number;
  totalInputTokens: number;
  totalOutputTokens: number;
  totalLinesAdded: number;
  totalLinesRemoved: number;
  streamingState: string;
}

/** With what follows from the rest. */
export interface StatusLinePresetData extends StatusLineData {
  projectName: string | undefined;
  usedPercentage: number;
  remainingPercentage: number;
}

/**
 * The project name is the last part of the path that is not empty, with either kind of slash:
 * `/home/a/` gives `a`, and `/` gives undefined.
 */
export function buildStatusLinePresetData(data: StatusLineData): StatusLinePresetData {
  // The rest is taken from the rounded value, so that both add up to 100: 33.3 used leaves 66.7.
  // It is rounded again because the subtraction can leave floating-point remains.
  const usedPercentage = getUsedPercentage(data);
  return {
    ...data,
    version: data.version || UNKNOWN,
    modelDisplayName: data.modelDisplayName || UNKNOWN,
    projectName: data.currentDir.split(/[\\/]/).findLast(Boolean),
    usedPercentage,
    remainingPercentage: round(100 - usedPercentage),
  };
}

/**
 * Also serves as a marker: the model item stays away when the name equals it, while the version
 * item shows it.
 */
const UNKNOWN = 'unknown';

interface PresetItem {
  id: string;
  label: string;
  /**
   * Undefined or an empty text leaves the item out of the row.
   */
  show: (data: StatusLinePresetData) => string | undefined;
}

/** In the order in which they stand. */
export const STATUS_LINE_PRESET_ITEMS: readonly PresetItem[] = [
  {
    id: 'folder',
    label: 'Folder',
    // As a whole, that of a worktree would take the room of everything else in the row.
    show: data => shortenPath(tildeifyPath(data.currentDir), FOLDER_COLUMNS),
  },
  {
    id: 'project',
    label: 'Project',
    show: data => data.projectName,
  },
  { id: 'branch', label: 'Branch', show: data => data.branch },
  {
    id: 'pull-request',
    label: 'Pull request',
    show: ({ pullRequestNumber: number }) => (number === undefined ? undefined : `#${number}`),
  },
  {
    id: 'model',
    label: 'Model',
    show: ({ modelDisplayName: name }) => (name === UNKNOWN ? undefined : name),
  },
  { id: 'reasoning', label: 'Reasoning', show: data => data.reasoning },
  {
    id: 'context-used',
    label: 'Context used',
    show: data => `${data.usedPercentage}% used`,
  },
  {
    id: 'context-left',
    label: 'Context left',
    show: data => `${data.remainingPercentage}% left`,
  },
  {
    id: 'context-window',
    label: 'Context window',
    show: ({ contextWindowSize: size }) => (size > 0 ? formatTokenCount(size) : undefined),
  },
  {
    id: 'tokens-in',
    label: 'Tokens in',
    show: data => `${formatTokenCount(data.totalInputTokens)} in`,
  },
  {
    id: 'tokens-out',
    label: 'Tokens out',
    show: data => `${formatTokenCount(data.totalOutputTokens)} out`,
  },
  {
    id: 'lines',
    label: 'Changed lines',
    show: ({ totalLinesAdded: added, totalLinesRemoved: removed }) =>
      added + removed > 0 ? `+${added} -${removed}` : undefined,
  },
  { id: 'session', label: 'Session', show: data => data.sessionId.slice(0, 8) },
  { id: 'version', label: 'Version', show: data => data.version },
  { id: 'state', label: 'State', show: data => data.streamingState },
];

/**
 * May stand below the table that uses it because `show` is called only after the module has
 * loaded. Read while the table is being built, it would throw.
 */
const FOLDER_COLUMNS = 30;
const DEFAULT_ITEMS: readonly string[] = ['folder', 'branch', 'model'];
/**
 * A preset with one of these already tells of the context, so the separate indicator is hidden by
 * default.
 */
const CONTEXT_PRESET_ITEM_IDS: ReadonlySet<string> = new Set(['context-used', 'context-left']);

/** Nothing for a setting that is no status line, or says that there is none. */
export function getStatusLineConfig(setting: unknown): StatusLineConfig | undefined {
  // Null turns the status line off, while a missing setting brings the default preset, so the two
  // need separate checks.
  if (setting === null) return undefined;
  if (setting === undefined) return { type: 'preset', useThemeColors: true, items: DEFAULT_ITEMS };
  if (!isRecord(setting)) return undefined;
  const { type, command, refreshInterval, respectUserColors, hideContextIndicator } = setting;
  // A missing value stays missing and does not become false, because resolveHideContextIndicator
  // treats the two differently.
  const common = typeof hideContextIndicator === 'boolean' ? { hideContextIndicator } : {};
  if (type === 'command' && typeof command === 'string' && command.trim()) {
    // Number.isFinite converts nothing, so the text '5' is refused just like 0.5. The command is
    // then kept without an interval.
    const isInterval = Number.isFinite(refreshInterval) && Number(refreshInterval) >= 1;
    return {
      type,
      command,
      ...common,
      ...(isInterval && { refreshInterval: Number(refreshInterval) }),
      ...(typeof respectUserColors === 'boolean' && { respectUserColors }),
    };
  }
  // A command whose text is missing or blank ends here too.
  if (type !== 'preset') return undefined;
  const { useThemeColors, items } = setting;
  return {
    type,
    ...common,
    useThemeColors: typeof useThemeColors === 'boolean' ? useThemeColors : true,
    items: Array.isArray(items) ? orderStatusLinePresetItems(items) : DEFAULT_ITEMS,
  };
}

/** Without those that nobody knows. */
export function orderStatusLinePresetItems(ids: readonly unknown[]): string[] {
  // Going through the table and not through `ids` sorts, removes duplicates and drops unknown ids
  // at once: ['model', 'nonsense', 'folder'] becomes ['folder', 'model']. An empty list stays
  // empty and does not bring back the defaults.
  return STATUS_LINE_PRESET_ITEMS.map(({ id }) => id).filter(id => ids.includes(id));
}

/**
 * An explicit setting wins, even over the limit. Without one, a context over the limit keeps the
 * indicator visible, and only below it can a preset with a context item hide it.
 */
export function resolveHideContextIndicator(
  config: StatusLineConfig | undefined,
  isContextOverLimit = false,
): boolean {
  if (config?.hideContextIndicator !== undefined) return config.hideContextIndicator;
  if (isContextOverLimit) return false;
  return config?.type === 'preset' && config.items.some(id => CONTEXT_PRESET_ITEM_IDS.has(id));
}

/**
 * The row follows the table, not the order of `items`. An item without text, or with none left
 * after cleaning, disappears because flatMap turns its empty array into nothing.
 */
export function showPresetItems(items: readonly string[], known: StatusLineData): string[] {
  const data = buildStatusLinePresetData(known);
  return STATUS_LINE_PRESET_ITEMS.filter(({ id }) => items.includes(id)).flatMap(
    // Folders and branches may have been named by a stranger.
    ({ show }) => sanitizeLine(show(data) ?? '') || [],
  );
}

export function getUsedPercentage({
  contextWindowSize,
  currentUsage,
}: Pick<StatusLineData, 'contextWindowSize' | 'currentUsage'>): number {
  if (contextWindowSize <= 0) return 0;
  // Rounded first and clamped after: 5 of 4 gives 125 and ends at 100, and a negative usage ends
  // at 0.
  return Math.min(100, Math.max(0, round((currentUsage / contextWindowSize) * 100)));
}

function round(percentage: number): number {
  // Keeps one decimal: 33.333 becomes 333.33, then 333, then 33.3.
  return Math.round(percentage * 10) / 10;
}

/**
 * Adds up all models of the session; with no models both sums are 0. Cached and thought tokens are
 * not added on their own.
 */
export function aggregateModelTokens({ models }: Pick<SessionMetrics, 'models'>): {
  totalInputTokens: number;
  totalOutputTokens: number;
} {
  const tokens = Object.values(models).map(model => model.tokens);
  return {
    totalInputTokens: tokens.reduce((sum, { prompt }) => sum + prompt, 0),
    totalOutputTokens: tokens.reduce((sum, { candidates }) => sum + candidates, 0),
  };
}
