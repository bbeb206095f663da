import type { Config } from '../../config/config.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { isTeammate } from '../../runtime/asyncContexts.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { BaseDeclarativeTool, BaseToolInvocation } from '../base/toolBase.ts';
import { ToolDisplayNames, ToolNames } from '../base/toolNames.ts';
import { Kind, type ToolResult } from '../base/toolTypes.ts';

export class TeamDeleteTool extends BaseDeclarativeTool<object> {
  private readonly config: Config;

  constructor(config: Config) {
    super(
      ToolNames.TEAM_DELETE,
      ToolDisplayNames.TEAM_DELETE,
      'Delete the current team. Stops all teammates, cleans up team files, tasks, and inboxes. Only the team leader can use this.',
      Kind.Delete,
      { type: 'object', properties: {}, additionalProperties: false },
    );
    this.config = config;
  }

  protected createInvocation(params: object): TeamDeleteInvocation {
    return new TeamDeleteInvocation(params, this.config);
  }
}

class TeamDeleteInvocation extends BaseToolInvocation<object> {
  private readonly config: Config;

  constructor(params: object, config: Config) {
    super(params);
    this.config = config;
  }

  getDescription(): string {
    return this.config.getActiveTeam()?.teamFile.name ?? '';
  }

  async execute(): Promise<ToolResult> {
    const { config } = this;
    const team = config.getActiveTeam();
    if (isTeammate()) return fail('Only the leader can delete the team.');
    if (!team) return fail('There is no team to delete.');
    try {
      const { dissolveTeam } = await import('../../agents/team/leadTeam.ts');
      await dissolveTeam(team);
    } catch (error) {
      logger.error('The team could not be deleted:', error);
      return fail(getErrorMessage(error));
    }
    await config.getLlmClient()?.setTools();
    const text = `The team "${team.teamFile.name}" is gone, with its tasks and messages.`;
    return { llmContent: text, returnDisplay: text };
  }
}

function fail(message: string): ToolResult {
  return { llmContent: message, returnDisplay: message, error: { message } };
}

const logger = createDebugLogger('TEAM_DELETE');
