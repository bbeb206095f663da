import { openBrowserSecurely } from '@tarn-code/core/utils/process/openBrowser';
import { useEffect, useRef } from 'react';
import { t } from '../../../i18n/translate.ts';
import { labelMayDeceive } from '../../../text/linkChecks.ts';
import type { ScrollControl } from '../../hooks/scroll/scrollControl.ts';
import type { TerminalMouseEvent } from '../../input/mouseReports.ts';
import { useMouseEvents } from '../../input/useMouseEvents.ts';
import { hyperlinkAtCell, type ScreenFrame } from '../../renderer/screenBuffer.ts';
import type { WholeScreenStage } from '../../renderer/screenStage.ts';
import { getSelectedText, type ScreenSelection } from '../../selection/selectionText.ts';
import { lineSpanAt, wordSpanAt } from '../../selection/wordSpans.ts';
import { writeOsc52 } from '../../terminal/clipboardCopy.ts';

interface ScreenMouseProps {
  buffer: WholeScreenStage;
  scroll: ScrollControl;
  /** It has its own use for the wheel. */
  hasDialog: boolean;
  /** In neither a link nor a selection. */
  onClick: (row: number) => void;
}

interface Cell {
  x: number;
  y: number;
}

interface Press extends Cell {
  time: number;
  /** 2 takes the word, 3 the line. */
  count: number;
  /** Selected by the press itself. */
  span?: ScreenSelection | undefined;
}

/** Scrolls, selects and opens links, as a terminal does while it has the mouse. Draws nothing. */
export function ScreenMouse({ buffer, scroll, hasDialog, onClick }: ScreenMouseProps): null {
  const press = useRef<Press>(undefined);
  /** Lets the conversation go on while the button is down. */
  const letGo = useRef<() => void>(undefined);
  const selected = useRef<{ selection: ScreenSelection; text: string }>(undefined);
  /** Where the user was shown what is behind a link that says something else. */
  const shownUrl = useRef<string>(undefined);

  const select = (selection: ScreenSelection | undefined) => {
    const text = selection ? getSelectedText(buffer.frame, selection) : '';
    selected.current = selection && { selection, text };
    buffer.setSelection(selection);
  };
  // What has moved away is not what was chosen.
  useEffect(
    () =>
      buffer.subscribe(() => {
        const { selection, text } = selected.current ?? {};
        if (!selection || letGo.current) return;
        if (getSelectedText(buffer.frame, selection) !== text) {
          selected.current = undefined;
          buffer.setSelection(undefined);
        }
      }),
    [buffer],
  );

  const takePress = (cell: Cell) => {
    const time = performance.now();
    const last = press.current;
    const isAgain = last && time - last.time < MULTIPLE_CLICK_MS && isSame(last, cell);
    const count = isAgain ? (last.count % 3) + 1 : 1;
    const { frame } = buffer;
    const span =
      count === 2
        ? wordSpanAt(frame, cell.x, cell.y)
        : count === 3
          ? lineSpanAt(frame, cell.x, cell.y)
          : undefined;
    press.current = { ...cell, time, count, span };
    // What is under the pointer stays there while an answer goes on below it.
    letGo.current ??= scroll.list?.hold() ?? (() => {});
    select(span);
  };

  const takeRelease = (cell: Cell) => {
    letGo.current?.();
    letGo.current = undefined;
    const { text } = selected.current ?? {};
    if (text) {
      const size = Buffer.byteLength(text);
      scroll.say(
        writeOsc52(text)
          ? t('Copied.')
          : t('Too long to copy: {{size}} bytes', { size: String(size) }),
      );
      return;
    }
    if (!press.current || !isSame(press.current, cell)) return;
    const url = hyperlinkAtCell(buffer.frame, { row: cell.y, column: cell.x });
    if (!url) return onClick(cell.y);
    const label = getLinkText(buffer.frame, cell, url);
    if (labelMayDeceive(label, url) && shownUrl.current !== url) {
      shownUrl.current = url;
      scroll.say(t('This leads to {{url}}. Click again to open it.', { url }), ADDRESS_MS);
      return;
    }
    openBrowserSecurely(url).catch(() => scroll.say(url, ADDRESS_MS));
  };

  const turnWheel = ({ y }: Cell, rows: number) => {
    if (!hasDialog || scroll.list?.findItemAt(y) !== undefined) scroll.list?.scrollBy(rows);
  };

  useMouseEvents(
    (event: TerminalMouseEvent) => {
      const cell = { x: event.col - 1, y: event.row - 1 };
      if (event.name === 'scroll-up') turnWheel(cell, -WHEEL_ROWS);
      else if (event.name === 'scroll-down') turnWheel(cell, WHEEL_ROWS);
      else if (event.name === 'left-press') takePress(cell);
      else if (event.name === 'left-release') takeRelease(cell);
      else if (event.name === 'move' && event.button === 'left' && letGo.current) {
        const start = press.current;
        if (!start || (isSame(start, cell) && !selected.current)) return;
        select(span(start.span, start, cell));
      }
    },
    { isActive: true, tracking: 'drag' },
  );
  return null;
}

const WHEEL_ROWS = 3;
const MULTIPLE_CLICK_MS = 400;
const ADDRESS_MS = 5_000;

function isSame(a: Cell, b: Cell): boolean {
  return a.x === b.x && a.y === b.y;
}

/** From the cell, or the word, where the button went down to where the pointer is. */
function span(word: ScreenSelection | undefined, start: Cell, end: Cell): ScreenSelection {
  const isBackward = end.y < start.y || (end.y === start.y && end.x < start.x);
  if (isBackward) {
    return { sx: end.x, sy: end.y, ex: word?.ex ?? start.x, ey: start.y };
  }
  const ex = word && end.y === start.y ? Math.max(word.ex, end.x) : end.x;
  return { sx: word?.sx ?? start.x, sy: start.y, ex, ey: end.y };
}

/** What the user reads of a link, in the row that he has clicked. */
function getLinkText(frame: ScreenFrame, { x, y }: Cell, url: string): string {
  const belongs = (column: number) => hyperlinkAtCell(frame, { row: y, column }) === url;
  let first = x;
  let last = x;
  while (first > 0 && belongs(first - 1)) first--;
  while (last < frame.width - 1 && belongs(last + 1)) last++;
  const cells = frame.cells[y]?.slice(first, last + 1) ?? [];
  return cells.map(({ value }) => value).join('');
}
