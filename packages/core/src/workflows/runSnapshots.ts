/** What stays of a run that has ended: one file each, until the user deletes it or it is an old one. */
import { mkdir, readdir, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { createDebugLogger } from '../log/debugLogger.ts';
import { atomicWriteJSON } from '../utils/files/atomicWrite.ts';
import { readRegularText } from '../utils/files/regularFile.ts';
import { isRecord } from '../utils/json/isRecord.ts';
import type { WorkflowMeta } from './metaLiteral.ts';
import {
  type ClaimHost,
  getWorkflowTaskMutationKey,
  tryWithWorkflowTaskMutation,
} from './mutationClaims.ts';
import {
  isTerminalWorkflowStatus,
  type TerminalWorkflowStatus,
  type WorkflowDispatch,
  type WorkflowRunEntry,
} from './runEntry.ts';
import { validateMeta } from './scriptCompiler.ts';
import {
  deleteInlineWorkflowScript,
  RUN_ID_PATTERN,
  type WorkflowFilesHost,
} from './scriptFiles.ts';

/**
 * Takes over only what can be stored as data. Live parts such as the abort controller and the
 * pending approvals are left out, as are `args` and `journalPath`.
 */
export interface WorkflowRunSnapshot
  extends Pick<
    WorkflowRunEntry,
    | 'runId'
    | 'toolUseId'
    | 'description'
    | 'workflowName'
    | 'sourceRunId'
    | 'startMode'
    | 'meta'
    | 'script'
    | 'scriptPath'
    | 'phases'
    | 'phaseVisits'
    | 'dispatches'
    | 'agentsDispatched'
    | 'agentsCompleted'
    | 'agentsRespawned'
    | 'tokensSpent'
    | 'tokenBudgetTotal'
    | 'recentLogs'
    | 'events'
    | 'startTime'
    | 'endTime'
    | 'result'
    | 'error'
  > {
  status: TerminalWorkflowStatus;
  /**
   * Pairs instead of the entry's `Map`, which JSON would write as an empty object. They also keep
   * the `null` key for tokens spent outside a phase.
   */
  perPhaseTokens: Array<[phase: string | null, tokens: number]>;
}

export function toSnapshot(entry: WorkflowRunEntry): WorkflowRunSnapshot {
  const { status } = entry;
  // An active run would still change after the copy, and `isWorkflowSnapshot` would not accept its
  // status when the file is read back.
  if (!isTerminalWorkflowStatus(status)) {
    throw new Error(`Cannot snapshot active workflow ${entry.runId}.`);
  }
  const { runId, toolUseId, description, workflowName, sourceRunId, startMode, meta } = entry;
  const { phases, phaseVisits, dispatches, agentsDispatched, agentsCompleted } = entry;
  const { tokensSpent, tokenBudgetTotal, recentLogs, events, startTime, endTime, error } = entry;
  // A deep copy, so later changes to the entry's lists do not reach the snapshot.
  return structuredClone({
    runId,
    toolUseId,
    description,
    workflowName,
    sourceRunId,
    startMode,
    meta,
    status,
    script: entry.script,
    scriptPath: entry.scriptPath,
    phases,
    phaseVisits,
    dispatches,
    agentsDispatched,
    agentsCompleted,
    agentsRespawned: entry.agentsRespawned,
    tokensSpent,
    tokenBudgetTotal,
    perPhaseTokens: [...entry.perPhaseTokens],
    recentLogs,
    events,
    startTime,
    ...(endTime !== undefined && { endTime }),
    // It came out of the sandbox as text, so it can be written as text.
    result: entry.result,
    ...(error !== undefined && { error }),
  });
}

/** False when nothing was written. Never fails. */
export async function writeWorkflowSnapshot(
  config: WorkflowFilesHost,
  entry: WorkflowRunEntry,
): Promise<boolean> {
  const { runId } = entry;
  // `toSnapshot` is called inside the `try` as well, so an entry that is still active leads to a
  // warning and false, not to an error for the caller.
  try {
    const path = config.getStorage().getWorkflowRunSnapshotPath(runId);
    await mkdir(dirname(path), { recursive: true });
    // Written before pruning, so the new run is counted and old ones make room for it.
    await atomicWriteJSON(path, toSnapshot(entry));
    await pruneSnapshots(config);
    return true;
  } catch (error) {
    logger.warn(`writeWorkflowSnapshot failed for ${runId}:`, error);
    return false;
  }
}

/** The newest come first. */
export async function listWorkflowSnapshots(
  config: WorkflowFilesHost,
): Promise<WorkflowRunSnapshot[]> {
  const dir = config.getStorage().getWorkflowRunsDir();
  // A folder that is not there yet, or cannot be read, counts as one without runs.
  const files = await readdir(dir).catch(() => []);
  const snapshots = files.flatMap(file => {
    if (!file.endsWith('.json')) return [];
    // The `try` is around a single file, so one that is damaged is logged and skipped while the
    // others are still listed.
    try {
      const value: unknown = JSON.parse(readRegularText(join(dir, file)));
      if (isWorkflowSnapshot(value)) return value;
      logger.warn(`skipping invalid workflow snapshot ${file}`);
    } catch (error) {
      logger.warn(`skipping unparseable snapshot ${file}:`, error);
    }
    return [];
  });
  // `startTime` may be absent in an accepted file; such a run counts as the oldest.
  return snapshots.sort((a, b) => (b.startTime ?? 0) - (a.startTime ?? 0));
}

/** For the holder of the run's claim. What is half deleted is still listed. */
export async function deleteWorkflowSnapshot(
  config: WorkflowFilesHost,
  runId: string,
): Promise<boolean> {
  // Checked before any path is made from the id, because a whole folder is removed below.
  if (!RUN_ID_PATTERN.test(runId)) return false;
  const storage = config.getStorage();
  try {
    const folder = dirname(storage.getWorkflowRunJournalPath(runId));
    // `force` accepts a folder that is already gone, so a deletion that stopped halfway can be
    // repeated.
    await rm(folder, { recursive: true, force: true });
  } catch (error) {
    logger.warn(`delete workflow journal failed for ${runId}:`, error);
    return false;
  }
  // The snapshot goes last and only after this has worked: the list is made from snapshot files,
  // so a run with leftovers stays visible and can be deleted again.
  if (!(await deleteInlineWorkflowScript(config, runId))) return false;
  try {
    await rm(storage.getWorkflowRunSnapshotPath(runId), { force: true });
    return true;
  } catch (error) {
    logger.warn(`deleteWorkflowSnapshot failed for ${runId}:`, error);
    return false;
  }
}

const MAX_SNAPSHOTS = 100;

/** Old runs go with all that they have left. */
async function pruneSnapshots(config: ClaimHost & WorkflowFilesHost): Promise<void> {
  const dir = config.getStorage().getWorkflowRunsDir();
  // Reading them all for the few that are too many would take longer each time.
  if ((await readdir(dir)).filter(file => file.endsWith('.json')).length <= MAX_SNAPSHOTS) return;
  // The list is sorted newest first, so the slice holds the oldest: with 101 listed runs it is
  // exactly one.
  for (const { runId } of (await listWorkflowSnapshots(config)).slice(MAX_SNAPSHOTS)) {
    const key = getWorkflowTaskMutationKey(config, runId);
    // Deleting is for the holder of the run's claim, so it goes through the run's mutation key,
    // one run after the other.
    await tryWithWorkflowTaskMutation(key, () => deleteWorkflowSnapshot(config, runId));
  }
}

/**
 * The file comes from disk and may be damaged or have another shape, so what `JSON.parse` gives is
 * checked before it is treated as a snapshot. The id must match the pattern too, since pruning
 * later deletes by it.
 */
function isWorkflowSnapshot(value: unknown): value is WorkflowRunSnapshot {
  if (!isRecord(value)) return false;
  const { runId, status, dispatches, phases, phaseVisits, recentLogs, events, meta } = value;
  return (
    typeof runId === 'string' &&
    RUN_ID_PATTERN.test(runId) &&
    typeof value.description === 'string' &&
    (status === 'completed' || status === 'failed' || status === 'cancelled') &&
    typeof value.script === 'string' &&
    isAbsentOrNumber(value.startTime) &&
    isAbsentOrNumber(value.endTime) &&
    isListOf(phases, phase => typeof phase === 'string') &&
    isListOf(phaseVisits, isRecord) &&
    isListOf(recentLogs, line => typeof line === 'string') &&
    isListOf(events, isRecord) &&
    isListOf(value.perPhaseTokens, Array.isArray) &&
    isListOf(dispatches, isWorkflowDispatch) &&
    isWorkflowMeta(meta)
  );
}

/**
 * `null` is a valid value, for a run without meta. Anything else is left to `validateMeta`, whose
 * throw becomes a plain false here.
 */
function isWorkflowMeta(value: unknown): value is WorkflowMeta | null {
  if (value === null) return true;
  try {
    validateMeta(value);
    return true;
  } catch {
    return false;
  }
}

/**
 * Typed as a set of `unknown` so that `has` takes an unchecked value, while the inner type makes
 * the compiler refuse a word that is no dispatch status.
 */
const DISPATCH_STATUSES: ReadonlySet<unknown> = new Set<WorkflowDispatch['status']>([
  ...(['queued', 'running', 'completed', 'failed', 'cancelled', 'cached'] as const),
]);

/**
 * Optional texts are replaced by an empty string when absent and so pass, but a number in their
 * place does not. `queuedAt` is required, while `startedAt` and `endedAt` may be missing, as for
 * an agent that never began.
 */
function isWorkflowDispatch(value: unknown): value is WorkflowDispatch {
  if (!isRecord(value)) return false;
  const { id, phaseVisitId, label, prompt, subagentId, status, dependsOn, error } = value;
  return (
    [id, label, prompt, phaseVisitId ?? '', subagentId ?? '', error ?? ''].every(isText) &&
    DISPATCH_STATUSES.has(status) &&
    isListOf(dependsOn, isText) &&
    Number.isFinite(value.queuedAt) &&
    isAbsentOrNumber(value.startedAt) &&
    isAbsentOrNumber(value.endedAt)
  );
}

function isText(value: unknown): value is string {
  return typeof value === 'string';
}

function isAbsentOrNumber(value: unknown): boolean {
  // `Number.isFinite` converts nothing, so the text `"5"` fails. So does `null`, which is what
  // JSON makes of `NaN`.
  return value === undefined || Number.isFinite(value);
}

/**
 * An empty list passes, a missing one does not. The arrow hands on the item alone, without the
 * index and array that `every` adds.
 */
function isListOf(value: unknown, isItem: (item: unknown) => boolean): boolean {
  return Array.isArray(value) && value.every(item => isItem(item));
}

const logger = createDebugLogger('WORKFLOW_FILES');
