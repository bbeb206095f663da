/** A program that was killed writes no snapshots. What its runs have found is in their journals. */
import { readdir, stat } from 'node:fs/promises';
import { read } from '../utils/files/jsonl.ts';
import { isRecord } from '../utils/json/isRecord.ts';
import { readText } from '../utils/json/members.ts';
import { findOwner } from '../utils/process/processOwner.ts';
import type { WorkflowRunEntry } from './runEntry.ts';
import { buildReplay, type RunStart } from './runJournal.ts';
import { writeWorkflowSnapshot } from './runSnapshots.ts';
import { RUN_ID_PATTERN, readWorkflowFileSecurely, type WorkflowFilesHost } from './scriptFiles.ts';

/** Gives each such run its snapshot, so that it can be seen, resumed and deleted like any other. */
export async function settleInterruptedRuns(config: WorkflowFilesHost): Promise<void> {
  const storage = config.getStorage();
  // Holds the names of runs and of their snapshots alike. A directory that can't be read counts as
  // empty, and nothing is settled.
  const names = new Set(await readdir(storage.getWorkflowRunsDir()).catch(() => []));
  for (const runId of names) {
    // A run with a `.json` beside it has its snapshot already, which must not be replaced by the
    // poorer one made here.
    if (!RUN_ID_PATTERN.test(runId) || names.has(`${runId}.json`)) continue;
    const journal = storage.getWorkflowRunJournalPath(runId);
    const lines = await read(journal);
    const start = readStart(lines);
    // Without a usable start there is nothing to describe. A run that still works, perhaps in
    // another process, must not be recorded as cancelled.
    if (!start || (await isRunning(start, journal))) continue;
    await writeWorkflowSnapshot(config, await describeInterruptedRun(config, start, lines));
  }
}

/** Nothing when there is no such run, or its journal could not be written. */
export async function readRunStart(
  config: WorkflowFilesHost,
  runId: string,
): Promise<RunStart | undefined> {
  // The id becomes part of a path, so its form is checked before any file is read.
  if (!RUN_ID_PATTERN.test(runId)) return undefined;
  return readStart(await read(config.getStorage().getWorkflowRunJournalPath(runId)));
}

/**
 * The first `begin` line counts, and it must name its run. A missing name is replaced by the id, a
 * missing `pid` becomes NaN and a missing `processToken` null.
 */
function readStart(lines: ReadonlyArray<Record<string, unknown>>): RunStart | undefined {
  const line = lines.find(({ type }) => type === 'begin');
  const runId = readText(line, 'runId');
  if (!line || !runId) return undefined;
  return {
    runId,
    name: readText(line, 'name') ?? runId,
    args: line['args'],
    scriptPath: readText(line, 'scriptPath'),
    pid: Number(line['pid']),
    processToken: readText(line, 'processToken') ?? null,
    place: readText(line, 'place'),
  };
}

async function isRunning(
  { pid, processToken, place }: RunStart,
  journal: string,
): Promise<boolean> {
  const owner = findOwner({ pid, place, start: processToken });
  // Only for an owner elsewhere does the process say nothing, and the age of the journal decides:
  // written to five hours ago, the run counts as running, seven hours ago it does not.
  if (owner !== 'elsewhere') return owner === 'running';
  const { mtimeMs } = await stat(journal);
  return Date.now() - mtimeMs < SILENCE_MS;
}

/** Longer than any agent of a workflow works on one answer. */
const SILENCE_MS = 6 * 60 * 60_000;

/**
 * Builds the entry of a cancelled run from its journal. Phases, events and tokens are not
 * recovered and stay empty or zero, and the new `abortController` is tied to no work.
 */
async function describeInterruptedRun(
  config: WorkflowFilesHost,
  { runId, name, scriptPath, args }: RunStart,
  lines: ReadonlyArray<Record<string, unknown>>,
): Promise<WorkflowRunEntry> {
  // An agent in both collections counts once as dispatched: with `a` and `b` started and a result
  // for `a`, two were dispatched and one completed.
  const { started, results } = buildReplay(lines);
  // Lines without a usable time are dropped. The first and last that remain, in the order of the
  // journal, become start and end; if none remain, both are 0.
  const times = lines
    .filter(isRecord)
    .map(({ at }) => Number(at))
    .filter(Number.isFinite);
  // A script that can't be read is left empty, so that the run still gets its snapshot.
  const script = scriptPath && (await readWorkflowFileSecurely(scriptPath, config).catch(() => ''));
  return {
    runId,
    description: name,
    startMode: 'fresh',
    meta: { name, description: name },
    status: 'cancelled',
    currentPhase: null,
    currentPhaseVisitId: null,
    phases: [],
    phaseVisits: [],
    dispatches: [],
    agentsRespawned: 0,
    events: [],
    agentsDispatched: new Set([...started, ...results.keys()]).size,
    agentsCompleted: results.size,
    recentLogs: ['The program ended while this workflow was running.'],
    tokensSpent: 0,
    tokenBudgetTotal: null,
    perPhaseTokens: new Map(),
    pendingApprovals: [],
    script: script || '',
    scriptPath,
    args,
    resumeInBackground: true,
    notified: true,
    startTime: times[0] ?? 0,
    endTime: times.at(-1) ?? 0,
    abortController: new AbortController(),
  };
}
