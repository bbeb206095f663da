/*
 * Lists the subagents of a session and reads the figures of their calls. Tasks come from two
 * sources, the bridge for a live session and the metadata files in the agent folder, and both are
 * brought into one shape, in which the live one wins. A caller picks a task from the list by its
 * id or its call, and reads the figures separately from the transcript of the parent session. No
 * state is kept here between calls.
 */
import { join } from 'node:path';
import type { AgentStats } from '@tarn-code/core/agents/background/backgroundTaskRegistry';
import {
  type AgentMeta,
  readAgentMeta,
  readAgentMetas,
} from '@tarn-code/core/agents/records/agentMeta';
import { getAgentFolder } from '@tarn-code/core/sessions/store/sessionPaths';
import { parseLineTolerant, readNonBlankLines } from '@tarn-code/core/utils/files/jsonl';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type { WorkspaceRuntime } from '../../workspaces/workspaceRuntime.ts';
import { storedSessions } from '../storedSessions.ts';

export interface SubagentTask {
  id: string;
  toolUseId?: string | undefined;
  title: string;
  /** "running" only while it really works. */
  status: string;
  startTime: number;
  stats?: Partial<AgentStats> | undefined;
}

/** What the agent says of a live session, and what lies on the disk of those that have ended. */
export async function listSubagentTasks(
  runtime: WorkspaceRuntime,
  parentSessionId: string,
): Promise<SubagentTask[]> {
  const live = await listLiveTasks(runtime, parentSessionId);
  const stored = await readAgentMetas(findFolder(runtime, parentSessionId));
  // With `a` live and `a` and `b` on the disk, the list is the live `a` and the stored `b`.
  // Without this filter a live agent whose file says `running` would appear again as
  // `interrupted`.
  const ids = new Set(live.map(({ id }) => id));
  return [...live, ...stored.filter(({ agentId }) => !ids.has(agentId)).map(fromMeta)];
}

/** Asked again and again while somebody watches, so only its own file is read. */
export async function readSubagentTask(
  runtime: WorkspaceRuntime,
  parentSessionId: string,
  agentId: string,
): Promise<SubagentTask | undefined> {
  const live = await listLiveTasks(runtime, parentSessionId);
  const found = live.find(({ id }) => id === agentId);
  if (found) return found;
  // The id becomes part of a file name here without a check, so it has to be checked before the
  // call, as `parseVirtualSubagentSessionId` does.
  const meta = await readAgentMeta(
    join(findFolder(runtime, parentSessionId), `agent-${agentId}.meta.json`),
  );
  return meta && fromMeta(meta);
}

/** Whatever path a task names: nothing outside of this folder is ever opened. */
export function findFolder(runtime: WorkspaceRuntime, parentSessionId: string): string {
  return getAgentFolder(storedSessions(runtime).storage, parentSessionId);
}

async function listLiveTasks(
  { bridge }: WorkspaceRuntime,
  parentSessionId: string,
): Promise<SubagentTask[]> {
  if (!bridge.hasSession(parentSessionId)) return [];
  const tasks = readMember(await bridge.getSessionTasksStatus(parentSessionId), 'tasks');
  return Array.isArray(tasks) ? tasks.flatMap(readTask) : [];
}

/**
 * Use this only after the live tasks have been searched, since it takes a stored `running` to mean
 * that nobody works on it any more.
 */
function fromMeta(meta: AgentMeta): SubagentTask {
  const { agentId, toolUseId, description, status, startTime, stats } = meta;
  return {
    id: agentId,
    toolUseId,
    title: description,
    // It was cut off together with its session.
    status: status === 'running' ? 'interrupted' : status,
    startTime,
    stats,
  };
}

/** By the task itself or the call that has started it. A fork has no call. */
export function findTask(
  tasks: readonly SubagentTask[],
  toolCallId: string,
): SubagentTask | undefined {
  // Each rule goes through the whole list before the next one is tried, so an exact match wins
  // over an earlier task that merely ends alike. For a task `explore-1a2b` started by `call_7`,
  // the first rule finds `explore-1a2b`, the second `call_7` and the third `1a2b`.
  return (
    tasks.find(({ id }) => id === toolCallId) ??
    tasks.find(({ toolUseId }) => toolUseId === toolCallId) ??
    tasks.find(({ id }) => id.endsWith(`-${toolCallId}`))
  );
}

/**
 * Gives a list of one or none, so that `flatMap` drops what isn't an agent or lacks an id, a
 * status or a numeric start time.
 */
function readTask(value: unknown): SubagentTask[] {
  const [id, status] = [readText(value, 'id'), readText(value, 'status')];
  const startTime = readMember(value, 'startTime');
  const isAgent = readText(value, 'kind') === 'agent' && id !== undefined && status !== undefined;
  if (!isAgent || typeof startTime !== 'number') return [];
  const stats = readMember(value, 'stats');
  return [
    {
      id,
      toolUseId: readText(value, 'toolUseId'),
      title: readText(value, 'description') ?? readText(value, 'label') ?? id,
      status,
      startTime,
      ...(isRecord(stats) && { stats }),
    },
  ];
}

export type ToolCallMetrics = Partial<
  Record<'durationMs' | 'totalTokens' | 'inputTokens' | 'outputTokens' | 'cachedTokens', number>
>;

/** The result of its call tells most of a subagent that has ended. */
export async function readParentToolCallMetrics(
  runtime: WorkspaceRuntime,
  parentSessionId: string,
  toolCallId: string,
): Promise<ToolCallMetrics> {
  const path = storedSessions(runtime).getSessionTranscriptPath(parentSessionId);
  try {
    for await (const line of readNonBlankLines(path)) {
      // A cheap look at the text spares parsing most lines of a long transcript. The id may also
      // stand elsewhere in a line, so the parsed record is compared exactly afterwards.
      if (!line.includes('"toolCallResult"') || !line.includes(toolCallId)) continue;
      const metrics = findToolCallMetrics(parseLineTolerant(line, path), toolCallId);
      // An empty object counts as found too, so the search ends at the result of the call even if
      // it holds no figures.
      if (metrics) return metrics;
    }
  } catch {
    // The figures of the task itself will do.
  }
  return {};
}

/**
 * Undefined means that the result isn't among these records; an empty object means that it is, but
 * without usable figures.
 */
export function findToolCallMetrics(
  records: readonly unknown[],
  toolCallId: string,
): ToolCallMetrics | undefined {
  const result = records
    .map(record => readMember(record, 'toolCallResult'))
    .find(each => readText(each, 'callId') === toolCallId);
  if (!result) return undefined;
  const display = readMember(result, 'resultDisplay');
  const summary = readMember(display, 'executionSummary');
  const figures = {
    durationMs: readMember(summary, 'totalDurationMs'),
    totalTokens: readMember(summary, 'totalTokens') ?? readMember(display, 'tokenCount'),
    inputTokens: readMember(summary, 'inputTokens'),
    outputTokens: readMember(summary, 'outputTokens'),
    cachedTokens: readMember(summary, 'cachedTokens'),
  };
  // Unusable figures are left out, not set to undefined, so spreading the result over other
  // figures can't wipe them. A summary with only `totalDurationMs: 1200` beside `tokenCount: 900`
  // gives `{ durationMs: 1200, totalTokens: 900 }`. Zero is kept.
  const known = Object.entries(figures).filter(
    ([, figure]) => typeof figure === 'number' && Number.isFinite(figure) && figure >= 0,
  );
  return Object.fromEntries(known);
}
