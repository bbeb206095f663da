/*
 * Starts a team with the calling agent as its leader and tells the model how to work from then on.
 * The schema and description are fixed when the module loads; the rest happens in `run`, which has
 * the team started, then makes the messaging tool visible and renews the client's tool list. Only
 * then does it answer, so the instructions it returns arrive together with the tools they speak
 * of.
 */
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { defineTool } from '../base/defineTool.ts';
import { ToolNames } from '../base/toolNames.ts';
import { createFailure } from '../base/toolResults.ts';
import { Kind } from '../base/toolTypes.ts';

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

export const TeamCreateTool = defineTool<TeamCreateParams>({
  name: ToolNames.TEAM_CREATE,
  description: DESCRIPTION,
  kind: Kind.Other,
  schema: SCHEMA,
  shouldDefer: true,
  searchHint: 'team teammates swarm agents together parallel leader',
  describe(params) {
    return params.name;
  },
  async run({ name, description }, config) {
    // Covers only the import and the start. When either fails, the call ends here as a failure
    // result, before a tool has been revealed.
    try {
      const { startTeam } = await import('../../agents/team/leadTeam.ts');
      await startTeam(config, name, description);
    } catch (error) {
      return createFailure(getErrorMessage(error));
    }
    // The next request already has the tools of a leader.
    config.getToolRegistry()?.revealDeferredTool(ToolNames.SEND_MESSAGE);
    // Comes after the reveal: the other way round, the list would be renewed while the messaging
    // tool is still deferred.
    await config.getLlmClient()?.setTools();
    return { llmContent: `You lead the team "${name}" now. ${HOW_TO}`, returnDisplay: name };
  },
});

/**
 * Stands below the tool that uses it, which works because `run` reads it only when called, long
 * after the module has loaded.
 */
const HOW_TO = `Your tools have changed:
1. ${ToolNames.TASK_CREATE}: put the tasks on the list first, each complete in itself, with what it has to wait for.
2. ${ToolNames.AGENT} with \`name\`: starts a teammate. Its \`prompt\` is its first task; when that is done it takes free tasks from the list by itself. With \`plan_first\` it changes nothing before you have approved its plan with ${ToolNames.TEAM_PLAN_APPROVAL}.
3. Reports and questions come to you by themselves. Don't ask for them and don't look at the list again and again: end your turn when there is nothing left for you to do.
4. ${ToolNames.SEND_MESSAGE} writes to a teammate, or to all with "*".
5. ${ToolNames.TEAM_DELETE} when all is done.`;
