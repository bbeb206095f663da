/** All of what the conversation shows only in part: results of tools, changes of files, thoughts. */
import { isFileDiffDisplay, type ToolResultDisplay } from '@tarn-code/core/tools/base/toolTypes';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { t } from '../../../i18n/translate.ts';
import { joinVisibleLines } from '../../../text/visibleText.ts';
import { type DrawnRow, drawDiff } from '../../components/messages/drawDiff.ts';
import type { HistoryItemContent } from '../../history/historyItem.ts';
import { drawText } from '../parts/drawText.ts';

/**
 * `draw` keeps the content and takes the width later, so a detail is collected once and can be
 * drawn again when the terminal changes its size.
 */
export interface Detail {
  title: string;
  draw: (width: number) => DrawnRow[];
}

/** In the order of the screen. */
export function collectDetails(items: readonly HistoryItemContent[]): Detail[] {
  // An item may give no detail, one, or, for a group of tools, one for each tool that has
  // something to show.
  return items.flatMap((item): Detail[] => {
    if (item.type === 'vururi_thought' || item.type === 'vururi_thought_content') {
      const { text } = item;
      // A thought of nothing but white space is left out, as it would open an empty page.
      return text.trim() ? [{ title: t('Thought'), draw: width => drawText(text, width) }] : [];
    }
    if (item.type !== 'tool_group') return [];
    return item.tools.flatMap(({ name, description, resultDisplay }) => {
      const draw = resultDisplay && findPainter(resultDisplay);
      return draw ? [{ title: joinVisibleLines(`${t(name)} ${description}`), draw }] : [];
    });
  });
}

/**
 * Undefined means that there is nothing to show, and `collectDetails` then skips the tool. The
 * checks run from plain text through the known kinds to whatever carries `ansiOutput`.
 */
function findPainter(display: ToolResultDisplay): Detail['draw'] | undefined {
  if (typeof display === 'string') {
    return display.trim() ? width => drawText(display, width) : undefined;
  }
  if (isFileDiffDisplay(display)) {
    return width => drawDiff(display.fileDiff, display.fileName, width);
  }
  if (display.type === 'task_execution') {
    // Put together once, here, so that a new width only lays it out again.
    const text = describeAgentRun(display);
    return width => drawText(text, width);
  }
  const lines = 'ansiOutput' in display ? display.ansiOutput : undefined;
  if (!Array.isArray(lines)) return undefined;
  // A line that is not an array becomes an empty one, which keeps the number of lines. The tokens
  // of a line are joined without a gap: `ab` and `c` give `abc`.
  const text = lines.map(line => (Array.isArray(line) ? line.map(readToken).join('') : ''));
  return width => drawText(text.join('\n'), width);
}

/**
 * Takes the text alone, without colours or other styles, and an empty string for a token of
 * another shape.
 */
function readToken(token: unknown): string {
  return isRecord(token) && typeof token['text'] === 'string' ? token['text'] : '';
}

/** What the agent was told, what it did and what it has said last. */
function describeAgentRun(display: Readonly<Record<string, unknown>>): string {
  // The fields are read as unknown values, so a missing or odd `steps` counts as no steps.
  const steps = Array.isArray(display['steps']) ? display['steps'].filter(isRecord) : [];
  const lines = steps.map(({ name, description }) => `- ${name} ${description}`);
  // Parts that are blank or not strings drop out, so no stray blank lines are left between the
  // others.
  return [display['taskPrompt'], lines.join('\n'), display['text'], display['summaryText']]
    .filter(part => typeof part === 'string' && part.trim())
    .join('\n\n');
}
