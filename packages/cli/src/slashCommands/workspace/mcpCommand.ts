/*
 * Answers with the MCP dialog in an interactive session, and elsewhere with one line for each
 * collected server: name, state and a summary of its config.
 */
import { t } from '../../i18n/translate.ts';
import { summarize } from '../../text/mcpServerSummary.ts';
import { makeVisibleLine } from '../../text/visibleText.ts';
import type { CommandAction } from '../model/slashCommand.ts';
import { collectMcpServers, describeMcpServerState } from '../shared/mcpServerRecords.ts';

export const mcp: CommandAction = async ({ services: { config }, executionMode }) => {
  if (executionMode === 'interactive') return { type: 'dialog', dialog: 'mcp' };
  const servers = config ? await collectMcpServers(config) : [];
  const lines = servers.map(server =>
    makeVisibleLine(
      `${server.name}: ${describeMcpServerState(server)} - ${summarize(server.config)}`,
    ),
  );
  // No config and no servers both join to an empty string, and so get this sentence.
  const content = lines.join('\n') || t('No tool servers are configured.');
  return { type: 'message', messageType: 'info', content };
};
