import type { Config } from '../../config/config.ts';
import { applyPendingGoalProposal, proposalPromptHeadline } from '../../goals/goalProposal.ts';
import { BaseDeclarativeTool, BaseToolInvocation } from '../base/toolBase.ts';
import { ToolDisplayNames, ToolNames } from '../base/toolNames.ts';
import {
  type InfoConfirmationDetails,
  Kind,
  type PermissionDecision,
  type ToolResult,
} from '../base/toolTypes.ts';

export interface ProposeGoalParams {
  objective: string;
}

const DESCRIPTION =
  'Proposes a Goal for this session, which the user then accepts or refuses. Use it only when he wants you to work on something until it is done. Write an objective that a stranger could check: what has to be true in the end, and how that shows.';

const SCHEMA = {
  type: 'object',
  properties: {
    objective: { type: 'string', minLength: 1, description: 'What has to be true in the end.' },
  },
  required: ['objective'],
  additionalProperties: false,
};

export class ProposeGoalTool extends BaseDeclarativeTool<ProposeGoalParams> {
  private readonly config: Config;

  constructor(config: Config) {
    const { PROPOSE_GOAL: displayName } = ToolDisplayNames;
    super(ToolNames.PROPOSE_GOAL, displayName, DESCRIPTION, Kind.Other, SCHEMA, false, false, true);
    this.config = config;
  }

  protected createInvocation(params: ProposeGoalParams): ProposeGoalInvocation {
    return new ProposeGoalInvocation(params, this.config);
  }
}

class ProposeGoalInvocation extends BaseToolInvocation<ProposeGoalParams> {
  private readonly config: Config;

  constructor(params: ProposeGoalParams, config: Config) {
    super(params);
    this.config = config;
  }

  getDescription(): string {
    return this.params.objective;
  }

  override async getDefaultPermission(): Promise<PermissionDecision> {
    return 'ask';
  }

  /** From then on the agent works by itself: no rule and no mode agrees to that. */
  override requiresUserInteraction(): boolean {
    return true;
  }

  override async getConfirmationDetails(_signal: AbortSignal): Promise<InfoConfirmationDetails> {
    const current = this.config.getGoalRuntime()?.getSnapshot().goal;
    return {
      type: 'info',
      title: 'Set a Goal',
      hideAlwaysAllow: true,
      prompt: `${proposalPromptHeadline(current)} Objective: ${this.params.objective}`,
      onConfirm: async () => {},
    };
  }

  async execute(): Promise<ToolResult> {
    const { startGoalTurns } = await import('../../goals/goalTurns.ts');
    const result = await applyPendingGoalProposal(await startGoalTurns(this.config), this.params);
    if (!result.applied) {
      const message = `The Goal was not set: ${result.reason}`;
      return { llmContent: message, returnDisplay: message, error: { message } };
    }
    const text = `The Goal is set: ${result.goal.objective}`;
    return {
      llmContent: `${text}\nEnd your answer; the work begins with the next turn.`,
      returnDisplay: text,
    };
  }
}
