/*
 * Picks the background agents that are running or paused and writes them as a tagged text part for
 * a compacted conversation. The first function copies the needed fields from the registry, and the
 * second sorts, limits and escapes them. With no such agents there is no part at all.
 */
import type { BackgroundTaskList } from '../../agents/background/taskList.ts';
import { escapeXml } from '../../utils/text/escapeXml.ts';
import { cutText } from '../../utils/text/formatters.ts';
import type { Part } from '../content/contentTypes.ts';

export interface SubagentSnapshot {
  id: string;
  description: string;
  status: string;
  /** Milliseconds since 1970. */
  startTime: number;
}

/** Those in the background. A call that is waited for still gets its result in the normal way. */
export function collectActiveSubagents(config: {
  getBackgroundTaskRegistry(): BackgroundTaskList | undefined;
}): SubagentSnapshot[] {
  const tasks = config.getBackgroundTaskRegistry()?.getAll() ?? [];
  return tasks
    .filter(task => task.kind === 'agent' && task.isBackgrounded)
    .filter(task => task.status === 'running' || task.status === 'paused')
    .map(({ id, description, status, startTime }) => ({ id, description, status, startTime }));
}

export function buildSubagentSnapshotPart(
  subagents: readonly SubagentSnapshot[],
): Part | undefined {
  if (subagents.length === 0) return undefined;
  // Oldest first, in a new array, so the caller's list keeps its order.
  const sorted = subagents.toSorted((one, other) => one.startTime - other.startTime);
  // Cuts from the front, so the newest remain: 11 tasks hide 1, and 10 or fewer hide none.
  const hidden = Math.max(0, sorted.length - MAX_LISTED);
  const lines = sorted.slice(hidden).map(describeSubagent);
  if (hidden > 0) lines.push(`- (… and ${hidden} older task${hidden === 1 ? '' : 's'} not shown)`);
  return { text: ['<background-tasks>', INTRO, ...lines, '</background-tasks>'].join('\n') };
}

const MAX_LISTED = 10;
const MAX_DESCRIPTION_CHARS = 160;
const INTRO =
  'These background subagent tasks were active when the conversation was compacted. The summary does not include their per-task state. Interact with them through the `task_stop` and `send_message` tools, and do not assume that they have completed.';

function describeSubagent({ id, description, status }: SubagentSnapshot): string {
  // Line breaks become spaces, which keeps each task on one line.
  const line = description.replace(/\s+/g, ' ').trim();
  const shown =
    line.length > MAX_DESCRIPTION_CHARS ? `${cutText(line, MAX_DESCRIPTION_CHARS)}…` : line;
  // Escaped after the cut, so no entity is split and a description can't close the surrounding
  // tag.
  return `- [${escapeXml(status)}] ${escapeXml(id)}: ${escapeXml(shown)}`;
}
