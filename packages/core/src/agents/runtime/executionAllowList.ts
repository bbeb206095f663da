/**
 * A fork declares all tools of its parent, so that the provider finds the beginning of its requests
 * again. Which of them it may use is another list.
 */
import { isDiscoveredMcpTool } from '../../tools/base/discoveredTools.ts';
import type { DeclarativeTool } from '../../tools/base/toolBase.ts';

const EXECUTION_ALLOWLIST_ERROR_MAX_ITEMS = 10;
const EXECUTION_ALLOWLIST_ERROR_MAX_CHARS = 300;

/** Patterns are for the tools of servers: `mcp__*`, or the beginning of a name and a star. */
export function isAllowedByList(
  list: readonly string[],
  toolName: string,
  tool: DeclarativeTool | undefined,
): boolean {
  if (list.includes(toolName) && !toolName.includes('*')) return true;
  if (!toolName.startsWith('mcp__') || !tool || !isDiscoveredMcpTool(tool)) return false;
  const { serverName, serverToolName } = tool;
  if (!serverName || !serverToolName) return false;
  const server = `mcp__${serverName}`;
  return list.some(entry => {
    if (!entry.includes('*')) return entry === server || entry === `${server}__${serverToolName}`;
    if (entry === 'mcp__*') return true;
    const prefix = `${server}__`;
    return (
      entry.startsWith(prefix) &&
      entry.endsWith('*') &&
      serverToolName.startsWith(entry.slice(prefix.length, -1))
    );
  });
}

export function describeRefusedTool(list: readonly string[], toolName: string): string {
  const summary = summarizeAllowList(list);
  const rest = summary ? ` Allowed are: ${summary}.` : ' It may use no tools at all.';
  return `This agent may not use the tool ${toolName}.${rest}`;
}

export function summarizeAllowList(list: readonly string[]): string {
  const names = list.slice(0, EXECUTION_ALLOWLIST_ERROR_MAX_ITEMS);
  const text = names.map(name => JSON.stringify(name)).join(', ');
  const isCut = text.length > EXECUTION_ALLOWLIST_ERROR_MAX_CHARS;
  const shown = isCut ? `${text.slice(0, EXECUTION_ALLOWLIST_ERROR_MAX_CHARS - 3)}...` : text;
  const left = list.length - names.length;
  if (left > 0) return `${shown} (+${left} more)`;
  return isCut ? `${shown} (truncated)` : shown;
}
