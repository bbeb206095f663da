import { ApprovalMode } from '../../config/approvalMode.ts';
import type { Config } from '../../config/config.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { defineTool } from '../base/defineTool.ts';
import { BaseToolInvocation, StructuredToolError } from '../base/toolBase.ts';
import { ToolNames } from '../base/toolNames.ts';
import {
  Kind,
  type PermissionDecision,
  type PlanConfirmationDetails,
  ToolConfirmationOutcome,
  ToolErrorType,
  type ToolResult,
} from '../base/toolTypes.ts';

export interface ExitPlanModeParams {
  plan: string;
}

type PlanningConfig = Pick<
  Config,
  | 'getApprovalMode'
  | 'getPlanExecutionMode'
  | 'getPlanFilePath'
  | 'getPrePlanMode'
  | 'savePlan'
  | 'setPlanMode'
>;

const DESCRIPTION = `Hands the finished plan to the user, who approves it or asks for changes. Only in plan mode, and only for work that changes something. With the approval plan mode ends, and you carry out the plan.`;

const SCHEMA = {
  type: 'object',
  properties: {
    plan: {
      type: 'string',
      description: 'The plan in Markdown, short and complete. It is all that the user gets to see.',
    },
  },
  required: ['plan'],
  additionalProperties: false,
};

export const ExitPlanModeTool = defineTool<ExitPlanModeParams, PlanningConfig>({
  name: ToolNames.EXIT_PLAN_MODE,
  description: DESCRIPTION,
  kind: Kind.Think,
  schema: SCHEMA,
  shouldDefer: true,
  alwaysLoad: true,
  /** The answer repeats the plan, and a part of one would be of no use. */
  maxOutputChars: Number.POSITIVE_INFINITY,
  /** Says itself what is wrong with the plan. */
  validateArguments(args) {
    const { plan } = args;
    return typeof plan === 'string' && plan.trim() !== ''
      ? null
      : 'Parameter "plan" must be a non-empty string.';
  },
  invoke: (params, config) => new ExitPlanModeInvocation(params, config),
});

class ExitPlanModeInvocation extends BaseToolInvocation<ExitPlanModeParams> {
  private readonly config: PlanningConfig;
  private acceptsEdits = false;

  constructor(params: ExitPlanModeParams, config: PlanningConfig) {
    super(params);
    this.config = config;
  }

  getDescription(): string {
    return 'The plan is ready';
  }

  override async getDefaultPermission(): Promise<PermissionDecision> {
    return 'ask';
  }

  override requiresUserInteraction(): boolean {
    return true;
  }

  override async getConfirmationDetails(): Promise<PlanConfirmationDetails> {
    if (this.config.getApprovalMode() !== ApprovalMode.PLAN) {
      throw new StructuredToolError(
        'Plan mode is not on, so there is no plan to approve. Go on with the work.',
        ToolErrorType.EXECUTION_DENIED,
      );
    }
    return {
      type: 'plan',
      title: 'The plan is ready',
      plan: this.params.plan,
      asksBeforeEdits: this.getNextMode() === ApprovalMode.DEFAULT,
      onConfirm: async outcome => {
        this.acceptsEdits = outcome === ToolConfirmationOutcome.ProceedAlways;
      },
    };
  }

  async execute(): Promise<ToolResult> {
    const { config } = this;
    const plan = this.params.plan.trim();
    const before = this.getNextMode();
    // A mode that is free enough already comes back as it was: accepting edits must not narrow it.
    const widens = this.acceptsEdits && before === ApprovalMode.DEFAULT;
    // Fails without trust in the folder, and plan mode goes on.
    config.setPlanMode(false, widens ? ApprovalMode.AUTO_EDIT : before, { approvedPlanExit: true });
    const notice = await this.savePlan(plan);
    return {
      llmContent: `The user has approved the plan. Plan mode is off: carry the plan out now.${notice}\n\n${plan}`,
      returnDisplay: plan,
    };
  }

  /** The mode in which the user worked before, or has chosen for the work. */
  private getNextMode(): ApprovalMode {
    const { config } = this;
    return config.getPlanExecutionMode() ?? config.getPrePlanMode() ?? ApprovalMode.DEFAULT;
  }

  /**
   * The plan counts, whether or not it can be kept. A long piece of work may outlive the part of the
   * conversation in which it stands, so the model learns where to find it again.
   */
  private async savePlan(plan: string): Promise<string> {
    try {
      await this.config.savePlan(plan);
      return ` It is saved in ${this.config.getPlanFilePath()}, should you need to read it again.`;
    } catch (error) {
      log.warn('The plan could not be saved:', error);
      return ` It could not be saved to a file: ${getErrorMessage(error)}`;
    }
  }
}

const log = createDebugLogger('TOOLS');
