/*
 * Offers a tool without parameters that puts the session into plan mode. Its invocation reads the
 * current approval mode, switches only if that is not plan mode yet, and tells the model which of
 * the two was the case. The user sees the same words either way.
 */
import { ApprovalMode } from '../../config/approvalMode.ts';
import type { Config } from '../../config/config.ts';
import { defineTool } from '../base/defineTool.ts';
import { BaseToolInvocation } from '../base/toolBase.ts';
import { ToolNames } from '../base/toolNames.ts';
import { Kind, type ToolResult } from '../base/toolTypes.ts';
import { PLAN_MODE_ON_ALREADY, PLAN_MODE_STARTED } from './planModeLifecycle.ts';

/**
 * Just the two methods in use, so any object that has them will do as config.
 */
type ModeConfig = Pick<Config, 'getApprovalMode' | 'setPlanMode'>;

const DESCRIPTION = `Switches to plan mode, in which nothing is changed until the user has approved a plan. Use it when the user asks for a plan before the work, not for work that he simply wants done. Hand over the finished plan with ${ToolNames.EXIT_PLAN_MODE}.`;

/** Plan mode only takes freedom from the agent, so the user is not asked. */
export const EnterPlanModeTool = defineTool<object, ModeConfig>({
  name: ToolNames.ENTER_PLAN_MODE,
  description: DESCRIPTION,
  kind: Kind.Think,
  schema: { type: 'object', properties: {}, additionalProperties: false },
  searchHint: 'plan mode enter start',
  maxOutputChars: Number.POSITIVE_INFINITY,
  invoke: (params, config) => new EnterPlanModeInvocation(params, config),
});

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
    // Returns before the switch, so `setPlanMode` never gets plan mode itself as the mode that was
    // on before.
    if (mode === ApprovalMode.PLAN) {
      return { llmContent: PLAN_MODE_ON_ALREADY, returnDisplay: 'Plan mode is on.' };
    }
    // The mode is read before the switch and handed over with it.
    this.config.setPlanMode(true, mode);
    return { llmContent: PLAN_MODE_STARTED, returnDisplay: 'Plan mode is on.' };
  }
}
