/*
 * Lets the model write to teammates, background agents and other sessions. The tool offers a wider
 * schema while its agent belongs to a team. Each call looks for the row of RECIPIENTS that owns
 * the address and leaves the delivery to it. Messages that leave the session take more steps on
 * the same invocation: the permission step keeps a refusal, the confirmation keeps the mode in
 * which the user approved, and `execute` uses both, so it has to come last.
 */
import { isLeaderName, LEADER_NAME, toBareName } from '../../agents/team/memberNames.ts';
import { ApprovalMode } from '../../config/approvalMode.ts';
import type { Config } from '../../config/config.ts';
import type { FunctionDeclaration } from '../../engine/contentGenerator/contentGenerator.ts';
import { isApproveOutcome } from '../../permissions/autoMode/denialTracking.ts';
import { getTeamIdentity } from '../../runtime/asyncContexts.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { BaseDeclarativeTool, BaseToolInvocation } from '../base/toolBase.ts';
import { ToolNames } from '../base/toolNames.ts';
import { createFailure } from '../base/toolResults.ts';
import {
  Kind,
  type PermissionDecision,
  type ToolCallConfirmationDetails,
  type ToolResult,
} from '../base/toolTypes.ts';
import { findRecipientRow, hasOtherSessions, isInTeam } from './recipients.ts';

interface SendMessageParams {
  to: string;
  message: string;
  summary?: string;
  type?: 'shutdown_request';
}

const createSchema = (withSessions: boolean) => ({
  type: 'object',
  properties: {
    to: {
      type: 'string',
      description: `The task_id of a background agent${withSessions ? ', or the "to" value of another session' : ''}.`,
    },
    message: { type: 'string', minLength: 1, description: 'What the agent reads.' },
  },
  required: ['to', 'message'],
  additionalProperties: false,
});

const ABOUT_SESSIONS =
  ' Also writes to another session that runs on this machine, as list_agents gives it. That one has a user of its own: ask or inform it, and give no orders.';

/** Who belongs to a team can write to the others as well. */
function createTeamSchema(withSessions: boolean) {
  // `rest` carries over the required names and the ban on further properties, so `summary` and
  // `type` are optional. The new text for `to` ends with the old one, and so still mentions other
  // sessions when they can be reached.
  const { properties, ...rest } = createSchema(withSessions);
  return {
    ...rest,
    properties: {
      ...properties,
      to: {
        type: 'string',
        description: `The name of a teammate, "${LEADER_NAME}", "*" for everybody in the team, or: ${properties.to.description}`,
      },
      summary: { type: 'string', description: 'The message in a few words, for the user.' },
      type: {
        type: 'string',
        enum: ['shutdown_request'],
        description:
          'From the leader to one teammate: it ends its step, reports and is gone. `message` says why.',
      },
    },
  };
}

export class SendMessageTool extends BaseDeclarativeTool<SendMessageParams> {
  private readonly config: Config;

  constructor(config: Config) {
    super({
      name: ToolNames.SEND_MESSAGE,
      description: `Writes to an agent that was started in the background. One at work reads it with its next step; a paused or finished one goes on with it, and still knows what it did. Its answer comes as a notification, so do not wait or ask for it.${hasOtherSessions(config) ? ABOUT_SESSIONS : ''}`,
      kind: Kind.Other,
      schema: createSchema(hasOtherSessions(config)),
    });
    this.config = config;
  }

  /**
   * Membership is worked out at each access, because a team can start or end after the constructor
   * has run. A schema fixed there would miss that. Outside a team the model sees neither `summary`
   * nor `type`.
   */
  override get schema(): FunctionDeclaration {
    const base = super.schema;
    if (!isInTeam(this.config)) return base;
    const description = `${base.description} The members of your team read a message with their next step, too.`;
    return {
      ...base,
      description,
      parametersJsonSchema: createTeamSchema(hasOtherSessions(this.config)),
    };
  }

  protected createInvocation(params: SendMessageParams): SendMessageInvocation {
    return new SendMessageInvocation(params, this.config);
  }
}

class SendMessageInvocation extends BaseToolInvocation<SendMessageParams> {
  private readonly config: Config;
  /** The mode in which the user has read and approved the text. */
  private reviewedIn: ApprovalMode | undefined;
  /** Why it can't go out: known before the user is asked. */
  private refusal: string | undefined;

  constructor(params: SendMessageParams, config: Config) {
    super(params);
    this.config = config;
  }

  getDescription(): string {
    return `${this.params.to}: ${this.params.message}`;
  }

  /**
   * Only rows marked `isOutside` lead to a question. If their check fails, asking the user would
   * be pointless: the reason is kept and 'allow' lets the call go on to `execute`, which returns
   * the reason as a failure and delivers nothing.
   */
  override async getDefaultPermission(): Promise<PermissionDecision> {
    const row = await findRecipientRow(this.config, this.params.to);
    if (!row?.isOutside) return 'allow';
    // The second handler turns a rejection into its text, so a failed check does not throw here. A
    // row without a check gives undefined, as a passed one does, and the user is asked.
    this.refusal = await row.check?.(this.config, this.params.to).then(
      () => undefined,
      error => getErrorMessage(error),
    );
    return this.refusal === undefined ? 'ask' : 'allow';
  }

  override async getConfirmationDetails(): Promise<ToolCallConfirmationDetails> {
    return {
      type: 'info',
      title: `Send this message to ${this.params.to}?`,
      prompt: this.getDescription(),
      onConfirm: async outcome => {
        // The mode is read when the answer comes, not when the question is put, since it can
        // change in between. Without an approval `reviewedIn` stays undefined.
        const mode = this.config.getApprovalMode();
        // A change to this mode answers all open questions unread.
        if (isApproveOutcome(outcome) && mode !== ApprovalMode.YOLO) this.reviewedIn = mode;
      },
    };
  }

  async execute(): Promise<ToolResult> {
    const { to, message: text, summary, type } = this.params;
    // Stands before the lookup, so a message that was let through without a question is never
    // delivered.
    if (this.refusal !== undefined) return createFailure(this.refusal);
    // Looked up afresh, since the recipient may have gone since the permission step. The row found
    // here is the one that delivers.
    const row = await findRecipientRow(this.config, to);
    if (!row)
      return createFailure(`Nobody has the address "${to}". list_agents shows all there are.`);
    try {
      // Inside the `try`, so that the model gets the reason as a failed result, like any error of
      // the delivery.
      await assertMayWriteTo(this.config, to);
      const answer = await row.deliver(this.config, to, {
        text,
        summary,
        type,
        reviewedIn: this.reviewedIn,
      });
      return { llmContent: answer, returnDisplay: answer };
    } catch (error) {
      return createFailure(getErrorMessage(error));
    }
  }
}

/** Until its plan is approved, a teammate must not have others do what it may not do itself. */
async function assertMayWriteTo(config: Config, address: string): Promise<void> {
  // Agents without a team identity, members that need no plan and messages to the leader pass at
  // once. The leader must stay within reach while a teammate waits for approval.
  if (!getTeamIdentity()?.isPlanFirst || isLeaderName(toBareName(address))) return;
  // Loaded only now, so other messages do without this module.
  const { isPlanRequiredTeammateAwaitingApproval, getPlanRequiredTeammatePreApprovalMessage } =
    await import('../../agents/team/plannedWork.ts');
  if (!isPlanRequiredTeammateAwaitingApproval(config)) return;
  throw new Error(getPlanRequiredTeammatePreApprovalMessage());
}
