/** All of what the conversation shows only in part: results of tools, changes of files, thoughts. */
import { isFileDiffDisplay, type ToolResultDisplay } from '@tarn-code/core/tools/base/toolTypes';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { sanitizeTerminalText } from '@tarn-code/core/utils/text/sanitizeText';
import { t } from '../../../i18n/translate.ts';
import { expandTabs } from '../../../text/textWidth.ts';
import { makeVisibleLine } from '../../../text/visibleText.ts';
import { type DrawnRow, drawDiff } from '../../components/messages/drawDiff.ts';
import type { HistoryItemContent } from '../../history/historyItem.ts';
import { wrapText } from '../../markdown/wrapText.ts';

export interface Detail {
  title: string;
  draw: (width: number) => DrawnRow[];
}

/** In the order of the screen. */
export function collectDetails(items: readonly HistoryItemContent[]): Detail[] {
  return items.flatMap((item): Detail[] => {
    if (item.type === 'vururi_thought' || item.type === 'vururi_thought_content') {
      const { text } = item;
      return text.trim() ? [{ title: t('Thought'), draw: width => drawText(text, width) }] : [];
    }
    if (item.type !== 'tool_group') return [];
    return item.tools.flatMap(({ name, description, resultDisplay }) => {
      const draw = resultDisplay && findPainter(resultDisplay);
      return draw ? [{ title: makeVisibleLine(`${t(name)} ${description}`), draw }] : [];
    });
  });
}

function findPainter(display: ToolResultDisplay): Detail['draw'] | undefined {
  if (typeof display === 'string') {
    return display.trim() ? width => drawText(display, width) : undefined;
  }
  if (isFileDiffDisplay(display)) {
    return width => drawDiff(display.fileDiff, display.fileName, width);
  }
  const lines = 'ansiOutput' in display ? display.ansiOutput : undefined;
  if (!Array.isArray(lines)) return undefined;
  const text = lines.map(line => (Array.isArray(line) ? line.map(readToken).join('') : ''));
  return width => drawText(text.join('\n'), width);
}

function readToken(token: unknown): string {
  return isRecord(token) && typeof token['text'] === 'string' ? token['text'] : '';
}

function drawText(text: string, width: number): DrawnRow[] {
  const plain = expandTabs(sanitizeTerminalText(text)).trimEnd();
  return plain
    .split('\n')
    .flatMap(line =>
      line === ''
        ? [{ text: ' ' }]
        : wrapText(line, width, { hard: true }).map(row => ({ text: row })),
    );
}
