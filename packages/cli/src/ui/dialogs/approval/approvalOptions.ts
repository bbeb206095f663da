/*
 * Turns the answers that are possible for a tool call into labelled options for the user, in the
 * order that listApprovalAnswers gives. The labels are first built with the scope of "always"
 * inside them. If one of these is wider than the space for it, they are built again without the
 * scope, which is then returned once beside the options.
 */
import {
  type AnswerCircumstances,
  describeAlwaysScope,
  listApprovalAnswers,
} from '@tarn-code/core/permissions/approvalAnswers';
import {
  type ToolCallConfirmationDetails,
  ToolConfirmationOutcome,
} from '@tarn-code/core/tools/base/toolTypes';
import { t } from '../../../i18n/translate.ts';
import { makeVisibleLine } from '../../../text/visibleText.ts';
import { getWidestWidth } from '../../markdown/fitRows.ts';

export interface ApprovalOption {
  label: string;
  value: ToolConfirmationOutcome;
}

/** What "always" would allow stands in its answers, if it fits there; else it is told once. */
export interface ApprovalChoice {
  options: ApprovalOption[];
  scope?: string;
}

export function buildApprovalChoice(
  details: ToolCallConfirmationDetails,
  circumstances: AnswerCircumstances,
  labelWidth: number,
): ApprovalChoice {
  const answers = listApprovalAnswers(details, circumstances);
  const what = makeVisibleLine(describeAlwaysScope(details));
  const describe = (scope: string) =>
    answers.map(value => ({ value, label: describeAnswer(value, details, scope) }));
  // Without a scope the suffix stays empty, so no label ends in a lone colon.
  const options = describe(what && `: ${what}`);
  // Only a label that holds the scope counts, as leaving the scope out would not shorten another.
  // In English, "Always allow in this project: npm run build" takes 43 columns and so is cut at a
  // labelWidth of 40.
  const isCut = options.some(
    ({ label }) => label.includes(what) && getWidestWidth(label) > labelWidth,
  );
  // Every string includes the empty one, so without a scope a wide label would pass for cut: hence
  // the check of both.
  if (!what || !isCut) return { options };
  return { options: describe(''), scope: t('"Always allow" stands for: {{what}}', { what }) };
}

function describeAnswer(
  outcome: ToolConfirmationOutcome,
  details: ToolCallConfirmationDetails,
  scope: string,
): string {
  switch (outcome) {
    case ToolConfirmationOutcome.ProceedOnceAndSwitchToDefault:
      return t('Switch to Default Mode and allow once (recommended)');
    case ToolConfirmationOutcome.ProceedOnce:
      if (details.type !== 'plan') return t('Yes, allow once');
      return details.asksBeforeEdits ? t('Yes, and ask me before each edit') : t('Yes, go ahead');
    case ToolConfirmationOutcome.ProceedAlways:
      return details.type === 'plan' ? t('Yes, and accept edits') : t('Yes, and accept all edits');
    case ToolConfirmationOutcome.ProceedAlwaysProject:
      return t('Always allow in this project') + scope;
    case ToolConfirmationOutcome.ProceedAlwaysUser:
      return t('Always allow for this user') + scope;
    case ToolConfirmationOutcome.ModifyWithEditor:
      return t('Modify in the editor');
    // Whatever has no case above reads as a refusal, so a new outcome that allows something needs
    // its own case.
    default:
      return t('No, and say what to do instead (esc)');
  }
}
