/*
 * Draws the turns of a session in a scroller, from the newest back to the oldest. The last turns
 * come at once, older ones in idle time, and when the first turn is drawn, Earlier reads more from
 * the session as the reader nears the top. An EndFollower, made once the elements exist, knows
 * whether the reader is at the end and is told when to go there or to keep the place. At the end,
 * what was read on is dropped again.
 */
import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'preact/hooks';
import type { SessionView } from '../../daemonClient/session/sessionView.ts';
import { t } from '../../i18n/translate.ts';
import { IconButton } from '../parts/IconButton.tsx';
import { keep } from '../parts/keep.ts';
import { useWatched } from '../parts/useWatched.ts';
import { EndFollower } from './endFollower.ts';
import { Items } from './Items.tsx';
import { arrangeTurn, groupTurns, isSameTurn, type Turn } from './turns.ts';

/** What was said, the newest at the end. */
export function Transcript({ view }: { view: SessionView }) {
  const blocks = useWatched(view, () => view.blocks);
  const earlier = useWatched(view, () => view.earlier);
  const turns = useMemo(() => groupTurns([...earlier, ...blocks]), [earlier, blocks]);
  const firstDrawn = useFirstDrawn(turns);
  const scroller = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);
  const [follower, setFollower] = useState<EndFollower>();
  // Until there is a follower, the reader counts as being at the end, so the button does not flash
  // up.
  const isAtEnd = useWatched(follower, () => follower?.isAtEnd ?? true);

  useLayoutEffect(() => {
    if (!scroller.current || !content.current) return;
    const created = new EndFollower(scroller.current, content.current);
    // Kept as state and not in a ref, so that the watcher and the effects below run again once it
    // is there.
    setFollower(created);
    return () => created.end();
  }, []);

  // One's own words are what one wants to see.
  const [newest] = turns.at(-1)?.blocks ?? [];
  // newest is the first block of the last turn, not the last block of all. It counts as one's own
  // words as long as it has no eventId.
  const ownWords = newest?.kind === 'user' && newest.eventId === undefined ? newest.id : undefined;
  const seenWords = useRef(ownWords);
  useLayoutEffect(() => {
    // The ref starts with the words found at the first drawing, so these don't move the page, and
    // a new id moves it once. When the id goes away, the ref is cleared without scrolling.
    if (ownWords && ownWords !== seenWords.current) follower?.goToEnd();
    seenWords.current = ownWords;
  }, [follower, ownWords]);

  const firstTurn = turns[firstDrawn]?.id;
  // Another first turn means that something was put in or taken out above. This runs before the
  // browser paints, so the reader does not see a jump.
  useLayoutEffect(() => {
    if (firstTurn) follower?.keepPlace();
  }, [follower, firstTurn]);

  // The earlier blocks are left out of the dependencies on purpose of order: dropping is tied to
  // reaching the end. In a short conversation the end and the beginning are in sight together, and
  // what was just read on would vanish at once.
  useEffect(() => {
    if (isAtEnd && view.earlier.length > 0) view.dropEarlier();
  }, [view, isAtEnd]);

  return (
    <div
      class="scroller"
      ref={scroller}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls, also by the keyboard.
      tabIndex={0}
      role="log"
      aria-live="off"
      aria-label={t('Conversation')}
    >
      <div class="transcript" ref={content}>
        {firstDrawn === 0 && <Earlier view={view} scroller={scroller} />}
        {turns.slice(firstDrawn).map(turn => (
          <OneTurn key={turn.id} turn={turn} view={view} />
        ))}
      </div>
      {!isAtEnd && (
        <IconButton
          class="toEnd"
          icon="down"
          label={t('To the end')}
          onClick={() => follower?.goToEnd()}
        />
      )}
    </div>
  );
}

/**
 * arrangeTurn runs within, so its work is also saved for turns that stay the same.
 */
