/** The script by which a session starts all reviewers of a small change at once. */
import { REVIEW_BUILTIN_SUBAGENT_TYPE } from '@tarn-code/core/agents/definitions/builtinAgents';
import { type ChangeSize, isTerritoryFanOut, usableLineCount } from '../diff/planFacts.ts';
import { describeReviewer } from './agentRoles.ts';
import type { Launch } from './launches.ts';

/** Why a change is not reviewed by a script. */
export function fanOutBlocker(size: Partial<ChangeSize>): string | undefined {
  const srcDiffLines = usableLineCount(size.srcDiffLines);
  const diffLines = usableLineCount(size.diffLines);
  // Both counts are needed to tell the topology, so a plan that lacks either one is refused here
  // instead of being taken for a small change.
  if (srcDiffLines === undefined || diffLines === undefined) {
    return 'this plan carries no usable diff size fields, so its topology is unknown and it may be a territory fan-out.';
  }
  // Undefined means that nothing speaks against a script; a returned text is the reason for not
  // using one.
  if (!isTerritoryFanOut({ srcDiffLines, diffLines })) return undefined;
  return 'this plan is a territory fan-out (Step 3B), whose roster grows one agent per chunk while a workflow run is wall-clock capped end to end and the generated script fails closed on any agent that does not deliver — the larger the fan-out, the more certain the run is to exhaust its budget and discard every agent it dispatched.';
}

/**
 * The result is program text: constants filled in here, then the fixed FAN_OUT part, which reads
 * them by name, so a constant has to be renamed in both places. JSON.stringify writes the values
 * as literals, so quotes and line breaks in a prompt cannot end them early. A missing or empty
 * worktree path becomes null, the value for which FAN_OUT leaves out workingDir.
 */
export function buildReviewWorkflowScript(
  agents: readonly Launch[],
  worktreePath: string | undefined,
): string {
  // Order matters, since FAN_OUT matches reports to agents by index. Other fields of a launch stay
  // out of the script.
  const roster = agents.map(({ key, prompt }) => ({ key, prompt }));
  // Keyed like the roster, because FAN_OUT looks up a label as TITLES[key].
  const titles = Object.fromEntries(agents.map(({ key }) => [key, describeReviewer(key)]));
  return `export const meta = {
  name: 'review-step-3a',
  description: 'Review Step 3A: launch every agent the plan requires, in one fan-out',
  phases: [{ title: 'Review', detail: 'one agent per required role' }],
};

// Written by \`tarn review emit-workflow\`. The roster below is the one
// \`check-coverage\` holds this run to; editing it makes the two disagree.
const AGENTS = ${JSON.stringify(roster, null, 2)};

// The worktree every agent is pinned to, or null when the review has none.
const WORKING_DIR = ${JSON.stringify(worktreePath || null)};

// The subagent type the hand-launched path sets on every Agent call.
const AGENT_TYPE = ${JSON.stringify(REVIEW_BUILTIN_SUBAGENT_TYPE)};

// What the user sees of each.
const TITLES = ${JSON.stringify(titles, null, 2)};
${FAN_OUT}`;
}

// An agent that fails leaves a gap, and the run would count as a success.
const FAN_OUT = `
phase('Review');
const reports = await parallel(
  AGENTS.map(({ key, prompt }) => () =>
    agent(prompt, {
      label: TITLES[key],
      agentType: AGENT_TYPE,
      ...(WORKING_DIR === null ? {} : { workingDir: WORKING_DIR }),
    }),
  ),
);
const missing = AGENTS.filter((_, index) => reports[index] === null).map(({ key }) => key);
if (missing.length > 0) throw new Error('No report from: ' + missing.join(', '));
return AGENTS.length + ' reviewers have reported. check-coverage brings their reports.';
`;
