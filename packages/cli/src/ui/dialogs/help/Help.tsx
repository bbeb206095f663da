import { Box, Text } from 'ink';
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
import { theme } from '../../themes/semanticColors.ts';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { getHelpShortcuts, type HelpShortcut } from './helpShortcuts.ts';

export function HelpDialog({ session, width, height, onClose }: DialogProps<'help'>): ReactNode {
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

const PAGES: readonly Page[] = ['keys', 'commands', 'custom'];

/** Page titles, the hint below, and the blank lines that set both apart. */
const FRAME_ROWS = 4;

/** The keys and all commands, on pages that scroll. */
export function Help({ commands, width, height, onClose }: HelpProps): ReactNode {
  const [page, setPage] = useState<Page>('keys');
  const [offset, setOffset] = useState(0);
  const rows = getRows(page, commands, width);
  const visibleRows = Math.max(1, height - FRAME_ROWS);
  const lastOffset = Math.max(0, rows.length - visibleRows);
  // The list may have become shorter since.
  const start = Math.min(offset, lastOffset);

  // Several keys may arrive before the next drawing, so each goes on from where the last one led.
  const turnPage = (step: number) => {
    setPage(from => PAGES[(PAGES.indexOf(from) + step + PAGES.length) % PAGES.length] ?? from);
    setOffset(0);
  };
  const scroll = (step: number) => {
    setOffset(from => Math.min(lastOffset, Math.max(0, Math.min(from, lastOffset) + step)));
  };
  const handleKey = (key: KeypressEvent) => {
    if (keyMatchers.escape(key) || key.sequence === 'q') onClose();
    else if (key.name === 'tab') turnPage(key.shift ? -1 : 1);
    else if (key.name === 'left') turnPage(-1);
    else if (key.name === 'right') turnPage(1);
    else if (keyMatchers.selectionUp(key)) scroll(-1);
    else if (keyMatchers.selectionDown(key)) scroll(1);
    else if (key.name === 'pageup') scroll(-visibleRows);
    else if (key.name === 'pagedown') scroll(visibleRows);
  };
  useKeypress(handleKey, { isActive: true });

  return (
    <Box flexDirection="column" width={width}>
      <PageTitles current={page} />
      <Text> </Text>
      {rows.slice(start, start + visibleRows).map((row, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the rows have no other identity.
        <Row key={start + index} row={row} width={width} />
      ))}
      <Text> </Text>
      <Text color={theme.text.secondary} wrap="truncate">
        {t('Tab to turn the page, ↑/↓ to scroll, Esc to close')}
      </Text>
    </Box>
  );
}

function getRows(page: Page, commands: readonly SlashCommand[], width: number): HelpRow[] {
  if (page === 'keys') {
    return getHelpShortcuts().map(shortcut => ({ type: 'shortcut', shortcut }));
  }
  const lines = renderCommandLines(groupCommands(commands, page === 'custom'), width);
  if (lines.length > 0) return lines;
  return [{ type: 'description', text: t('There are no commands of your own yet.') }];
}

function PageTitles({ current }: { current: Page }): ReactNode {
  const titles: Record<Page, string> = {
    keys: t('Keys'),
    commands: t('Commands'),
    custom: t('Custom commands'),
  };
  return (
    <Box gap={2}>
      {PAGES.map(page => (
        <Text
          key={page}
          bold={page === current}
          color={page === current ? theme.text.accent : theme.text.secondary}
          wrap="truncate"
        >
          {titles[page]}
        </Text>
      ))}
    </Box>
  );
}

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

export function CommandListLine({ line }: { line: CommandHelpLine }): ReactNode {
  switch (line.type) {
    case 'blank':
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
