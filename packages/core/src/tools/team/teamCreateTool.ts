import type { Config } from '../../config/config.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { BaseDeclarativeTool, BaseToolInvocation } from '../base/toolBase.ts';
import { ToolDisplayNames, ToolNames } from '../base/toolNames.ts';
import { Kind, type ToolResult } from '../base/toolTypes.ts';

interface TeamCreateParams {
  name: string;
  description?: string;
}

const DESCRIPTION = `Begins a team of agents for a large piece of work, and makes you its leader. Its members work beside you, take tasks from one list by themselves, write to each other and report to you. Use it when the work falls into several tasks of which some wait for others, or when the user asks for a team. For one task, or a few that don't touch each other, ${ToolNames.AGENT} alone is enough.`;

const SCHEMA = {
  type: 'object',
  properties: {
    name: {
      type: 'string',
      description: 'A short name: lower-case letters, digits, "-" and "_".',
    },
    description: { type: 'string', description: 'What the team is for, in one line.' },
  },
  required: ['name'],
  additionalProperties: false,
};

export class TeamCreateTool extends BaseDeclarativeTool<TeamCreateParams> {
  private readonly config: Config;

  constructor(config: Config) {
    super(
      ToolNames.TEAM_CREATE,
      ToolDisplayNames.TEAM_CREATE,
      DESCRIPTION,
      Kind.Other,
      SCHEMA,
      true,
      false,
      true,
      false,
      'team teammates swarm agents together parallel leader',
    );
    this.config = config;
  }

  protected createInvocation(params: TeamCreateParams): TeamCreateInvocation {
    return new TeamCreateInvocation(params, this.config);
  }
}

class TeamCreateInvocation extends BaseToolInvocation<TeamCreateParams> {
  private readonly config: Config;

  constructor(params: TeamCreateParams, config: Config) {
    super(params);
    this.config = config;
  }

  getDescription(): string {
    return this.params.name;
  }

  async execute(): Promise<ToolResult> {
    const { config } = this;
    const { name, description } = this.params;
    try {
      const { startTeam } = await import('../../agents/team/leadTeam.ts');
      await startTeam(config, name, description);
    } catch (error) {
      const message = getErrorMessage(error);
      return { llmContent: message, returnDisplay: message, error: { message } };
    }
    // The next request already has the tools of a leader.
    config.getToolRegistry()?.revealDeferredTool(ToolNames.SEND_MESSAGE);
    await config.getLlmClient()?.setTools();
    return { llmContent: `You lead the team "${name}" now. ${HOW_TO}`, returnDisplay: name };
  }
}

const HOW_TO = `Your tools have changed:
1. ${ToolNames.TASK_CREATE}: put the tasks on the list first, each complete in itself, with what it has to wait for.
2. ${ToolNames.AGENT} with \`name\`: starts a teammate. Its \`prompt\` is its first task; when that is done it takes free tasks from the list by itself. With \`plan_first\` it changes nothing before you have approved its plan with ${ToolNames.TEAM_PLAN_APPROVAL}.
3. Reports and questions come to you by themselves. Don't ask for them and don't look at the list again and again: end your turn when there is nothing left for you to do.
4. ${ToolNames.SEND_MESSAGE} writes to a teammate, or to all with "*".
5. ${ToolNames.TEAM_DELETE} when all is done.`;
