import { CLAUDE_TOOL_NAMES } from '../../extensions/convert/claudeToolNames.ts';
import { forbidsMcpTool } from '../../mcp/tools/mcpToolNames.ts';
import { getTeamIdentity } from '../../runtime/asyncContexts.ts';
import { isToolEnabled } from '../../tools/base/toolEnablement.ts';
import {
  ToolDisplayNames,
  ToolDisplayNamesMigration,
  type ToolKey,
  ToolNames,
} from '../../tools/base/toolNames.ts';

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

/** Members of a team work at its tasks, and write to each other. */
const EXCLUDED_TOOLS_FOR_TEAMMATES: ReadonlySet<string> = new Set(
  [...EXCLUDED_TOOLS_FOR_SUBAGENTS].filter(
    name =>
      name !== ToolNames.TASK_CREATE &&
      name !== ToolNames.TASK_LIST &&
      name !== ToolNames.TASK_UPDATE,
  ),
);

const EXCLUDED_TOOLS_FOR_PLANNERS: ReadonlySet<string> = new Set(
  [...EXCLUDED_TOOLS_FOR_TEAMMATES].filter(name => name !== ToolNames.EXIT_PLAN_MODE),
);

export function getExcludedToolsForCurrentContext(): ReadonlySet<string> {
  const member = getTeamIdentity();
  if (!member || member.isLeader) return EXCLUDED_TOOLS_FOR_SUBAGENTS;
  return member.isPlanFirst ? EXCLUDED_TOOLS_FOR_PLANNERS : EXCLUDED_TOOLS_FOR_TEAMMATES;
}

export interface ToolSelection {
  tools?: readonly string[];
  disallowedTools?: readonly string[] | undefined;
}

/** What a definition leaves of the tools there are. Fails when a list of tools leaves none. */
export function selectAgentTools(
  { name, tools, disallowedTools = [] }: ToolSelection & { name: string },
  available: readonly string[],
): string[] {
  const excluded = getExcludedToolsForCurrentContext();
  const wanted = (tools ?? ['*']).map(toToolName);
  const selected = available.filter(
    tool =>
      !excluded.has(tool) &&
      !disallowedTools.some(entry => isForbidden(entry, tool)) &&
      wanted.some(entry => isMeant(entry, tool)),
  );
  if (selected.length === 0 && tools) {
    throw new Error(`None of the tools of the agent "${name}" exists: ${tools.join(', ')}.`);
  }
  return selected;
}

/** Looks only at the names: a finished declaration opens nothing else. */
export function willHaveSkillTool(tools: readonly unknown[] = []): boolean {
  const names = tools.filter(tool => typeof tool === 'string').map(toToolName);
  if (names.length > 0 && !names.includes('*')) return names.includes(ToolNames.SKILL);
  return !EXCLUDED_TOOLS_FOR_SUBAGENTS.has(ToolNames.SKILL);
}

/** Entries that mean no tool of the session, which are most likely misspelt. */
export function findUnknownTools(
  { tools = [], disallowedTools = [] }: ToolSelection,
  available: readonly string[],
): string[] {
  return [...tools, ...disallowedTools].filter(
    entry =>
      !available.some(
        tool =>
          isMeant(toToolName(entry), tool) ||
          (disallowedTools.includes(entry) && isForbidden(entry, tool)),
      ),
  );
}

/** A list that forbids must not open a tool for a small letter: `bash` and `Bash(*)` mean the shell as well. */
function isForbidden(entry: string, tool: string): boolean {
  const name = entry.replace(/\(\*\)$/, '');
  const sibling = SIBLINGS[tool];
  return (
    isMeant(toToolName(name), tool) ||
    forbidsMcpTool(name, tool) ||
    !isToolEnabled(tool, [], [name]) ||
    (sibling !== undefined && isForbidden(entry, sibling))
  );
}

/** They do the same in another way, so who forbids the second one means them as well. */
const SIBLINGS: Readonly<Record<string, string>> = {
  [ToolNames.MONITOR]: ToolNames.SHELL,
  [ToolNames.NOTEBOOK_EDIT]: ToolNames.EDIT,
};

/** `mcp__github` stands for all that the server offers. */
function isMeant(entry: string, tool: string): boolean {
  return (
    entry === '*' || entry === tool || (entry.startsWith('mcp__') && tool.startsWith(`${entry}__`))
  );
}

/** People write the names that they read on the screen, and plug-ins those of another program. */
function toToolName(entry: string): string {
  const name = ToolDisplayNamesMigration[entry] ?? entry;
  const key = (Object.keys(ToolDisplayNames) as ToolKey[]).find(
    candidate => ToolDisplayNames[candidate] === name,
  );
  if (key) return ToolNames[key];
  return Object.hasOwn(CLAUDE_TOOL_NAMES, name) ? (CLAUDE_TOOL_NAMES[name] ?? name) : name;
}
