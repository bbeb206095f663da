import { CLAUDE_TOOL_NAMES } from '../../extensions/convert/claudeToolNames.ts';
import { ToolDisplayNames, type ToolKey, ToolNames } from '../../tools/base/toolNames.ts';
import type { SubagentConfig } from '../definitions/subagentConfig.ts';

/** They speak for the session, or need the user. */
export const EXCLUDED_TOOLS_FOR_SUBAGENTS: ReadonlySet<string> = new Set([
  ToolNames.ASK_USER_QUESTION,
  ToolNames.ENTER_PLAN_MODE,
  ToolNames.EXIT_PLAN_MODE,
  ToolNames.TEAM_CREATE,
  ToolNames.TEAM_DELETE,
  ToolNames.TEAM_PLAN_APPROVAL,
  ToolNames.TASK_CREATE,
  ToolNames.TASK_LIST,
  ToolNames.TASK_UPDATE,
  ToolNames.CRON_CREATE,
  ToolNames.CRON_LIST,
  ToolNames.CRON_DELETE,
  ToolNames.LOOP_WAKEUP,
  ToolNames.GET_GOAL,
  ToolNames.UPDATE_GOAL,
  ToolNames.PROPOSE_GOAL,
  ToolNames.CREATE_SUB_SESSION,
  ToolNames.WORKFLOW,
  ToolNames.STRUCTURED_OUTPUT,
]);

/** What a definition leaves of the tools there are. Fails when a list of tools leaves none. */
export function selectAgentTools(
  { name, tools, disallowedTools = [] }: Pick<SubagentConfig, 'name' | 'tools' | 'disallowedTools'>,
  available: readonly string[],
): string[] {
  const denied = disallowedTools.map(toToolName);
  const wanted = (tools ?? ['*']).map(toToolName);
  const selected = available.filter(
    tool =>
      !EXCLUDED_TOOLS_FOR_SUBAGENTS.has(tool) &&
      !denied.some(entry => isMeant(entry, tool)) &&
      wanted.some(entry => isMeant(entry, tool)),
  );
  if (selected.length === 0 && tools) {
    throw new Error(`None of the tools of the agent "${name}" exists: ${tools.join(', ')}.`);
  }
  return selected;
}

/** `mcp__github` stands for all that the server offers. */
function isMeant(entry: string, tool: string): boolean {
  return (
    entry === '*' || entry === tool || (entry.startsWith('mcp__') && tool.startsWith(`${entry}__`))
  );
}

/** People write the names that they read on the screen, and plug-ins those of another program. */
function toToolName(name: string): string {
  const key = (Object.keys(ToolDisplayNames) as ToolKey[]).find(
    candidate => ToolDisplayNames[candidate] === name,
  );
  if (key) return ToolNames[key];
  return Object.hasOwn(CLAUDE_TOOL_NAMES, name) ? (CLAUDE_TOOL_NAMES[name] ?? name) : name;
}
