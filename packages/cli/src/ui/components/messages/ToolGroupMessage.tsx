/*
 * Draws a group of tool calls, either summed up in one row or call by call with sign, name,
 * description and result. ToolGroupMessage shortens the errors first, then chooses between
 * QuietGroup and the plan of planGroup, which says what is shown and how high each result may be.
 * ToolRow draws a planned call and has forms of its own for refused calls and for the user's shell
 * commands. Descriptions and arguments are cut by the width before they are drawn.
 */
import { REFUSED_CALL } from '@tarn-code/core/engine/content/parts';
import { describeBehindName } from '@tarn-code/core/tools/base/describeBehindName';
import { isFileDiffDisplay } from '@tarn-code/core/tools/base/toolTypes';
import { readMember } from '@tarn-code/core/utils/json/members';
import { cutText } from '@tarn-code/core/utils/text/formatters';
import type { ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import { ellipsizeMiddle } from '../../../text/ellipsis.ts';
import { takeWidth } from '../../../text/textWidth.ts';
import { joinVisibleLines, makeVisibleLine } from '../../../text/visibleText.ts';
import {
  type HistoryItemToolGroup,
  type ToolCallDisplay,
  type ToolDisplayStatus,
  USER_SHELL_NAME,
} from '../../history/historyItem.ts';
import { wrapText } from '../../markdown/wrapText.ts';
import { Box, Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';
import { getColorForDisplay } from '../agents/agentColor.ts';
import { StatusSpinner } from '../toolGroups/StatusSpinner.tsx';
import { ToolElapsedTime } from '../toolGroups/ToolElapsedTime.tsx';
import {
  getActiveToolHint,
  getOverallStatus,
  isQuietGroup,
  readShellTimeout,
  summarizeToolGroup,
} from '../toolGroups/toolGroupStatus.ts';
import { describeAgentFigures } from './AgentResultView.tsx';
import { getFinishedAgent, hasVisibleResult, planGroup, shortenError } from './groupPlan.ts';
import { describeUnlessRepeated } from './repeatedDescription.ts';
import type { ImageHost } from './TerminalImageMessage.tsx';
import { ToolNameLine } from './ToolNameLine.tsx';
import { ToolResultView } from './ToolResultView.tsx';

interface ToolGroupMessageProps {
  group: HistoryItemToolGroup;
  isPending: boolean;
  width: number;
  availableHeight?: number;
  config: ImageHost;
  /** The arguments of each call, in two rows at most. */
  showArgs?: boolean;
}

/** The calls of one answer. What has become of each, its sign tells. */
export function ToolGroupMessage({
  group,
  isPending,
  width,
  availableHeight,
  config,
  showArgs = false,
}: ToolGroupMessageProps): ReactNode {
  // Comes before the planning, so the plan deals with the errors as they will be shown. At a width
  // of 80 the limit passed on is 3 * 80 = 240.
  const tools = group.tools.map(call => shortenError(call, ERROR_ROWS * width));
  // Arguments stand below their own call, so asking for them rules out the summary.
  if (!showArgs && isQuietGroup(tools)) return <QuietGroup tools={tools} isPending={isPending} />;
  // Only a pending group is held to a height; a finished one is planned without a limit. The width
  // is smaller by the sign column, because the results are indented by as much.
  const { shown, hiddenCount } = planGroup(
    tools,
    isPending ? availableHeight : undefined,
    width - STATUS_COLUMNS,
  );
  // The first call with confirmation details is the one being asked about. The rows compare by
  // identity, so it has to be taken from the array that was planned, not from group.tools. Without
  // such a call no row is marked.
  const asked = tools.find(({ confirmationDetails }) => confirmationDetails);
  return (
    <Box flexDirection="column" width={width}>
      {shown.map(({ tool, resultHeight }) => (
        <ToolRow
          key={tool.callId}
          tool={tool}
          isAsked={tool === asked}
          isPending={isPending}
          width={width}
          resultHeight={resultHeight}
          config={config}
          showArgs={showArgs}
        />
      ))}
      {hiddenCount > 0 && (
        <Text color={theme.text.secondary} wrap="truncate">
          {hiddenCount === 1
            ? t('... 1 more call')
            : t('... {{count}} more calls', { count: String(hiddenCount) })}
        </Text>
      )}
    </Box>
  );
}

function QuietGroup({
  tools,
  isPending,
}: {
  tools: readonly ToolCallDisplay[];
  isPending: boolean;
}): ReactNode {
  const status = getOverallStatus(tools);
  // A group that is no longer pending gets neither this hint nor a running time.
  const hint = isPending ? getActiveToolHint(tools) : undefined;
  // The ellipsis follows the summary in each state but Success. The time is that of the first
  // executing call, and undefined where none is executing.
  return (
    <>
      <Box>
        <Box width={STATUS_COLUMNS} flexShrink={0}>
          <StatusSign status={status} isPending={isPending} />
        </Box>
        <Text color={theme.text.secondary} wrap="truncate">
          {summarizeToolGroup(tools) + (status === 'Success' ? '' : '…')}
        </Text>
        {isPending && (
          <ToolElapsedTime
            status={status}
            executionStartTime={tools.find(it => it.status === 'Executing')?.executionStartTime}
          />
        )}
      </Box>
      {hint && (
        <Text color={theme.text.secondary} wrap="truncate">
          {`  ${hint}`}
        </Text>
      )}
    </>
  );
}

/**
 * Results and arguments are indented by this too, so they line up with the name behind the sign.
 */
const STATUS_COLUMNS = 2;
/** Commands can hold whole files. The question before them showed everything. */
const DESCRIPTION_ROWS = 3;
const ERROR_ROWS = 3;

/** A change in colours over many rows would look like one that was made. */
function isRefused({ status, resultDisplay: display }: ToolCallDisplay): boolean {
  if (status !== 'Canceled') return false;
  // A call that was stopped midway is canceled as well, so a text has to begin with REFUSED_CALL
  // to count as refused. A diff needs no such mark: being canceled is enough.
  return typeof display === 'string'
    ? display.startsWith(REFUSED_CALL)
    : isFileDiffDisplay(display);
}

interface ToolRowProps {
  tool: ToolCallDisplay;
  /** The question below is about this call. */
  isAsked: boolean;
  isPending: boolean;
  width: number;
  /**
   * At 0 the result is left out, while the line with the name stays.
   */
  resultHeight: number;
  config: ToolGroupMessageProps['config'];
  showArgs: boolean;
}

function ToolRow(props: ToolRowProps): ReactNode {
  const { tool, isAsked, isPending, width, resultHeight, config, showArgs } = props;
  const { name, status, args, resultDisplay, executionStartTime } = tool;
  const agent = getFinishedAgent(tool);
  const said = describeUnlessRepeated(tool, isAsked);
  // The figures of a finished agent are added before the cut, so both share the same limit.
  const described = agent ? `${said} · ${describeAgentFigures(agent)}` : said;
  // At a width of 80 this allows 3 * 80 = 240 cells.
  const description = describeShortly(described, DESCRIPTION_ROWS * width);
  // Decided before the result is looked at: a refused call gets one line in the secondary colour
  // and perhaps its reason, but its result is not drawn.
  if (isRefused(tool)) {
    const { refusalReason } = tool;
    return (
      <>
        <Text color={theme.text.secondary} wrap="truncate">
          {`- ${t('refused')}: ${t(name)} ${describeBehindName(name, description)}`}
        </Text>
        {refusalReason && <Text>{`  ${makeVisibleLine(refusalReason)}`}</Text>}
      </>
    );
  }
  const isOwn = name === USER_SHELL_NAME;
  // This is false where there is nothing to show. React draws nothing for false, so it can be
  // returned as it is or placed in the layout below.
  const shownResult = resultDisplay !== undefined && hasVisibleResult(tool) && resultHeight > 0 && (
    <Box flexDirection="column" paddingLeft={STATUS_COLUMNS}>
      <ToolResultView
        display={resultDisplay}
        // An error may quote code, which would lose its backticks.
        renderAsMarkdown={(tool.renderOutputAsMarkdown ?? false) && status !== 'Error'}
        availableHeight={resultHeight}
        width={Math.max(1, width - STATUS_COLUMNS)}
        config={config}
        isQuiet={!isOwn}
      />
    </Box>
  );
  // The prompt right above it is the command.
  if (isOwn) return shownResult;
  // The sign column keeps its width while the name line may shrink, so a long description does not
  // squeeze the sign.
  return (
    <Box flexDirection="column" flexShrink={0}>
      <Box>
        <Box width={STATUS_COLUMNS} flexShrink={0}>
          <StatusSign status={status} isPending={isPending} />
        </Box>
        <Box flexShrink={1}>
          <ToolNameLine
            name={name}
            description={description}
            status={status}
            emphasis={status === 'Success' ? 'low' : 'medium'}
            isShort={isPending}
            hideDescription={description === ''}
            nameColor={getColorForDisplay(readMember(resultDisplay, 'subagentColor'))}
          />
        </Box>
        {isPending && (
          <ToolElapsedTime
            status={status}
            executionStartTime={executionStartTime}
            timeoutMs={readShellTimeout(tool) ?? 0}
          />
        )}
      </Box>
      {showArgs && args && (
        <Box paddingLeft={STATUS_COLUMNS}>
          <Text color={theme.text.secondary}>{describeArgs(args, width - STATUS_COLUMNS)}</Text>
        </Box>
      )}
      {shownResult}
    </Box>
  );
}

/** Most of a long command is cut off before anything in it is made visible. */
function describeShortly(description: string, cells: number): string {
  // For 240 cells the first cut asks for 960, which bounds the work on a huge command but leaves
  // some slack. Making characters visible can change the width, so the exact cut to 240 has to
  // come last.
  return ellipsizeMiddle(joinVisibleLines(ellipsizeMiddle(description, 4 * cells)), cells);
}

/** As much as two rows hold: all of most calls. */
function describeArgs(args: object, width: number): string {
  // Cutting to 1000 characters first keeps large arguments from being wrapped as a whole, only for
  // nearly all rows to be dropped.
  const text = cutText(makeVisibleLine(JSON.stringify(args)), TOOL_ARGS_INLINE_MAX_CHARS);
  // JSON can run on for long without a blank, so rows may have to break within a word. The width
  // is kept at 1 or more for very narrow terminals.
  const rows = wrapText(text, Math.max(1, width), { hard: true });
  const shown = rows.slice(0, TOOL_ARGS_INLINE_MAX_LINES);
  // Only when rows were dropped does the last one kept give up a cell for the ellipsis. With five
  // rows at a width of 78, two stay, and the second is cut to 77 cells plus the ellipsis. It is
  // taken off the array and put back shortened, so the count stays at two.
  if (rows.length > shown.length) shown.push(`${takeWidth(shown.pop() ?? '', width - 1)}…`);
  return shown.join('\n');
}

const TOOL_ARGS_INLINE_MAX_CHARS = 1000;
const TOOL_ARGS_INLINE_MAX_LINES = 2;

function StatusSign({
  status,
  isPending,
}: {
  status: ToolDisplayStatus;
  isPending: boolean;
}): ReactNode {
  // A call can still be marked as executing in a group that is no longer pending. It then gets the
  // fixed sign below, so no spinner runs in an entry that is finished.
  if (status === 'Executing' && isPending) return <StatusSpinner altText={t('running')} />;
  return <Text color={getStatusColor(status)}>{SIGNS[status]}</Text>;
}

/**
 * The type asks for every status, so a new one does not compile until it has a sign here.
 */
const SIGNS: Readonly<Record<ToolDisplayStatus, string>> = {
  Pending: 'o',
  Confirming: '?',
  Executing: '⊷',
  Success: '✓',
  Canceled: '-',
  Error: '✗',
};

/** Only what the user should look at. */
function getStatusColor(status: ToolDisplayStatus): string | undefined {
  // Success, Pending, Executing and Canceled all end in the default and share one colour, so only
  // their signs tell them apart.
  switch (status) {
    case 'Error':
      return theme.status.error;
    case 'Confirming':
      return theme.text.accent;
    default:
      return theme.text.secondary;
  }
}
