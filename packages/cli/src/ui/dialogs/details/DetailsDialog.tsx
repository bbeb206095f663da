/*
 * Lets the user page through the results, changes and thoughts of the conversation, each drawn in
 * full. `DetailsDialog` collects them when it opens and keeps an index into that list, and
 * `DetailRows` draws the chosen one for the width there is.
 */
import { type ReactNode, useMemo, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { Text } from '../../renderer/elements.ts';
import { DialogFrame } from '../parts/DialogFrame.tsx';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { describeKeys } from '../parts/keyHints.ts';
import { ScrolledRows } from '../parts/ScrolledRows.tsx';
import { collectDetails } from './shownDetails.ts';

/** One result after the other, each as a whole. The newest comes first. */
export function DetailsDialog(props: DialogProps<'details'>): ReactNode {
  const { session, width, height, onClose } = props;
  // Collected once, on opening. A result that arrives later would otherwise push the others along
  // and change what the index points at.
  const [details] = useState(() => {
    const { pendingItems } = session.turns.screen.state.get();
    return collectDetails([...session.history.items.get(), ...pendingItems]).reverse();
  });
  const [index, setIndex] = useState(0);
  const detail = details[index];
  useKeypress(
    key => {
      if (keyMatchers.escape(key) || keyMatchers.expandDetails(key) || key.sequence === 'q') {
        onClose();
      } else if (key.name === 'left') {
        // Index 0 is the newest, so going left to older ones counts up.
        setIndex(from => Math.min(details.length - 1, from + 1));
      } else if (key.name === 'right') setIndex(from => Math.max(0, from - 1));
    },
    { isActive: true },
  );
  const hints = describeKeys({
    move: true,
    others: details.length > 1 ? [{ key: '←→', does: t('older and newer') }] : [],
    escape: 'close',
  });
  // Numbered in the order of the conversation: of three details the newest, at index 0, is 3/3 and
  // the oldest 1/3.
  const title = detail
    ? `${detail.title} (${details.length - index}/${details.length})`
    : t('Details');
  // The `key` mounts `DetailRows` anew for each detail, so that no state below it, such as a
  // scroll position, carries over to the next.
  return (
    <DialogFrame title={title} width={width} height={height} hints={hints}>
      {room =>
        detail ? (
          <DetailRows key={index} draw={detail.draw} width={room.width} height={room.rows} />
        ) : (
          <Text>{t('No tool has shown anything yet.')}</Text>
        )
      }
    </DialogFrame>
  );
}

function DetailRows({
  draw,
  width,
  height,
}: {
  draw: ReturnType<typeof collectDetails>[number]['draw'];
  width: number;
  height: number;
}): ReactNode {
  const rows = useMemo(() => draw(width), [draw, width]);
  return <ScrolledRows rows={rows} height={height} isFocused takesArrows />;
}
