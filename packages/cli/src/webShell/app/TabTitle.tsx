/*
 * Draws nothing itself: it works out a title from the session list and the address, and an effect
 * writes it to the document.
 */
import { useEffect } from 'preact/hooks';
import { useWatched } from '../parts/useWatched.ts';
import { nameSession } from '../sessions/sessionList.ts';
import { useShell } from './shell.ts';

/** Tells in the browser's own list of tabs that something waits for the user. */
export function TabTitle() {
  const { sessions, address } = useShell();
  const title = useWatched(sessions, () => {
    const isAsked = sessions.rows.some(
      row => row.isWaitingForPermission || row.isWaitingForUserQuestion,
    );
    const open = sessions.rows.find(({ sessionId }) => sessionId === address.place.sessionId);
    // A question outranks the count. With two finished sessions the title begins with "(2) ", but
    // with "(?) " once one asks.
    const mark = isAsked
      ? '(?) '
      : sessions.finished.size > 0
        ? `(${sessions.finished.size}) `
        : '';
    return `${mark}${open ? `${nameSession(open)} · ` : ''}tarn`;
  });
  useEffect(() => {
    document.title = title;
  }, [title]);
  return null;
}
