/*
 * Builds the status document that lists a session's background work, earliest start first. Agents,
 * shells, monitors and workflows come from their own sources, and each kind has a function that
 * turns its entry into the common record plus fields of its own. Other kinds come from the general
 * list, from which those four are filtered out so that nothing appears twice. The builder then
 * sorts the records, works out running times and drops extra fields without a value.
 */
import { STATUS_SCHEMA_VERSION } from '@tarn-code/acp-bridge/protocol/protocolVersions';
import type { BackgroundAgentEntry } from '@tarn-code/core/agents/background/backgroundTaskRegistry';
import {
  type BackgroundWorkItem,
  type BackgroundWorkKind,
  listBackgroundWork,
} from '@tarn-code/core/agents/background/backgroundWork';
import { buildBackgroundEntryLabel } from '@tarn-code/core/agents/background/entryLabel';
import type { Config } from '@tarn-code/core/config/config';
import type { BackgroundShellEntry } from '@tarn-code/core/shell/background/backgroundShellRegistry';
import type { MonitorEntry } from '@tarn-code/core/shell/background/monitorRegistry';
import type { ListedRun } from '@tarn-code/core/workflows/runActions';
import { listOwnWorkflows } from '../session/daemon/workflowHistory.ts';

interface TasksOptions {
  now?: number;
  /**
   * When this is false the history is ignored too, and no workflow slips in through the general
   * list, since its kind is filtered out there.
   */
  includeWorkflows?: boolean;
  /** Those that have ended, also in other sessions. */
  workflowHistory?: readonly ListedRun[];
}

/** All that goes on beside the conversation, each measured by the same clock. */
export function buildSessionTasksStatus(
  sessionId: string,
  config: Config,
  { now = Date.now(), includeWorkflows = false, workflowHistory = [] }: TasksOptions = {},
): object {
  const own = includeWorkflows ? listOwnWorkflows(config) : [];
  // A run may be both among the session's own and in the history. Its own record wins: with own
  // runs a and b and a history of b and c, the list has a, b and c.
  const ownIds = new Set(own.map(({ runId }) => runId));
  const earlier = includeWorkflows ? workflowHistory.filter(run => !ownIds.has(run.runId)) : [];
  // A registry that does not exist counts as empty. The order here still shows in the result,
  // because sorting is stable: entries with the same start stay in the order agent, shell,
  // monitor, workflow, other.
  const tasks = [
    ...(config.getBackgroundTaskRegistry()?.getAll() ?? []).map(describeAgent),
    ...(config.getBackgroundShellRegistry()?.getAll() ?? []).map(describeShell),
    ...(config.getMonitorRegistry()?.getAll() ?? []).map(describeMonitor),
    ...[...own, ...earlier].map(describeWorkflow),
    ...listBackgroundWork(config)
      .filter(({ kind }) => !KINDS_WITH_DETAILS.has(kind))
      .map(describeOther),
  ];
  // A task that started at 5 has run 4 when now is 9, or 3 if it ended at 8. The end time is read
  // from the remaining fields and not taken out of them, so clients still receive it.
  return {
    v: STATUS_SCHEMA_VERSION,
    sessionId,
    now,
    tasks: tasks
      .sort((a, b) => a.startTime - b.startTime)
      .map(({ kind, id, label, description, status, startTime, ...task }) => ({
        kind,
        id,
        label,
        description,
        status,
        startTime,
        // A schedule may not have begun with anything yet.
        runtimeMs: startTime === 0 ? 0 : (task.endTime ?? now) - startTime,
        ...withoutAbsent(task),
      })),
  };
}

/** Clients learn more of these than `/tasks` has in its list. */
const KINDS_WITH_DETAILS: ReadonlySet<BackgroundWorkKind> = new Set([
  ...(['agent', 'shell', 'monitor', 'workflow'] as const),
]);

/**
 * The named fields are what sorting and running time rely on. Whatever else a describing function
 * adds passes through to the client under its own name. A start of 0 stands for work that has not
 * begun, and sorts first.
 */
