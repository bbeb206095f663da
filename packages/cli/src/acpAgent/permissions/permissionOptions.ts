import type { PermissionOption } from '@agentclientprotocol/sdk';
import {
  type AnswerCircumstances,
  describeAlwaysScope,
  listApprovalAnswers,
} from '@tarn-code/core/permissions/approvalAnswers';
import {
  type ToolCallConfirmationDetails,
  ToolConfirmationOutcome,
} from '@tarn-code/core/tools/base/toolTypes';
import { makeVisibleLine } from '../../text/visibleText.ts';

/** The answers that a call allows, under the names that channels know them by. */
export function buildPermissionOptions(
  details: ToolCallConfirmationDetails,
  isTrusted: AnswerCircumstances['isTrusted'],
  /** Where "always" holds: members of a chat decide for their own conversation. */
  place: 'project' | 'this conversation' = 'project',
): PermissionOption[] {
  const what = makeVisibleLine(describeAlwaysScope(details));
  const scope = what && `: ${what}`;
  const answers = listApprovalAnswers(details, { hasEditor: false, isTrusted });
  const options = answers.flatMap((optionId): PermissionOption | [] => {
    switch (optionId) {
      case ToolConfirmationOutcome.ProceedOnceAndSwitchToDefault:
        return {
          optionId,
          kind: 'allow_once',
          name: 'Switch to Default Mode and allow once (recommended)',
        };
      case ToolConfirmationOutcome.ProceedOnce:
        return {
          optionId,
          kind: 'allow_once',
          name: details.type === 'plan' ? 'Allow once' : 'Allow',
        };
      case ToolConfirmationOutcome.ProceedAlways:
        return { optionId, name: 'Allow All Edits', kind: 'allow_always' };
      case ToolConfirmationOutcome.ProceedAlwaysProject:
        return { optionId, name: `Always Allow in ${place}${scope}`, kind: 'allow_always' };
      case ToolConfirmationOutcome.ProceedAlwaysUser:
        return { optionId, name: `Always Allow for user${scope}`, kind: 'allow_always' };
      case ToolConfirmationOutcome.Cancel:
        return { optionId, name: 'Reject', kind: 'reject_once' };
      default:
        return [];
    }
  });
  // A client may take the first option for the plain yes.
  const isSwitch = ({ optionId }: PermissionOption) =>
    optionId === ToolConfirmationOutcome.ProceedOnceAndSwitchToDefault;
  const others = options.filter(option => !isSwitch(option));
  const refusal = others.findIndex(({ kind }) => kind === 'reject_once');
  return others.toSpliced(refusal, 0, ...options.filter(isSwitch));
}

const OUTCOMES: readonly string[] = Object.values(ToolConfirmationOutcome);

/** Only what was offered counts: a client must not give more than its user was shown. */
export function resolvePermissionOutcome(
  outcome: { outcome: 'cancelled' } | { outcome: 'selected'; optionId: string },
  offered: readonly PermissionOption[],
): ToolConfirmationOutcome {
  // Of a word that the protocol doesn't know, nobody can say that it means yes.
  if (outcome.outcome !== 'selected') return ToolConfirmationOutcome.Cancel;
  const { optionId } = outcome;
  if (!offered.some(option => option.optionId === optionId)) {
    throw new Error(`Permission response selected unoffered option: ${optionId}`);
  }
  if (!isOutcome(optionId)) {
    throw new Error(`Permission response selected invalid option: ${optionId}`);
  }
  return optionId;
}

function isOutcome(text: string): text is ToolConfirmationOutcome {
  return OUTCOMES.includes(text);
}
