/** The workflows that have ended, in whatever session of the project. */
import type { Config } from '@tarn-code/core/config/config';
import { settleInterruptedRuns } from '@tarn-code/core/workflows/interruptedRuns';
import { changeRun } from '@tarn-code/core/workflows/runActions';
import { isActiveWorkflowStatus, type WorkflowRunEntry } from '@tarn-code/core/workflows/runEntry';
import {
  listWorkflowSnapshots,
  type WorkflowRunSnapshot,
} from '@tarn-code/core/workflows/runSnapshots';

/**
 * All sessions of the process share the files. A list that was begun before a deletion still has the
 * run, as have the sessions that remember it. No id comes twice.
 */
const deletedRunIds = new Set<string>();

/** The newest come first. */
export async function refreshWorkflowHistory(config: Config): Promise<WorkflowRunSnapshot[]> {
  return (await listKept(config)).slice(0, MAX_RETAINED_SNAPSHOTS);
}

async function listKept(config: Config): Promise<WorkflowRunSnapshot[]> {
  await settleInterruptedRuns(config);
  return (await listWorkflowSnapshots(config)).filter(({ runId }) => !deletedRunIds.has(runId));
}

/** Those that the session has started itself, at work or not. */
export function listOwnWorkflows(config: Config): WorkflowRunEntry[] {
  const runs = config.getWorkflowRunRegistry()?.list() ?? [];
  return runs.filter(({ runId }) => !deletedRunIds.has(runId));
}

/** False when the run still goes on somewhere, or when there is none. */
export async function deleteWorkflowHistory(config: Config, runId: string): Promise<boolean> {
  const own = listOwnWorkflows(config).find(run => run.runId === runId);
  if (own && isActiveWorkflowStatus(own.status)) return false;
  // It has ended, but its last lines are still being written.
  await config.getWorkflowRunRegistry()?.getHandle(runId)?.completion;
  if (!own && !(await listKept(config)).some(run => run.runId === runId)) return false;
  if ((await changeRun(config, runId, 'delete')).status !== 'done') return false;
  deletedRunIds.add(runId);
  return true;
}

const MAX_RETAINED_SNAPSHOTS = 50;
