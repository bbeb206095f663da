import type { Config } from '../../config/config.ts';
import { getTeamIdentity } from '../../runtime/asyncContexts.ts';
import { waitForAbortable } from '../../utils/async/waitForAbortable.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { BaseDeclarativeTool, BaseToolInvocation } from '../base/toolBase.ts';
import { ToolDisplayNames, ToolNames } from '../base/toolNames.ts';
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
export class PresentPlanTool extends BaseDeclarativeTool<PresentPlanParams> {
  readonly maxOutputChars = Number.POSITIVE_INFINITY;
  private readonly config: Config;

  constructor(config: Config) {
    super(
      ToolNames.EXIT_PLAN_MODE,
      ToolDisplayNames.EXIT_PLAN_MODE,
      'Presents your finished plan to the leader of the team, and waits for the answer. When it is approved, plan mode ends and you carry it out. When it is rejected, change it and present it again.',
      Kind.Think,
      SCHEMA,
      true,
      false,
      false,
      true,
    );
    this.config = config;
  }

  protected createInvocation(params: PresentPlanParams): PresentPlanInvocation {
    return new PresentPlanInvocation(params, this.config);
  }
}

class PresentPlanInvocation extends BaseToolInvocation<PresentPlanParams> {
  private readonly config: Config;

  constructor(params: PresentPlanParams, config: Config) {
    super(params);
    this.config = config;
  }

  getDescription(): string {
    return 'Waits for the leader';
  }

  async execute(signal: AbortSignal): Promise<ToolResult> {
    const { config } = this;
    const { plan } = this.params;
    const team = config.getActiveTeam();
    const member = getTeamIdentity();
    try {
      if (!team || !member) throw new Error('There is no leader who could approve a plan.');
      const { leavePlanMode, isPlanRequiredTeammateAwaitingApproval } = await import(
        '../../agents/team/plannedWork.ts'
      );
      if (!isPlanRequiredTeammateAwaitingApproval(config)) {
        throw new Error('Your plan is approved already. Go on with the work.');
      }
      const { memberName } = member;
      const { action, feedback = '' } = await waitForAbortable(
        team.requestPlanApproval(memberName, plan),
        signal,
      );
      if (action === 'reject') {
        return say(
          `The leader has rejected the plan. Change it and present it again.\n${feedback}`,
        );
      }
      if (!leavePlanMode(config)) {
        return say(
          'The leader has approved the plan, but the user has switched plan mode on for everybody. Nothing may be changed yet: end your turn.',
        );
      }
      return say(
        `The leader has approved the plan. Plan mode is off: carry the plan out now.\n${feedback}`,
      );
    } catch (error) {
      const message = getErrorMessage(error);
      return { ...say(message), error: { message } };
    }
  }
}

function say(text: string): ToolResult {
  return { llmContent: text.trim(), returnDisplay: text.trim() };
}
