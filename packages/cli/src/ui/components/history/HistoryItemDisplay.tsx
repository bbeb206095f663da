/*
 * Draws one entry of the conversation by looking up its kind in a table of drawing functions. The
 * outer component sets width and distance and wraps the entry in an error boundary; the body
 * inside finds the row, first in the table it was given and then in the default one. Most rows
 * hand the fields of the entry to a message component, while answers and thoughts are laid out
 * here, beside a narrow column for their sign. The view travels along unchanged, and each row
 * takes from it what it needs.
 */
import { TURN_TEXTS } from '@tarn-code/core/engine/conversation/turnTexts';
import type { GoalStateCause } from '@tarn-code/core/goals/goalState';
import { sanitizeLine, sanitizeMultilineForDisplay } from '@tarn-code/core/utils/text/sanitizeText';
import { memo, type ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import { projectSummary, toResultText } from '../../../slashCommands/shared/resultTexts.ts';
import { nameGoalChange } from '../../history/goalStatus.ts';
import type { HistoryItem, HistoryItemContent } from '../../history/historyItem.ts';
import { MarkdownDisplay } from '../../markdown/MarkdownDisplay.tsx';
import type { SourceBlockCounts } from '../../markdown/sourceBlocks.ts';
import { Box, Text } from '../../renderer/elements.ts';
import { markAsDecoration } from '../../renderer/textRows.ts';
import { supportsHyperlinks } from '../../terminal/hyperlinkSupport.ts';
import { hyperlink } from '../../terminal/osc.ts';
import { ICON } from '../../themes/icons.ts';
import { theme } from '../../themes/semanticColors.ts';
import { AdvisorBox } from '../messages/AdvisorBox.tsx';
import { BtwMessage } from '../messages/BtwMessage.tsx';
import { CompressionMessage } from '../messages/CompressionMessage.tsx';
import { ContextUsageMessage } from '../messages/ContextUsageMessage.tsx';
import { DoctorMessage } from '../messages/DoctorMessage.tsx';
import { EntryWidth, NoticeMessage } from '../messages/NoticeMessage.tsx';
import { StatsMessage } from '../messages/StatsMessage.tsx';
import { SystemInfoBox } from '../messages/SystemInfoBox.tsx';
import type { ImageHost } from '../messages/TerminalImageMessage.tsx';
import { ToolGroupMessage } from '../messages/ToolGroupMessage.tsx';
import { ToolsListMessage } from '../messages/ToolsListMessage.tsx';
import { MaxSizedBox } from '../shared/MaxSizedBox.tsx';
import { ErrorBoundary } from './ErrorBoundary.tsx';
import { getHistoryItemMarginTop } from './historySpacing.ts';

export interface HistoryItemView {
  /** In columns. */
  width: number;
  /** The entry may still change, and all of it has to fit into the height. */
  isPending?: boolean;
  /**
   * In rows. Answers heed it while they are pending, and tool groups get it whenever it is given.
   * Thoughts ignore it and have a limit of their own.
   */
  availableTerminalHeight?: number;
  /** Where a growing text is drawn from, in a list that the user scrolls. */
  firstShownRow?: number;
  /** What earlier entries hold, so that the numbers for copying go on. */
  sourceCopyIndexOffsets?: SourceBlockCounts;
  config: ImageHost;
  /**
   * Has an effect on tool groups that are finished; while one is pending, the arguments stay
   * hidden.
   */
  showToolCallArgs?: boolean;
  /** Nothing but the header stands above it, which keeps its own distance. */
  isFirst?: boolean;
  /** All of a long thought is shown. */
  isUnfolded?: boolean;
}

interface HistoryItemDisplayProps extends HistoryItemView {
  item: HistoryItemContent | HistoryItem;
  /** Kinds that a screen draws in a way of its own. */
  displays?: Partial<DisplayTable>;
}

/** One entry of the conversation, with the distance that it keeps. */
export const HistoryItemDisplay = memo(function HistoryItemDisplay({
  item,
  displays = DISPLAYS,
  ...view
}: HistoryItemDisplayProps): ReactNode {
  // The distance is set outside the boundary, so an entry that fails keeps its place and the
  // message stands where it would have been. Because of memo, which compares props by identity, a
  // growing entry has to arrive as a new object: one changed in place would stay as it was drawn.
  return (
    <Box flexDirection="column" width={view.width} marginTop={getHistoryItemMarginTop(item.type)}>
      <ErrorBoundary recordForExitEcho>
        <EntryWidth value={view.width}>
          <ItemBody item={item} displays={displays} view={view} />
        </EntryWidth>
      </ErrorBoundary>
    </Box>
  );
});

interface ItemBodyProps {
  item: HistoryItemContent;
  displays: Partial<DisplayTable>;
  view: HistoryItemView;
}

/**
 * A screen may replace single rows: if `displays` holds just `info`, a `user` entry still gets the
 * default row. Object.hasOwn ignores inherited names, so a kind called "constructor" is unknown
 * and does not find a function of Object. A row that is present but undefined counts as found, and
 * its entry gets the notice below instead of the default drawing.
 */
function ItemBody({ item, displays, view }: ItemBodyProps): ReactNode {
  // Transcripts of other versions hold kinds that this one does not know.
  const table = [displays, DISPLAYS].find(each => Object.hasOwn(each, item.type));
  const draw: ((item: never, view: HistoryItemView) => ReactNode) | undefined = table?.[item.type];
  // The kind comes from stored data here, so it is turned into a string and sanitized before it is
  // shown.
  if (!draw) {
    const text = t('An entry of the kind {{type}}, which this version can not show.', {
      type: sanitizeLine(String(item.type)),
    });
    return <NoticeMessage sign="?" text={text} isDim />;
  }
  // The compiler does not see that the row was found by the kind of this very item.
  return draw(item as never, view);
}

/**
 * Finds the entry type for a kind. The `infer Item` makes the condition run for each member of the
 * union on its own. The test asks whether the kind is among those of the member, not the other way
 * round, so that a member declared with several kinds, such as 'a' | 'b', is found for 'a' as well
 * as for 'b'.
 */
type ItemOf<Type> = HistoryItemContent extends infer Item
  ? Item extends { type: infer Own }
    ? Type extends Own
      ? Item
      : never
    : never
  : never;

/**
 * Requires a row for each kind in the union, with an item of the fitting type. A kind added to the
 * entries without a row in the default table does not compile.
 */
export type DisplayTable = {
  [Type in HistoryItemContent['type']]: (item: ItemOf<Type>, view: HistoryItemView) => ReactNode;
};

/** A new kind of entry is a new row here. */
const DISPLAYS: DisplayTable = {
  // Found at a glance when scrolling back.
  user: ({ text }, { isFirst = false }) => (
    <Box paddingTop={isFirst ? 0 : 1}>
      <NoticeMessage sign=">" text={text} isBold />
    </Box>
  ),
  // Many models begin with line breaks, and the sign would stand above the answer.
  vururi: ({ text }, { sourceCopyIndexOffsets: _, ...view }) => (
    <Answer text={text.replace(/^\s*\n/, '')} sign="✦" view={view} />
  ),
  // The continuation of an answer. Its leading line breaks stay, because they are the gap to the
  // part before, and the blank sign keeps the text in the same column. Unlike the first part, it
  // passes the offsets on, so the numbers for copying continue.
  vururi_content: ({ text }, view) => <Answer text={text} sign=" " view={view} />,
  vururi_thought: (item, view) => <Thought {...item} sign="∴" view={view} />,
  vururi_thought_content: (item, view) => <Thought {...item} sign=" " view={view} />,
  // The height is passed on for finished groups too, if the caller gives one. Without a height the
  // property is left out altogether.
  tool_group: (
    group,
    { width, isPending = false, availableTerminalHeight, config, showToolCallArgs = false },
  ) => (
    <ToolGroupMessage
      group={group}
      isPending={isPending}
      width={width}
      config={config}
      // What is still running has to fit into the screen.
      showArgs={showToolCallArgs && !isPending}
      {...(availableTerminalHeight !== undefined && { availableHeight: availableTerminalHeight })}
    />
  ),
  // Without a text for the link, its address serves as the label, which drawLink then recognizes
  // and does not write twice.
  info: ({ text, linkUrl, linkText }) => (
    <NoticeMessage sign="ℹ" text={text}>
      {linkUrl && <Text>{drawLink(sanitizeLine(linkText ?? linkUrl), linkUrl)}</Text>}
    </NoticeMessage>
  ),
  success: ({ text }) => <NoticeMessage sign="✓" text={text} color={theme.status.success} />,
  // Removes the word just at the very beginning and in this exact form, so a "Warning: " later in
  // the text stays.
  warning: ({ text }) => (
    // In a terminal without this screen the word stands for the sign.
    <NoticeMessage sign="⚠" text={text.replace(/^Warning: /, '')} color={theme.status.warning} />
  ),
  notification: ({ text }) => (
    <NoticeMessage sign={ICON.CIRCLE_FILLED} text={text} isDim marksNames />
  ),
  error: ({ text, hint }) => (
    <NoticeMessage sign={ICON.CROSS} text={text} color={theme.status.error}>
      {hint && <Text color={theme.text.secondary}>{sanitizeLine(hint)}</Text>}
    </NoticeMessage>
  ),
  away_recap: ({ text }) => <NoticeMessage sign="※" text={text} isDim />,
  btw: (item, { width }) => <BtwMessage {...item} width={width} />,
  advisor: ({ text, model }, { width }) => (
    <AdvisorBox text={text} model={model} containerWidth={width} />
  ),
  memory_saved: ({ text }) => <NoticeMessage sign="✎" text={text} isDim />,
  retry_countdown: ({ text }) => (
    <NoticeMessage sign="↻" text={text} color={theme.status.warning} />
  ),
  compression: ({ compression }) => <CompressionMessage compression={compression} />,
  goal_status: ({ kind, condition, lastReason }) => (
    <NoticeMessage sign={ICON.BULLSEYE} text={`${t('Goal')} (${kind}): ${condition}`} isDim>
      {lastReason && <Text dimColor>{sanitizeLine(lastReason)}</Text>}
    </NoticeMessage>
  ),
  // Unlike the kind above, which shows its raw name in brackets, this one words the change of the
  // goal through describeGoal.
  goal_state: ({ cause, objective, lastReason }) => (
    <NoticeMessage sign={ICON.BULLSEYE} text={describeGoal(cause, objective)} isDim>
      {lastReason && <Text dimColor>{sanitizeLine(lastReason)}</Text>}
    </NoticeMessage>
  ),
  about: ({ systemInfo }, { width }) => <SystemInfoBox width={width} systemInfo={systemInfo} />,
  stats: (item, { width }) => <StatsMessage width={width} {...item} />,
  context_usage: ({ usage }, { width }) => <ContextUsageMessage width={width} usage={usage} />,
  doctor: ({ checks }, { width }) => <DoctorMessage width={width} checks={checks} />,
  tools_list: item => <ToolsListMessage {...item} />,
  summary: ({ summary }) => <NoticeMessage sign="✎" text={projectSummary(summary)} />,
  // A stage "Reading" at 40 becomes "Reading 40%".
  insight_progress: ({ stage, percentage }) => (
    <NoticeMessage sign="…" text={`${stage} ${percentage}%`} isDim />
  ),
  insight_ready: item => (
    <NoticeMessage sign="✓" text={toResultText(item)} color={theme.status.success} />
  ),
  insight_error: ({ text }) => (
    <NoticeMessage sign={ICON.CROSS} text={text} color={theme.status.error} />
  ),
  help: ({ text }) => <NoticeMessage sign=" " text={text} />,
  quit: ({ text }) => <NoticeMessage sign=" " text={text} />,
  // The sentence comes from the core, and `t` puts the reason into it.
  user_prompt_submit_blocked: ({ reason }) => (
    <NoticeMessage
      sign={ICON.CROSS}
      text={t(TURN_TEXTS.refusedPrompt, { reason })}
      color={theme.status.error}
    />
  ),
};

/**
 * An objective that is missing or empty gives the state alone, without a colon that leads nowhere.
 */
function describeGoal(cause: GoalStateCause, objective = ''): string {
  const state = nameGoalChange(cause);
  return objective ? `${state}: ${objective}` : state;
}

/**
 * Where the terminal can't hide an address behind a label, the address has to be readable: "Docs"
 * becomes "Docs: " with the address behind it. If both are the same, it is written once. The label
 * is expected to be sanitized by the caller.
 */
function drawLink(label: string, url: string): string {
  if (supportsHyperlinks()) return hyperlink(label, url);
  return label === url ? label : `${label}: ${sanitizeLine(url)}`;
}

/**
 * One column for the sign and one for the gap. Answers and thoughts both subtract it from their
 * width, so 60 columns leave 58 for the text. A change here shifts both in the same way.
 */
const SIGN_COLUMNS = 2;

/**
 * The sign has a box of its own that must not shrink, so wrapped rows of the answer line up beside
 * it and not below it. The text gets at least one column, even if the width is 2 or less.
 */
function Answer({
  text,
  sign,
  view,
}: {
  text: string;
  sign: string;
  view: HistoryItemView;
}): ReactNode {
  // The height goes to the Markdown just while the answer may still change; a finished one is
  // passed without a limit. Values that are undefined are left out instead of being handed on as
  // undefined.
  const { width, isPending = false, availableTerminalHeight, sourceCopyIndexOffsets } = view;
  const { firstShownRow } = view;
  return (
    <Box>
      <Box ref={markAsDecoration} width={SIGN_COLUMNS} flexShrink={0}>
        <Text color={theme.text.accent}>{sign}</Text>
      </Box>
      <MarkdownDisplay
        text={text}
        isPending={isPending}
        contentWidth={Math.max(1, width - SIGN_COLUMNS)}
        {...(isPending && availableTerminalHeight !== undefined && { availableTerminalHeight })}
        {...(firstShownRow !== undefined && { firstShownRow })}
        {...(sourceCopyIndexOffsets && { sourceCopyIndexOffsets })}
      />
    </Box>
  );
}

/**
 * Shows the subject, if there is one, as the first row above the text. The number of rows is
 * limited whether the thought is still growing or finished, and `isUnfolded` alone lifts that
 * limit.
 */
function Thought({
  text,
  subject,
  sign,
  view: { width, isUnfolded = false },
}: {
  text: string;
  subject?: string;
  sign: string;
  view: HistoryItemView;
}): ReactNode {
  // Takes the stars off a line that consists of nothing but one bold passage, since this text is
  // not drawn as Markdown. "**Then**" becomes "Then"; a line with other words around the stars
  // stays as it is.
  const plain = text.replace(/^\*\*([^*\n]+)\*\*$/gm, '$1');
  // Dropping empty parts before joining keeps a missing subject from leaving a blank first row.
  // Sanitizing comes last, so it covers the subject and the text alike.
  const shown = sanitizeMultilineForDisplay([subject, plain].filter(Boolean).join('\n'));
  // THOUGHT_ROWS is declared further down, which works because it is read when a thought is drawn,
  // after the module has loaded.
  return (
    <Box>
      <Box ref={markAsDecoration} width={SIGN_COLUMNS} flexShrink={0}>
        <Text dimColor>{sign}</Text>
      </Box>
      <MaxSizedBox
        maxWidth={Math.max(1, width - SIGN_COLUMNS)}
        {...(!isUnfolded && { maxHeight: THOUGHT_ROWS })}
        overflowDirection="bottom"
        registerOverflow={false}
      >
        <Text dimColor italic>
          {shown}
        </Text>
      </MaxSizedBox>
    </Box>
  );
}

/** Enough to see where a thought leads. Some models think for pages. */
const THOUGHT_ROWS = 6;
