/** Everything that goes on beside the conversation, told in one way. */
import type { Config } from '../../config/config.ts';

export interface BackgroundWorkItem {
  id: string;
  kind: BackgroundWorkKind;
  label: string;
  status: string;
  /** Milliseconds since 1970. */
  startTime: number;
  outputFile?: string;
}

type WorkHost = Pick<
  Config,
  | 'getBackgroundTaskRegistry'
  | 'getBackgroundAgentResumeService'
  | 'getBackgroundShellRegistry'
  | 'getMonitorRegistry'
>;

interface WorkRow {
  list(config: WorkHost): Array<Omit<BackgroundWorkItem, 'kind'>>;
  stop(config: WorkHost, id: string): void;
}

// A new kind needs a row here and nothing else.
const ROWS = {
  agent: {
    list: config =>
      (config.getBackgroundTaskRegistry()?.getAll() ?? []).map(
        ({ id, subagentType, description, status, startTime, outputFile }) => ({
          ...{ id, status, startTime, outputFile, label: `${subagentType}: ${description}` },
        }),
      ),
    stop: (config, id) => {
      const isPaused = config.getBackgroundTaskRegistry()?.get(id)?.status === 'paused';
      if (isPaused) void config.getBackgroundAgentResumeService()?.abandonBackgroundAgent(id);
      else config.getBackgroundTaskRegistry()?.cancel(id);
    },
  },
  shell: {
    list: config =>
      (config.getBackgroundShellRegistry()?.getAll() ?? []).map(
        ({ shellId, command, status, startTime, outputFile }) => ({
          ...{ id: shellId, label: command, status, startTime, outputFile },
        }),
      ),
    stop: (config, id) => config.getBackgroundShellRegistry()?.cancel(id, Date.now()),
  },
  monitor: {
    list: config =>
      (config.getMonitorRegistry()?.getAll() ?? []).map(
        ({ monitorId, description, status, startTime }) => ({
          ...{ id: monitorId, label: description, status, startTime },
        }),
      ),
    stop: (config, id) => config.getMonitorRegistry()?.cancel(id),
  },
} as const satisfies Record<string, WorkRow>;

export type BackgroundWorkKind = keyof typeof ROWS;

/** What goes on comes first, and then the newest. */
export function listBackgroundWork(config: WorkHost): BackgroundWorkItem[] {
  const kinds = Object.keys(ROWS) as BackgroundWorkKind[];
  return kinds
    .flatMap(kind => ROWS[kind].list(config).map(item => ({ ...item, kind })))
    .sort((a, b) => Number(isActive(b)) - Number(isActive(a)) || b.startTime - a.startTime);
}

export function isActive({ status }: Pick<BackgroundWorkItem, 'status'>): boolean {
  return status === 'running' || status === 'paused';
}

export function stopBackgroundWork(config: WorkHost, { kind, id }: BackgroundWorkItem): void {
  ROWS[kind].stop(config, id);
}
