/** What a user can do with a run, in whatever front end. */
import type { Config } from '../config/config.ts';
import { readRunStart, settleInterruptedRuns } from './interruptedRuns.ts';
import {
  getWorkflowTaskMutationKey,
  isWorkflowRunPersistenceActive,
  tryWithWorkflowTaskMutation,
} from './mutationClaims.ts';
import { isActiveWorkflowStatus, type WorkflowStartMode, type WorkflowStatus } from './runEntry.ts';
import {
  deleteWorkflowSnapshot,
  listWorkflowSnapshots,
  type WorkflowRunSnapshot,
} from './runSnapshots.ts';
import { type SaveResult, saveWorkflowScript, type WorkflowScope } from './scriptFiles.ts';

/** A run that goes on, or the snapshot of one that has ended. */
export interface ListedRun
  extends Omit<WorkflowRunSnapshot, 'status' | 'perPhaseTokens' | 'toolUseId'> {
  status: WorkflowStatus;
  currentPhase?: string | null;
}

/** Those of this session, then the others of the project, the newest first. */
export async function listRuns(config: Config): Promise<ListedRun[]> {
  const own = config.getWorkflowRunRegistry()?.list() ?? [];
  await settleInterruptedRuns(config);
  const ownIds = new Set(own.map(({ runId }) => runId));
  const earlier = (await listWorkflowSnapshots(config)).filter(({ runId }) => !ownIds.has(runId));
  return [...own.toReversed(), ...earlier];
}

export type RunAction = 'pause' | 'resume' | 'cancel' | 'retry' | 'rerun' | 'delete';

/** The id is that of a new run where one was started. */
export type ActionResult =
  | { status: 'done'; runId: string }
  | { status: 'busy' }
  /** The run is not in a state for this, or there is none. */
  | { status: 'impossible' };

/** Fails only when a run that is to be started again can't be. */
export async function changeRun(
  config: Config,
  runId: string,
  action: RunAction,
): Promise<ActionResult> {
  const key = getWorkflowTaskMutationKey(config, runId);
  const claimed = await tryWithWorkflowTaskMutation(key, () => ACTIONS[action](config, runId));
  return claimed.acquired ? claimed.value : { status: 'busy' };
}

export async function saveRun(
  config: Config,
  runId: string,
  choice: { name: string; scope: WorkflowScope; overwrite?: boolean },
): Promise<SaveResult | undefined> {
  const run = (await listRuns(config)).find(other => other.runId === runId);
  return run && (await saveWorkflowScript(config, { ...choice, script: run.script }));
}

type Action = (config: Config, runId: string) => Promise<ActionResult>;

const ACTIONS: Readonly<Record<RunAction, Action>> = {
  pause: async (config, runId) => say(runId, getLive(config, runId)?.pause()),
  resume: async (config, runId) => {
    const live = getLive(config, runId);
    return live ? say(runId, live.resume()) : startAgain(config, runId, 'resume');
  },
  cancel: async (config, runId) => say(runId, config.getWorkflowRunRegistry()?.cancel(runId)),
  retry: (config, runId) => startAgain(config, runId, 'retry'),
  rerun: (config, runId) => startAgain(config, runId, 'rerun'),
  delete: async (config, runId) => {
    if (getLive(config, runId)) return { status: 'impossible' };
    if (isWorkflowRunPersistenceActive(config, runId)) return { status: 'busy' };
    config.getWorkflowRunRegistry()?.removeTerminal(runId);
    return say(runId, await deleteWorkflowSnapshot(config, runId));
  },
};

function say(runId: string, isDone: boolean | undefined): ActionResult {
  return isDone ? { status: 'done', runId } : { status: 'impossible' };
}

function getLive(config: Config, runId: string) {
  const registry = config.getWorkflowRunRegistry();
  const { status } = registry?.get(runId) ?? {};
  return status && isActiveWorkflowStatus(status) ? registry?.getHandle(runId) : undefined;
}

/** In the background: the user goes on with something else meanwhile. */
async function startAgain(
  config: Config,
  runId: string,
  startMode: WorkflowStartMode,
): Promise<ActionResult> {
  const start = getLive(config, runId) ? undefined : await readRunStart(config, runId);
  if (!start?.scriptPath) return { status: 'impossible' };
  const { startWorkflow } = await import('./workflowRunner.ts');
  const run = await startWorkflow(config, {
    scriptPath: start.scriptPath,
    args: start.args,
    startMode,
    isBackgrounded: true,
    ...(startMode === 'rerun' ? { sourceRunId: runId } : { resumeFromRunId: runId }),
  });
  return { status: 'done', runId: run.runId };
}
