/*
 * Makes a team member out of an ordinary agent definition: the team's rules go after its own
 * system prompt, and the team's tools join its tool list. A member that has to plan first also
 * gets the tool to hand in its plan and one more rule about it. Whether an agent can change
 * anything is judged from its tool list alone.
 */
import { ToolNames } from '../../tools/base/toolNames.ts';
import type { SubagentConfig } from '../definitions/subagentConfig.ts';

export const TEAMMATE_TOOLS: readonly string[] = [
  ToolNames.SEND_MESSAGE,
  ToolNames.TASK_CREATE,
  ToolNames.TASK_LIST,
  ToolNames.TASK_UPDATE,
];

const CHANGING_TOOLS: readonly string[] = [
  ToolNames.EDIT,
  ToolNames.WRITE_FILE,
  ToolNames.NOTEBOOK_EDIT,
  ToolNames.SHELL,
];

/** The same agent as a member of a team. Names are safe to stand in its instructions. */
export function describeTeammate(
  definition: SubagentConfig,
  { name, team, isPlanFirst }: { name: string; team: string; isPlanFirst: boolean },
): SubagentConfig {
  const { tools, systemPrompt } = definition;
  const own = isPlanFirst ? [...TEAMMATE_TOOLS, ToolNames.EXIT_PLAN_MODE] : TEAMMATE_TOOLS;
  // Without `tools` the result has none either, because a list of just the team's tools would
  // narrow what was left open. The set keeps a tool that both lists name from standing twice.
  return {
    ...definition,
    systemPrompt: `${systemPrompt}\n\n${instruct(name, team)}${isPlanFirst ? `\n${PLAN_FIRST}` : ''}`,
    ...(tools && { tools: [...new Set([...tools, ...own])] }),
  };
}

/** A teammate that can change nothing gets no task from the list. */
export function isReadOnly({ tools }: Pick<SubagentConfig, 'tools'>): boolean {
  // No list counts as able to change things, and so does `*`; an empty list counts as read-only.
  return tools !== undefined && !tools.some(tool => tool === '*' || CHANGING_TOOLS.includes(tool));
}

function instruct(name: string, team: string): string {
  return `You are "${name}", a member of the team "${team}". Its leader gave you your work, and others work beside you in the same folder: change only what your task is about.
- What you say last when you end your turn goes to the leader by itself. Use ${ToolNames.SEND_MESSAGE} only for what somebody has to know earlier, or for another member.
- Tasks of the team's list come to you by themselves. When one is done, set it to completed with ${ToolNames.TASK_UPDATE} before you end your turn; when you can't do it, say so to the leader.
- Put work that turns up on the way and is not yours on the list with ${ToolNames.TASK_CREATE}.`;
}

const PLAN_FIRST = `- You are in plan mode: only read until the leader has approved your plan. Call ${ToolNames.EXIT_PLAN_MODE} with it, and wait for the answer.`;
