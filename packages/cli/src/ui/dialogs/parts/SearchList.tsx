import { type ReactNode, useRef, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { makeVisibleLine } from '../../../text/visibleText.ts';
import { applyLineInputKey } from '../../components/shared/lineInput.ts';
import { findMoveTarget, type RowWindow } from '../../components/shared/listSelection.ts';
import { SelectionRows } from '../../components/shared/SelectionRows.tsx';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { Box, Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';
import { findRows, layOutRow, NOTE_GAP, type RowText, type SearchRow } from './searchRows.ts';

interface SearchListProps<Value> {
  width: number;
  /** How many rows of the screen it may take, all in all. */
  height: number;
  /** May change while the list is open: the chosen row stays chosen. */
  rows: ReadonlyArray<SearchRow<Value>>;
  /** What a search looks through, where only a part of it is listed. */
  searchedRows?: ReadonlyArray<SearchRow<Value>>;
  /** Without it, the row in effect is chosen first. */
  initialKey?: string;
  onSelect: (value: Value) => void;
  onHighlight?: (value: Value) => void;
  /** Space switches the chosen row, while nothing is searched. */
  onToggle?: (value: Value) => void;
  /** Up leads from the first row to what stands above the list. Without it, round to the last one. */
  onLeave?: () => void;
  /** Escape clears the search first, and only then means the dialog. */
  onEscape?: () => void;
  isFocused?: boolean;
  /** Said where there are no rows at all. */
  emptyText?: string;
}

interface Place {
  query: string;
  key: string | undefined;
  /** Where the row stood, in case it goes away. */
  index: number;
}

/** A list of any length. Typing searches, and Return takes the marked row. */
export function SearchList<Value>({
  width,
  height,
  rows,
  searchedRows = rows,
  initialKey,
  onSelect,
  onHighlight,
  onToggle,
  onLeave,
  onEscape,
  isFocused = true,
  emptyText = t('There is nothing here yet.'),
}: SearchListProps<Value>): ReactNode {
  const findInitialIndex = () => {
    const isFirst = (row: SearchRow<Value>) =>
      initialKey === undefined ? row.isCurrent : row.key === initialKey;
    return Math.max(0, rows.findIndex(isFirst));
  };
  const [place, setPlace] = useState<Place>(() => {
    const index = findInitialIndex();
    return { query: '', key: rows[index]?.key, index };
  });
  // Several keys may arrive before the next drawing, so each goes on from where the last one led.
  const current = useRef(place);
  const shown = useRef<RowWindow>({ first: 0, end: 0 });
  // One key asks several times, and a list may be long.
  const lastFound = useRef<{ in: typeof rows; query: string; found: Array<Item<Value>> }>(
    undefined,
  );
  const find = (query: string) => {
    const all = query === '' ? rows : searchedRows;
    if (lastFound.current?.in !== all || lastFound.current.query !== query) {
      lastFound.current = { in: all, query, found: findRows(all, query).map(toItem) };
    }
    return lastFound.current.found;
  };
  const look = ({ query, key, index }: Place) => {
    const found = find(query);
    const at = found[index]?.key === key ? index : found.findIndex(row => row.key === key);
    return { found, active: at >= 0 ? at : Math.max(0, Math.min(index, found.length - 1)) };
  };

  const change = (next: Place) => {
    current.current = next;
    setPlace(next);
  };
  const highlight = (index: number) => {
    const { found, active } = look(current.current);
    const row = found[index]?.row;
    if (!row) return;
    change({ ...current.current, key: row.key, index });
    if (index !== active) onHighlight?.(row.value);
  };
  const search = (query: string) => {
    const { found, active } = look(current.current);
    const before = found[active]?.row;
    // Whoever takes the search back wants to see where the row stands that he has found.
    const matches = find(query);
    const kept = query === '' ? matches.findIndex(({ key }) => key === before?.key) : 0;
    // After a search that found nothing, the list is as it was when it opened.
    const index = kept >= 0 ? kept : findInitialIndex();
    const row = matches[index]?.row;
    change({ query, key: row?.key, index });
    if (row && row.key !== before?.key) onHighlight?.(row.value);
  };
  const select = (index: number) => {
    const row = look(current.current).found[index]?.row;
    if (row && row.disabledReason === undefined) onSelect(row.value);
  };

  useKeypress(
    key => {
      const { query } = current.current;
      const { found, active } = look(current.current);
      if (keyMatchers.submit(key)) return select(active);
      if (keyMatchers.escape(key)) return query === '' ? onEscape?.() : search('');
      if (onLeave && active === 0 && keyMatchers.selectionUp(key)) return onLeave();
      // A disabled row can be reached, since it says why it is.
      const reachable = found.map(() => ({}));
      const target = key.paste ? undefined : findMoveTarget(key, reachable, active, shown.current);
      if (target !== undefined) return highlight(target);
      const row = found[active]?.row;
      if (onToggle && key.sequence === ' ' && query === '') {
        if (row && row.disabledReason === undefined) onToggle(row.value);
        return;
      }
      const text = applyLineInputKey(query, key);
      if (text !== undefined && text.trimStart() !== query) search(text.trimStart());
    },
    { isActive: isFocused },
  );

  const { found, active } = look(place);
  const { query } = place;
  const rowWidth = width - MARK_COLUMNS;
  const listRows = Math.max(1, height - (query === '' ? 0 : 1));
  // Its neighbours tell where in the list the chosen row stands.
  const noteRoom = listRows - 3;
  return (
    <Box flexDirection="column" flexShrink={0}>
      {query !== '' && (
        <Text wrap="truncate-start">
          <Text color={theme.text.secondary}>{`${t('Search')}: `}</Text>
          {query}▏
        </Text>
      )}
      {found.length === 0 ? (
        <Text color={theme.text.secondary} wrap="truncate">
          {query === '' ? emptyText : t('Nothing fits the search.')}
        </Text>
      ) : (
        <SelectionRows
          items={found}
          activeIndex={active}
          shown={shown}
          isFocused={isFocused}
          maxRows={listRows}
          getRowCount={({ row }, { isActive }) =>
            isActive ? 1 + layOutRow(row, rowWidth, true, noteRoom).noteRows.length : 1
          }
          renderItem={({ row }, { isActive, titleColor }) => (
            <RowView text={layOutRow(row, rowWidth, isActive, noteRoom)} color={titleColor} />
          )}
          onHover={highlight}
          onSelect={select}
        />
      )}
    </Box>
  );
}

const MARK_COLUMNS = 2;

interface Item<Value> {
  key: string;
  disabled: boolean;
  heading: string | undefined;
  row: SearchRow<Value>;
}

function toItem<Value>(
  row: SearchRow<Value>,
  index: number,
  rows: ReadonlyArray<SearchRow<Value>>,
): Item<Value> {
  const isFirst = row.group !== rows[index - 1]?.group;
  const heading = isFirst && row.group ? makeVisibleLine(row.group) : undefined;
  return { key: row.key, disabled: row.disabledReason !== undefined, heading, row };
}

function RowView({
  text: { label, note, noteRows },
  color,
}: {
  text: RowText;
  color: string | undefined;
}): ReactNode {
  return (
    <Box flexDirection="column">
      <Text color={color} wrap="truncate">
        {label}
        {note && <Text color={theme.text.secondary}>{' '.repeat(NOTE_GAP) + note}</Text>}
      </Text>
      {noteRows.map((text, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a row has nothing but its place.
        <Text key={index} color={theme.text.secondary}>
          {text}
        </Text>
      ))}
    </Box>
  );
}
