import { useRef, useState } from 'react';

export interface ActiveRow {
  get: () => { index: number; hasMoved: boolean };
  /** By 0 rows, the first one becomes the user's choice. */
  move: (step: 0 | 1 | -1) => void;
}

/** Which of the rows for a text is active. Whatever is typed, the best one is active again. */
export function useActiveRow(text: string, count: number): ActiveRow {
  const [selection, setSelection] = useState({ text: '', index: 0, hasMoved: false });
  // Several keys may arrive before the next drawing, so each goes on from where the last one led.
  const newest = useRef(selection);
  newest.current = selection;
  const get = () => {
    const { index, hasMoved } = newest.current;
    if (newest.current.text !== text) return { index: 0, hasMoved: false };
    return { index: Math.min(index, count - 1), hasMoved };
  };
  const move = (step: 0 | 1 | -1) => {
    if (count === 0) return;
    newest.current = { text, index: (get().index + step + count) % count, hasMoved: true };
    setSelection(newest.current);
  };
  return { get, move };
}
