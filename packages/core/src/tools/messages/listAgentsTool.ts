import type { Config } from '../../config/config.ts';
import { BaseDeclarativeTool, BaseToolInvocation } from '../base/toolBase.ts';
import { ToolDisplayNames, ToolNames } from '../base/toolNames.ts';
import { Kind, type ToolResult } from '../base/toolTypes.ts';
import { hasOtherSessions, RECIPIENTS } from './recipients.ts';

export class ListAgentsTool extends BaseDeclarativeTool<object> {
  private readonly config: Config;

  constructor(config: Config) {
    super(
      ToolNames.LIST_AGENTS,
      ToolDisplayNames.LIST_AGENTS,
      `List addressable ordinary background subagents in the current session, including agents restored from a prior session run. Use the returned task_id with send_message to continue a running, paused, or completed agent.${hasOtherSessions(config) ? ' Also lists other sessions that run on this machine; pass their "to" value to send_message as it stands.' : ''}`,
      Kind.Read,
      { type: 'object', properties: {}, additionalProperties: false },
    );
    this.config = config;
  }

  protected createInvocation(params: object): ListAgentsInvocation {
    return new ListAgentsInvocation(params, this.config);
  }
}

class ListAgentsInvocation extends BaseToolInvocation<object> {
  private readonly config: Config;

  constructor(params: object, config: Config) {
    super(params);
    this.config = config;
  }

  getDescription(): string {
    return '';
  }

  async execute(): Promise<ToolResult> {
    const recipients = await Promise.all(RECIPIENTS.map(row => row.list(this.config)));
    const lines = recipients.flat().map(({ description }) => `- ${description}`);
    const text = lines.join('\n') || 'There are no background agents.';
    return { llmContent: text, returnDisplay: text };
  }
}
