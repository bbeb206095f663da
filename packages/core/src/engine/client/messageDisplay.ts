/** Decides when hooks hear of the text that an answer has shown so far. */
export interface MessageDisplayState {
  /** All text of the answer so far. */
  displayedText: string;
  lastFlushMs: number;
  lastFlushedText: string;
}

export interface MessageDisplayFlush {
  displayedText: string;
  isFinal: boolean;
}

export const INITIAL_MESSAGE_DISPLAY: MessageDisplayState = {
  displayedText: '',
  lastFlushMs: 0,
  lastFlushedText: '',
};

export function stepMessageDisplay(
  state: MessageDisplayState,
  chunk: string,
  nowMs: number,
  debounceMs: number,
  isFinal: boolean,
): { state: MessageDisplayState; flush?: MessageDisplayFlush } {
  const displayedText = state.displayedText + chunk;
  const isDue = displayedText !== state.lastFlushedText && nowMs - state.lastFlushMs >= debounceMs;
  if (!isFinal && !isDue) return { state: { ...state, displayedText } };
  return {
    state: { displayedText, lastFlushMs: nowMs, lastFlushedText: displayedText },
    flush: { displayedText, isFinal },
  };
}
