/*
 * Builds the block of text that stands in a prompt for a mentioned tool server: a heading, the
 * advice to prefer the server, and how much it offers. A count of zero leaves out its line, and
 * two zeros leave out the capabilities altogether.
 */
import type { Config } from '../../config/config.ts';

/** Tells the model that the user has named a tool server. */
export function buildMcpServerContextText(
  config: Pick<Config, 'getResourceRegistry' | 'getPromptRegistry'>,
  serverName: string,
): string {
  // A registry that is absent counts as zero.
  const resources = config.getResourceRegistry()?.getResourcesByServer?.(serverName).length ?? 0;
  const prompts = config.getPromptRegistry()?.getPromptsByServer?.(serverName).length ?? 0;
  return [
    `--- MCP Server: ${serverName} ---`,
    'The user explicitly mentioned this MCP server. Prefer using tools and resources from this server when relevant for this turn. This is advisory context, not a hard restriction.',
    ...(resources || prompts ? ['Available capabilities from this MCP server:'] : []),
    ...(resources ? [`- Resources: ${resources}`] : []),
    ...(prompts ? [`- Prompts: ${prompts}`] : []),
    `--- End MCP Server: ${serverName} ---`,
  ].join('\n');
}