const OneTurn = keep(
  ({ turn, view }: { turn: Turn; view: SessionView }) => (
    <section class="turn">
      <Items items={arrangeTurn(turn)} view={view} />
    </section>
  ),
  (last, next) => last.view === next.view && isSameTurn(last.turn, next.turn),
);

/** The newest turns are drawn at once, the others when the browser has time. */
function useFirstDrawn(turns: readonly Turn[]): number {
  const [drawnFrom, setDrawnFrom] = useState(() => findStart(turns, FIRST_BLOCKS));
  const latest = useRef(turns);
  // The idle callback reads the turns from here. With turns as a dependency, each new block of a
  // running answer would put the wait off again.
  latest.current = turns;
  useEffect(() => {
    if (drawnFrom === 0) return;
    // Searches only the turns before the present start, so each step moves back by at least one
    // turn. The new start runs the effect again, until it is 0.
    const draw = () => setDrawnFrom(from => findStart(latest.current.slice(0, from), MORE_BLOCKS));
    if (!('requestIdleCallback' in window)) {
      const timer = setTimeout(draw, 50);
      return () => clearTimeout(timer);
    }
    // A busy browser draws after a second at the latest.
    const request = requestIdleCallback(draw, { timeout: 1_000 });
    return () => cancelIdleCallback(request);
  }, [drawnFrom]);
  // Turns can become fewer when earlier ones are dropped, so the start is held within the list.
  return Math.min(drawnFrom, turns.length);
}

/** The turn from which on there are about as many blocks. */
function findStart(turns: readonly Turn[], blockCount: number): number {
  let count = 0;
  // Counts from the end. With turns of 10, 50, 30 and 40 blocks and 60 wanted, the sum is 40 and
  // then 70, so the start is 2. If all turns together have fewer, the result is -1, which becomes
  // 0.
  const start = turns.findLastIndex(({ blocks }) => {
    count += blocks.length;
    return count >= blockCount;
  });
  return Math.max(0, start);
}

/** Reads on when the reader comes near the beginning. */
function Earlier({
  view,
  scroller,
}: {
  view: SessionView;
  scroller: { current: HTMLElement | null };
}) {
  const hasEarlier = useWatched(view, () => view.hasEarlier);
  const place = useRef<HTMLDivElement>(null);
  const [isReading, setReading] = useState(false);
  useEffect(() => {
    // While something is being read there is no observer, so it starts no second read. Afterwards
    // a new one is made, and as an observer reports once when it begins, reading goes on if the
    // place is still near.
    if (!place.current || !hasEarlier || isReading) return;
    const observer = new IntersectionObserver(
      ([entry]) => {
        // The scroll position is checked as well, as the observer's report alone may be out of
        // date by the time it arrives.
        const isAsked = entry?.isIntersecting && (scroller.current?.scrollTop ?? 0) < READ_AHEAD;
        if (!isAsked) return;
        // At the very top, browsers don't hold what is in sight in its place.
        if (scroller.current?.scrollTop === 0) scroller.current.scrollTop = 1;
        setReading(true);
        view
          .loadEarlier()
          .catch(() => {})
          .finally(() => setReading(false));
      },
      { root: scroller.current, rootMargin: `${READ_AHEAD}px 0px 0px 0px` },
    );
    observer.observe(place.current);
    return () => observer.disconnect();
  }, [view, hasEarlier, isReading, scroller]);
  return hasEarlier ? (
    <div class="earlier" ref={place}>
      <button type="button" class="quiet" disabled={isReading} onClick={() => view.loadEarlier()}>
        {isReading ? t('Reading…') : t('Show what was said before')}
      </button>
    </div>
  ) : null;
}

/**
 * Counted in blocks, as a single turn can hold very many.
 */
const FIRST_BLOCKS = 60;
const MORE_BLOCKS = 200;
/**
 * In pixels. The observer's margin and the check of the scroll position share it, so that both
 * mean the same distance.
 */
const READ_AHEAD = 800;
