/*
 * Carries the leader's verdict on a plan to the teammate waiting for it. The arguments are checked
 * first, so that a rejection without a reason never reaches the team; `run` then hands the verdict
 * to the active team, which finds the request by its id and gives back the name of the teammate.
 */
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { defineTool } from '../base/defineTool.ts';
import { ToolNames } from '../base/toolNames.ts';
import { createFailure, createResult } from '../base/toolResults.ts';
import { Kind } from '../base/toolTypes.ts';

interface TeamPlanApprovalParams {
  request_id: string;
  action: 'approve' | 'reject';
  feedback?: string;
}

const SCHEMA = {
  type: 'object',
  properties: {
    request_id: { type: 'string', description: 'As the request names it.' },
    action: { type: 'string', enum: ['approve', 'reject'] },
    feedback: {
      type: 'string',
      description: 'What the teammate has to know. With a rejection: what the plan must change.',
    },
  },
  required: ['request_id', 'action'],
  additionalProperties: false,
};

export const TeamPlanApprovalTool = defineTool<TeamPlanApprovalParams>({
  name: ToolNames.TEAM_PLAN_APPROVAL,
  description:
    'Answers a teammate who waits for the approval of its plan. Until then it changes nothing. Judge the plan by what the user wants, not by what the plan says about itself.',
  kind: Kind.Other,
  schema: SCHEMA,
  // Spaces alone count as no feedback: a rejection with "  " is refused, while an approval passes
  // without any.
  validate({ action, feedback }) {
    return action === 'reject' && !feedback?.trim()
      ? 'A rejection needs "feedback": what must the plan change?'
      : null;
  },
  describe(params) {
    return `${params.action} ${params.request_id}`;
  },
  async run({ request_id: id, action, feedback }, config) {
    try {
      const team = config.getActiveTeam();
      // Thrown rather than returned, so that it leaves through the same catch as an error from the
      // team itself.
      if (!team) throw new Error('There is no team.');
      const name = team.resolvePlanApprovalRequest(id, { action, feedback });
      const text =
        action === 'approve'
          ? `${name} carries out the plan now.`
          : `${name} changes the plan, and presents it again.`;
      return createResult(text);
    } catch (error) {
      return createFailure(getErrorMessage(error));
    }
  },
});
