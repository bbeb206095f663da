import { type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import type { Reading } from '../../../text/reading.ts';
import { DrawnRows } from '../../components/messages/DrawnRows.tsx';
import type { DrawnRow } from '../../components/messages/drawDiff.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { useWheel } from '../../input/useWheel.ts';
import { Box, type DOMElement, Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';

interface ScrolledRowsProps {
  rows: readonly DrawnRow[];
  /** Everything is shown without it. */
  height?: number;
  isFocused: boolean;
  /** Nothing else on the screen wants the arrow keys. */
  takesArrows?: boolean;
  /** Begins with the last rows and stays there while more arrive, until the user scrolls up. */
  followsEnd?: boolean;
  /** Given where a "yes" stands beside the text. */
  reading?: Reading;
}

/** What is approved must be seen: whatever does not fit can be reached with Page Up and Page Down. */
export function ScrolledRows({
  rows,
  height,
  isFocused,
  takesArrows = false,
  followsEnd = false,
  reading,
}: ScrolledRowsProps): ReactNode {
  const [offset, setOffset] = useState(followsEnd ? Number.POSITIVE_INFINITY : 0);
  const isCut = height !== undefined && rows.length > height;
  // One row says where in the text the others are.
  const room = isCut ? Math.max(1, height - 1) : rows.length;
  const last = Math.max(0, rows.length - room);
  const start = Math.min(offset, last);
  const scroll = (step: number) => {
    setOffset(from => {
      const next = Math.max(0, Math.min(last, Math.min(from, last) + step));
      return followsEnd && next === last ? Number.POSITIVE_INFINITY : next;
    });
  };
  /** The user has answered before the end, and was led on. */
  const [isLed, setIsLed] = useState(false);
  useLayoutEffect(() => {
    reading?.noteShown({
      layout: rows.map(({ text }) => text).join('\n'),
      length: rows.length,
      start,
      end: start + room,
      showFrom: row => {
        setOffset(row);
        setIsLed(true);
      },
    });
  });
  const text = useRef<DOMElement>(null);
  useWheel(text, direction => scroll(direction === 'up' ? -WHEEL_ROWS : WHEEL_ROWS), {
    isActive: isFocused && isCut,
  });
  useKeypress(
    key => {
      if (key.name === 'pageup') scroll(-room);
      else if (key.name === 'pagedown') scroll(room);
      else if (!takesArrows) return;
      else if (keyMatchers.selectionUp(key)) scroll(-1);
      else if (keyMatchers.selectionDown(key)) scroll(1);
      else if (key.name === 'home') scroll(-rows.length);
      else if (key.name === 'end') scroll(rows.length);
    },
    { isActive: isFocused && isCut },
  );
  return (
    <>
      <Box ref={text} flexDirection="column" flexShrink={0}>
        <DrawnRows rows={rows.slice(start, start + room)} />
      </Box>
      {isCut && height > 1 && (
        // Beside a question it is a warning: nobody shall agree to what they have not seen.
        <Text color={takesArrows ? theme.text.secondary : theme.status.warning} wrap="truncate">
          {describePlace(isLed && (start < last ? 'middle' : 'end'), {
            first: String(start + 1),
            last: String(Math.min(rows.length, start + room)),
            count: String(rows.length),
          })}
        </Text>
      )}
    </>
  );
}

function describePlace(
  ledTo: 'middle' | 'end' | false,
  place: { first: string; last: string; count: string },
): string {
  switch (ledTo) {
    case 'middle':
      return t('Not answered yet, read on · {{first}} to {{last}} of {{count}}', place);
    case 'end':
      return t('That was all, answer now · {{first}} to {{last}} of {{count}}', place);
    default:
      return t(
        'Lines {{first}} to {{last}} of {{count}} · Page Up and Page Down show the rest',
        place,
      );
  }
}

const WHEEL_ROWS = 3;
