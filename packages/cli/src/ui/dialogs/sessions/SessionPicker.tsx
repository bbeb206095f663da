/*
 * Draws a full-width list of saved sessions with search, a branch filter and an optional preview,
 * and reports the chosen id. `useSessionList` supplies sessions page by page, `find` narrows them,
 * and `placeWindow` picks the part that fits the terminal. Selection and branch filter are kept
 * both as state for drawing and in the ref `latest` for the key handler. Keys are therefore judged
 * by what earlier keys have done, even if that has not been drawn yet.
 */
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { stringWidth } from '../../../text/textWidth.ts';
import { truncateText } from '../../../text/truncate.ts';
import { FRAME_COLUMNS, Frame } from '../../components/shared/Frame.tsx';
import { keyMatchers } from '../../input/keyMatchers.ts';
import type { KeypressEvent } from '../../input/keypressEvent.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { Box, Text } from '../../renderer/elements.ts';
import { useTerminalSize } from '../../terminal/terminalSize.ts';
import { theme } from '../../themes/semanticColors.ts';
import { filterSessions, isOneOffRun } from './filterSessions.ts';
import { SessionPreview } from './SessionPreview.tsx';
import { SESSION_ROW_HEIGHT, SessionRow } from './SessionRow.tsx';
import type { SessionEntry, SessionSource } from './sessionSource.ts';
import { useSessionList } from './useSessionList.ts';
import { isPrintableSearchChar, useSessionSearchInput } from './useSessionSearchInput.ts';

export interface SessionPickerProps {
  sessionService: SessionSource;
  onSelect: (sessionId: string) => void;
  onCancel: () => void;
  currentBranch?: string;
  /** Keeps the selected row in the middle. */
  centerSelection?: boolean;
  /**
   * If given, these are handed to `useSessionList`, and one-off runs among them are not hidden.
   */
  initialSessions?: readonly SessionEntry[];
  /** Tab shows how the selected session ended. */
  enablePreview?: boolean;
}

/**
 * The saved sessions. Typing searches, and Return takes the first one found; the arrow keys lead from
 * the search back into the list.
 */
