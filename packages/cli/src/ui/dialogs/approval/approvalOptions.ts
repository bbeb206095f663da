import {
  describeAlwaysScope,
  type FolderTrust,
  listApprovalAnswers,
} from '@tarn-code/core/permissions/approvalAnswers';
import {
  type ToolCallConfirmationDetails,
  ToolConfirmationOutcome,
} from '@tarn-code/core/tools/base/toolTypes';
import { t } from '../../../i18n/translate.ts';
import { stringWidth } from '../../../text/textWidth.ts';
import { makeVisibleLine } from '../../../text/visibleText.ts';

export interface ApprovalOption {
  label: string;
  value: ToolConfirmationOutcome;
}

export function buildApprovalOptions(
  details: ToolCallConfirmationDetails,
  hasEditor: boolean,
  isTrusted: FolderTrust = true,
): ApprovalOption[] {
  return listApprovalAnswers(details, { hasEditor, isTrusted }).map(value => ({
    value,
    label: describeAnswer(value, details),
  }));
}

function describeAnswer(
  outcome: ToolConfirmationOutcome,
  details: ToolCallConfirmationDetails,
): string {
  const what = makeVisibleLine(describeAlwaysScope(details));
  const scope = what && `: ${what}`;
  switch (outcome) {
    case ToolConfirmationOutcome.ProceedOnceAndSwitchToDefault:
      return t('Switch to Default Mode and allow once (recommended)');
    case ToolConfirmationOutcome.ProceedOnce:
      return t('Yes, allow once');
    case ToolConfirmationOutcome.ProceedAlways:
      return details.type === 'plan' ? t('Yes, and accept edits') : t('Yes, and accept all edits');
    case ToolConfirmationOutcome.ProceedAlwaysProject:
      return t('Always allow in this project') + scope;
    case ToolConfirmationOutcome.ProceedAlwaysUser:
      return t('Always allow for this user') + scope;
    case ToolConfirmationOutcome.ModifyWithEditor:
      return t('Modify in the editor');
    default:
      return t('No, and say what to do instead (esc)');
  }
}

/** Options take one row each. What "always" would allow must be seen all the same. */
export function describeCutScope(
  details: ToolCallConfirmationDetails,
  options: readonly ApprovalOption[],
  labelWidth: number,
): string | undefined {
  const what = makeVisibleLine(describeAlwaysScope(details));
  const isCut = options.some(
    ({ label }) => label.includes(what) && stringWidth(label) > labelWidth,
  );
  return what && isCut ? t('"Always allow" stands for: {{what}}', { what }) : undefined;
}
