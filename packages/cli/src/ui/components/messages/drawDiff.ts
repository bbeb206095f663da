import { extname } from 'node:path';
import { expandTabs, stringWidth, truncateToWidth } from '../../../text/textWidth.ts';
import { drawCodeLines } from '../../markdown/codeBlock.ts';
import { colorize } from '../../markdown/colorCarry.ts';
import type { TextRow } from '../../markdown/wrapText.ts';
import { theme } from '../../themes/semanticColors.ts';
import { themeManager } from '../../themes/themeManager.ts';
import { type DiffLine, parseDiffLines } from './diffLines.ts';

export interface DrawnRow extends TextRow {
  /** Of the whole row. */
  background?: string;
}

/** A change of one file with its line numbers. A file that is new is shown as the code it holds. */
export function drawDiff(diff: string, fileName: string, width: number): DrawnRow[] {
  const lines = parseDiffLines(diff);
  const isNewFile = lines.every(({ type }) => type !== 'context' && type !== 'del');
  const digits = String(Math.max(1, ...lines.map(getNumber))).length;
  const codeWidth = Math.max(1, width - digits - (isNewFile ? 1 : 3));
  const drawCode = createCodePainter(fileName, codeWidth);

  return lines.flatMap((line, index): DrawnRow[] => {
    // The numbers tell where the first hunk begins.
    if (line.type === 'hunk') return index === 0 ? [] : [drawRemark('⋮'.padStart(digits))];
    if (line.type === 'other')
      return [drawRemark(line.content.replace(/^\\/, ''.padStart(digits)))];
    const number = colorize(String(getNumber(line)).padStart(digits), theme.text.secondary);
    const gutter = isNewFile ? `${number} ` : `${number} ${SIGNS[line.type]} `;
    const background = isNewFile ? undefined : getBackground(line.type);
    const lead = stringWidth(gutter);
    // Of a long line around it, all rows together would hide the change.
    const content =
      line.type === 'context' ? truncateToWidth(expandTabs(line.content), codeWidth) : line.content;
    return drawCode(content).map((code, row) => {
      const text = (row === 0 ? gutter : ' '.repeat(lead)) + code.text;
      if (!background) return { ...code, text, lead };
      const filled = text + ' '.repeat(Math.max(0, width - stringWidth(text)));
      return { ...code, text: filled, lead, background };
    });
  });
}

const SIGNS = { add: '+', del: '-', context: ' ' } as const;

function getNumber(line: DiffLine): number {
  if (line.type === 'del') return line.oldLine;
  return line.type === 'add' || line.type === 'context' ? line.newLine : 0;
}

function getBackground(type: keyof typeof SIGNS): string | undefined {
  if (type === 'context') return undefined;
  return type === 'add' ? theme.ui.diffAdded : theme.ui.diffRemoved;
}

function drawRemark(text: string): DrawnRow {
  return { text: colorize(text, theme.text.secondary) };
}

/** Colours code until its time is up. Lines that are too long go on below themselves. */
function createCodePainter(fileName: string, width: number): (code: string) => TextRow[] {
  const language = extname(fileName).slice(1).toLowerCase();
  const deadline = performance.now() + HIGHLIGHTING_MS;
  return code => {
    const isColored = language !== '' && performance.now() < deadline;
    return drawCodeLines([expandTabs(code)], {
      language: isColored ? language : undefined,
      width: Math.max(1, width),
      theme: themeManager.getActiveTheme(),
      // Leaves a line alone whose language would have to be guessed.
      hasOpenLine: !isColored,
    }).rows;
  };
}

const HIGHLIGHTING_MS = 50;