export function SessionPicker(props: SessionPickerProps): ReactNode {
  const { sessionService, onSelect, onCancel, currentBranch, centerSelection = false } = props;
  const terminal = useTerminalSize();
  const [selected, showSelected] = useState(0);
  // Several keys may arrive before the next drawing, and Return means what they have led to.
  const latest = useRef({ selected: 0, filtersByBranch: false });
  // Changes to the selection must go through here. Setting the state alone would leave the ref
  // behind, and Return would open the wrong session.
  const setSelected = (index: number) => {
    latest.current.selected = index;
    showSelected(index);
  };
  const [isSearchActive, setIsSearchActive] = useState(false);
  const [filtersByBranch, setFiltersByBranch] = useState(false);
  const [showsPreview, setShowsPreview] = useState(false);
  // Keeps the top row from one drawing to the next, so the list can stay still while the selection
  // moves within it. As a ref it is updated during drawing without causing another.
  const scrollOffset = useRef(0);
  // `searchQuery` is for drawing, and `getSearchQuery` is for the key handler, which needs the
  // text as the latest key has left it.
  const { searchQuery, getSearchQuery, handleSearchKey } = useSessionSearchInput(() =>
    setIsSearchActive(false),
  );
  const { sessions, hasMore, isLoading, error, loadMore } = useSessionList(
    sessionService,
    props.initialSessions,
  );

  // What scripts have asked would bury the rest. A search finds it, and so does who has nothing else.
  const hidesOneOffRuns =
    !props.initialSessions &&
    (hasMore || !sessions.every(isOneOffRun)) &&
    sessions.some(isOneOffRun);
  // Takes the query and the filter as arguments, so that drawing can pass the drawn values and the
  // key handler the latest ones. One-off runs are left out only while the query is blank.
  const find = (query: string, isFiltered: boolean) =>
    filterSessions(sessions, isFiltered, currentBranch, query).filter(
      session => !hidesOneOffRuns || query.trim() !== '' || !isOneOffRun(session),
    );
  const found = find(searchQuery, filtersByBranch);
  const width = Math.max(MIN_WIDTH, terminal.columns);
  const innerWidth = width - FRAME_COLUMNS;
  const hasGap = terminal.rows >= ROWS_FOR_GAP;
  // A terminal of 30 rows has the gap and leaves 30 - 6 - 1 = 23 rows; one of 15 has no gap and
  // leaves 9.
  const rows = Math.max(MIN_ROWS, terminal.rows - FRAME_ROWS - (hasGap ? 1 : 0));
  // The preview takes the smaller half: of 23 rows it gets 11, and 12 stay for the sessions.
  const previewHeight = showsPreview ? Math.floor(rows / 2) : 0;
  const windowSize = Math.max(1, Math.floor((rows - previewHeight) / SESSION_ROW_HEIGHT));
  // The stored index may lie past the end once a filter or search has shortened the list, so it is
  // clamped at each drawing.
  const selectedIndex = clampIndex(selected, found.length);
  scrollOffset.current = placeWindow(scrollOffset.current, {
    selectedIndex,
    windowSize,
    count: found.length,
    centerSelection,
  });
  const visibleSessions = found.slice(scrollOffset.current, scrollOffset.current + windowSize);
  const selectedSession = found[selectedIndex];

  // A search goes through all sessions, however few of them fill the screen.
  const needsMore = hasMore && found.length <= selectedIndex + windowSize;
  // Asks for another page while the matches don't reach beyond one window below the selection.
  // With a window of 5 and index 3, 8 matches still load more and 9 don't. A search with few
  // matches thus goes on until the source has no more. The check of `isLoading` keeps requests
  // from overlapping.
  useEffect(() => {
    if (needsMore && !isLoading) loadMore();
  }, [needsMore, isLoading, loadMore]);

  useKeypress(
    key => {
      const query = getSearchQuery();
      const isFiltered = latest.current.filtersByBranch;
      const steps = readSteps(key, windowSize);
      if (steps !== 0) {
        // The length is found anew, since the query may have changed after the last drawing.
        const { length } = find(query, isFiltered);
        setIsSearchActive(false);
        // The inner clamp brings a stale index into the list before the step. With index 9 and 4
        // matches, Up goes from 3 to 2; without it, 8 would be cut to 3 and the key would seem
        // dead.
        setSelected(clampIndex(clampIndex(latest.current.selected, length) + steps, length));
      } else if (keyMatchers.submit(key)) {
        const sought = find(query, isFiltered);
        const session = sought[clampIndex(latest.current.selected, sought.length)];
        // With no match there is no session at the clamped index, and Return does nothing.
        if (session) onSelect(session.sessionId);
      } else if (keyMatchers.interrupt(key) || (key.name === 'escape' && query === '')) {
        // Escape leaves only when the query is empty. Otherwise it falls through to
        // `handleSearchKey` below.
        onCancel();
      } else if (key.ctrl && key.name === 'b' && currentBranch) {
        // The ref is set along with the state, so that a Return right after it already chooses
        // from the filtered list.
        latest.current.filtersByBranch = !isFiltered;
        setFiltersByBranch(!isFiltered);
        setSelected(0);
      } else if (key.name === 'tab' && props.enablePreview) {
        setShowsPreview(isShown => !isShown);
      } else {
        if (isPrintableSearchChar(key)) setIsSearchActive(true);
        // A changed query gives other matches, so the selection returns to the first. This must
        // look at `query` as it was before `handleSearchKey` works on the key.
        if (isPrintableSearchChar(key) || query !== '') setSelected(0);
        handleSearchKey(key);
      }
    },
    { isActive: true },
  );

  // The order matters to the loop below, which drops the second entry until the line fits: first
  // the preview hint, then the one for the branch. Enter and Esc remain.
  const hints = [
    t('Enter to resume'),
    props.enablePreview && t('Tab for a preview'),
    currentBranch && (filtersByBranch ? t('Ctrl+B for all branches') : t('Ctrl+B for this branch')),
    t('Esc to cancel'),
  ].filter(Boolean);
  // A narrow terminal has room for how to choose and how to leave.
  while (hints.length > 2 && stringWidth(hints.join(' · ')) > innerWidth) hints.splice(1, 1);
  return (
    <Frame borderColor={theme.border.default} width={width}>
      <Text bold color={theme.text.primary} wrap="truncate">
        {t('Resume a session')}
        {filtersByBranch && ` (${truncateText(currentBranch ?? '', 30)})`}
      </Text>
      <Text color={searchQuery ? theme.text.primary : theme.text.secondary} wrap="truncate-start">
        {searchQuery
          ? `${t('Search')}: ${searchQuery}${isSearchActive ? '▏' : ''}`
          : hidesOneOffRuns
            ? t('Type to search, also in one-off runs with -p')
            : t('Type to search')}
      </Text>
      {visibleSessions.map((session, index) => (
        <SessionRow
          key={session.sessionId}
          session={session}
          isSelected={!isSearchActive && scrollOffset.current + index === selectedIndex}
          isFirst={index === 0}
          isLast={index === visibleSessions.length - 1}
          showScrollUp={scrollOffset.current > 0}
          showScrollDown={hasMore || scrollOffset.current + windowSize < found.length}
          maxPromptWidth={innerWidth - MARK_COLUMNS}
        />
      ))}
      {found.length === 0 && (
        <Text color={error ? theme.status.error : theme.text.secondary}>
          {'  '}
          {error ?? (isLoading || hasMore ? t('Loading…') : t('No sessions found.'))}
        </Text>
      )}
      {showsPreview && selectedSession && (
        <Box flexDirection="column">
          <Text color={theme.border.default}>{'─'.repeat(innerWidth)}</Text>
          <SessionPreview
            sessionId={selectedSession.sessionId}
            source={sessionService}
            width={innerWidth}
            height={Math.max(1, previewHeight - 1)}
          />
        </Box>
      )}
      {hasGap && <Text> </Text>}
      <Text color={theme.text.secondary} wrap="truncate">
        {hints.join(' · ')}
      </Text>
    </Frame>
  );
}

