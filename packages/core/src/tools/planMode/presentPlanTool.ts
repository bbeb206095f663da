/*
 * Hands a teammate's plan to the leader of its team and waits for the verdict. A run first makes
 * sure that there is a team, a member identity and an approval still outstanding. Only an answer
 * other than a rejection leads to the attempt to leave plan mode. Errors thrown on that way come
 * back as a result that the model can read.
 */
import { getTeamIdentity } from '../../runtime/asyncContexts.ts';
import { waitForAbortable } from '../../utils/async/waitForAbortable.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { defineTool } from '../base/defineTool.ts';
import { ToolNames } from '../base/toolNames.ts';
import { Kind, type ToolResult } from '../base/toolTypes.ts';

interface PresentPlanParams {
  plan: string;
}

const SCHEMA = {
  type: 'object',
  properties: {
    plan: {
      type: 'string',
      minLength: 1,
      description: 'The plan in Markdown: the steps in order, the files that change, the checks.',
    },
  },
  required: ['plan'],
  additionalProperties: false,
};

/** Ends the plan mode of a teammate. Its leader decides, whether or not a user is there. */
export const PresentPlanTool = defineTool<PresentPlanParams>({
  name: ToolNames.EXIT_PLAN_MODE,
  description:
    'Presents your finished plan to the leader of the team, and waits for the answer. When it is approved, plan mode ends and you carry it out. When it is rejected, change it and present it again.',
  kind: Kind.Think,
  schema: SCHEMA,
  alwaysLoad: true,
  maxOutputChars: Number.POSITIVE_INFINITY,
  describe() {
    return 'Waits for the leader';
  },
  async run({ plan }, config, signal) {
    const team = config.getActiveTeam();
    const member = getTeamIdentity();
    try {
      if (!team || !member) throw new Error('There is no leader who could approve a plan.');
      const { leavePlanMode, isPlanRequiredTeammateAwaitingApproval } = await import(
        '../../agents/team/plannedWork.ts'
      );
      // Checked before the leader is asked, so that a repeated call after the approval does not
      // send a second request.
      if (!isPlanRequiredTeammateAwaitingApproval(config)) {
        throw new Error('Your plan is approved already. Go on with the work.');
      }
      const { memberName } = member;
      // The wait is tied to the signal, so a cancelled call does not hang on a leader who gives no
      // answer.
      const { action, feedback = '' } = await waitForAbortable(
        team.requestPlanApproval(memberName, plan),
        signal,
      );
      if (action === 'reject') {
        return say(
          `The leader has rejected the plan. Change it and present it again.\n${feedback}`,
        );
      }
      // The approval alone does not settle it: the return value tells whether plan mode is really
      // off for this teammate. On false the model must not start with the changes.
      if (!leavePlanMode(config)) {
        return say(
          'The leader has approved the plan, but the user has switched plan mode on for everybody. Nothing may be changed yet: end your turn.',
        );
      }
      return say(
        `The leader has approved the plan. Plan mode is off: carry the plan out now.\n${feedback}`,
      );
    } catch (error) {
      // Only this way out sets the error field. A rejection is an ordinary answer, after which the
      // teammate goes on planning.
      const message = getErrorMessage(error);
      return { ...say(message), error: { message } };
    }
  },
});

/**
 * Trimming takes away the line break that is left at the end when the leader gave no feedback.
 */
function say(text: string): ToolResult {
  return { llmContent: text.trim(), returnDisplay: text.trim() };
}