interface TaskRecord {
  kind: BackgroundWorkKind;
  id: string;
  label: string;
  description: string | undefined;
  status: string;
  startTime: number;
  /**
   * The key must be written even where there is no value; undefined means that the work has not
   * ended, and its time is then counted up to now.
   */
  endTime: number | undefined;
  [field: string]: unknown;
}

/**
 * An empty list of activities becomes undefined, so the field is left out of the answer
 * altogether. The entry's error is sent under one of two names, depending on whether the agent is
 * paused.
 */
function describeAgent(entry: BackgroundAgentEntry): TaskRecord {
  const { id, description, subagentType, status, startTime, endTime, recentActivities } = entry;
  return {
    kind: 'agent',
    id,
    label: buildBackgroundEntryLabel(entry),
    description,
    status,
    startTime,
    outputFile: entry.outputFile,
    endTime,
    subagentType,
    isBackgrounded: entry.isBackgrounded,
    parentAgentId: entry.parentAgentId,
    parentName: entry.parentName,
    stats: entry.stats,
    // What keeps an interrupted agent from going on is no failure of its work.
    ...(status === 'paused' ? { resumeBlockedReason: entry.error } : { error: entry.error }),
    recentActivities: recentActivities.length > 0 ? recentActivities : undefined,
    prompt: entry.prompt,
    toolUseId: entry.toolUseId,
  };
}

/**
 * The command is the label and is also sent under its own name.
 */
function describeShell(entry: BackgroundShellEntry): TaskRecord {
  const { id, command, description, status, startTime, endTime } = entry;
  return {
    kind: 'shell',
    id,
    label: command,
    description,
    status,
    startTime,
    endTime,
    outputFile: entry.outputFile,
    command,
    cwd: entry.cwd,
    pid: entry.pid,
    exitCode: entry.exitCode,
    error: entry.error,
  };
}

/**
 * Unlike a shell, a monitor is labelled by its description; its command is only an extra field.
 */
function describeMonitor(entry: MonitorEntry): TaskRecord {
  const { id, command, description, status, startTime, endTime } = entry;
  return {
    kind: 'monitor',
    id,
    label: description,
    description,
    status,
    startTime,
    endTime,
    command,
    eventCount: entry.eventCount,
    lastEventTime: entry.lastEventTime,
    droppedLines: entry.droppedLines,
    pid: entry.pid,
    exitCode: entry.exitCode,
    error: entry.error,
    ownerAgentId: entry.ownerAgentId,
    toolUseId: entry.toolUseId,
  };
}

/** Without the script and what its agents were told: both can be long. */
function describeWorkflow(run: ListedRun): TaskRecord {
  // The label is the first of these that is not null or undefined: the name in the metadata, the
  // workflow's name, the run's id. A null phase is turned into undefined, because only undefined
  // is dropped later.
  const { runId: id, description, workflowName, meta, status, startTime, endTime, error } = run;
  return {
    kind: 'workflow',
    id,
    label: meta?.name ?? workflowName ?? id,
    description,
    status,
    startTime,
    endTime,
    error,
    workflowName,
    sourceRunId: run.sourceRunId,
    startMode: run.startMode,
    phases: run.phases,
    currentPhase: run.currentPhase ?? undefined,
    agentsDispatched: run.agentsDispatched,
    agentsCompleted: run.agentsCompleted,
    tokensSpent: run.tokensSpent,
    tokenBudgetTotal: run.tokenBudgetTotal,
    recentLogs: run.recentLogs,
  };
}

/** Members of a team, for example. */
function describeOther(item: BackgroundWorkItem): TaskRecord {
  // The general list is the source for kinds without a function of their own, so only the common
  // fields and the error are passed on.
  const { kind, id, label, status, startTime, endTime, error } = item;
  return { kind, id, label, description: undefined, status, startTime, endTime, error };
}

/**
 * Only undefined goes. Null, false, 0 and empty text stay, so an exit code of 0 still reaches the
 * client.
 */
function withoutAbsent(record: object): object {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined));
}
