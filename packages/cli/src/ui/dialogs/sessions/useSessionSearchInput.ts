import { splitGraphemes } from '@tarn-code/core/utils/text/formatters';
import { useCallback, useRef, useState } from 'react';
import type { KeypressEvent } from '../../input/keypressEvent.ts';

export interface SessionSearchInput {
  searchQuery: string;
  /** With the keys that no drawing has shown yet. */
  getSearchQuery: () => string;
  setSearchQuery: (query: string | ((previous: string) => string)) => void;
  handleSearchKey: (key: KeypressEvent) => void;
}

/** The text that sessions are searched for. `onExitToList` tells that it has become empty again. */
export function useSessionSearchInput(onExitToList: () => void): SessionSearchInput {
  const [searchQuery, showQuery] = useState('');
  // Keys can come faster than the screen is drawn, and each one changes what the last one has left.
  const latest = useRef('');
  const onExit = useRef(onExitToList);
  onExit.current = onExitToList;

  const setSearchQuery = useCallback<SessionSearchInput['setSearchQuery']>(change => {
    const previous = latest.current;
    const query = typeof change === 'function' ? change(previous) : change;
    latest.current = query;
    showQuery(query);
    if (previous !== '' && query === '') onExit.current();
  }, []);

  const handleSearchKey = useCallback(
    (key: KeypressEvent) => {
      if (key.name === 'escape' || (key.ctrl && (key.name === 'u' || key.name === 'l'))) {
        setSearchQuery('');
      } else if (isDeletion(key)) {
        setSearchQuery(query => splitGraphemes(query).slice(0, -1).join(''));
      } else if (isPrintableSearchChar(key)) {
        setSearchQuery(query => query + key.sequence);
      }
    },
    [setSearchQuery],
  );
  const getSearchQuery = useCallback(() => latest.current, []);
  return { searchQuery, getSearchQuery, setSearchQuery, handleSearchKey };
}

function isDeletion({ name, ctrl }: KeypressEvent): boolean {
  return name === 'backspace' || name === 'delete' || (ctrl && name === 'h');
}

/** A pasted text never enters the search. */
export function isPrintableSearchChar({ sequence, ctrl, meta, paste }: KeypressEvent): boolean {
  if (ctrl || meta || paste || splitGraphemes(sequence).length !== 1) return false;
  const code = sequence.codePointAt(0) ?? 0;
  return code >= 32 && code !== 127 && !(code >= 128 && code <= 159);
}