const MIN_WIDTH = 20;
/** Before the title of a session. */
const MARK_COLUMNS = 2;
const MIN_ROWS = 4;
/** Border, title, search and hints, and the row below that the toolkit needs. */
const FRAME_ROWS = 6;
/** In a lower terminal an empty row above the hints would cost a session. */
const ROWS_FOR_GAP = 16;

/**
 * Keeps an index between 0 and `count - 1`. For an empty list it gives 0, so callers must still
 * expect no entry there.
 */
function clampIndex(index: number, count: number): number {
  return Math.max(0, Math.min(index, count - 1));
}

/**
 * Gives the signed number of rows to move, a whole window for the page keys. 0 means the key is
 * not for moving, and the handler tries its other meanings.
 */
function readSteps(key: KeypressEvent, windowSize: number): number {
  if (keyMatchers.selectionUp(key)) return -1;
  if (keyMatchers.selectionDown(key)) return 1;
  if (key.name === 'pageup') return -windowSize;
  return key.name === 'pagedown' ? windowSize : 0;
}

interface WindowPlace {
  selectedIndex: number;
  windowSize: number;
  count: number;
  centerSelection: boolean;
}

/** The first visible row. Without centring, the list moves only when it must. */
function placeWindow(offset: number, place: WindowPlace): number {
  const { selectedIndex, windowSize, count, centerSelection } = place;
  const wanted = centerSelection
    ? selectedIndex - Math.floor(windowSize / 2)
    : Math.min(selectedIndex, Math.max(offset, selectedIndex - windowSize + 1));
  // Stops the window at the end of the list, and at 0 when all rows fit. With a window of 5, 20
  // rows and offset 0, index 7 moves the top to 7 - 5 + 1 = 3; going back to index 2 then moves it
  // to 2. Centred, index 7 gives 7 - 2 = 5.
  return Math.max(0, Math.min(wanted, count - windowSize));
}
