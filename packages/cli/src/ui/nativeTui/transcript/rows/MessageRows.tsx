/*
 * Draws the rows for thoughts, for the user's own input and for recaps. A thought's header and
 * folding both come from thinkingMeta, which depends on whether the thought is done and whether it
 * is unfolded. Thoughts and recaps are sanitized here before they are drawn.
 */
import { sanitizeMultilineForDisplay } from '@tarn-code/core/utils/text/sanitizeText';
import type { ReactNode } from 'react';
import { t } from '../../../../i18n/translate.ts';
import type { HistoryItemView } from '../../../components/history/HistoryItemDisplay.tsx';
import { NoticeMessage } from '../../../components/messages/NoticeMessage.tsx';
import { MaxSizedBox } from '../../../components/shared/MaxSizedBox.tsx';
import { Box, Text } from '../../../renderer/elements.ts';
import { markAsDecoration } from '../../../renderer/textRows.ts';
import { ICON } from '../../../themes/icons.ts';
import { theme } from '../../../themes/semanticColors.ts';

interface ThinkingMeta {
  icon: string;
  label: string;
  hint?: string;
  isCollapsed: boolean;
}

/** A thought is read while it is thought. Afterwards a line tells that there was one. */
export function thinkingMeta(isDone: boolean, isExpanded: boolean): ThinkingMeta {
  // While it is pending the thought is open whatever `isExpanded` says, and has no hint, since it
  // can't be folded yet.
  if (!isDone) return { icon: BECAUSE, label: t('Thinking…'), isCollapsed: false };
  return {
    icon: THEREFORE,
    label: t('Thought'),
    hint: isExpanded ? t('(click to collapse)') : t('(click or ctrl+o to expand)'),
    isCollapsed: !isExpanded,
  };
}

const BECAUSE = '∵';
const THEREFORE = '∴';

interface ThinkingRowProps {
  text: string;
  subject?: string;
  /** It goes on with the entry above it, which has the header. */
  isContinued: boolean;
  view: HistoryItemView;
}

export function ThinkingRow({ text, subject, isContinued, view }: ThinkingRowProps): ReactNode {
  // The body is indented by two columns, so its box gets width - 2, but at least 1: a width of 80
  // leaves 78, a width of 2 still leaves 1.
  const { width, isPending = false, isUnfolded = false } = view;
  // A continued entry uses only `isCollapsed`. Once done and folded it draws nothing at all, and
  // the header above stands for it.
  const { icon, label, hint, isCollapsed } = thinkingMeta(!isPending, isUnfolded);
  // Only a line that is bold as a whole loses its asterisks: "**Plan**" becomes "Plan", while "a
  // **b** c" stays as it is.
  const plain = text.replace(/^\*\*([^*\n]+)\*\*$/gm, '$1');
  // The filter drops a missing or empty subject, which would otherwise add a blank first line. If
  // nothing is left after trimming, the body is left out.
  const shown = sanitizeMultilineForDisplay([subject, plain].filter(Boolean).join('\n')).trim();
  return (
    <>
      {!isContinued && (
        <Box ref={markAsDecoration}>
          <Text dimColor wrap="truncate">
            {`${icon} ${label}${hint ? ` ${hint}` : ''}`}
          </Text>
        </Box>
      )}
      {!isCollapsed && shown && (
        <Box paddingLeft={2}>
          <MaxSizedBox
            maxWidth={Math.max(1, width - 2)}
            // Of one that grows, the newest rows.
            {...(isPending && { maxHeight: PENDING_ROWS })}
            overflowDirection="top"
            registerOverflow={false}
          >
            <Text dimColor italic>
              {shown}
            </Text>
          </MaxSizedBox>
        </Box>
      )}
    </>
  );
}

/**
 * Holds only while the thought is pending. A finished one that is unfolded gets no height limit
 * from here.
 */
const PENDING_ROWS = 6;

/** What the user has run himself, as a shell shows it. */
export function UserRow({ text, isShell }: { text: string; isShell: boolean }): ReactNode {
  if (!isShell) return <NoticeMessage sign=">" text={text} isBold />;
  // The sign takes the place of the typed mark, so "! ls -l" is shown as "$" and "ls -l".
  return <NoticeMessage sign="$" text={text.replace(/^!\s*/, '')} color={theme.text.accent} />;
}

export function RecapRow({ text }: { text: string }): ReactNode {
  return (
    <Text dimColor>
      {`${ICON.REFERENCE} `}
      <Text bold>{`${t('recap:')} `}</Text>
      <Text italic>{sanitizeMultilineForDisplay(text)}</Text>
    </Text>
  );
}
