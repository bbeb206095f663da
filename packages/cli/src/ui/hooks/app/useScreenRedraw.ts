import { useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react';
import type { HistoryItem } from '../../history/historyItem.ts';
import { chooseFirstShownItem } from '../../history/newestItems.ts';
import { retransmitImages } from '../../images/imageTransmission.ts';
import type { OutputStage } from '../../renderer/outputStage.ts';
import { terminalSizeStore, useTerminalSize } from '../../terminal/terminalSize.ts';

export interface PrintedHistory {
  /** Those that may be printed now. */
  items: readonly HistoryItem[];
  /** Another one prints the list anew. */
  printKey: number;
  /** What stands before it was printed earlier. */
  firstIndex: number;
  /** Clears the visible screen and prints the newest entries again; what is above them stays. */
  redraw: () => void;
}

interface Redraw extends Pick<PrintedHistory, 'printKey' | 'firstIndex'> {
  /** While it goes on, newer entries wait: of those that are printed again only the end is written. */
  endIndex?: number;
}

/** Printed entries can't change. When they do, what is visible of them is printed again. */
export function useScreenRedraw(
  history: readonly HistoryItem[],
  stage: Pick<OutputStage, 'startRedraw' | 'endRedraw' | 'keepScreen' | 'write'>,
): PrintedHistory {
  const latest = useRef(history);
  const [current, setCurrent] = useState<Redraw>({ printKey: 0, firstIndex: 0 });
  const redraw = useCallback(() => {
    const isWhole = stage.startRedraw();
    const firstIndex = isWhole ? 0 : chooseFirstShownItem(latest.current, terminalSizeStore.get());
    const endIndex = latest.current.length;
    setCurrent(({ printKey }) => ({ printKey: printKey + 1, firstIndex, endIndex }));
  }, [stage]);

  const { printKey, firstIndex, endIndex } = current;
  useEffect(() => {
    if (endIndex === undefined) return;
    stage.endRedraw();
    retransmitImages(stage);
    setCurrent({ printKey, firstIndex });
  }, [stage, printKey, firstIndex, endIndex]);

  useLayoutEffect(() => {
    const before = latest.current;
    latest.current = history;
    if (before === history || before.every((item, index) => history[index] === item)) return;
    // Another conversation begins. Whoever scrolls back finds the whole of this one.
    if (history[0] !== before[0]) stage.keepScreen();
    redraw();
  }, [history, redraw, stage]);

  const size = useTerminalSize();
  const drawnSize = useRef(size);
  useEffect(() => {
    if (drawnSize.current === size) return undefined;
    // The terminal has wrapped the entries as it could, or cut off what stood below the cursor. And
    // whoever drags its edge is not done yet.
    const timer = setTimeout(() => {
      drawnSize.current = size;
      redraw();
    }, RESIZE_REST_MS);
    return () => clearTimeout(timer);
  }, [size, redraw]);
  const items = endIndex === undefined ? history : history.slice(0, endIndex);
  return { items, printKey, firstIndex, redraw };
}

/** Multiplexers tell of a change no more than four times a second while an edge is dragged. */
const RESIZE_REST_MS = 300;
