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

export type FolderTrust = boolean | 'undecided';

/** The answers that a waiting call allows. */
export function buildApprovalOptions(
  details: ToolCallConfirmationDetails,
  hasEditor: boolean,
  isTrusted: FolderTrust = true,
): ApprovalOption[] {
  const mayAllowAlways = !details.hideAlwaysAllow && !details.autoModeFallback;
  const isPossible = ({ value }: ApprovalOption) => {
    if (value === ToolConfirmationOutcome.ProceedAlwaysUser) return true;
    // The settings of a project count only with trust, a mode counts until trust is refused.
    return value === ToolConfirmationOutcome.ProceedAlwaysProject ? isTrusted === true : isTrusted;
  };
  return [
    ...(offersDefaultMode(details)
      ? [
          {
            label: t('Switch to Default Mode and allow once (recommended)'),
            value: ToolConfirmationOutcome.ProceedOnceAndSwitchToDefault,
          },
        ]
      : []),
    { label: t('Yes, allow once'), value: ToolConfirmationOutcome.ProceedOnce },
    ...(mayAllowAlways ? buildAlwaysOptions(details).filter(isPossible) : []),
    ...(details.type === 'edit' && !details.hideModify && hasEditor
      ? [{ label: t('Modify in the editor'), value: ToolConfirmationOutcome.ModifyWithEditor }]
      : []),
    { label: t('No (esc)'), value: ToolConfirmationOutcome.Cancel },
  ];
}

/** While the judge of the automatic mode is away, each call would end in such a question. */
function offersDefaultMode({ autoModeFallback }: ToolCallConfirmationDetails): boolean {
  const { reason } = autoModeFallback ?? {};
  return reason === 'classifier_unavailable' || reason === 'consecutive_unavailable';
}

function buildAlwaysOptions(details: ToolCallConfirmationDetails): ApprovalOption[] {
  switch (details.type) {
    case 'edit':
      return [
        { label: t('Yes, and accept all edits'), value: ToolConfirmationOutcome.ProceedAlways },
      ];
    case 'plan':
      return [{ label: t('Yes, and accept edits'), value: ToolConfirmationOutcome.ProceedAlways }];
    case 'ask_user_question':
      return [];
    default: {
      const what = describeScope(details);
      return [
        {
          label: what
            ? t('Always allow {{what}} in this project', { what })
            : t('Always allow in this project'),
          value: ToolConfirmationOutcome.ProceedAlwaysProject,
        },
        {
          label: what
            ? t('Always allow {{what}} for this user', { what })
            : t('Always allow for this user'),
          value: ToolConfirmationOutcome.ProceedAlwaysUser,
        },
      ];
    }
  }
}

function describeScope(details: ToolCallConfirmationDetails): string {
  const rules = 'permissionRules' in details ? details.permissionRules?.join(', ') : undefined;
  return makeVisibleLine(rules || (details.type === 'exec' ? details.rootCommand : ''));
}

/** Options take one row each. What "always" would allow must be seen all the same. */
export function describeCutScope(
  details: ToolCallConfirmationDetails,
  options: readonly ApprovalOption[],
  labelWidth: number,
): string | undefined {
  const what = describeScope(details);
  const isCut = options.some(
    ({ label }) => label.includes(what) && stringWidth(label) > labelWidth,
  );
  return what && isCut ? t('"Always allow" stands for: {{what}}', { what }) : undefined;
}
