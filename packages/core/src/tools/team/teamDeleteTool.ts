/*
 * Ends the active team on the leader's word. `run` first turns away teammates and calls without a
 * team, then has the team dissolved and renews the client's tool list, since the tools of a leader
 * no longer apply.
 */
import { createDebugLogger } from '../../log/debugLogger.ts';
import { isTeammate } from '../../runtime/asyncContexts.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { defineTool } from '../base/defineTool.ts';
import { ToolNames } from '../base/toolNames.ts';
import { createFailure, createResult } from '../base/toolResults.ts';
import { Kind } from '../base/toolTypes.ts';

export const TeamDeleteTool = defineTool<object>({
  name: ToolNames.TEAM_DELETE,
  description:
    'Delete the current team. Stops all teammates, cleans up team files, tasks, and inboxes. Only the team leader can use this.',
  kind: Kind.Delete,
  schema: { type: 'object', properties: {}, additionalProperties: false },
  describe(_params, config) {
    return config.getActiveTeam()?.teamFile.name ?? '';
  },
  async run(_params, config) {
    // Held in a variable for the whole call: the closing message still needs the team's name after
    // the team has been dissolved.
    const team = config.getActiveTeam();
    if (isTeammate()) return createFailure('Only the leader can delete the team.');
    if (!team) return createFailure('There is no team to delete.');
    try {
      const { dissolveTeam } = await import('../../agents/team/leadTeam.ts');
      // If this throws, the error is logged and returned, and the tool list stays as it was.
      await dissolveTeam(team);
    } catch (error) {
      logger.error('The team could not be deleted:', error);
      return createFailure(getErrorMessage(error));
    }
    await config.getLlmClient()?.setTools();
    return createResult(`The team "${team.teamFile.name}" is gone, with its tasks and messages.`);
  },
});

const logger = createDebugLogger('TEAM_DELETE');
