/** How tools that servers and discovery commands brought are told from built-in ones. */
import type { DeclarativeTool } from './toolBase.ts';

/** A tool of an MCP server. */
export interface DiscoveredMcpToolShape extends DeclarativeTool {
  readonly serverName: string;
  readonly serverToolName: string;
  readonly permissionAliases: readonly string[];
  /** A copy named after server and tool, for when the short name is taken. */
  asFullyQualifiedTool(): DiscoveredMcpToolShape;
}

export function isDiscoveredMcpTool(tool: DeclarativeTool): tool is DiscoveredMcpToolShape {
  return 'serverName' in tool && 'asFullyQualifiedTool' in tool;
}

/** A tool that a tool-discovery command declared. */
export function isDiscoveredCommandTool(tool: DeclarativeTool): boolean {
  return 'isDiscoveredByCommand' in tool;
}
