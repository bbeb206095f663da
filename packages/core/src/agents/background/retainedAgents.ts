import type { BackgroundAgentEntry } from './backgroundTaskRegistry.ts';

/**
 * For lists of agents that are read by the model: a long session has had very many. All that are at
 * work stay, of the others those that were left last. The first to start comes first.
 */
export function retainAgentTasks<Entry extends RetainedFields>(entries: readonly Entry[]): Entry[] {
  const select = (isWanted: (entry: Entry) => boolean) => entries.filter(isWanted);
  return [
    ...select(({ status }) => status === 'running'),
    ...select(({ status }) => status === 'paused')
      .sort((a, b) => getEnd(b) - getEnd(a) || b.id.localeCompare(a.id))
      .slice(0, MAX_RETAINED_TERMINAL_AGENTS),
    ...select(({ status }) => ['completed', 'failed', 'cancelled'].includes(status))
      .sort(
        (a, b) => getEnd(b) - getEnd(a) || b.startTime - a.startTime || b.id.localeCompare(a.id),
      )
      .slice(0, MAX_RETAINED_TERMINAL_AGENTS),
  ].sort((a, b) => a.startTime - b.startTime || a.id.localeCompare(b.id));
}

type RetainedFields = Pick<BackgroundAgentEntry, 'id' | 'status' | 'startTime' | 'endTime'>;

function getEnd({ startTime, endTime = startTime }: RetainedFields): number {
  return endTime;
}

const MAX_RETAINED_TERMINAL_AGENTS = 32;
