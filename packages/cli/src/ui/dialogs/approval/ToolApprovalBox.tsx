import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import type { FolderTrust } from '@tarn-code/core/permissions/approvalAnswers';
import {
  type ToolCallConfirmationDetails,
  ToolConfirmationOutcome,
  type ToolConfirmationPayload,
  type UserQuestion,
} from '@tarn-code/core/tools/base/toolTypes';
import {
  type ReactNode,
  type RefObject,
  useContext,
  useEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { t } from '../../../i18n/translate.ts';
import { Reading } from '../../../text/reading.ts';
import { makeVisibleLine } from '../../../text/visibleText.ts';
import type { DrawnRow } from '../../components/messages/drawDiff.ts';
import { FRAME_COLUMNS } from '../../components/shared/Frame.tsx';
import { RadioButtonSelect } from '../../components/shared/RadioButtonSelect.tsx';
import { keyMatchers } from '../../input/keyMatchers.ts';
import type { KeypressEvent } from '../../input/keypressEvent.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { colorize } from '../../markdown/colorCarry.ts';
import { fitRows } from '../../markdown/fitRows.ts';
import { wrapText } from '../../markdown/wrapText.ts';
import { Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';
import { DialogFrame } from '../parts/DialogFrame.tsx';
import type { DialogHint } from '../parts/dialogLayout.ts';
import { describeKeys } from '../parts/keyHints.ts';
import { LineField } from '../parts/LineField.tsx';
import { ScrolledRows } from '../parts/ScrolledRows.tsx';
import { MIN_QUESTION_COLUMNS, TooLow } from '../parts/TooLow.tsx';
import {
  type AnswerNumber,
  InterruptedWorkContext,
  useTypingGuard,
} from '../parts/useTypingGuard.ts';
import { AskUserQuestionDialog } from './AskUserQuestionDialog.tsx';
import { describeApproval, drawApprovalBody } from './approvalBody.ts';
import { buildApprovalChoice } from './approvalOptions.ts';
import type { WaitingApproval } from './waitingApprovals.ts';

interface ToolApprovalBoxProps {
  approval: WaitingApproval;
  width: number;
  /** How many rows the box may take, all in all. */
  availableHeight: number;
  /** Paths are shown as seen from here. */
  workingDir: string;
  /** Whether the user has an editor in which a change can be edited. */
  hasEditor: boolean;
  /** Without trust, what the project's settings allow does not count. */
  isTrusted?: FolderTrust;
  isFocused?: boolean;
  /** Gets what was typed for the prompt while the box was there. */
  onPromptKey?: (key: KeypressEvent | undefined) => void;
}

/** Asks the user about one call. The next one that waits gets a new box. */
export function ToolApprovalBox(props: ToolApprovalBoxProps): ReactNode {
  const { approval } = props;
  const { callId } = approval;
  const answered = useRef<string>(undefined);
  const lastNumber = useRef<AnswerNumber>(undefined);
  const interrupted = useContext(InterruptedWorkContext);
  useEffect(
    () => () => {
      // The user was still at this one, and his next key is not for what takes its place.
      if (answered.current !== callId) interrupted.current = 'elsewhere';
    },
    [callId, interrupted],
  );
  // After the editor was used, the same call asks again with another proposal.
  const proposal = approval.details.type === 'edit' ? approval.details.fileDiff : '';
  // Keys that went to a running command a moment ago may still be meant for it.
  const focus = props.isFocused === false ? 'aside' : '';
  // Until now there was nothing to read.
  const room = hasRoom(props) ? '' : 'none';
  return (
    <Question
      key={[callId, focus, room, proposal].join('\n')}
      {...props}
      lastNumber={lastNumber}
      onAnswer={() => {
        answered.current = callId;
      }}
    />
  );
}

function hasRoom({ approval, width, availableHeight }: ToolApprovalBoxProps): boolean {
  const isLargeEnough = availableHeight >= MIN_BOX_ROWS && width >= MIN_QUESTION_COLUMNS;
  return approval.details.type === 'ask_user_question' || isLargeEnough;
}

interface QuestionProps extends ToolApprovalBoxProps {
  lastNumber: RefObject<AnswerNumber | undefined>;
  onAnswer: () => void;
}

function Question(props: QuestionProps): ReactNode {
  const { approval, width, availableHeight, workingDir, hasEditor, lastNumber, onAnswer } = props;
  const { isTrusted = true, isFocused = true, onPromptKey = () => {} } = props;
  const { details } = approval;
  const [isExplaining, setIsExplaining] = useState(false);
  const takesText = isExplaining || details.type === 'ask_user_question';
  const guard = useTypingGuard({ isActive: isFocused, takesText, onPromptKey, lastNumber });
  const takesKeys = guard.takesKeys && isFocused;
  const [reading] = useState(() => new Reading());
  const contentWidth = Math.max(1, width - FRAME_COLUMNS);
  const { options, scope } = buildApprovalChoice(
    details,
    { hasEditor, isTrusted },
    contentWidth - LIST_MARK_COLUMNS,
  );
  const isQuestion = details.type === 'ask_user_question';
  const rows = useMemo(() => {
    const fit = (drawn: readonly DrawnRow[]) => fitRows(drawn, contentWidth);
    return {
      warnings: fit(drawWarnings(details, contentWidth)),
      body: fit(drawApprovalBody(approval, contentWidth, workingDir)),
      scope: fit(scope ? draw(scope, contentWidth, theme.text.secondary) : []),
    };
  }, [approval, details, scope, contentWidth, workingDir]);
  const answer = (outcome: ToolConfirmationOutcome, payload?: ToolConfirmationPayload) => {
    if (!guard.isOpen()) return;
    onAnswer();
    details
      .onConfirm(outcome, payload)
      .catch(error => logger.error('An answer could not be given:', error));
  };
  // Its title says what would change, and nothing of it runs. Warnings have to be read in any case.
  const isForSkimming =
    (details.type === 'edit' || details.type === 'plan') && !scope && rows.warnings.length === 0;
  const choose = (outcome: ToolConfirmationOutcome) => {
    if (!guard.isOpen()) return;
    if (outcome === ToolConfirmationOutcome.Cancel) setIsExplaining(true);
    // What was edited is asked about once more.
    else if (
      isForSkimming ||
      outcome === ToolConfirmationOutcome.ModifyWithEditor ||
      reading.takesYes()
    ) {
      answer(outcome);
    }
  };
  const refuse = (words: string) => {
    const cancelMessage = words.trim();
    answer(ToolConfirmationOutcome.Cancel, cancelMessage ? { cancelMessage } : undefined);
  };
  const isReadable = hasRoom(props);
  useKeypress(
    key => {
      if (takesKeys && keyMatchers.escape(key)) answer(ToolConfirmationOutcome.Cancel);
    },
    { isActive: isFocused && !(isExplaining && isReadable) },
  );

  if (!isReadable) return <TooLow reading={reading} />;
  const arrange = (room: number) => arrangeRows(rows, room - countOptionRows(options.length, room));
  return (
    <DialogFrame
      title={describeApproval(approval, workingDir)}
      width={width}
      height={availableHeight}
      borderColor={theme.text.accent}
      hints={details.type === 'ask_user_question' ? describeQuestionKeys(details.questions) : []}
      minBodyRows={isQuestion ? 6 : options.length + MIN_CONTENT_ROWS}
    >
      {room =>
        details.type === 'ask_user_question' ? (
          <AskUserQuestionDialog
            questions={details.questions}
            width={room.width}
            height={room.rows}
            isFocused={takesKeys}
            onSubmit={answers => answer(ToolConfirmationOutcome.ProceedOnce, { answers })}
          />
        ) : (
          <>
            <QuestionRows {...arrange(room.rows)} isFocused={isFocused} reading={reading} />
            {isExplaining ? (
              <LineField
                width={room.width}
                placeholder={t('What to do instead; Enter alone only refuses, Esc goes back')}
                isFocused={takesKeys}
                onSubmit={refuse}
                onEscape={() => setIsExplaining(false)}
              />
            ) : (
              <RadioButtonSelect
                items={options.map(option => ({ key: option.value, ...option }))}
                isFocused={takesKeys}
                showScrollArrows
                leavesPageKeys
                maxItemsToShow={countOptionRows(options.length, room.rows)}
                onSelect={choose}
              />
            )}
          </>
        )
      }
    </DialogFrame>
  );
}

function describeQuestionKeys(questions: readonly UserQuestion[]): DialogHint[] {
  return describeKeys({
    move: true,
    choose: true,
    others: questions.length > 1 ? [{ key: 'Tab', does: t('turns the page') }] : [],
    escape: 'refuse',
  });
}

/** The answers scroll before what they are about is cut down to a line or two. */
function countOptionRows(count: number, rows: number): number {
  return Math.min(count, Math.max(MIN_OPTION_ROWS, rows - MIN_CONTENT_ROWS));
}

const MIN_OPTION_ROWS = 2;
/** The title, a row of what is asked about, one that tells of the rest, and two answers. */
const MIN_BOX_ROWS = 5;
const ROWS_FOR_GAP = 10;
/** Three of what is asked about, and one that tells how to see the rest. */
const MIN_CONTENT_ROWS = 4;
/** The arrow and the number before an option. */
const LIST_MARK_COLUMNS = 5;
const logger = createDebugLogger('APPROVAL');

interface RowsOfQuestion {
  warnings: readonly DrawnRow[];
  body: readonly DrawnRow[];
  scope: readonly DrawnRow[];
}

interface ArrangedRows {
  rows: readonly DrawnRow[];
  height: number;
  /** An empty row before the answers, where it hides nothing that would be seen without it. */
  hasGap: boolean;
}

/** What is asked about comes first. What does not fit scrolls, and what must be known leads it. */
function arrangeRows({ warnings, body, scope }: RowsOfQuestion, room: number): ArrangedRows {
  const parted = [...warnings, ...body, ...(scope.length > 0 ? [EMPTY_ROW, ...scope] : [])];
  if (parted.length <= room) {
    return { rows: parted, height: parted.length, hasGap: parted.length < room };
  }
  const dense = [...warnings, ...scope, ...body];
  if (dense.length <= room) return { rows: dense, height: dense.length, hasGap: false };
  const hasGap = room >= ROWS_FOR_GAP;
  const height = Math.max(1, room - (hasGap ? 1 : 0));
  // Of what is asked about, at least a row is seen before the first answer. Long warnings follow in full.
  const lead = warnings.slice(0, Math.max(0, height - 2));
  const rest = lead.length < warnings.length ? warnings : [];
  return { rows: [...lead, ...body, ...rest, ...scope], height, hasGap };
}

const EMPTY_ROW: DrawnRow = { text: ' ' };

function QuestionRows({
  rows,
  height,
  hasGap,
  ...scrolling
}: ArrangedRows & { isFocused: boolean; reading: Reading }): ReactNode {
  return (
    <>
      <ScrolledRows rows={rows} height={height} {...scrolling} />
      {hasGap && <Text> </Text>}
    </>
  );
}

/** Everything that speaks against a hasty yes. */
function drawWarnings(details: ToolCallConfirmationDetails, width: number): DrawnRow[] {
  const { warnings = [], autoModeFallback } = details;
  const fallback = autoModeFallback?.message;
  return [...warnings, ...(fallback ? [fallback] : [])].flatMap(text => drawWarning(text, width));
}

function drawWarning(text: string, width: number): DrawnRow[] {
  return draw(`⚠ ${text}`, width, theme.status.warning);
}

function draw(text: string, width: number, color: string | undefined): DrawnRow[] {
  return wrapText(makeVisibleLine(text), width, { hard: true }).map(row => ({
    text: colorize(row, color),
  }));
}
