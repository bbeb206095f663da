import { LEADER_NAME } from '../../agents/team/memberNames.ts';
import type { Config } from '../../config/config.ts';
import type { FunctionDeclaration } from '../../engine/contentGenerator/contentGenerator.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { BaseDeclarativeTool, BaseToolInvocation } from '../base/toolBase.ts';
import { ToolDisplayNames, ToolNames } from '../base/toolNames.ts';
import { Kind, type ToolResult } from '../base/toolTypes.ts';
import { isInTeam, RECIPIENTS } from './recipients.ts';

interface SendMessageParams {
  to: string;
  message: string;
  summary?: string;
  type?: 'shutdown_request';
}

const SCHEMA = {
  type: 'object',
  properties: {
    to: { type: 'string', description: 'The task_id of a background agent.' },
    message: { type: 'string', minLength: 1, description: 'What the agent reads.' },
  },
  required: ['to', 'message'],
  additionalProperties: false,
};

/** Whoever belongs to a team can write to the others as well. */
const TEAM_SCHEMA = {
  ...SCHEMA,
  properties: {
    ...SCHEMA.properties,
    to: {
      type: 'string',
      description: `The name of a teammate, "${LEADER_NAME}", "*" for everybody in the team, or the task_id of a background agent.`,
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

export class SendMessageTool extends BaseDeclarativeTool<SendMessageParams> {
  private readonly config: Config;

  constructor(config: Config) {
    super(
      ToolNames.SEND_MESSAGE,
      ToolDisplayNames.SEND_MESSAGE,
      'Writes to an agent that was started in the background. One at work reads it with its next step; a paused or finished one goes on with it, and still knows what it did. Its answer comes as a notification, so do not wait or ask for it.',
      Kind.Other,
      SCHEMA,
    );
    this.config = config;
  }

  override get schema(): FunctionDeclaration {
    const base = super.schema;
    if (!isInTeam(this.config)) return base;
    const description = `${base.description} The members of your team read a message with their next step, too.`;
    return { ...base, description, parametersJsonSchema: TEAM_SCHEMA };
  }

  protected createInvocation(params: SendMessageParams): SendMessageInvocation {
    return new SendMessageInvocation(params, this.config);
  }
}

class SendMessageInvocation extends BaseToolInvocation<SendMessageParams> {
  private readonly config: Config;

  constructor(params: SendMessageParams, config: Config) {
    super(params);
    this.config = config;
  }

  getDescription(): string {
    return `${this.params.to}: ${this.params.message}`;
  }

  async execute(): Promise<ToolResult> {
    const { to, message: text, summary, type } = this.params;
    const row = RECIPIENTS.find(
      each =>
        each.owns?.(this.config, to) ??
        each.list(this.config).some(({ address }) => address === to),
    );
    if (!row) return fail(`Nobody has the address "${to}". list_agents shows all there are.`);
    try {
      const answer = await row.deliver(this.config, to, { text, summary, type });
      return { llmContent: answer, returnDisplay: answer };
    } catch (error) {
      return fail(getErrorMessage(error));
    }
  }
}

function fail(message: string): ToolResult {
  return { llmContent: message, returnDisplay: message, error: { message } };
}
