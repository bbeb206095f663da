/** What a group of running calls shows when not all of it fits. */

import { ToolDisplayNames } from '@tarn-code/core/tools/base/toolNames';
import { ellipsizeMiddle } from '../../../text/ellipsis.ts';
import { stringWidth } from '../../../text/textWidth.ts';
import { type ToolCallDisplay, USER_SHELL_NAME } from '../../history/historyItem.ts';
import { isQuietGroup } from '../toolGroups/toolGroupStatus.ts';

export interface GroupPlan {
  shown: ReadonlyArray<{ tool: ToolCallDisplay; resultHeight: number }>;
  hiddenCount: number;
}

/** Of a result: enough to see what happened, the rest is the model's. */
const FINAL_RESULT_ROWS = 10;
/** What has become of his files the user follows. */
const CHANGE_ROWS = 20;
/** What the user has run himself he wants to read. */
const OWN_COMMAND_ROWS = 300;

/** Shares the rows that a group may take. What is under way, and its output, comes first. */
export function planGroup(
  tools: readonly ToolCallDisplay[],
  height: number | undefined,
  width: number,
): GroupPlan {
  if (height === undefined) {
    return {
      shown: tools.map(tool => ({
        tool,
        resultHeight: tool.name === USER_SHELL_NAME ? OWN_COMMAND_ROWS : getMostRows(tool),
      })),
      hiddenCount: 0,
    };
  }
  const needs = tools.map(tool => (hasVisibleResult(tool) ? countResultRows(tool, width) : 0));
  const current = findCurrentCall(tools);
  const reserved = Math.min(needs[current] ?? 0, Math.floor(height / 2));
  const fits = tools.length + reserved <= height;
  // One row for the calls that are not shown.
  const count = fits ? tools.length : Math.max(1, height - 1 - reserved);
  const start = Math.max(0, Math.min(current, tools.length - count));
  const shown = tools.slice(start, start + count);
  const room = height - shown.length - (fits ? 0 : 1);
  const heights = shareRows(needs.slice(start, start + count), room);
  return {
    shown: shown.map((tool, index) => ({ tool, resultHeight: heights[index] ?? 0 })),
    hiddenCount: tools.length - shown.length,
  };
}

function getMostRows({ resultDisplay }: ToolCallDisplay): number {
  const isText = typeof resultDisplay !== 'object' || 'ansiOutput' in resultDisplay;
  return isText ? FINAL_RESULT_ROWS : CHANGE_ROWS;
}

/** The first that has not ended; after that, the newest. */
function findCurrentCall(tools: readonly ToolCallDisplay[]): number {
  const running = tools.findIndex(({ status }) => status === 'Executing');
  if (running >= 0) return running;
  const open = tools.findIndex(({ status }) => status === 'Confirming' || status === 'Pending');
  return open >= 0 ? open : tools.length - 1;
}

/**
 * Who needs little gets it, so that nobody else has to become smaller than necessary. Where
 * it is not enough for all, the first one has it.
 */
function shareRows(needs: readonly number[], room: number): number[] {
  const heights = needs.map(() => 0);
  const open = needs.flatMap((need, index) => (need > 0 ? [index] : []));
  open.sort((a, b) => (needs[a] ?? 0) - (needs[b] ?? 0) || b - a);
  let left = Math.max(0, room);
  for (const [position, index] of open.entries()) {
    const need = needs[index] ?? 0;
    const share = Math.floor(left / (open.length - position));
    // A result that is cut takes two rows at least: one says so.
    const granted = need <= share ? need : share < 2 ? 0 : share;
    heights[index] = granted;
    left -= granted;
  }
  return heights;
}

/**
 * The box below shows what a waiting call is about. What the model has only looked at needs no more
 * than its name, beside other calls as well as alone.
 */
export function hasVisibleResult(tool: ToolCallDisplay): boolean {
  const { resultDisplay, status } = tool;
  return (
    resultDisplay !== undefined &&
    status !== 'Confirming' &&
    !getFinishedAgent(tool) &&
    !(typeof resultDisplay === 'string' && isQuietGroup([tool]))
  );
}

/**
 * Of an error the first line says the reason; what follows, such as lines of a file, helps the model.
 * The output of a command has its reason at the end.
 */
export function shortenError(tool: ToolCallDisplay, maxLength: number): ToolCallDisplay {
  const { name, status, resultDisplay } = tool;
  if (status !== 'Error' || typeof resultDisplay !== 'string') return tool;
  if (name === ToolDisplayNames.SHELL || name === USER_SHELL_NAME) return tool;
  const [reason = ''] = resultDisplay.trimStart().split('\n', 1);
  // "… was not found in a.js. The lines most like it are 12-15:" announces what is left out.
  const said = reason.replace(/(?<=\.) [^.]*:$/, '').replace(/:$/, '');
  return { ...tool, resultDisplay: ellipsizeMiddle(said, maxLength) };
}

/** One row is enough for an agent that has done its work. */
export function getFinishedAgent({ resultDisplay: display }: ToolCallDisplay) {
  const isAgent = typeof display === 'object' && 'type' in display;
  return isAgent && display.type === 'task_execution' && display['status'] === 'completed'
    ? display
    : undefined;
}

/** Never too few: one row too many only stays empty. */
function countResultRows({ resultDisplay: display }: ToolCallDisplay, width: number): number {
  const columns = Math.max(1, width);
  if (typeof display === 'string') {
    // Longer ones take all the rows that there can be, and this runs for every frame.
    const end = display.trimEnd().slice(-FINAL_RESULT_ROWS * columns);
    const rows = end.split('\n').reduce((sum, line) => {
      const cells = stringWidth(line);
      // Wrapping between words can take a row more than the cells alone.
      return sum + (cells <= columns ? 1 : Math.ceil(cells / columns) + 1);
    }, 0);
    return Math.min(FINAL_RESULT_ROWS, rows);
  }
  if (typeof display === 'object' && 'ansiOutput' in display && Array.isArray(display.ansiOutput)) {
    return Math.min(FINAL_RESULT_ROWS, display.ansiOutput.length);
  }
  if (typeof display === 'object' && 'type' in display && display.type === 'task_execution')
    return 1;
  return CHANGE_ROWS;
}
