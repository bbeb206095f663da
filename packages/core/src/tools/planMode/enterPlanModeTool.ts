import { ApprovalMode } from '../../config/approvalMode.ts';
import type { Config } from '../../config/config.ts';
import { BaseDeclarativeTool, BaseToolInvocation } from '../base/toolBase.ts';
import { ToolDisplayNames, ToolNames } from '../base/toolNames.ts';
import { Kind, type ToolResult } from '../base/toolTypes.ts';
import { PLAN_MODE_ON_ALREADY, PLAN_MODE_STARTED } from './planModeLifecycle.ts';

type ModeConfig = Pick<Config, 'getApprovalMode' | 'setPlanMode'>;

const DESCRIPTION = `Switches to plan mode, in which nothing is changed until the user has approved a plan. Use it when the user asks for a plan before the work, not for work that he simply wants done. Hand over the finished plan with ${ToolNames.EXIT_PLAN_MODE}.`;

/** Taking the agent's own freedom away needs nobody's permission. */
export class EnterPlanModeTool extends BaseDeclarativeTool<object> {
  readonly maxOutputChars = Number.POSITIVE_INFINITY;
  private readonly config: ModeConfig;

  constructor(config: ModeConfig) {
    const { ENTER_PLAN_MODE: displayName } = ToolDisplayNames;
    const schema = { type: 'object', properties: {}, additionalProperties: false };
    super(
      ToolNames.ENTER_PLAN_MODE,
      displayName,
      DESCRIPTION,
      Kind.Think,
      schema,
      true,
      false,
      false,
      false,
      'plan mode enter start',
    );
    this.config = config;
  }

  protected createInvocation(params: object): EnterPlanModeInvocation {
    return new EnterPlanModeInvocation(params, this.config);
  }
}

class EnterPlanModeInvocation extends BaseToolInvocation<object> {
  private readonly config: ModeConfig;

  constructor(params: object, config: ModeConfig) {
    super(params);
    this.config = config;
  }

  getDescription(): string {
    return 'Enter plan mode';
  }

  async execute(): Promise<ToolResult> {
    const mode = this.config.getApprovalMode();
    if (mode === ApprovalMode.PLAN) {
      return { llmContent: PLAN_MODE_ON_ALREADY, returnDisplay: 'Plan mode is on.' };
    }
    this.config.setPlanMode(true, mode);
    return { llmContent: PLAN_MODE_STARTED, returnDisplay: 'Plan mode is on.' };
  }
}
