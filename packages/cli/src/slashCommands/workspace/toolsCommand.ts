/*
 * Hands on a structured list of the registered tools, without those discovered from MCP servers,
 * and leaves the display to `showResult`.
 */
import { isDiscoveredMcpTool } from '@tarn-code/core/tools/base/discoveredTools';
import { t } from '../../i18n/translate.ts';
import { failWith } from '../model/answers.ts';
import type { CommandAction } from '../model/slashCommand.ts';
import { showResult } from '../shared/showResult.ts';

/** Lists the tools that come with the program; those of servers stand in `/mcp`. */
export const tools: CommandAction = async (context, args) => {
  const registry = context.services.config?.getToolRegistry();
  if (!registry) return failWith(t('Could not retrieve tool registry.'));
  // Awaited first, so that the list below is taken from the warmed registry.
  await registry.warmAll();
  const listed = registry.getAllTools().filter(tool => !isDiscoveredMcpTool(tool));
  // The descriptions go along in any case; the flag tells whether they were asked for. `/tools
  // desc` sets it, and an unknown word leaves it false without an error.
  return showResult(context, {
    type: 'tools_list',
    showDescriptions: ['desc', 'descriptions'].includes(args.trim()),
    tools: listed.map(({ name, displayName, description }) => ({
      name,
      displayName,
      description,
      deferred: registry.isDeferredAndHidden(name),
    })),
  });
};
