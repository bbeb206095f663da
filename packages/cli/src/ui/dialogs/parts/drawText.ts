import { sanitizeTerminalText } from '@tarn-code/core/utils/text/sanitizeText';
import { expandTabs } from '../../../text/textWidth.ts';
import type { DrawnRow } from '../../components/messages/drawDiff.ts';
import { wrapText } from '../../markdown/wrapText.ts';

/** Any text as rows of the screen, with nothing in it that the terminal would obey. */
export function drawText(text: string, width: number): DrawnRow[] {
  const plain = expandTabs(sanitizeTerminalText(text)).trimEnd();
  return plain
    .split('\n')
    .flatMap(line =>
      line === ''
        ? [{ text: ' ' }]
        : wrapText(line, width, { hard: true }).map(row => ({ text: row })),
    );
}
