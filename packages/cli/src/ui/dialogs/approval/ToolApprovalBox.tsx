import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { ToolConfirmationOutcome } from '@tarn-code/core/tools/base/toolTypes';
import { Box, Text } from 'ink';
import { type ReactNode, useMemo } from 'react';
import { t } from '../../../i18n/translate.ts';
import { Frame } from '../../components/shared/Frame.tsx';
import { RadioButtonSelect } from '../../components/shared/RadioButtonSelect.tsx';
import { keyMatchers } from '../../input/keyMatchers.ts';
import type { KeypressEvent } from '../../input/keypressEvent.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { wrapText } from '../../markdown/wrapText.ts';
import { makeVisibleLine } from '../../text/visibleText.ts';
import { theme } from '../../themes/semanticColors.ts';
import { AskUserQuestionDialog } from './AskUserQuestionDialog.tsx';
import { describeQuestion, drawApprovalBody } from './approvalBody.ts';
import {
  type ApprovalOption,
  buildApprovalOptions,
  describeCutScope,
  type FolderTrust,
} from './approvalOptions.ts';
import { ScrolledRows } from './ScrolledRows.tsx';
import { useTypingGuard } from './useTypingGuard.ts';
import type { WaitingApproval } from './waitingApprovals.ts';

interface ToolApprovalBoxProps {
  approval: WaitingApproval;
  width: number;
  /** How many rows the box may take, all in all. */
  availableHeight?: number;
  /** Paths are shown as seen from here. */
  workingDir: string;
  /** Whether the user has an editor in which a change can be edited. */
  hasEditor: boolean;
  /** Without trust, what the project's settings allow does not count. */
  isTrusted?: FolderTrust;
  isFocused?: boolean;
  /** Gets what was typed for the prompt while the box was there. */
  onPromptKey?: (key: KeypressEvent) => void;
}

/** Asks the user about one call. The next one that waits gets a new box. */
export function ToolApprovalBox(props: ToolApprovalBoxProps): ReactNode {
  const { approval } = props;
  // After the editor was used, the same call asks again with another proposal.
  const proposal = approval.details.type === 'edit' ? approval.details.fileDiff : '';
  return <Question key={`${approval.callId}\n${proposal}`} {...props} />;
}

function Question({
  approval,
  width,
  availableHeight,
  workingDir,
  hasEditor,
  isTrusted = true,
  isFocused = true,
  onPromptKey = () => {},
}: ToolApprovalBoxProps): ReactNode {
  const { details, asker } = approval;
  const takesText = details.type === 'ask_user_question';
  const guard = useTypingGuard({ isActive: isFocused, takesText, onPromptKey });
  const takesKeys = guard.takesKeys && isFocused;
  const contentWidth = Math.max(1, width - FRAME_COLUMNS);
  const options = buildApprovalOptions(details, hasEditor, isTrusted);
  const body = useMemo(
    () => drawApprovalBody(approval, contentWidth, workingDir),
    [approval, contentWidth, workingDir],
  );
  const scope = describeCutScope(details, options, contentWidth - LIST_MARK_COLUMNS);
  const remarks = useMemo(
    () => getRemarks(approval, scope, contentWidth),
    [approval, scope, contentWidth],
  );
  const answer = (outcome: ToolConfirmationOutcome, answers?: Record<string, unknown>) => {
    if (!guard.isOpen()) return;
    details
      .onConfirm(outcome, answers && { answers })
      .catch(error => logger.error('An answer could not be given:', error));
  };
  useKeypress(
    key => {
      if (takesKeys && keyMatchers.escape(key)) answer(ToolConfirmationOutcome.Cancel);
    },
    { isActive: isFocused },
  );

  const height = availableBodyContentHeight(availableHeight, options, remarks.length);
  const gap = isLow(availableHeight) ? 0 : 1;
  return (
    <Frame width={width} borderColor={theme.status.warning}>
      {asker && (
        <Text color={theme.text.secondary} wrap="truncate">
          {t('{{name}} asks:', { name: makeVisibleLine(asker) })}
        </Text>
      )}
      {remarks.map(remark => (
        <Text key={remark} color={theme.status.warning} wrap="truncate">
          {remark}
        </Text>
      ))}
      {details.type === 'ask_user_question' ? (
        <AskUserQuestionDialog
          questions={details.questions}
          width={contentWidth}
          isFocused={takesKeys}
          onSubmit={answers => answer(ToolConfirmationOutcome.ProceedOnce, answers)}
        />
      ) : (
        <>
          <Box marginBottom={gap}>
            <Text bold wrap="truncate-middle">
              {describeQuestion(details, workingDir)}
            </Text>
          </Box>
          <Box flexDirection="column" marginBottom={gap}>
            <ScrolledRows
              rows={body}
              isFocused={takesKeys}
              {...(height !== undefined && { height })}
            />
          </Box>
          <RadioButtonSelect
            items={options.map(option => ({ key: option.value, ...option }))}
            isFocused={takesKeys}
            onSelect={answer}
          />
        </>
      )}
    </Frame>
  );
}

/** Border and padding on both sides. */
const FRAME_COLUMNS = 4;
/** The arrow and the number before an option. */
const LIST_MARK_COLUMNS = 5;
const logger = createDebugLogger('APPROVAL');

/** Everything that speaks against a hasty yes. */
function getRemarks(
  { details }: WaitingApproval,
  scope: string | undefined,
  width: number,
): string[] {
  const { warnings = [], autoModeFallback } = details;
  const fallback = autoModeFallback?.message;
  return [...warnings, ...(fallback ? [fallback] : []), ...(scope ? [scope] : [])].flatMap(text =>
    wrapText(`⚠ ${makeVisibleLine(text)}`, width, { hard: true }),
  );
}

/** What is left for the body, or nothing while nobody knows the height. */
export function availableBodyContentHeight(
  availableHeight: number | undefined,
  options: readonly ApprovalOption[],
  remarkRows: number,
): number | undefined {
  if (options.length === 0) throw new Error('Options not provided for confirmation message');
  if (availableHeight === undefined) return undefined;
  const surroundingRows = FRAME_ROWS + (isLow(availableHeight) ? 0 : GAP_ROWS);
  return Math.max(1, availableHeight - surroundingRows - options.length - remarkRows);
}

/** In the low terminal of an editor, every row is for what has to be judged. */
function isLow(availableHeight: number | undefined): boolean {
  return availableHeight !== undefined && availableHeight < LOW_BELOW;
}

const LOW_BELOW = 15;
/** The border and the question. */
const FRAME_ROWS = 3;
/** A blank line below both question and body. */
const GAP_ROWS = 2;
