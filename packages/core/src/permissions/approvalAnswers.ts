import {
  type ToolCallConfirmationDetails,
  ToolConfirmationOutcome,
} from '../tools/base/toolTypes.ts';
import { buildHumanReadableRuleLabel } from './ruleLabels.ts';

export type FolderTrust = boolean | 'undecided';

export interface AnswerCircumstances {
  /** Whether the user has an editor in which a change can be edited. */
  hasEditor: boolean;
  /** Without trust, what the project's settings allow does not count. */
  isTrusted: FolderTrust;
}

/** The answers that a waiting call allows, in the order in which every front end offers them. */
export function listApprovalAnswers(
  details: ToolCallConfirmationDetails,
  { hasEditor, isTrusted }: AnswerCircumstances,
): ToolConfirmationOutcome[] {
  const mayAllowAlways = !details.hideAlwaysAllow && !details.autoModeFallback;
  const isPossible = (outcome: ToolConfirmationOutcome) => {
    if (outcome === ToolConfirmationOutcome.ProceedAlwaysUser) {
      return !(details.type === 'mcp' && details.replacesOwn);
    }
    // The settings of a project count only with trust, a mode counts until trust is refused.
    return outcome === ToolConfirmationOutcome.ProceedAlwaysProject
      ? isTrusted === true
      : isTrusted;
  };
  return [
    ...(offersDefaultMode(details) ? [ToolConfirmationOutcome.ProceedOnceAndSwitchToDefault] : []),
    ToolConfirmationOutcome.ProceedOnce,
    ...(mayAllowAlways ? listAlwaysAnswers(details).filter(isPossible) : []),
    ...(details.type === 'edit' && !details.hideModify && hasEditor
      ? [ToolConfirmationOutcome.ModifyWithEditor]
      : []),
    ToolConfirmationOutcome.Cancel,
  ];
}

/** What an answer that allows always stands for, in words. Nothing when it is just this tool. */
export function describeAlwaysScope(details: ToolCallConfirmationDetails): string {
  const rules = 'permissionRules' in details ? (details.permissionRules ?? []) : [];
  // It has just been shown, and may be long.
  const isAsShown = details.type === 'exec' && rules[0] === `Bash(${details.command.trim()})`;
  if (isAsShown && rules.length === 1) return 'exactly this command';
  if (rules.length > 0) return buildHumanReadableRuleLabel(rules);
  return details.type === 'exec' ? details.rootCommand : '';
}

/** While the judge of the automatic mode is away, each call would end in such a question. */
function offersDefaultMode({ autoModeFallback }: ToolCallConfirmationDetails): boolean {
  const { reason } = autoModeFallback ?? {};
  return reason === 'classifier_unavailable' || reason === 'consecutive_unavailable';
}

function listAlwaysAnswers({ type }: ToolCallConfirmationDetails): ToolConfirmationOutcome[] {
  switch (type) {
    case 'edit':
    case 'plan':
      return [ToolConfirmationOutcome.ProceedAlways];
    case 'ask_user_question':
      return [];
    default:
      return [
        ToolConfirmationOutcome.ProceedAlwaysProject,
        ToolConfirmationOutcome.ProceedAlwaysUser,
      ];
  }
}
