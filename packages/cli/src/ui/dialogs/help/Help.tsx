/*
 * Draws the help dialog: a row of tabs and, under it, one page of rows that scrolls. `HelpDialog`
 * ties it to the session's commands, while `Help` takes them as a plain list and so can be drawn
 * without a session. `Help` holds the chosen page, `getRows` turns it into a flat list of rows,
 * and `HelpPage` cuts out the window that fits and handles scrolling and closing. The scrolling
 * counts in rows, so each row has to stay on one line of the terminal.
 */
import { type ReactNode, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import {
  type CommandHelpLine,
  groupCommands,
  renderCommandLines,
} from '../../../slashCommands/info/commandHelpLines.ts';
import type { SlashCommand } from '../../../slashCommands/model/slashCommand.ts';
import { truncateToWidth } from '../../../text/textWidth.ts';
import { useStore } from '../../hooks/useStore.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import type { KeypressEvent } from '../../input/keypressEvent.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { Box, Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';
import { DialogFrame } from '../parts/DialogFrame.tsx';
import { type DialogTab, DialogTabs } from '../parts/DialogTabs.tsx';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { describeKeys } from '../parts/keyHints.ts';
import { getFurtherShortcuts, getHelpShortcuts, type HelpShortcut } from './helpShortcuts.ts';

export function HelpDialog({ session, width, height, onClose }: DialogProps<'help'>): ReactNode {
  // Read through the store's hook, so the help is drawn again when the list of commands changes.
  const commands = useStore(session.commands.state);
  return <Help commands={commands} width={width} height={height} onClose={onClose} />;
}

interface HelpProps {
  commands: readonly SlashCommand[];
  width: number;
  /** How many rows it may take, all in all. */
  height: number;
  onClose: () => void;
}

type Page = 'keys' | 'commands' | 'custom';
type HelpRow = CommandHelpLine | { type: 'shortcut'; shortcut: HelpShortcut };

/** The keys and all commands, on pages that scroll. */
export function Help({ commands, width, height, onClose }: HelpProps): ReactNode {
  // The page is also the React key of `HelpPage`, so turning it mounts a new one, which starts at
  // its top instead of at the old offset.
  const [page, setPage] = useState<Page>('keys');
  const hints = describeKeys({
    move: true,
    others: [{ key: 'Tab', does: t('turns the page') }],
    escape: 'close',
  });
  return (
    <DialogFrame title={t('Help')} width={width} height={height} hints={hints}>
      {room => (
        <>
          <DialogTabs tabs={getTabs()} active={page} width={room.width} onChange={setPage} />
          <HelpPage
            key={page}
            rows={getRows(page, commands, room.width)}
            width={room.width}
            height={Math.max(1, room.rows - 1)}
            onClose={onClose}
          />
        </>
      )}
    </DialogFrame>
  );
}

function getTabs(): Array<DialogTab<Page>> {
  return [
    { id: 'keys', label: t('Keys') },
    { id: 'commands', label: t('Commands') },
    { id: 'custom', label: t('Custom commands') },
  ];
}

/**
 * Here `height` is what is left under the tabs, at least 1, and not the whole dialog as in
 * `HelpProps`.
 */
interface HelpPageProps extends Omit<HelpProps, 'commands'> {
  rows: readonly HelpRow[];
}

function HelpPage({ rows, width, height, onClose }: HelpPageProps): ReactNode {
  const [offset, setOffset] = useState(0);
  // One row says that there are others.
  const hasMark = rows.length > height && height > 1;
  // The mark takes its row from the list. With 27 rows and a height of 6, 5 rows are shown and the
  // last offset is 22. At a height of 1 there is no mark, as it would leave no room for the list.
  const room = hasMark ? height - 1 : height;
  const lastOffset = Math.max(0, rows.length - room);
  // The list may have become shorter since.
  const start = Math.min(offset, lastOffset);
  // Several keys may arrive before the next drawing, so each goes on from where the last one led.
  const scroll = (step: number) => {
    // The old offset is limited before the step is added, as it may lie past the end of a list
    // that has shrunk. With 22 stored and a last offset of 10, one step up leads to 9; without the
    // inner limit it would give 10, and the key would seem dead.
    setOffset(from => Math.min(lastOffset, Math.max(0, Math.min(from, lastOffset) + step)));
  };
  const handleKey = (key: KeypressEvent) => {
    if (keyMatchers.escape(key) || key.sequence === 'q') onClose();
    else if (keyMatchers.selectionUp(key)) scroll(-1);
    else if (keyMatchers.selectionDown(key)) scroll(1);
    else if (key.name === 'pageup') scroll(-room);
    else if (key.name === 'pagedown') scroll(room);
    else if (key.name === 'home') scroll(-rows.length);
    else if (key.name === 'end') scroll(rows.length);
  };
  useKeypress(handleKey, { isActive: true });
  // The mark counts the rows below as long as there are some, then those above. With 27 rows and
  // room for 5 it says "▼ 22 more" at the top, "▼ 2 more" at offset 20 and "▲ 22 more" at the end.
  // When it is shown, one of the two numbers is above zero.
  const below = lastOffset - start;
  return (
    <>
      {rows.slice(start, start + room).map((row, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the rows have no other identity.
        <Row key={start + index} row={row} width={width} />
      ))}
      {hasMark && (
        <Text color={theme.text.secondary}>
          {`${below > 0 ? '▼' : '▲'} ${t('{{count}} more', { count: String(below || start) })}`}
        </Text>
      )}
    </>
  );
}

function getRows(page: Page, commands: readonly SlashCommand[], width: number): HelpRow[] {
  if (page === 'keys') {
    return [...getHelpShortcuts(), ...getFurtherShortcuts()].map(shortcut => ({
      type: 'shortcut',
      shortcut,
    }));
  }
  const lines = renderCommandLines(groupCommands(commands, page === 'custom'), width);
  // An empty page becomes one ordinary description row, so `HelpPage` needs no case for it.
  if (lines.length > 0) return lines;
  return [{ type: 'description', text: t('There are no commands of your own yet.') }];
}

/**
 * Both kinds of row cut text that is too long instead of wrapping it, since a second line would
 * break the height that `HelpPage` has reckoned with.
 */
function Row({ row, width }: { row: HelpRow; width: number }): ReactNode {
  if (row.type !== 'shortcut') return <CommandListLine line={row} />;
  const { key, description } = row.shortcut;
  return (
    <ShortcutRow
      shortcutKey={key}
      desc={description}
      descWidth={Math.max(0, width - HELP_KEY_COL_WIDTH)}
    />
  );
}

const HELP_KEY_COL_WIDTH = 14;

interface ShortcutRowProps {
  shortcutKey: string;
  desc: string;
  descWidth: number;
}

/**
 * The key column must not shrink, or the descriptions would no longer stand below each other. At a
 * width of 60 the description gets 60 - 14 = 46 columns.
 */
export function ShortcutRow({ shortcutKey, desc, descWidth }: ShortcutRowProps): ReactNode {
  return (
    <Box>
      <Box width={HELP_KEY_COL_WIDTH} flexShrink={0}>
        <Text color={theme.text.accent}>{shortcutKey}</Text>
      </Box>
      <Text color={theme.text.primary}>{truncateToWidth(desc, descWidth)}</Text>
    </Box>
  );
}

/**
 * A type of line without a case here would draw nothing and still be counted as a row by the
 * scrolling.
 */
export function CommandListLine({ line }: { line: CommandHelpLine }): ReactNode {
  switch (line.type) {
    case 'blank':
      // The space is needed: an empty text has no height in Ink, and the gap between groups would
      // vanish.
      return <Text> </Text>;
    case 'group':
      return (
        <Text wrap="truncate">
          <Text bold>{line.text}</Text>
          <Text dimColor>{` (${line.count})`}</Text>
        </Text>
      );
    case 'signature':
      return (
        <Text wrap="truncate">
          <Text color={theme.text.accent}>{` ${line.text}`}</Text>
          {line.meta && <Text dimColor>{` ${line.meta}`}</Text>}
        </Text>
      );
    case 'description':
      return <Text color={theme.text.primary} wrap="truncate">{`    ${line.text}`}</Text>;
    case 'subcommands':
      return <Text dimColor wrap="truncate">{`    ${line.text}`}</Text>;
  }
}
