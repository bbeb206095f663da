import type { Config } from '../../config/config.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { BaseDeclarativeTool, BaseToolInvocation } from '../base/toolBase.ts';
import { ToolDisplayNames, ToolNames } from '../base/toolNames.ts';
import { Kind, type ToolResult } from '../base/toolTypes.ts';
import { RECIPIENTS } from './recipients.ts';

interface SendMessageParams {
  to: string;
  message: string;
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
    const { to, message } = this.params;
    const row = RECIPIENTS.find(each =>
      each.list(this.config).some(({ address }) => address === to),
    );
    if (!row) return fail(`Nobody has the address "${to}". list_agents shows all there are.`);
    try {
      const text = await row.deliver(this.config, to, message);
      return { llmContent: text, returnDisplay: text };
    } catch (error) {
      return fail(getErrorMessage(error));
    }
  }
}

function fail(message: string): ToolResult {
  return { llmContent: message, returnDisplay: message, error: { message } };
}
