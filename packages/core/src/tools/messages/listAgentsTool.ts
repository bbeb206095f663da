/*
 * Gives the model a line for each recipient that the rows of RECIPIENTS list, in the order of the
 * rows.
 */
import { defineTool } from '../base/defineTool.ts';
import { ToolNames } from '../base/toolNames.ts';
import { createResult } from '../base/toolResults.ts';
import { Kind } from '../base/toolTypes.ts';
import { hasOtherSessions, RECIPIENTS } from './recipients.ts';

export const ListAgentsTool = defineTool<object>({
  name: ToolNames.LIST_AGENTS,
  // A function, since the sentence about other sessions depends on the config.
  description: config =>
    `List addressable ordinary background subagents in the current session, including agents restored from a prior session run. Use the returned task_id with send_message to continue a running, paused, or completed agent.${hasOtherSessions(config) ? ' Also lists other sessions that run on this machine; pass their "to" value to send_message as it stands.' : ''}`,
  kind: Kind.Read,
  schema: { type: 'object', properties: {}, additionalProperties: false },
  describe() {
    return '';
  },
  async run(_params, config) {
    // Some rows return an array and others a promise; `Promise.all` takes both and keeps their
    // order. One failing row fails the whole call.
    const recipients = await Promise.all(RECIPIENTS.map(row => row.list(config)));
    const lines = recipients.flat().map(({ description }) => `- ${description}`);
    return createResult(lines.join('\n') || 'There are no background agents.');
  },
});
