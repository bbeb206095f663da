/*
 * Turns a stored plan into one workflow script that launches the required reviewers, and returns
 * the path of that script with their keys. The checks on the plan come first, so a change with a
 * blocker ends in an error before any brief or prompt is prepared. The script is written last, as
 * it is built from the launches that `prepareRoster` returns.
 */
import { atomicWriteFileSync } from '@tarn-code/core/utils/files/atomicWrite';
import { readPlan } from '../lib/planFile.ts';
import { ensureWritableReviewWorkflowsDir, reviewWorkflowScriptPath } from '../lib/reviewPaths.ts';
import { ArgumentError, readStepArguments } from '../lib/stepArguments.ts';
import { prepareRoster } from './launches.ts';
import { requireAuditableChunks } from './territories.ts';
import { buildReviewWorkflowScript, fanOutBlocker } from './workflowScript.ts';

/** Writes the script that starts all reviewers of a small change. */
export function runEmitWorkflow(stepArguments: string[]) {
  const { values } = readStepArguments(stepArguments, { plan: { type: 'string' } });
  if (!values.plan) throw new ArgumentError('--plan must name the plan of the review');
  const plan = readPlan(values.plan);
  const blocker = fanOutBlocker(plan);
  if (blocker)
    throw new Error(`no script is written: ${blocker} Start the reviewers by agent-prompt --next.`);
  requireAuditableChunks(plan);
  ensureWritableReviewWorkflowsDir();
  const scriptPath = reviewWorkflowScriptPath(values.plan);
  const launches = prepareRoster(values.plan, plan);
  atomicWriteFileSync(scriptPath, buildReviewWorkflowScript(launches, plan.worktreePath), {
    noFollow: true,
  });
  return { scriptPath, agents: launches.map(({ key }) => key) };
}
