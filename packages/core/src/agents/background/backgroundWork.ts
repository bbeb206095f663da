/** Everything that goes on beside the conversation, told in one way. */
import type { Config } from '../../config/config.ts';
import { describeSchedule, nextFireTime } from '../../scheduling/cronExpression.ts';
import type { ListedJob } from '../../scheduling/cronScheduler.ts';
import type { WorkflowRunEntry } from '../../workflows/runEntry.ts';
import type { BackgroundAgentEntry } from './backgroundTaskRegistry.ts';
import { buildBackgroundEntryLabel } from './entryLabel.ts';

export interface BackgroundWorkItem {
  id: string;
  kind: BackgroundWorkKind;
  label: string;
  status: string;
  /** Milliseconds since 1970. */
  startTime: number;
  endTime?: number | undefined;
  outputFile?: string;
  error?: string | undefined;
  /** What else the user may want to know: a command line, the id of a process, the next time. */
  details?: readonly string[];
  /** There for agents, which may have others below them. */
  agent?: BackgroundAgentEntry;
  /** There for workflows, with all that they have done. */
  run?: WorkflowRunEntry;
  /** The session can be left while it goes on. */
  isQuiet?: true;
}

type WorkHost = Pick<
  Config,
  | 'getBackgroundTaskRegistry'
  | 'getBackgroundAgentResumeService'
  | 'getBackgroundShellRegistry'
  | 'getMonitorRegistry'
  | 'getActiveTeam'
  | 'getArenaManager'
  | 'getWorkflowRunRegistry'
  | 'getMemoryManager'
  | 'getCronScheduler'
  | 'getProjectRoot'
>;

interface WorkRow {
  list(config: WorkHost): Array<Omit<BackgroundWorkItem, 'kind'>>;
  stop(config: WorkHost, id: string, options: StopOptions): void;
}

interface StopOptions {
  /** Whether the model hears of the end. Left out: yes. */
  notify?: boolean;
}

// A new kind needs a row here and nothing else.
const ROWS = {
  agent: {
    list: config =>
      (config.getBackgroundTaskRegistry()?.getAll() ?? []).map(agent => ({
        id: agent.id,
        status: agent.status,
        startTime: agent.startTime,
        agent,
        endTime: agent.endTime,
        outputFile: agent.outputFile,
        error: agent.error,
        label: buildBackgroundEntryLabel(agent),
      })),
    stop: (config, id, options) => {
      const isPaused = config.getBackgroundTaskRegistry()?.get(id)?.status === 'paused';
      if (isPaused) void config.getBackgroundAgentResumeService()?.abandonBackgroundAgent(id);
      else config.getBackgroundTaskRegistry()?.cancel(id, options);
    },
  },
  teammate: {
    list: config => config.getActiveTeam()?.describeMembers() ?? [],
    stop: (config, id) => config.getActiveTeam()?.stopTeammate(id),
  },
  contestant: {
    list: config =>
      (config.getArenaManager()?.getAgentStates() ?? []).map(
        ({ agentId, model, status, startedAt, error }) => ({
          id: agentId,
          label: model.modelId,
          status,
          startTime: startedAt,
          error,
        }),
      ),
    stop: (config, id) =>
      void config.getArenaManager()?.sendControlSignal(id, 'cancel', 'The user has stopped it.'),
  },
  shell: {
    list: config =>
      (config.getBackgroundShellRegistry()?.getAll() ?? []).map(
        ({ shellId, command, status, startTime, endTime, outputFile, pid }) => ({
          id: shellId,
          label: command,
          details: describeProcess(status, pid),
          status,
          startTime,
          endTime,
          outputFile,
        }),
      ),
    stop: (config, id, options) =>
      config.getBackgroundShellRegistry()?.cancel(id, Date.now(), options),
  },
  monitor: {
    list: config =>
      (config.getMonitorRegistry()?.getAll() ?? []).map(
        ({ monitorId, description, command, status, startTime, endTime, error, pid }) => ({
          id: monitorId,
          label: description,
          details: [...(command ? [command] : []), ...describeProcess(status, pid)],
          status,
          startTime,
          endTime,
          error,
        }),
      ),
    stop: (config, id, options) => config.getMonitorRegistry()?.cancel(id, options),
  },
  workflow: {
    list: config =>
      (config.getWorkflowRunRegistry()?.list() ?? []).map(run => ({
        id: run.runId,
        label: run.meta?.name ?? run.runId,
        status: run.status,
        startTime: run.startTime,
        endTime: run.endTime,
        error: run.error,
        run,
      })),
    stop: (config, id) => void config.getWorkflowRunRegistry()?.cancel(id),
  },
  dream: {
    list: config =>
      (config.getMemoryManager()?.tasks.listTasksByType('dream', config.getProjectRoot()) ?? [])
        .filter(({ status }) => status !== 'skipped')
        .map(({ id, status, updatedAt, error, progressText }) => ({
          id,
          status: status === 'pending' ? 'running' : status,
          error,
          isQuiet: true,
          label: progressText ?? 'Tidying the memory of this project',
          startTime: Date.parse(updatedAt),
        })),
    stop: (config, id) => void config.getMemoryManager()?.cancelTask(id),
  },
  schedule: {
    list: config =>
      (config.getCronScheduler()?.list() ?? []).map(job => ({
        id: job.id,
        label: job.name ?? job.prompt,
        status: 'scheduled',
        isQuiet: true,
        startTime: findNextTime(job),
        details: [
          `${describeJobTime(job)}${job.durable ? ', also after this session' : ''}`,
          job.prompt,
        ],
      })),
    stop: (config, id) => void config.getCronScheduler()?.deleteJob(id),
  },
} as const satisfies Record<string, WorkRow>;

