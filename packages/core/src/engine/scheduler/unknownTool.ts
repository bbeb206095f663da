/*
 * Words the answer to a call whose tool name can't be resolved. The checks run from the most
 * telling cause to the least: a skill name, a tool of an MCP server, a built-in tool that is
 * switched off, and only then a guess by meaning or spelling. Without a registry the skill check
 * and the guess fall away, but a message still results.
 */
import { findMeantTool } from '../../tools/base/meantTools.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import type { ToolRegistry } from '../../tools/base/toolRegistry.ts';
import { getEditDistance } from '../../utils/text/editDistance.ts';

type Tools = Pick<ToolRegistry, 'ensureTool' | 'getAllToolNames'>;

/** Tells the model what it may have meant. */
export async function getToolNotFoundMessage(
  name: string,
  tools: Tools | undefined,
  topN?: number,
): Promise<string> {
  const skillTool = await tools?.ensureTool(ToolNames.SKILL);
  if (skillTool && listsSkills(skillTool) && skillTool.getAvailableSkillNames().includes(name)) {
    return `"${name}" is a skill name, not a tool name. To use this skill, invoke the "${skillTool.name}" tool with parameter: skill: "${name}"`;
  }
  // The lazy group stops at the first double underscore after the server: `mcp__git__log` gives
  // `git`. A name without that second separator falls through to the next checks.
  const [, server] = /^mcp__(.+?)__/.exec(name) ?? [];
  if (server) {
    return `Tool "${name}" belongs to the MCP server "${server}", which is not available at the moment or does not offer it. Go on without it, or tell the user.`;
  }
  // Comes before the suggestions, so the model isn't sent to a tool that is merely spelled alike.
  if (isBuiltin(name)) {
    return `Tool "${name}" is not enabled in this session. Go on without it, or tell the user.`;
  }
  return `Tool "${name}" not found in registry. Tools must use the exact names that are registered.${getToolSuggestion(name, tools, topN)}`;
}

/** The tool that people call by this name, then those whose names are written most alike. */
export function getToolSuggestion(name: string, tools: Tools | undefined, topN = 3): string {
  const known = tools?.getAllToolNames() ?? [];
  const meant = findMeantTool(name, known);
  if (meant) return ` Did you mean "${meant}"?`;
  // The sort is stable, so names at equal distance keep the order of the registry. No distance is
  // too great: with `glob` as the only tool, even `x` leads to it.
  const nearest = known
    .map(candidate => ({
      candidate,
      distance: getEditDistance(name, candidate),
    }))
    .sort((a, b) => a.distance - b.distance)
    .slice(0, topN)
    .map(({ candidate }) => `"${candidate}"`);
  if (nearest.length === 0) return '';
  if (nearest.length === 1) return ` Did you mean ${nearest[0]}?`;
  return ` Did you mean one of: ${nearest.join(', ')}?`;
}

function isBuiltin(name: string): boolean {
  return Object.values<string>(ToolNames).includes(name);
}

function listsSkills(tool: object): tool is { getAvailableSkillNames(): string[] } {
  return 'getAvailableSkillNames' in tool;
}
