/** Everything that goes on beside the conversation, told in one way. */
import type { Config } from '../../config/config.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import type { ListedJob } from '../../scheduling/cronScheduler.ts';
import { cutText } from '../../utils/text/formatters.ts';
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
  /** The program that runs, and what it is. */
  pid?: number | undefined;
  command?: string | undefined;
  outputFile?: string;
  error?: string | undefined;
  /** There for agents, which may have others below them. */
  agent?: BackgroundAgentEntry;
  /** There for workflows, with all that they have done. */
  run?: WorkflowRunEntry;
  /** There for prompts that come at their time. */
  schedule?: ListedJob;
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
  | 'getProjectRoot'
  | 'getCronScheduler'
>;

type ListedItem = Omit<BackgroundWorkItem, 'kind'>;

interface WorkRow {
  list(config: WorkHost): ListedItem[];
  stop(config: WorkHost, id: string, options: StopOptions): void;
  /** How a daemon that asks about the session knows this kind. */
  category: 'agent' | 'shell' | 'monitor' | 'workflow' | 'cron';
  /** What the end of the session would take away. Left out: all that goes on. */
  isBound?(item: ListedItem): boolean;
  /** The user can leave the session without ending it first. */
  canBeLeft?: true;
  /** The model does not hear of its end. */
  isSilent?: true;
  /** Asks the permission rules for what it does. */
  usesTools?: true;
  /** The interface tells of it in a line of its own, so it is not counted with the others. */
  hasOwnLine?: true;
}

interface StopOptions {
  /** Whether the model hears of the end. Left out: yes. */
  notify?: boolean;
}

// A new kind needs a row here and nothing else. They are counted in this order.
const ROWS = {
  shell: {
    category: 'shell',
    list: config =>
      (config.getBackgroundShellRegistry()?.getAll() ?? []).map(
        ({ shellId, command, status, startTime, endTime, outputFile, pid }) => ({
          id: shellId,
          label: command,
          status,
          startTime,
          endTime,
          outputFile,
          pid,
        }),
      ),
    stop: (config, id, options) =>
      config.getBackgroundShellRegistry()?.cancel(id, Date.now(), options),
  },
  agent: {
    category: 'agent',
    usesTools: true,
    // One that waits can go on when the session is resumed.
    isBound: ({ status }) => status === 'running',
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
  monitor: {
    category: 'monitor',
    list: config =>
      (config.getMonitorRegistry()?.getAll() ?? []).map(
        ({ monitorId, description, status, startTime, endTime, error, pid, command }) => ({
          id: monitorId,
          label: description,
          status,
          startTime,
          endTime,
          error,
          pid,
          command,
        }),
      ),
    stop: (config, id, options) => config.getMonitorRegistry()?.cancel(id, options),
  },
  workflow: {
    category: 'workflow',
    usesTools: true,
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
    category: 'agent',
    isSilent: true,
    usesTools: true,
    isBound: () => false,
    list: config =>
      (config.getMemoryManager()?.tasks.listTasksByType('dream', config.getProjectRoot()) ?? [])
        .filter(({ status }) => status !== 'skipped')
        .map(({ id, status, updatedAt, error, progressText }) => ({
          id,
          status: status === 'pending' ? 'running' : status,
          error,
          label: progressText ?? 'Tidying the memory of this project',
          startTime: Date.parse(updatedAt),
        })),
    stop: (config, id) => void config.getMemoryManager()?.cancelTask(id),
  },
  teammate: {
    category: 'agent',
    usesTools: true,
    hasOwnLine: true,
    list: config => config.getActiveTeam()?.describeMembers() ?? [],
    stop: (config, id) => config.getActiveTeam()?.stopTeammate(id),
  },
  contestant: {
    category: 'agent',
    isSilent: true,
    usesTools: true,
    hasOwnLine: true,
    // The user has yet to take over what one that has finished has made.
    isBound: () => true,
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
  schedule: {
    category: 'cron',
    hasOwnLine: true,
    canBeLeft: true,
    // Those of the project come back with the next session.
    isBound: ({ schedule }) => schedule?.durable !== true,
    list: config =>
      (config.getCronScheduler()?.list() ?? []).map(schedule => ({
        id: schedule.id,
        label: cutText((schedule.name ?? schedule.prompt).replace(/\s+/g, ' '), 80),
        status: 'scheduled',
        startTime: schedule.lastFiredAt ?? 0,
        schedule,
      })),
    stop: (config, id) =>
      void config
        .getCronScheduler()
        ?.deleteJob(id)
        .catch(error => logger.warn(`The schedule ${id} could not be deleted:`, error)),
  },
} as const satisfies Record<string, WorkRow>;

export type BackgroundWorkKind = keyof typeof ROWS;

export const BACKGROUND_WORK_KINDS = Object.keys(ROWS) as BackgroundWorkKind[];

function rowOf({ kind }: Pick<BackgroundWorkItem, 'kind'>): WorkRow {
  return ROWS[kind];
}

/** What goes on comes first, and then what has ended last. */
export function listBackgroundWork(config: WorkHost): BackgroundWorkItem[] {
  return BACKGROUND_WORK_KINDS.flatMap(kind =>
    ROWS[kind].list(config).map(item => ({ ...item, kind })),
  ).sort(compareActiveThenTerminal);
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

/** An idle teammate waits for more work. */
const ACTIVE_STATUSES: ReadonlySet<string> = new Set([
  'initializing',
  'running',
  'idle',
  'pausing',
  'paused',
  'scheduled',
]);

/** What would be lost if the session were closed now. */
export function listBoundWork(
  config: WorkHost,
): Array<BackgroundWorkItem & Pick<WorkRow, 'category'>> {
  return listBackgroundWork(config).flatMap(item => {
    const { isBound = isActive, category } = rowOf(item);
    return isBound(item) ? { ...item, category } : [];
  });
}

/** What the user has to end before the session is left for another one. */
export function listBlockingWork(config: WorkHost): BackgroundWorkItem[] {
  return listBoundWork(config).filter(item => !rowOf(item).canBeLeft);
}

/** Whether it is at work, and its end will lead to a turn. What rests does so until it is told to go on. */
export function willReport(item: Pick<BackgroundWorkItem, 'kind' | 'status'>): boolean {
  return !rowOf(item).isSilent && WORKING_STATUSES.has(item.status);
}

const WORKING_STATUSES: ReadonlySet<string> = new Set(['initializing', 'running', 'pausing']);

/** Whether something goes on that asks the permission rules for what it does. */
export function areToolsInUse(config: WorkHost): boolean {
  return listBackgroundWork(config).some(item => rowOf(item).usesTools && isActive(item));
}

/** Without what the interface tells in lines of their own. */
export function isCounted(item: Pick<BackgroundWorkItem, 'kind'>): boolean {
  return !rowOf(item).hasOwnLine;
}

/** For calls that were taken back: the results and changes of their agents and workflows are not wanted any more. Gives whether there were any. */
export function stopWorkOfCalls(config: WorkHost, callIds: ReadonlySet<string>): boolean {
  let hasStopped = false;
  for (const item of listBackgroundWork(config)) {
    const callId = (item.agent ?? item.run)?.toolUseId;
    if (callId === undefined || !callIds.has(callId) || !isActive(item)) continue;
    stopBackgroundWork(config, item, { notify: false });
    hasStopped = true;
  }
  return hasStopped;
}

export function stopBackgroundWork(
  config: WorkHost,
  { kind, id }: BackgroundWorkItem,
  options: StopOptions = {},
): void {
  ROWS[kind].stop(config, id, options);
}

const logger = createDebugLogger('BACKGROUND_WORK');
