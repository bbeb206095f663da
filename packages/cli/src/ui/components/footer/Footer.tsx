/*
 * Draws the row below the prompt: the approval mode and its companions on the left, servers,
 * context use and status line on the right. Both sides are first built as lists of ranked items,
 * then shortened together until they fit the width, and only then drawn. A notice takes the place
 * of all this, and a remark gets a line of its own beneath.
 */
import { readApprovalMode } from '@tarn-code/core/config/approvalMode';
import type { GoalSnapshot } from '@tarn-code/core/goals/goalState';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import type { ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import { formatApprovalModeName } from '../../../slashCommands/settings/approvalModeTexts.ts';
import { stringWidth } from '../../../text/textWidth.ts';
import type { FooterFacts } from '../../conversation/footerFacts.ts';
import type { StatusLine } from '../../hooks/footer/useStatusLine.ts';
import { formatBinding } from '../../input/keyBindings.ts';
import { getApprovalModeIndicatorColor } from '../../prompt/approvalModeStyle.ts';
import { Box, Text } from '../../renderer/elements.ts';
import { useOverflowState } from '../../renderer/OverflowProvider.tsx';
import { theme } from '../../themes/semanticColors.ts';
import { getUsedPercentage, resolveHideContextIndicator } from './statusLinePresets.ts';

interface FooterProps {
  approvalMode: string;
  facts: FooterFacts;
  statusLine: StatusLine;
  width: number;
  /** Nothing while vim mode is off. */
  vimMode?: string | undefined;
  /** The mark of what runs in the background has the keys. */
  isBackgroundFocused?: boolean;
  /** Rows that came below what the user is reading. */
  newRows?: number;
  /** Said in the place of everything else, such as how to end the session. */
  notice?: string | undefined;
  /** In a line of its own. */
  remark?: string;
}

interface Item {
  text: string;
  color?: string | undefined;
  isInverse?: boolean;
  /** The highest goes first when the row is narrow. */
  rank: number;
  /** What the end can be cut off from. */
  isLong?: boolean;
}

/** One row below the prompt. */
export function Footer(props: FooterProps): ReactNode {
  const { approvalMode, width, notice, statusLine } = props;
  // Without a provider around it nothing counts as cut off.
  const isCut = (useOverflowState()?.overflowingIds.size ?? 0) > 0;
  if (notice) {
    return (
      <Text color={theme.status.warning} wrap="truncate">
        {notice}
      </Text>
    );
  }
  const sign = approvalMode === 'default' ? '⏸ ' : '';
  const modeName = `${sign}${formatApprovalModeName(approvalMode)}`;
  const left = listLeftItems(props, isCut);
  const right = listRightItems(props);
  // Takes items out of both lists in place, so it has to run before anything below reads them. The
  // mode name is never dropped; its width is taken off the room beforehand.
  dropWhatDoesNotFit(left, right, width - stringWidth(modeName));
  const { config } = statusLine;
  // The output of a command may bring its own colours, so the secondary colour is not laid over
  // the right side then, nor when the theme colours are turned off.
  const hasColors = config?.type === 'command' || config?.useThemeColors === false;
  return (
    <>
      <Box width={width} justifyContent="space-between" columnGap={2}>
        <Box flexShrink={right.length > 0 ? 0 : 1}>
          <Text color={getApprovalModeIndicatorColor(approvalMode)} wrap="truncate">
            {modeName}
            {left.map(({ text, color, isInverse = false }) => (
              <Text key={text} color={color ?? theme.text.secondary}>
                {'  '}
                <Text inverse={isInverse}>{text}</Text>
              </Text>
            ))}
          </Text>
        </Box>
        <Text {...(!hasColors && { color: theme.text.secondary })} wrap="truncate">
          {right.map(({ text, color }, index) => (
            <Text key={text} {...(color && { color })}>
              {index > 0 ? ` · ${text}` : text}
            </Text>
          ))}
        </Text>
      </Box>
      {props.remark && (
        <Text color={theme.text.secondary} wrap="truncate">
          {props.remark}
        </Text>
      )}
    </>
  );
}

function listLeftItems(props: FooterProps, isCut: boolean): Item[] {
  const { approvalMode, facts, vimMode, isBackgroundFocused = false, newRows = 0 } = props;
  const goal = describeGoal(facts.goal);
  const { connecting } = facts;
  const cycleHint =
    process.platform === 'win32' ? t('(tab to cycle)') : t('(shift + tab to cycle)');
  // The order here is the order on the screen. The rank decides only what gives way first: the key
  // hint with 9 goes before the connecting servers with 8, and vim mode with 1 stays longest.
  return [
    // One key at a time: the one that helps with what is on the screen.
    ...(isCut
      ? [{ text: t('({{key}} shows all)', { key: formatBinding('expandDetails') }), rank: 9 }]
      : readApprovalMode(approvalMode)
        ? [{ text: cycleHint, rank: 9 }]
        : []),
    ...(vimMode ? [{ text: vimMode, rank: 1 }] : []),
    ...(newRows > 0
      ? [
          {
            text: `↓ ${describeNewRows(newRows)}`,
            color: theme.text.accent,
            rank: 1,
          },
        ]
      : []),
    ...(facts.background
      ? [{ text: facts.background, isInverse: isBackgroundFocused, rank: 2 }]
      : []),
    ...(facts.needsApproval
      ? [{ text: `⚠ ${t('needs approval')}`, color: theme.status.warning, rank: 1 }]
      : []),
    ...(goal ? [{ ...goal, rank: 2 }] : []),
    ...(connecting
      ? [
          {
            text: t('Connecting to MCP servers... ({{connected}}/{{total}})', {
              connected: String(connecting.connected),
              total: String(connecting.total),
            }),
            rank: 8,
          },
        ]
      : []),
    ...(facts.scheduledTaskCount > 0
      ? [
          {
            text: t('{{count}} scheduled', { count: String(facts.scheduledTaskCount) }),
            isInverse: isBackgroundFocused && !facts.background,
            rank: 3,
          },
        ]
      : []),
  ];
}

function describeNewRows(count: number): string {
  return count === 1 ? t('1 new row') : t('{{count}} new rows', { count: String(count) });
}

function listRightItems({ facts, statusLine }: FooterProps): Item[] {
  const used = getUsedPercentage({ ...facts, currentUsage: facts.promptTokenCount });
  // The preset is told whether the context is full, and has the say about hiding. A use of 0 shows
  // nothing either way, but 0.4 is above 0 and appears rounded as 0%.
  const isHidden = resolveHideContextIndicator(statusLine.config, used >= 100);
  // Status line items have ranks from 10 upwards, above everything else in the footer. They are
  // therefore the first to go, beginning with the last of them.
  return [
    ...(facts.serversInTrouble > 0
      ? [
          {
            text: t('servers not connected: {{count}}', { count: String(facts.serversInTrouble) }),
            color: theme.status.warning,
            rank: 1,
          },
        ]
      : []),
    ...(used > 0 && !isHidden
      ? [{ text: t('{{percent}}% of the context', { percent: String(Math.round(used)) }), rank: 4 }]
      : []),
    ...statusLine.items.map((text, index) => ({
      text: statusLine.config?.type === 'command' ? text : sanitizeLine(text),
      rank: 10 + index,
      isLong: statusLine.config?.type === 'command',
    })),
  ];
}

/** Marks and words of the goal that the session works for. */
function describeGoal({
  goal,
  activity,
}: Partial<GoalSnapshot> = {}): { text: string; color?: string | undefined } | undefined {
  // Without a goal the status is undefined and falls to the default, so the caller adds no item.
  switch (goal?.status) {
    case 'active':
      return activity === 'verifying'
        ? { text: '○ checking' }
        : { text: '◎ active', color: theme.text.accent };
    case 'paused':
      return { text: '! paused', color: theme.status.warning };
    case 'blocked':
      return { text: '✗ blocked', color: theme.status.error };
    case 'usage_limited':
      return { text: '! usage limited', color: theme.status.warning };
    default:
      return undefined;
  }
}

function dropWhatDoesNotFit(left: Item[], right: Item[], room: number): void {
  // Counts one gap up front and one after each item: texts of 10 and 20 columns make 3 + 13 + 23 =
  // 39. A long item counts with at most 12 columns, since the drawing can truncate it; 50 columns
  // of command output still count as 12.
  const measure = () =>
    [...left, ...right].reduce((sum, { text, isLong = false }) => {
      const textWidth = stringWidth(text);
      return sum + (isLong ? Math.min(textWidth, MIN_COLUMNS) : textWidth) + GAP;
    }, GAP);
  // Measured anew after each removal. Empty lists still measure 3, so in a very narrow window only
  // the check of the lengths ends the loop.
  while (measure() > room && left.length + right.length > 0) {
    const items = [...left, ...right];
    // Among equal ranks the later item wins, and the right side comes after the left. With vim
    // mode and servers in trouble both at 1, the servers go first.
    const last = items.reduce((a, b) => (b.rank >= a.rank ? b : a));
    // Found by identity, which works because each item is a fresh object that stands in one list
    // only.
    const list = right.includes(last) ? right : left;
    list.splice(list.indexOf(last), 1);
  }
}

/**
 * Wide enough for either side: items on the left are set off by two spaces, those on the right by
 * a dot between two spaces, which takes three columns.
 */
const GAP = 3;
/** With less of it the output of a command tells nothing. */
const MIN_COLUMNS = 12;
