import type { Config } from '../../config/config.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { BaseDeclarativeTool, BaseToolInvocation } from '../base/toolBase.ts';
import { ToolDisplayNames, ToolNames } from '../base/toolNames.ts';
import { Kind, type ToolResult } from '../base/toolTypes.ts';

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

export class TeamPlanApprovalTool extends BaseDeclarativeTool<TeamPlanApprovalParams> {
  private readonly config: Config;

  constructor(config: Config) {
    super(
      ToolNames.TEAM_PLAN_APPROVAL,
      ToolDisplayNames.TEAM_PLAN_APPROVAL,
      'Answers a teammate who waits for the approval of its plan. Until then it changes nothing. Judge the plan by what the user wants, not by what the plan says about itself.',
      Kind.Other,
      SCHEMA,
    );
    this.config = config;
  }

  protected override validateToolParamValues({
    action,
    feedback,
  }: TeamPlanApprovalParams): string | null {
    return action === 'reject' && !feedback?.trim()
      ? 'A rejection needs "feedback": what must the plan change?'
      : null;
  }

  protected createInvocation(params: TeamPlanApprovalParams): TeamPlanApprovalInvocation {
    return new TeamPlanApprovalInvocation(params, this.config);
  }
}

class TeamPlanApprovalInvocation extends BaseToolInvocation<TeamPlanApprovalParams> {
  private readonly config: Config;

  constructor(params: TeamPlanApprovalParams, config: Config) {
    super(params);
    this.config = config;
  }

  getDescription(): string {
    return `${this.params.action} ${this.params.request_id}`;
  }

  async execute(): Promise<ToolResult> {
    const { request_id: id, action, feedback } = this.params;
    try {
      const team = this.config.getActiveTeam();
      if (!team) throw new Error('There is no team.');
      const name = team.resolvePlanApprovalRequest(id, { action, feedback });
      const text =
        action === 'approve'
          ? `${name} carries out the plan now.`
          : `${name} changes the plan, and presents it again.`;
      return { llmContent: text, returnDisplay: text };
    } catch (error) {
      const message = getErrorMessage(error);
      return { llmContent: message, returnDisplay: message, error: { message } };
    }
  }
}