function describeProcess(status: string, pid: number | undefined): string[] {
  return status === 'running' && pid !== undefined ? [`pid ${pid}`] : [];
}

function findNextTime({ cronExpr, fireAtMs }: ListedJob): number {
  return fireAtMs ?? nextFireTime(cronExpr, new Date()).getTime();
}

function describeJobTime({ cronExpr, fireAtMs, recurring }: ListedJob): string {
  return fireAtMs === undefined
    ? describeSchedule(cronExpr, recurring)
    : new Date(fireAtMs).toLocaleString();
}

export type BackgroundWorkKind = keyof typeof ROWS;

/** What goes on comes first, and then what has ended last. */
export function listBackgroundWork(config: WorkHost): BackgroundWorkItem[] {
  const kinds = Object.keys(ROWS) as BackgroundWorkKind[];
  return kinds
    .flatMap(kind => ROWS[kind].list(config).map(item => ({ ...item, kind })))
    .sort(compareActiveThenTerminal);
}

function compareActiveThenTerminal(a: BackgroundWorkItem, b: BackgroundWorkItem): number {
  if (isActive(a) !== isActive(b)) return isActive(a) ? -1 : 1;
  const getTime = (item: BackgroundWorkItem) =>
    (isActive(item) ? undefined : item.endTime) ?? item.startTime;
  return getTime(b) - getTime(a);
}

export function isActive({ status }: Pick<BackgroundWorkItem, 'status'>): boolean {
  return ACTIVE_STATUSES.has(status);
}

/** Whoever is idle waits for more. */
const ACTIVE_STATUSES: ReadonlySet<string> = new Set([
  'initializing',
  'running',
  'idle',
  'pausing',
  'paused',
  'scheduled',
]);

/** For calls that were taken back: nobody waits for their agents and workflows, nor wants their changes. */
export function stopWorkOfCalls(config: WorkHost, callIds: ReadonlySet<string>): void {
  for (const item of listBackgroundWork(config)) {
    const callId = (item.agent ?? item.run)?.toolUseId;
    if (callId === undefined || !callIds.has(callId) || !isActive(item)) continue;
    stopBackgroundWork(config, item, { notify: false });
  }
}

export function stopBackgroundWork(
  config: WorkHost,
  { kind, id }: BackgroundWorkItem,
  options: StopOptions = {},
): void {
  ROWS[kind].stop(config, id, options);
}
