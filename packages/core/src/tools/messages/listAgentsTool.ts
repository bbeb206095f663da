import type { Config } from '../../config/config.ts';
import { BaseDeclarativeTool, BaseToolInvocation } from '../base/toolBase.ts';
import { ToolDisplayNames, ToolNames } from '../base/toolNames.ts';
import { Kind, type ToolResult } from '../base/toolTypes.ts';
import { RECIPIENTS } from './recipients.ts';

export class ListAgentsTool extends BaseDeclarativeTool<object> {
  private readonly config: Config;

  constructor(config: Config) {
    super(
      ToolNames.LIST_AGENTS,
      ToolDisplayNames.LIST_AGENTS,
      'List addressable ordinary background subagents in the current session, including agents restored from a prior session run. Use the returned task_id with send_message to continue a running, paused, or completed agent.',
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
    const lines = RECIPIENTS.flatMap(row => row.list(this.config)).map(
      ({ description }) => `- ${description}`,
    );
    const text = lines.join('\n') || 'There are no background agents.';
    return { llmContent: text, returnDisplay: text };
  }
}
